#include "QORPolyPathPlanningPath.h"

#include <algorithm>
#include <bit>
#include <span>

#include "QORPolyPathPlanningPortal.h"

namespace {

using Element = QORPolyPathPlanningPathElement;

double LengthOf(std::span<const Element> elements) {
  double length = 0;
  for (std::size_t i = 1; i < elements.size(); ++i)
    length += elements[i - 1].point.DistanceTo(elements[i].point);
  return length;
}

/// Moves all points between the first and the last as near to the straight line as their portals allow, if
/// the way gets shorter by that.
void Straighten(std::span<Element> portals, std::vector<Element>& trial) {
  trial.assign(portals.begin(), portals.end());
  for (std::size_t i = 1; i + 1 < trial.size(); ++i)
    trial[i].point = CrossPortal(trial[i - 1].point, trial.back().point, trial[i].box);
  if (LengthOf(trial) < LengthOf(portals)) std::copy(trial.begin(), trial.end(), portals.begin());
}

}  // namespace

double QORPolyPathPlanningPath::GetLength() const { return LengthOf(_elements); }

HRESULT QORPolyPathPlanningPath::Minimize() {
  if (Size() < 3) return E_FAIL;
  std::vector<Element> portals{_elements.front()}, trial;  // between the two ends
  for (int i = 1; i + 1 < Size(); i += 2) portals.push_back(_elements[i]);
  portals.push_back(_elements.back());

  // Points that lie close together hold each other where they are. So long stretches move first, single
  // points last, until nothing gains any more.
  const std::size_t last = portals.size() - 1;
  bool isReversed = false;  // every other sweep runs from the target
  for (int sweep = 0; sweep < 10 * Size(); ++sweep) {
    const double before = LengthOf(portals);
    for (std::size_t half = std::bit_floor(last); half > 0; half /= 2)
      for (std::size_t first = 0; first + half < last; first += half)
        Straighten(std::span(portals).subspan(first, std::min(2 * half, last - first) + 1), trial);
    constexpr double LeastGain = 1e-11;  // of the length; less is only rounding
    if (!(LengthOf(portals) < before * (1 - LeastGain))) break;
    std::reverse(portals.begin(), portals.end());
    isReversed = !isReversed;
  }
  if (isReversed) std::reverse(portals.begin(), portals.end());
  for (int i = 1; i + 1 < Size(); ++i) _elements[i].point = portals[(i + 1) / 2].point;
  return S_OK;
}
