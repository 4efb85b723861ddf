/*
 * Recovers the triangles that already span a hole's cycle, and looks up which of them lie near a
 * proposed new fill. The first part floods from a triangle on the cycle across shared bars and
 * stops at the cycle itself; the second puts the resulting patch into a search tree and hands out
 * the fill's triangles one after another for comparison.
 */
#include "PolyOverlayCurrentFill.h"

#include <algorithm>
#include <limits>
#include <optional>

#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

/// The direction in which a triangle leaves the bar with which it begins.
QORMathVector GetWayFromBar(const OrientedTriangle& triangle) {
  const QORMathPoint start = triangle.GetPosition(0);
  const QORMathVector bar = triangle.GetPosition(1) - start, way = triangle.GetPosition(2) - start;
  // Takes away the part of the way that runs along the bar. For a bar (2,0,0) and a way (1,3,0)
  // that is half the bar, which leaves (0,3,0). The lower bound avoids a division by zero if the
  // bar has no length.
  return (way - bar * (way * bar / std::max(bar.SquareNorm(), std::numeric_limits<double>::min())))
      .Normalized();
}

/// Returns the triangle on the other side of a bar. Where several sheets cross, that is the one which goes on
/// most straight.
std::optional<Triangle> FindNextInSheet(QORPolyOverlayFace* face, int triangle, int from, int to) {
  std::vector<OrientedTriangle> others;
  QORMathVector way;
  for (const OrientedTriangle& around : EdgeOrbit(face, from, to)) {
    if (!IsInPlay(around.face, around.triangle) || !IsPermanentRef(around.face, around.triangle)) continue;
    // The triangle itself turns up in the orbit as well, and is taken from there so that its way
    // is measured from the same bar as the others.
    if (around.face == face && around.triangle == triangle)
      way = GetWayFromBar(around);
    else
      others.push_back(around);
  }
  if (others.empty()) return std::nullopt;
  // Ways point away from the bar, so a sheet that goes straight on has a product near -1 and one
  // folded back has a product near 1. The smallest wins.
  return std::ranges::min(others, {},
                          [&](const OrientedTriangle& other) {
                            return others.size() == 1 ? 0 : GetWayFromBar(other) * way;
                          })
      .GetKey();
}

}  // namespace

HRESULT GetCurrentManifoldFill(const QORPolyBodyOverlay& overlay, const HoleCycle& cycle,
                               KeySet<Triangle>& triangles, double& area, double maxArea) {
  triangles.RemoveAll();
  area = 0;
  TipPairSet border;
  for (std::size_t i = 0; i < cycle.size(); ++i) {
    const Tip &from = cycle[i], &to = cycle[(i + 1) % cycle.size()];
    // Pairs are stored in order of their tips, so a bar is recognised in whichever direction a
    // triangle runs along it.
    border.insert(std::minmax(from, to));
    // One seed suffices: the first bar of the cycle with a unique triangle supplies it. Without
    // any, the result stays empty.
    if (Triangle seed; triangles.IsEmpty() && GetUniqueTriangle(overlay, from, to, seed))
      triangles.Insert(seed);
  }

  KeySet<Tip> reached;
  // The set is also the queue: triangles inserted below are visited later in this loop, and one
  // that is already in it is not visited twice. The area limit stops a flood that has escaped past
  // the cycle.
  for (unsigned i = 0; i < triangles.Size() && area < maxArea; ++i) {
    const Triangle key = triangles[i];
    QORPolyOverlayFace* const face = overlay.GetFace(key.cellId);
    int vertices[3];
    Tip tips[3];
    GetTriangleVertices(face, key.triangle, vertices);
    GetTrianglePermanentRefKeys(face, key.triangle, tips);
    area += GetTriangleArea(face, key.triangle);
    for (int side = 0; side < 3; ++side) {
      const int next = (side + 1) % 3;
      reached.Insert(tips[side]);
      if (border.contains(std::minmax(tips[side], tips[next]))) continue;
      if (const auto across = FindNextInSheet(face, key.triangle, vertices[side], vertices[next]))
        triangles.Insert(*across);
    }
  }
  // A patch that is too large or misses a tip of the cycle is no fill. The caller learns this from
  // the empty set, not from the code, and the area keeps what was summed up so far.
  if (area >= maxArea ||
      !std::all_of(cycle.begin(), cycle.end(), [&](const Tip& tip) { return reached.Contains(tip); }))
    triangles.RemoveAll();
  return S_OK;
}

MeshPatchOverlapQuery::MeshPatchOverlapQuery(const QORPolyBodyOverlay& overlay, const QORIPolyMesh& fill,
                                             const KeySet<Triangle>& patch)
    : _fill(fill), _patch(patch), _tree([&overlay](const Triangle& key, QORMathPoint corners[3]) {
        return FAILED(GetTrianglePositions(overlay, key, corners)) ? -1 : 0;
      }) {
  // Sorting makes the order in the tree depend on the keys alone, not on the order in which the
  // flood found them.
  std::vector<Triangle> keys(patch.begin(), patch.end());
  std::sort(keys.begin(), keys.end());
  _tree.Build(std::move(keys));
}

bool MeshPatchOverlapQuery::IsDone() const { return _nbOffered == _fill.GetNbTriangles(); }

HRESULT MeshPatchOverlapQuery::Next(QORMathPoint corners[3]) {
  // The counter is raised before the call, as the triangles of the fill are numbered from 1 up to
  // their count.
  return IsDone() ? S_FALSE : _fill.GetTrianglePoints(++_nbOffered, corners[0], corners[1], corners[2]);
}

HRESULT MeshPatchOverlapQuery::GetElementsInRange(const QORMathPoint triangle[3], double range,
                                                  KeySet<Triangle>& found) const {
  PieceTree::Found near;
  _tree.GetPieces().FindNear(triangle, range, AllGroups, near);
  // Adds to what the caller has already found; the set is not cleared.
  for (const int item : near.items) found.Insert(_tree.GetKey(item));
  return S_OK;
}

}  // namespace PolyOverlay
