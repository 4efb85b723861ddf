/*
 * Tests pairs of positioned meshes for clashes on several threads and gathers the outcome.
 * ComputeClash gives each stretch of pairs its own result, so the threads share only the stop
 * flag, and adds the results to the members afterwards. MakeCurves then joins the collected
 * segments into curves.
 */
#include "QORPolyMultiThreadedClashStructure.h"

#include <atomic>

#include "PolyForEachRange.h"
#include "QORPolyCurveFromBarsIterator.h"

using namespace Poly::Clashes;

namespace {

/// What one stretch of the pairs gives.
struct StretchResult {
  HRESULT result = S_OK;
  std::vector<PolyTriangleClashes::Segment> segments;
  std::int64_t nbClashingPairs = 0, nbTrianglePairs = 0;
};

}  // namespace

void QORPolyMultiThreadedClashStructure::ComputeClash(const std::vector<QORPolyBVHNodePair>& pairs) {
  constexpr std::size_t Stretch = 32;
  // Rounded up: 70 pairs make 3 parts, the last for 6 pairs. The index begin / Stretch relies on
  // ranges that start at multiples of Stretch.
  std::vector<StretchResult> parts((pairs.size() + Stretch - 1) / Stretch);
  std::atomic<bool> stop = IsDecided();
  const auto test = [&](std::size_t begin, std::size_t end, unsigned) {
    StretchResult& part = parts[begin / Stretch];
    QORPolyBVHTreeNodePositionedBoxesAttribute first, second;
    PolyTriangleClashes triangles;
    for (std::size_t i = begin; i < end && !stop; ++i) {
      const QORPolyBVHNodePair& pair = pairs[i];
      if (!pair.GetFirstMesh() || !pair.GetSecondMesh()) continue;
      if (!first.SetPosition(*pair.GetFirstMesh(), pair.GetFirstTransformation()) ||
          !second.SetPosition(*pair.GetSecondMesh(), pair.GetSecondTransformation())) {
        part.result = E_INVALIDARG;
        // A failure ends the work when curves are wanted. Otherwise the search goes on, as another
        // pair may still clash.
        if (_wantsCurves) stop = true;
        continue;
      }
      if (!triangles.Find(first, second, _wantsCurves ? &part.segments : nullptr)) continue;
      ++part.nbClashingPairs;
      // One clash is enough without curves. Other threads may find theirs before they see the
      // flag, so the count can exceed 1.
      if (!_wantsCurves) stop = true;
    }
    part.nbTrianglePairs = triangles.GetNbTrianglePairs();
  };
  Poly::ForEachRange(pairs.size(), Stretch, test, _threads);

  // Going through the parts by number keeps the segments in the order of the pairs, whichever
  // thread was done first.
  for (const StretchResult& part : parts) {
    _result = FirstFailure(_result, part.result);
    _segments.insert(_segments.end(), part.segments.begin(), part.segments.end());
    _nbClashingPairs += part.nbClashingPairs;
    _nbTrianglePairs += part.nbTrianglePairs;
  }
}

std::unique_ptr<QORIPolyCurveIterator> QORPolyMultiThreadedClashStructure::MakeCurves() const {
  if (!_wantsCurves || _nbClashingPairs == 0) return nullptr;
  auto curves = std::make_unique<QORPolyCurveFromBarsIterator>();
  for (const auto& [start, end] : _segments) curves->GetConcatenator().AddBar(start, end);
  return curves;
}
