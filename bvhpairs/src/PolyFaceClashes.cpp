#include "PolyFaceClashes.h"

#include <atomic>

#include "PolyDescendDepthFirst.h"
#include "PolyForEachRange.h"
#include "QORThreads.h"

using namespace Poly::Clashes;

namespace {

/// One for each thread, on a cache line of its own.
struct alignas(64) Counter {
  std::int64_t count = 0;
};

/// What one stretch of the descent finds, and the memory that it works in.
struct Part : PolyFaceClashes {
  QORPolyBVHTreeNodePositionedBoxesAttribute first, second;
  PolyTriangleClashes triangles;
};

}  // namespace

HRESULT PolyFaceClashes::Find(const PolyPlacedBody& first, const PolyPlacedBody& second, Detail detail,
                              Poly::ThreadMode mode, std::vector<PolyFaceClashes>& parts) {
  const std::optional<Poly::BoxOverlap> overlap = first.GetOverlap(second);
  if (!overlap) return E_INVALIDARG;
  const QORMathTransformation placeFirst = first.GetCellPlacement(), placeSecond = second.GetCellPlacement();
  std::atomic<bool> stop = false;
  std::vector<Counter> volumeTests(Poly::GetNbThreadsForCPUIntensiveUsage());
  const auto mayMeet = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    if (stop.load(std::memory_order_relaxed)) return false;
    ++volumeTests[QORThreads::GetCurrentThreadId()].count;
    return (*overlap)(a, b);
  };
  const auto testLeaves = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b, Part& part) {
    if (stop.load(std::memory_order_relaxed)) return;
    ++part.nbCouples;
    const std::size_t nbSegments = part.segments.size();
    bool clash = detail == BoxesOnly;
    if (!clash) {
      part.first.SetPosition(a, placeFirst);
      part.second.SetPosition(b, placeSecond);
      clash = part.triangles.Find(part.first, part.second, detail == AllSegments ? &part.segments : nullptr);
      part.nbTrianglePairs = part.triangles.GetNbTrianglePairs();
    }
    if (!clash) return;
    part.couples.push_back({&a, &b, part.segments.size() - nbSegments});
    if (detail == AnyClash) stop = true;
  };
  // Bodies that run into each other show it at one of the first couples. Only a long search is worth sharing
  // out.
  Part alone;
  const auto testAlone = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    testLeaves(a, b, alone);
    return mode == Poly::CallingThread || stop || alone.nbCouples < 256;
  };
  if (detail == AnyClash &&
      PolyDescendDepthFirst(
          first.root, second.root, [](const QORBVHNodeConst&) { return false; }, mayMeet, testAlone))
    parts.push_back(std::move(alone));
  else
    for (Part& part : Poly::DescendPairs<Part>(first.root, second.root, mayMeet, testLeaves, mode))
      parts.push_back(std::move(part));
  PolyFaceClashes& descent = parts.emplace_back();
  for (const Counter& tests : volumeTests) descent.nbVolumeTests += tests.count;
  return S_OK;
}
