/*
 * Searches two placed trees for pairs of leaves that clash and returns them in parts, with
 * segments and counts of the tests made. Search::Run first settles the easy cases: roots that miss
 * each other, and for AnyClash a quick depth-first search. What is left goes to
 * Poly::DescendPairs, which asks the Search object itself which pairs to follow and which node to
 * split, and hands leaf pairs to TestLeaves.
 */
#include "PolyFaceClashes.h"

#include <atomic>

#include "PolyFitBodies.h"
#include "PolyForEachRange.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyTriangleClashSegment.h"
#include "QORThreads.h"

using namespace Poly::Clashes;

namespace {

using Node = QORBVHNodeConst;

/// One for each thread, on a cache line of its own.
struct alignas(64) Counter {
  std::int64_t count = 0;
};

/// What one stretch of the descent finds, and the memory that it works in.
struct Part : PolyFaceClashes {
  // Moving a Part into the caller's list keeps only its PolyFaceClashes base and drops this
  // working memory.
  QORPolyBVHTreeNodePositionedBoxesAttribute first, second;
  PolyTriangleClashes triangles;
  std::vector<PolyFittedPair::Candidate> candidates;
};

/// The search between two placed trees. It prunes by their fitted boxes where they have some, else by those
/// along the axes; either way exact signs in the world decide.
class Search {
 public:
  Search(const PolyPlacedBody& first, const PolyPlacedBody& second, const Poly::BoxOverlap& overlap,
         PolyFaceClashes::Detail detail)
      : _first(first), _second(second), _overlap(overlap), _detail(detail) {}

  void Run(Poly::ThreadMode mode, std::vector<PolyFaceClashes>& parts) {
    if (!_overlap(_first.root, _second.root)) {
      parts.emplace_back().nbVolumeTests = 1;
      return;
    }
    _placements[0] = _first.GetCellPlacement();
    _placements[1] = _second.GetCellPlacement();
    if (_detail != PolyFaceClashes::BoxesOnly) _fitted = FitBodies(_first, _second);

    // Bodies that run into each other show it at one of the first couples. Only a long search is worth
    // sharing out.
    constexpr std::int64_t FewCouples = 256;
    // On the calling thread the quick search runs to its end. Otherwise it gives up once 256 leaf
    // couples were tested without a clash; its part is then dropped, counts included, and the
    // descent starts again from the roots.
    if (Part alone; _detail == PolyFaceClashes::AnyClash &&
                    FindAny(mode == Poly::CallingThread ? INT64_MAX : FewCouples, alone)) {
      parts.push_back(std::move(alone));
      return;
    }
    // Has to be sized before the descent, whose threads index it by their ids without a lock.
    _volumeTests.resize(Poly::GetNbThreadsForCPUIntensiveUsage());
    const auto testLeaves = [this](const Node& a, const Node& b, Part& part) { TestLeaves(a, b, part); };
    for (Part& part : Poly::DescendPairs<Part>(_first.root, _second.root, *this, testLeaves, mode))
      parts.push_back(std::move(part));
    // This last part carries nothing but the sum of the box tests, which the descent counts by
    // thread and not by part.
    PolyFaceClashes& descent = parts.emplace_back();
    for (const Counter& tests : _volumeTests) descent.nbVolumeTests += tests.count;
  }

  // These two steer Poly::DescendPairs.
  bool operator()(const Node& a, const Node& b) const {
    // Once AnyClash has its clash, the pairs still left are pruned here. Relaxed order is enough,
    // as the flag announces no other data.
    if (_stops.load(std::memory_order_relaxed)) return false;
    ++_volumeTests[QORThreads::GetCurrentThreadId()].count;
    return MayMeet(a, b);
  }
  bool SplitsFirst(const Node& a, const Node& b) const {
    if (_fitted) return _fitted->SplitsFirst(a, b);
    // In a pair with one leaf the other node is split; of two inner nodes it is the larger, and on
    // a tie the first.
    return b.IsLeaf() || (!a.IsLeaf() && Poly::bvh_detail::Size(a) >= Poly::bvh_detail::Size(b));
  }

 private:
  bool MayMeet(const Node& a, const Node& b) const {
    return _fitted ? _fitted->MayComeWithin(a, b, 0.0) : _overlap(a, b);
  }

  /// Depth first, the pair with the nearer centres before the other. Returns false when it gave up.
  bool FindAny(std::int64_t mostCouples, Part& part) {
    constexpr std::size_t UsualDepth = 64;
    std::vector<std::pair<const Node*, const Node*>> left;
    left.reserve(UsualDepth);
    left.emplace_back(&_first.root, &_second.root);
    while (!left.empty() && part.couples.empty()) {
      if (part.nbCouples >= mostCouples) return false;
      const auto [a, b] = left.back();
      left.pop_back();
      ++part.nbVolumeTests;
      if (!MayMeet(*a, *b)) continue;
      if (a->IsLeaf() && b->IsLeaf()) {
        TestLeaves(*a, *b, part);
        continue;
      }
      const bool splitsFirst = SplitsFirst(*a, *b);
      const std::span<const Node> children = (splitsFirst ? a : b)->GetChildren();
      for (const Node& child : children)
        left.emplace_back(splitsFirst ? &child : a, splitsFirst ? b : &child);
      if (!_fitted || children.size() < 2) continue;
      // The back of the stack is tested next. With square ways of 4 for later and 9 for sooner the
      // two change places, so the pair at 4 comes first.
      auto &later = left[left.size() - 2], &sooner = left.back();
      if (_fitted->GetSquareWay(*later.first, *later.second) <
          _fitted->GetSquareWay(*sooner.first, *sooner.second))
        std::swap(later, sooner);
    }
    return true;
  }

  void TestLeaves(const Node& a, const Node& b, Part& part) {
    if (_stops.load(std::memory_order_relaxed)) return;
    ++part.nbCouples;
    // Taken before the test, so that the couple can record how many segments it added: 5 before
    // and 7 after give 2.
    const std::size_t nbSegments = part.segments.size();
    // With BoxesOnly a couple is kept as soon as its boxes may meet, and has no segments.
    if (_detail != PolyFaceClashes::BoxesOnly &&
        !(_fitted ? TestCandidates(a, b, part) : TestAll(a, b, part)))
      return;
    part.couples.push_back({&a, &b, part.segments.size() - nbSegments});
    if (_detail == PolyFaceClashes::AnyClash) _stops = true;
  }

  bool TestAll(const Node& a, const Node& b, Part& part) const {
    part.first.SetPosition(a, _placements[0]);
    part.second.SetPosition(b, _placements[1]);
    const bool clash = part.triangles.Find(
        part.first, part.second, _detail == PolyFaceClashes::AllSegments ? &part.segments : nullptr);
    // Find goes on counting from one call to the next, so its total is taken over, not added.
    part.nbTrianglePairs = part.triangles.GetNbTrianglePairs();
    return clash;
  }

  // The index is a place within the leaf; the item there holds the number of the triangle in the
  // mesh.
  std::array<QORMathPoint, 3> Place(int side, const Node& leaf, int index) const {
    std::array<QORMathPoint, 3> corners;
    QORPolyBVHAttribute::Get(leaf)->GetOwnerFace()->GetMesh()->GetTrianglePoints(
        leaf.GetTree().GetItems(leaf)[index].number, corners[0], corners[1], corners[2]);
    for (QORMathPoint& corner : corners) corner = _placements[side] * corner;
    return corners;
  }

  bool TestCandidates(const Node& a, const Node& b, Part& part) const {
    _fitted->FindCandidates(a, b, 0.0, part.candidates);
    if (part.candidates.empty()) return false;
    QORPolyTriangleIntersector intersector{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
    bool clash = false;
    for (const PolyFittedPair::Candidate& candidate : part.candidates) {
      ++part.nbTrianglePairs;
      const std::array<QORMathPoint, 3> p = Place(0, a, candidate.first), q = Place(1, b, candidate.second);
      if (_detail == PolyFaceClashes::AnyClash) {
        if (intersector.Intersect(p.data(), q.data()) > QORPolyTriangleIntersector::Nothing) return true;
        continue;
      }
      const QORPolyTriangleClashSegment found(p.data(), q.data(), intersector);
      clash |= found.IsIntersecting();
      if (const QORMathPoint* const ends = found.GetSegment()) part.segments.push_back({ends[0], ends[1]});
    }
    return clash;
  }

  const PolyPlacedBody &_first, &_second;
  const Poly::BoxOverlap& _overlap;
  const PolyFaceClashes::Detail _detail;
  QORMathTransformation _placements[2];  ///< of the meshes
  std::optional<PolyFittedPair> _fitted;
  std::atomic<bool> _stops = false;
  mutable std::vector<Counter> _volumeTests;
};

}  // namespace

HRESULT PolyFaceClashes::Find(const PolyPlacedBody& first, const PolyPlacedBody& second, Detail detail,
                              Poly::ThreadMode mode, std::vector<PolyFaceClashes>& parts) {
  const std::optional<Poly::BoxOverlap> overlap = first.GetOverlap(second);
  // There is no overlap for a placement that can't be inverted or a margin that is not finite;
  // parts is then left as it was.
  if (!overlap) return E_INVALIDARG;
  Search(first, second, *overlap, detail).Run(mode, parts);
  return S_OK;
}
