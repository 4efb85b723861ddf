#pragma once

#include <memory>
#include <vector>

#include "QORIPolyCurveIterator.h"
#include "QORPolyBodySimpleClashOper.h"
#include "QORPolyCellId.h"

/// Walk over the pairs of cells in which two bodies meet: two faces with their curves, or an edge and a face
/// with the points where they cross. A copy has a position of its own, but shares the curves.
class QOR_EXPORT QORPolyBodySimpleClashFaceEdgeIterator : public QORPolyRefCounted {
 public:
  using ClashStatus = QORPolyBodySimpleClashOper::ClashStatus;

  /// Curves may be null.
  void AddCurves(QORCellId* first, QORCellId* second, std::unique_ptr<QORIPolyCurveIterator> curves,
                 ClashStatus status);
  /// An edge and a face that cross at so many points, with the bar of the edge's curve and the triangle of
  /// the face's mesh for each: bar k starts at the curve's k-th vertex, from 1. A count of 0 or less adds
  /// nothing.
  void AddIntersectionPoints(QORCellId* first, QORCellId* second, int count,
                             std::unique_ptr<QORMathPoint[]> points, std::unique_ptr<int[]> bars,
                             std::unique_ptr<int[]> triangles);

  void Begin() { _position = 0; }
  bool End() const { return _position >= _entries.size(); }
  QORPolyBodySimpleClashFaceEdgeIterator& operator++() {
    ++_position;
    return *this;
  }

  // About the current pair; past the end: null, -1 or Unknown.
  ClashStatus GetClashStatus() const { return Current().status; }
  zul::SharedPtr<QORCellId> GetFirstId() const { return Current().first; }
  zul::SharedPtr<QORCellId> GetSecondId() const { return Current().second; }
  /// Position of the cell in its body, from 1; -1 when it is no face, or no edge.
  int GetFirstFaceIndex() const { return GetIndex(Current().first, 2); }
  int GetSecondFaceIndex() const { return GetIndex(Current().second, 2); }
  int GetFirstEdgeIndex() const { return GetIndex(Current().first, 1); }
  int GetSecondEdgeIndex() const { return GetIndex(Current().second, 1); }
  /// Null for an edge and a face.
  QORIPolyCurveIterator* GetIntersectionCurve() const { return Current().curves.get(); }
  /// 0 for two faces.
  int GetNbOfIntersections() const { return End() ? -1 : Current().count; }
  /// Of the i-th of them, from 0; the origin and -1 when there is none.
  QORMathPoint GetIntersectionPoint(int i) const {
    return HasPoint(i) ? Current().points[i] : QORMathPoint();
  }
  int GetBarIndex(int i) const { return HasPoint(i) ? Current().bars[i] : -1; }
  int GetTriangleIndex(int i) const { return HasPoint(i) ? Current().triangles[i] : -1; }

 private:
  struct Entry {
    zul::SharedPtr<QORCellId> first, second;
    ClashStatus status = QORPolyBodySimpleClashOper::Unknown;
    std::shared_ptr<QORIPolyCurveIterator> curves;
    int count = 0;  ///< of the entries in the arrays
    std::shared_ptr<const QORMathPoint[]> points{};
    std::shared_ptr<const int[]> bars{}, triangles{};
  };
  const Entry& Current() const;
  bool HasPoint(int i) const { return i >= 0 && i < Current().count; }
  static int GetIndex(const zul::SharedPtr<QORCellId>& id, int dimension);

  std::vector<Entry> _entries;
  std::size_t _position = 0;
};
