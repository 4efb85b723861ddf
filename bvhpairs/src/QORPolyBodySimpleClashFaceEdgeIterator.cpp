/*
 * Collects clash results for pairs of cells, where an entry holds either curves or intersection
 * points, and reads them back at a moving position.
 */
#include "QORPolyBodySimpleClashFaceEdgeIterator.h"

void QORPolyBodySimpleClashFaceEdgeIterator::AddCurves(QORCellId* first, QORCellId* second,
                                                       std::unique_ptr<QORIPolyCurveIterator> curves,
                                                       ClashStatus status) {
  _entries.push_back({first, second, status, std::move(curves)});
}

void QORPolyBodySimpleClashFaceEdgeIterator::AddIntersectionPoints(QORCellId* first, QORCellId* second,
                                                                   int count,
                                                                   std::unique_ptr<QORMathPoint[]> points,
                                                                   std::unique_ptr<int[]> bars,
                                                                   std::unique_ptr<int[]> triangles) {
  // An empty result leaves no entry, and the arrays passed in are freed on return.
  if (count <= 0) return;
  // Intersection points imply a clash, so no status is asked for; the null stands in the place of
  // the curves.
  _entries.push_back({first, second, QORPolyBodySimpleClashOper::Clash, nullptr, count, std::move(points),
                      std::move(bars), std::move(triangles)});
}

const QORPolyBodySimpleClashFaceEdgeIterator::Entry& QORPolyBodySimpleClashFaceEdgeIterator::Current() const {
  // Past the end, callers get a shared empty entry, so the reference is valid at any position.
  static const Entry none;
  return End() ? none : _entries[_position];
}

int QORPolyBodySimpleClashFaceEdgeIterator::GetIndex(const zul::SharedPtr<QORCellId>& id, int dimension) {
  const QORPolyCell* const cell = id ? id->GetCell() : nullptr;
  // Asking with dimension 1 for a cell of dimension 2 gives -1, as does a null id.
  return cell && cell->GetDimension() == dimension ? id->GetIndex() : -1;
}
