/*
 * Closes narrow gaps between the borders of separate pieces of a mesh. JoinVertices first merges
 * border vertices of different pieces that lie within the tolerance, closest pairs first.
 * PutVerticesIntoBorders then splits border bars where a vertex of another piece lies close to
 * their inside, and merges the new vertex into that one. The pieces are found once, before the
 * first merge, and serve both steps.
 */
#include "QORPolyHealCloseGapsOper.h"

#include <algorithm>
#include <tuple>

#include "PolyBarTriangles.h"
#include "PolyDecoMeshEdits.h"
#include "PolyDisjointSets.h"
#include "PolyProjection.h"
#include "QORPolyBarsSpatialPartitionOper.h"

using namespace Poly::Builders;

using Poly::PositionOf;

namespace {

/// A tolerance that brings each vertex together with hundreds of others is a mistake, and no memory holds
/// them.
constexpr std::size_t MostPairs = 1'000'000, MostPairsOfVertex = 100;

}  // namespace

HRESULT QORPolyHealCloseGapsOper::Run() {
  _pieces = Poly::FindPieces(_decorated);
  Borders borders = FindBorders();
  if (borders.piecesAt.empty()) return S_OK;
  const HRESULT result = JoinVertices(std::move(borders));
  // The borders are found anew, as the first merge may have removed vertices and closed some bars.
  return FAILED(result) ? result : PutVerticesIntoBorders(FindBorders());
}

auto QORPolyHealCloseGapsOper::FindBorders() const -> Borders {
  Borders borders;
  double length = 0;
  const Poly::TriangleList corners = Poly::ReadCorners(_mesh);
  const std::vector<bool> isOnBorder = Poly::FindBorderVertices(_mesh, nullptr);
  Poly::BarTriangles(corners, _mesh.GetMaxVertexIndex(), &isOnBorder)
      .ForEachBar([&](int low, int high, auto sides) {
        if (sides.size() != 1) return;
        int bar;
        borders.bars.AddBar(low, high, bar);
        borders.pieceOfBar.push_back(_pieces[sides[0].triangle]);
        for (const int vertex : {low, high}) {
          borders.piecesAt[vertex].push_back(borders.pieceOfBar[bar]);
          borders.box.AddInside(PositionOf(_mesh, vertex));
        }
        length += PositionOf(_mesh, low).DistanceTo(PositionOf(_mesh, high));
      });
  for (auto& [vertex, pieces] : borders.piecesAt) {
    // Both set_union and binary_search need the pieces sorted, and the count in JoinVertices needs
    // them without duplicates.
    std::ranges::sort(pieces);
    pieces.erase(std::unique(pieces.begin(), pieces.end()), pieces.end());
  }
  borders.box.Inflate(_tolerance);
  // The 1 avoids a division by zero when no border is left after the first merge.
  borders.meanLength = length / std::max(borders.bars.GetMaxBarIndex(), 1);
  return borders;
}

HRESULT QORPolyHealCloseGapsOper::JoinVertices(Borders borders) {
  QORPolyBarsSpatialPartitionOper grid(borders.box, 2 * _tolerance);
  grid.Set(&_mesh, nullptr);
  std::vector<std::tuple<double, int, int>> pairs;
  for (const auto& [vertex, pieces] : borders.piecesAt) {
    QORRawCollint near;
    grid.GetVertices(vertex, _tolerance, near);
    for (const int other : near)
      pairs.emplace_back(PositionOf(_mesh, vertex).SquareDistanceTo(PositionOf(_mesh, other)), other, vertex);
    // Added only after its own search, so each pair comes up once and no vertex pairs with itself.
    grid.AddVertex(vertex);
    if (pairs.size() > MostPairs + MostPairsOfVertex * borders.piecesAt.size()) return E_INVALIDARG;
  }
  std::ranges::sort(pairs);

  // No piece may come to one vertex twice: it would lose a side.
  Poly::DisjointSets groups(_mesh.GetMaxVertexIndex() + 1);
  for (const auto& [square, a, b] : pairs) {
    const std::vector<int>&one = borders.piecesAt[groups.Find(a)], &other = borders.piecesAt[groups.Find(b)];
    std::vector<int> both;
    std::ranges::set_union(one, other, std::back_inserter(both));
    // A smaller union means a piece in common: pieces 1, 2 and pieces 2, 3 give 3 instead of 4 and
    // stay apart. Two vertices already in one group drop out the same way.
    if (both.size() < one.size() + other.size()) continue;
    groups.Unite(a, b);
    borders.piecesAt[groups.Find(a)] = std::move(both);
  }
  return _decorated.MergeVertices(groups.FindAll());
}

/// For each vertex the closest border of each other piece, ordered along the borders.
auto QORPolyHealCloseGapsOper::FindSplits(const Borders& borders) const -> std::vector<Split> {
  QORPolyBarsSpatialPartitionOper grid(borders.box, std::max(2 * _tolerance, borders.meanLength));
  grid.AddVerticesAndBars(&_mesh, &borders.bars);
  std::vector<Split> splits;
  for (const auto& [vertex, pieces] : borders.piecesAt) {
    QORRawCollint passing;
    grid.GetBars(vertex, _tolerance, passing);
    std::map<int, std::pair<double, Split>> closest;  // by piece
    for (const int bar : passing) {
      int a, b;
      borders.bars.GetBar(bar, a, b);
      const auto [t, distance] =
          ProjectVertexOnBar(PositionOf(_mesh, vertex), PositionOf(_mesh, a), PositionOf(_mesh, b));
      // Hits at the ends are left out, as a split there would make a half without length. So are
      // borders of the vertex's own pieces.
      if (!(t > 0 && t < 1 && distance < _tolerance) ||
          std::ranges::binary_search(pieces, borders.pieceOfBar[bar]))
        continue;
      const std::pair found(distance, Split{bar, t, vertex});
      auto& best = closest.try_emplace(borders.pieceOfBar[bar], found).first->second;
      if (distance < best.first) best = found;
    }
    for (const auto& entry : closest) splits.push_back(entry.second.second);
  }
  std::ranges::sort(splits);
  return splits;
}

HRESULT QORPolyHealCloseGapsOper::PutVerticesIntoBorders(const Borders& borders) {
  std::vector<int> kept = Poly::GetIdentityMap(_mesh);
  Split last{};
  int start = 0, end = 0;  // of what is left of the last bar
  for (const Split& split : FindSplits(borders)) {
    if (split.bar != last.bar) {
      borders.bars.GetBar(split.bar, start, end);
      last.parameter = 0;
    }
    // Parameters refer to the whole bar, but only its rest is still there. After a split at 0.25,
    // one at 0.5 lies at 0.25 / 0.75, a third of the rest.
    const double t = (split.parameter - last.parameter) / (1 - last.parameter);
    int middle;
    if (const HRESULT result = Poly::SplitWithBars(_decorated, start, end, t, middle); FAILED(result))
      return result;
    // Each split appends one vertex, so the new entry is that of middle, which is to merge into
    // the vertex of the split. The map has to grow in step with the mesh, and the merge waits
    // until the last split is done.
    kept.push_back(split.vertex);
    start = middle;
    last = split;
  }
  return _decorated.MergeVertices(kept);
}
