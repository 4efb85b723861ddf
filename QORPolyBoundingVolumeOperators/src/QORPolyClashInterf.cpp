#include "QORPolyClashInterf.h"

#include "QORPolyCurveFromBarsIterator.h"

std::unique_ptr<QORIPolyCurveIterator> QORPolyClashInterf::GetIntersectionCurve() const {
  if (_segments.empty()) return nullptr;
  auto curves = std::make_unique<QORPolyCurveFromBarsIterator>();
  for (const auto& [start, end] : _segments) curves->GetConcatenator().AddBar(start, end);
  return curves;
}
