#pragma once

#include <utility>
#include <vector>

#include "PolyCellContactRecords.h"

namespace PolyOverlay::CellContact {

/// Sorts the points and drops those that come again.
void SortPoints(std::vector<ContactPoint>& points);
/// Returns the place of a point in a sorted list, or -1.
int FindPoint(const std::vector<ContactPoint>& points, const ContactPoint& point);

/// Chains bars between numbered points to polylines, which do not depend on the order of the bars.
class CurveBuilder {
 public:
  void AddBar(int a, int b) { _bars.push_back(a < b ? std::pair(a, b) : std::pair(b, a)); }
  /// Returns true if more than two bars meet in some point.
  bool HasBranches();
  /// Polylines end where bars branch.
  std::vector<QORPolyBodyCellContact::CurveGeo> Build();

 private:
  void SortBars();

  std::vector<std::pair<int, int>> _bars;
};

}  // namespace PolyOverlay::CellContact
