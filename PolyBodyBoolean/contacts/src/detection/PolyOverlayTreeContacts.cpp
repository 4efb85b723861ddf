// The exact contacts between two trees over overlay faces.
#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

#include "PolyDescendPairs.h"
#include "PolyExceptionHR.h"
#include "PolyHubLeaves.h"
#include "PolyIndexLoops.h"
#include "PolyOverlayCellBVHAttribute.h"
#include "PolyOverlayContactOperator.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "SimpleFanCorners.h"

namespace Poly::Overlay {

using namespace PolyOverlay;

namespace {

// A triangle of a leaf with its box and the fans of its corners, worked out once for a pair of
// leaves and then reused for each partner in the inner loop.
struct NearTriangle : TriangleGeometryRecord {
  SimpleFanCorners::Corners fans;
};

/// Returns the leaves of a tree that reach into the box.
HubLeaves FindHubLeaves(const QORBVHNodeConst& root, const QORPolyBoxf& box) {
  HubLeaves leaves;
  std::vector<const QORBVHNodeConst*> open{&root};
  std::vector<HubView::Triangle> triangles;
  while (!open.empty()) {
    const QORBVHNodeConst& node = *open.back();
    open.pop_back();
    // Children are pushed only after this test, so a box that misses cuts off everything below the
    // node.
    if (!node.GetBox().IsIntersecting(box)) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) open.push_back(&child);
    const QORPolyOverlayFace* const face = node.IsLeaf() ? CellBVHAttribute::GetOverlayFace(node) : nullptr;
    if (!face) continue;
    triangles.clear();
    for (const QORBVHItem& item : node.GetTree().GetItems(node)) {
      auto& [a, b, c] = triangles.emplace_back();
      face->mesh->GetTrianglePoints(item.number, a, b, c);
    }
    leaves.Add(node, triangles, face->id);
  }
  return leaves;
}

/// What one stretch of the descent has found.
struct NodeQuery {
  std::vector<NonTolerantContactInfo> contacts;
  // Scratch, made at the first pair of leaves.
  std::optional<QORPolyOverlayContactDetector> detector;
  // One list for each side. They outlive a pair of leaves so that their memory is reused.
  std::vector<NearTriangle> near[2];
};

/// Loads the triangles of a leaf that reach into a box.
void LoadNearTriangles(const QORBVHNodeConst& leaf, const QORPolyBoxf& box, const SimpleFanCorners& fans,
                       std::vector<NearTriangle>& records) {
  records.clear();
  QORPolyOverlayFace* face = CellBVHAttribute::GetOverlayFace(leaf);
  if (!face) ThrowExceptionHR(E_FAIL);
  for (const QORBVHItem& item : leaf.GetTree().GetItems(leaf)) {
    // The item's box is at hand, so most of the work for a triangle that is out of reach is saved
    // here.
    if (!item.box.IsIntersecting(box)) continue;
    NearTriangle& record = records.emplace_back();
    // Stands in for Load, as face and number are known already. ComputeBox needs both, and the
    // fans are looked up from the filled record.
    record.cell = face;
    record.number = item.number;
    ThrowIfFailed(record.ComputeBox());
    record.fans = fans.Get(record);
  }
}

// Tests the triangles of two leaves against each other, or those of one leaf among themselves.
// Each leaf is first cut down to what reaches into the other's box, then the cheap tests run, and
// only pairs that pass them all get to the detector.
void TestLeafPair(const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                  const TriangleContactOperator::Filter& filter, const SimpleFanCorners& fans,
                  NodeQuery& query) {
  LoadNearTriangles(a, b.GetBox(), fans, query.near[0]);
  if (query.near[0].empty()) return;
  LoadNearTriangles(b, a.GetBox(), fans, query.near[1]);
  for (std::size_t i = 0; i < query.near[0].size(); ++i) {
    const NearTriangle& first = query.near[0][i];
    // Set once for the whole inner loop. The second side is set only after the cheap tests have
    // passed.
    ThrowIfFailed(query.detector->SetSide(0, first));
    // A leaf paired with itself gives two equal lists, so starting behind i takes each pair once
    // and no triangle with itself: 4 triangles make 6 pairs, not 16.
    for (std::size_t j = &a == &b ? i + 1 : 0; j < query.near[1].size(); ++j) {
      const NearTriangle& second = query.near[1][j];
      if (SimpleFanCorners::HaveOneInCommon(first.fans, second.fans) || !first.box.IsIntersecting(second.box))
        continue;
      const Triangle firstKey(first.cell->id, first.number), secondKey(second.cell->id, second.number);
      if (firstKey == secondKey || !filter(firstKey, secondKey)) continue;
      NonTolerantContactInfo info;
      ThrowIfFailed(query.detector->SetSide(1, second));
      // The detector answers S_FALSE and leaves info unfilled when it has no point to report.
      if (IsDone(query.detector->ComputeLocationCodes(info))) query.contacts.push_back(info);
    }
  }
}

/// A contact with its place in the order: by the smaller triangle, by the larger one, then by the points.
/// Which triangle came first does not count.
struct RankedContact {
  std::array<std::uint64_t, 3> rank;
  // Points into the queries, which must stay alive and unchanged until the contacts are copied
  // out.
  const NonTolerantContactInfo* contact;

  explicit RankedContact(const NonTolerantContactInfo& info) : contact(&info) {
    const auto numberOf = [&](int side) {
      const Triangle triangle = info.sides[side].GetTriangle();
      // The cell fills the upper 32 bits and the triangle the lower: cell 2, triangle 5 gives
      // 8589934597. The cast to unsigned keeps a negative number from spreading its sign over the
      // cell's bits.
      return std::uint64_t{triangle.cellId} << 32 | static_cast<unsigned>(triangle.triangle);
    };
    // The braces matter: the list form of minmax returns values, whereas the form with two
    // arguments would return references to temporaries that are gone after this line.
    const auto [smaller, larger] = std::minmax({numberOf(0), numberOf(1)});
    rank = {smaller, larger, info.packed};
  }
  bool operator<(const RankedContact& other) const { return rank < other.rank; }
  bool operator==(const RankedContact& other) const { return rank == other.rank; }
};

/// Returns what all stretches have found in the order of the pairs of triangles, each pair once. A
/// *samplesort*: a sample of the pairs cuts the order into parts, which are collected and sorted on their
/// own.
std::vector<NonTolerantContactInfo> GatherInOrder(const std::vector<NodeQuery>& queries, ThreadMode mode) {
  constexpr std::size_t MostParts = 256;     // several for each thread
  constexpr std::size_t SamplesOfPart = 16;  // so that the parts are of similar size
  std::vector<std::vector<RankedContact>> runs(queries.size());
  // Each call writes to its own run only, so the runs can be sorted in parallel.
  const auto sort = [&](std::size_t i, std::size_t, unsigned) {
    runs[i].reserve(queries[i].contacts.size());
    for (const NonTolerantContactInfo& contact : queries[i].contacts) runs[i].emplace_back(contact);
    std::sort(runs[i].begin(), runs[i].end());
  };
  ForEachRange(runs.size(), 1, sort, mode);

  std::size_t count = 0;
  for (const auto& run : runs) count += run.size();
  // Past this point there is at least one contact and hence at least one sample, which the
  // indexing below relies on.
  if (count == 0) return {};
  // The step is rounded up so that it is never 0. With 256 parts and 1,000,000 contacts it is
  // 1,000,000 / 4096 + 1 = 245, which gives 4082 samples.
  const std::size_t nbParts = std::min(MostParts, count / IndexGrain + 1),
                    step = count / (nbParts * SamplesOfPart) + 1;
  std::vector<RankedContact> samples;
  std::size_t next = 0;  // in the run at hand
  for (const auto& run : runs) {
    for (; next < run.size(); next += step) samples.push_back(run[next]);
    // Carries the rest of the step into the next run, as if the runs were joined. With step 4, a
    // run of 10 gives 0, 4 and 8, and the next run starts at 2. The loop ends with next at or past
    // the size, so this cannot wrap.
    next -= run.size();
  }
  std::sort(samples.begin(), samples.end());

  return Gather<NonTolerantContactInfo>(nbParts, 1, mode, [&](std::size_t part, auto& found) {
    // The end of one part is the start of the next, so nothing is lost or taken twice: 40 samples
    // in 3 parts are cut at 13 and 26. In the last part end equals samples.size(), which is why
    // samples[end] is not read there.
    const std::size_t first = part * samples.size() / nbParts, end = (part + 1) * samples.size() / nbParts;
    std::vector<RankedContact> ranked;
    for (const auto& run : runs)
      ranked.insert(ranked.end(),
                    part == 0 ? run.begin() : std::lower_bound(run.begin(), run.end(), samples[first]),
                    part + 1 == nbParts ? run.end() : std::lower_bound(run.begin(), run.end(), samples[end]));
    // Equal contacts have equal ranks, so lower_bound puts them into the same part whichever run
    // they come from. Sorting makes them neighbours, and unique then finds them all.
    std::sort(ranked.begin(), ranked.end());
    ranked.erase(std::unique(ranked.begin(), ranked.end()), ranked.end());
    for (const RankedContact& one : ranked) found.push_back(*one.contact);
  });
}

}  // namespace

// Collects the contacts between two trees, or within one if both arguments are the same object.
// The descent fills one NodeQuery for each stretch, and GatherInOrder merges them. If the descent
// fails, its code is returned and both output vectors stay as they were.
template <>
HRESULT TriangleContactOperator::GetNonTolerantContactInfo(const QORBVHNodeConst& first,
                                                           const QORBVHNodeConst& second,
                                                           const std::function<bool(int, int)>& operandFilter,
                                                           const std::function<bool(const Triangle&)>&,
                                                           bool dropMultiPoint,
                                                           std::vector<NonTolerantContactInfo>& contacts,
                                                           std::vector<Triangle>& triangles) const {
  const bool isWithinOne = &first == &second;
  const SimpleFanCorners fans = isWithinOne ? SimpleFanCorners(_overlay) : SimpleFanCorners();
  const HubLeaves hubsOfFirst = isWithinOne ? HubLeaves() : FindHubLeaves(first, second.GetBox());
  const HubLeaves hubsOfSecond = isWithinOne ? HubLeaves() : FindHubLeaves(second, first.GetBox());
  const auto mayMeet = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    if (!a.GetBox().IsIntersecting(b.GetBox())) return false;
    // The operands are known only where both nodes carry a face. Elsewhere the descent has to go
    // on.
    if (!a.GetAttribute() || !b.GetAttribute()) return true;
    const QORPolyOverlayFace* faceA = CellBVHAttribute::GetOverlayFace(a);
    const QORPolyOverlayFace* faceB = CellBVHAttribute::GetOverlayFace(b);
    return !faceA || !faceB || operandFilter(faceA->operand->index, faceB->operand->index);
  };
  const auto leafPair = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b, NodeQuery& query) {
    if (hubsOfFirst.MeetOnlyAtHub(a, hubsOfSecond, b, 0)) return;
    // Made only for a stretch that has a pair to test, and then kept for its other pairs.
    if (!query.detector) {
      query.detector.emplace(_overlay);
      query.detector->NoFlatnessTest = true;
      // Only location codes are asked for, and these carry no orientation.
      query.detector->ComputeOrientation = false;
      query.detector->SetDropMultiPoint(dropMultiPoint);
    }
    TestLeafPair(a, b, _filter, fans, query);
  };
  const QORExpRounding nearest;
  const ThreadMode mode = _overlay.GetThreadMode();
  std::vector<NodeQuery> queries;
  // Failures thrown while leaves are tested arrive here as a code, before contacts is touched.
  const HRESULT code = Poly::CodeOf([&] {
    queries = isWithinOne ? DescendPairs<NodeQuery>(first, mayMeet, leafPair, mode)
                          : DescendPairs<NodeQuery>(first, second, mayMeet, leafPair, mode);
  });
  if (FAILED(code)) return code;

  contacts = GatherInOrder(queries, mode);
  std::sort(triangles.begin(), triangles.end());
  triangles.erase(std::unique(triangles.begin(), triangles.end()), triangles.end());
  return S_OK;
}

}  // namespace Poly::Overlay
