#pragma once

#include <array>
#include <map>

#include "QORPolyCellContactTriangleOverlap.h"

class QORPolyExactArithmetic;

/// Finds out along which stretches of a bar each cell touches it, and gathers the results of all bars that
/// one thread works on.
class QORPolyCellContactTriangleOverlap::EdgeContactQuery {
 public:
  /// The tips of a stretch, in the order of the bar.
  using Chain = Tips;

  explicit EdgeContactQuery(const QORPolyBodyCellContactOptions& options) : _options(options) {}

  HRESULT Compute(const QORPolyExactArithmetic& arithmetic, EdgeBarCellContact& item);

  /// For each of the two cells the stretches on it.
  std::map<CellPair, std::array<std::vector<Chain>, 2>> results;

 private:
  HRESULT ProcessContacts(const EdgeBarCellContact& item);

  const QORPolyBodyCellContactOptions& _options;
};

namespace PolyOverlay::CellContact {

/// Joins the stretches that all queries have found on one side of a contact to curves, and writes these and
/// their points. Fails where the stretches branch.
HRESULT MergeEdgeContactSide(const std::vector<QORPolyCellContactTriangleOverlap::EdgeContactQuery>& queries,
                             const CellPair& pair, int side, OverlapContactGeo& geometry);

}  // namespace PolyOverlay::CellContact
