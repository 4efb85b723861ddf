#pragma once

#include <functional>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "PolyCellContactRecords.h"
#include "PolyMap.h"
#include "QORResult.h"

class QORPolyBodyCellContactOptions;

namespace PolyOverlay::CellContact {
class MeasuredFace;
}

/// Turns the places where triangles and bars of an overlay touch cells of other bodies into one record for
/// each two cells that touch.
///
/// First the detection enters, one after the other, what it finds: for a triangle the tips around the part of
/// it that lies on another cell, for a bar the points along it. Then `ComputeOverlapContactInfo` unites these
/// parts over all triangles of a face, measures them, and drops what the caller's filter refuses. It works on
/// several threads, and the records do not depend on their number.
class QORPolyCellContactTriangleOverlap {
 public:
  using Tips = std::vector<QORPolyOverlayTip*>;
  using CellPair = PolyOverlay::CellContact::CellPair;
  using OverlapContactGeo = PolyOverlay::CellContact::OverlapContactGeo;

  /// What touches one element on one cell of another body. For a triangle each list holds the corners of a
  /// part, in any order, or the two ends of a line; for a bar the two ends of a stretch.
  struct CellTipLists {
    QORPolyOverlayCell* cell;
    std::vector<Tips> lists;
  };
  /// A triangle or a bar with the cells that touch it: vertices before edges before faces, each kind by id.
  template <class Element>
  struct ElementCellContact {
    Element* element;
    std::vector<CellTipLists> cells;
  };
  using TriangleCellContact = ElementCellContact<QORPolyOverlayTriangle>;
  using EdgeBarCellContact = ElementCellContact<QORPolyOverlayBar>;

  struct ContactSideMeasure {
    double ratio = 0;         ///< the part of the cell that is in contact
    double squareExtent = 0;  ///< of the distance that the contact reaches from the border of the cell
    /// On a face: all curves run along its border. On an edge: the extent is below the tolerance.
    bool flag = false;
  };
  /// The contact of two cells. Entry i of each array belongs to cell i.
  struct CellPairContact {
    explicit CellPairContact(const CellPair& pair) : cells(pair) {}

    CellPair cells;
    ContactSideMeasure measures[2];
    OverlapContactGeo geometries[2];
    bool keep = true;
  };

  /// Neither is owned.
  QORPolyCellContactTriangleOverlap(QORPolyBodyOverlay& overlay,
                                    const QORPolyBodyCellContactOptions& options);
  ~QORPolyCellContactTriangleOverlap();

  /// Returns S_FALSE, and enters nothing, for a cell beside that of the triangle.
  HRESULT AddTriangleContact(QORPolyOverlayTriangle* triangle, QORPolyOverlayCell* cell, const Tips& tips);
  /// Enters the stretches between neighbouring points. Each copoint must lie on a tip that is known on the
  /// bar. They are sorted along it.
  HRESULT AddBarContacts(QORPolyOverlayBar* bar, std::vector<QORPolyCopoint*>& copoints);

  /// May be called once, after all has been entered. The argument is not used.
  HRESULT ComputeOverlapContactInfo(bool);

  /// These visit the records that are kept, by the ids of their cells.
  void IterateOnContactInfo(
      const std::function<void(const CellPair&, const ContactSideMeasure measures[2])>& visit) const;
  void IterateOnContactGeo(
      const std::function<void(const CellPair&, const OverlapContactGeo geometries[2])>& visit) const;

  QORPolyBodyOverlay& GetOverlay() const { return _overlay; }
  const QORPolyBodyCellContactOptions& GetOptions() const { return _options; }

  class FaceOverlapQuery;
  class EdgeContactQuery;
  struct OverlapMergeResult;

 private:
  using FaceQueries = std::vector<FaceOverlapQuery>;
  using EdgeQueries = std::vector<EdgeContactQuery>;

  HRESULT MergeFaceResults(const FaceQueries& queries);
  HRESULT MergeEdgeResults(const EdgeQueries& queries);
  void SortRecords();
  template <class Filter>
  HRESULT FilterRecords(const Filter& filter);
  HRESULT FilterFaceContact(const FaceQueries& queries, CellPairContact& record) const;
  HRESULT FilterEdgeContact(const EdgeQueries& queries, CellPairContact& record) const;

  QORPolyBodyOverlay& _overlay;
  const QORPolyBodyCellContactOptions& _options;
  std::vector<TriangleCellContact> _triangles;
  Poly::Map<int, int> _triangleIndex;  ///< the place in `_triangles` by the id of the triangle
  std::vector<EdgeBarCellContact> _bars;
  Poly::Map<int, int> _barIndex;
  std::vector<CellPairContact> _records;
  /// By the id of the face; complete before the threads read it.
  std::map<unsigned, std::unique_ptr<PolyOverlay::CellContact::MeasuredFace>> _faces;
};
