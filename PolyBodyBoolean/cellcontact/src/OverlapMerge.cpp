/*
 * Adds up the pieces that the queries found for one side of a cell pair. The ends of the pieces
 * become one sorted point list, each piece becomes a signed bar between two places in that list,
 * and bars with the same ends are summed. The points must be sorted before the first FindPoint,
 * and the bars before the summing.
 */
#include <algorithm>

#include "ContactCurves.h"
#include "OverlapGeometry.h"
#include "QORAssert.h"

namespace PolyOverlay::CellContact {

/// Returns true if the border of what is covered leaves each point as often as it reaches it.
static bool IsBorderClosed(const TriangleOverlap::OverlapMergeResult& merged) {
  // For the loop 0, 1, 2 the bars are (0, 1, +1), (1, 2, +1) and (0, 2, -1), and each of the three
  // sums comes to 0.
  std::vector<int> sums(merged.points.size());
  for (const auto& bar : merged.bars) {
    sums[bar.first] += bar.count;
    sums[bar.second] -= bar.count;
  }
  return std::ranges::count(sums, 0) == std::ssize(sums);
}

void MergeFaceOverlapSide(const std::vector<TriangleOverlap::FaceOverlapQuery>& queries, const CellPair& pair,
                          int side, TriangleOverlap::OverlapMergeResult& merged) {
  merged.face = pair.Cells[side]->AsFace();
  // The side may be an edge or a vertex, which has no area to cover; the result then stays empty.
  if (!merged.face) return;
  std::vector<const TriangleOverlap::FaceOverlapQuery::SideResult*> results;
  std::size_t nbPieces = 0;
  for (const auto& query : queries)
    if (const auto found = query.results.find(pair); found != query.results.end()) {
      results.push_back(&found->second[side]);
      nbPieces += results.back()->pieces.size();
    }

  merged.points.reserve(2 * nbPieces);
  std::vector<Triangle> covered;
  for (const auto* const result : results) {
    for (const auto& piece : result->pieces)
      merged.points.insert(merged.points.end(), std::begin(piece.ends), std::end(piece.ends));
    covered.insert(covered.end(), result->coveredTriangles.begin(), result->coveredTriangles.end());
  }
  SortPoints(merged.points);
  std::ranges::sort(covered);
  merged.coveredTriangles.Reserve(static_cast<unsigned>(covered.size()));
  for (const Triangle& triangle : covered) merged.coveredTriangles.Insert(triangle);

  struct MergedBar : TriangleOverlap::OverlapMergeResult::OverlapBar {
    bool isCurve;
    auto GetKey() const { return std::pair(first, second); }
  };
  std::vector<MergedBar> bars;
  bars.reserve(nbPieces);
  for (const auto* const result : results)
    for (const auto& piece : result->pieces) {
      const int a = FindPoint(merged.points, piece.ends[0]), b = FindPoint(merged.points, piece.ends[1]);
      // Turning a bar round flips its sign. Two covered neighbours run along their common side in
      // opposite directions, giving +1 and -1, so the border between them cancels.
      if (a < b)
        bars.push_back({{a, b, piece.count}, piece.isCurve});
      else
        bars.push_back({{b, a, -piece.count}, piece.isCurve});
    }
  std::ranges::sort(bars, {}, &MergedBar::GetKey);
  for (std::size_t i = 0; i < bars.size();) {
    MergedBar sum = bars[i];
    for (++i; i < bars.size() && bars[i].GetKey() == sum.GetKey(); ++i) {
      sum.count += bars[i].count;
      sum.isCurve |= bars[i].isCurve;
    }
    // A curve that also bounds a covered part keeps its count and counts as border; with a sum of
    // 0 it stays as a mere curve.
    if (sum.count != 0 || sum.isCurve) merged.bars.push_back(sum);
  }
  QOR_ASSERT(IsBorderClosed(merged));
}

}  // namespace PolyOverlay::CellContact
