/*
 * Adds a patch to the overlay as simple loops. If its border has exactly two segment ends at every
 * point, it is added as it stands; otherwise a walk along the segments cuts out one loop after
 * another, and each usable loop becomes a patch that keeps everything of the former one but the
 * border.
 */
#include "PolyOverlayPatchCycles.h"

#include <algorithm>
#include <map>
#include <vector>

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayContactSupports.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

HRESULT AddCycle(QORPolyBodyOverlay& overlay, const QORPolyOverlayPatch& former,
                 std::span<QORPolyOverlaySegment* const> cycle) {
  QORPolyOverlayPatch prototype = former;
  prototype.ClearSegments();
  for (QORPolyOverlaySegment* segment : cycle) prototype.InsertSegment(segment);
  // Fewer than three segments enclose nothing. The walk also comes here with an empty span after
  // steps that close no loop. Such cases are dropped with S_OK, so that the walk goes on.
  if (cycle.size() < 3 || GetSingleNonTipSegmentOfPatch(&prototype) ||
      FAILED(ReduceSupportsOfPatch(&prototype)))
    return S_OK;
  QORPolyOverlayPatch* patch = nullptr;
  return overlay.AddPatch(prototype, patch);
}

}  // namespace

ValenceRange GetPatchPointValenceRange(const QORPolyOverlayPatch& patch) {
  // A segment counts once at both of its ends: a closed triangle gives 2 at each point, a figure
  // of eight gives 4 where it crosses.
  std::map<unsigned, int> counts;
  for (const QORPolyOverlaySegment* segment : patch.border)
    for (const int end : {0, 1}) ++counts[segment->GetPoint(end)->id];
  ValenceRange range;
  for (const auto& [point, count] : counts)
    range = {std::min(range.least, count), std::max(range.most, count)};
  return range;
}

bool IsSimplePatchCycle(const QORPolyOverlayPatch& patch) {
  const ValenceRange range = GetPatchPointValenceRange(patch);
  return range.least == 2 && range.most == 2;
}

HRESULT SplitPatchIntoCycles(QORPolyBodyOverlay& overlay, const QORPolyOverlayPatch& prototype) {
  if (prototype.border.Size() < 3) return S_OK;
  if (QORPolyOverlayPatch* patch = nullptr; IsSimplePatchCycle(prototype))
    return overlay.AddPatch(prototype, patch);

  // A walk takes unused segments. It gives up a cycle where it meets itself, and backs out of dead ends.
  std::vector<QORPolyOverlaySegment*> unused(prototype.border.begin(), prototype.border.end()), segments;
  // There is one point more than there are segments, as segment i joins points i and i + 1. An
  // empty list of points starts a new walk from whatever is still unused.
  for (std::vector<const QORPolyOverlayPoint*> points; !unused.empty();) {
    if (points.empty()) points.push_back(unused.front()->begin);
    const auto next = std::find_if(unused.begin(), unused.end(), [&](const QORPolyOverlaySegment* segment) {
      return segment->begin == points.back() || segment->end == points.back();
    });
    if (next == unused.end()) {
      points.pop_back();
      if (!segments.empty()) segments.pop_back();
      continue;
    }
    segments.push_back(*next);
    unused.erase(next);
    points.push_back(segments.back()->GetOtherPoint(points.back()));
    // This finds the first visit of the point just reached. For points a b c b it is 1, so
    // segments 1 and onwards form the loop, and the walk resumes at b with segment a-b kept. For a
    // new point it is the last index, which leaves an empty span and changes nothing in the
    // resizes.
    const std::size_t start = std::find(points.begin(), points.end(), points.back()) - points.begin();
    if (const HRESULT code = AddCycle(overlay, prototype, std::span(segments).subspan(start)); FAILED(code))
      return code;
    points.resize(start + 1);
    segments.resize(start);
  }
  return S_OK;
}

}  // namespace PolyOverlay
