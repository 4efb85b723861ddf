#include "QORPolyBodySimpleClashFaceEdgeIterator.h"

void QORPolyBodySimpleClashFaceEdgeIterator::AddCurves(QORCellId* first, QORCellId* second,
                                                       std::unique_ptr<QORIPolyCurveIterator> curves,
                                                       ClashStatus status) {
  _entries.push_back({first, second, status, std::move(curves), {}});
}

void QORPolyBodySimpleClashFaceEdgeIterator::AddIntersectionPoints(QORCellId* first, QORCellId* second,
                                                                   std::vector<Crossing> crossings) {
  if (crossings.empty()) return;
  _entries.push_back({first, second, QORPolyBodySimpleClashOper::Clash, nullptr, std::move(crossings)});
}

const QORPolyBodySimpleClashFaceEdgeIterator::Entry& QORPolyBodySimpleClashFaceEdgeIterator::Current() const {
  static const Entry none;
  return End() ? none : _entries[_position];
}

QORPolyBodySimpleClashFaceEdgeIterator::Crossing QORPolyBodySimpleClashFaceEdgeIterator::GetCrossing(
    int i) const {
  const std::vector<Crossing>& crossings = Current().crossings;
  return i >= 0 && i < static_cast<int>(crossings.size()) ? crossings[i] : Crossing();
}

int QORPolyBodySimpleClashFaceEdgeIterator::GetIndex(const zul::SharedPtr<QORCellId>& id, int dimension) {
  const QORPolyCell* const cell = id ? id->GetCell() : nullptr;
  return cell && cell->GetDimension() == dimension ? id->GetIndex() : -1;
}
