#include "FacesAroundEdge.h"

#include <algorithm>

#include "QORIPolyMesh.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORRawColl.h"

namespace Poly::Bodies {

namespace {

const QORPolyExactArithmetic Exactly(QORPolyExactArithmetic::Floating);

/// A triangle of one face on a bar of the edge.
struct Wing {
  int use = 0;
  QORMathPoint apex;
  bool isReversed = false;  ///< runs along the bar against the edge
  bool isInSecondHalf = false;
};

QORMathPoint GetPosition(const QORIPolyCurve& curve, int vertex) {
  QORMathPoint position;
  curve.GetVertexPosition(vertex, position);
  return position;
}

/// Returns false unless the face has just one triangle there, with an area.
bool FindWing(const QORPolyEdge::Use& use, int a, int b, const QORMathPoint ends[2], Wing& wing) {
  const auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
  const QORIPolyMesh* const mesh = line ? line->GetSurface()->CastToTriMesh() : nullptr;
  if (!mesh) return false;
  a = line->GetSurfaceVertex(a);
  b = line->GetSurfaceVertex(b);
  QORRawCollint triangles;
  int corners[3];
  if (FAILED(mesh->GetTriangleNeighborsOfBar(a, b, triangles)) || triangles.Size() != 1 ||
      FAILED(mesh->GetTriangle(*triangles.begin(), corners)))
    return false;
  const int first = static_cast<int>(std::find(corners, corners + 3, a) - corners);
  wing.isReversed = corners[(first + 1) % 3] != b;
  mesh->GetVertexPosition(corners[(first + (wing.isReversed ? 1 : 2)) % 3], wing.apex);
  return Exactly.AreColinear(ends[0], ends[1], wing.apex) == 0;
}

/// In the order in which a half-plane meets them that turns around the bar, from the first one on.
void SortAroundBar(std::vector<Wing>& wings, const QORMathPoint ends[2]) {
  const QORMathPoint start = wings.front().apex;
  const auto getNormal = [&](const QORMathPoint& apex) { return (ends[1] - ends[0]) ^ (apex - ends[0]); };
  for (Wing& wing : wings) {
    const int side = Exactly.Orientation3D(ends[0], ends[1], start, wing.apex);
    wing.isInSecondHalf = side < 0 || (side == 0 && getNormal(start) * getNormal(wing.apex) < 0);
  }
  std::ranges::stable_sort(wings, [&](const Wing& a, const Wing& b) {
    if (a.isInSecondHalf != b.isInSecondHalf) return b.isInSecondHalf;
    return Exactly.Orientation3D(ends[0], ends[1], a.apex, b.apex) > 0;
  });
}

/// Looks for a bar on which each face has a triangle, and sorts the uses around it. Returns none if there is
/// no such bar.
std::vector<Wing> FindWings(const QORPolyEdge& edge, std::span<const int> uses) {
  const QORIPolyCurve& curve = *edge.GetUses()[uses.front()].curve;
  for (int a = curve.GetFirstVertex(), b = 0; (b = curve.GetNextVertex(a)) != 0; a = b) {
    const QORMathPoint ends[2] = {GetPosition(curve, a), GetPosition(curve, b)};
    std::vector<Wing> wings(uses.size());
    const auto find = [&](Wing& wing) {
      wing.use = uses[&wing - wings.data()];
      return FindWing(edge.GetUses()[wing.use], a, b, ends, wing);
    };
    if (!std::ranges::all_of(wings, find)) continue;
    SortAroundBar(wings, ends);
    return wings;
  }
  return {};
}

}  // namespace

std::vector<std::pair<int, int>> PairAroundEdge(const QORPolyEdge& edge, std::span<const int> uses) {
  std::vector<std::pair<int, int>> pairs;
  std::vector<Wing> wings = FindWings(edge, uses);
  // Material begins at the back of a reversed triangle and ends at one that is not, as brackets do. What
  // opens near the end of the turn is closed near its start.
  std::vector<int> open, left;
  for (const bool isSecondTurn : {false, true})
    for (Wing& wing : wings) {
      if (wing.use < 0) continue;
      if (wing.isReversed) {
        if (!isSecondTurn) open.push_back(static_cast<int>(&wing - wings.data()));
      } else if (!open.empty()) {
        pairs.emplace_back(std::exchange(wings[open.back()].use, -1), std::exchange(wing.use, -1));
        open.pop_back();
      }
    }
  for (const Wing& wing : wings)
    if (wing.use >= 0) left.push_back(wing.use);
  if (wings.empty()) left.assign(uses.begin(), uses.end());
  for (std::size_t i = 1; i < left.size(); i += 2) pairs.emplace_back(left[i - 1], left[i]);
  return pairs;
}

}  // namespace Poly::Bodies
