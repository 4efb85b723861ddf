#include "PolyOverlayFindTriangleBelow.h"

#include <algorithm>

#include "PolyOverlayCellBVHAttribute.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlaySeeding.h"
#include "PolyOverlayTriangleState.h"
#include "QORBVHTree.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangleKDTree.h"

namespace PolyOverlay {
namespace {

using Point = QORPolyOverlayExactPoint;

/// Takes the triangles around the seed out of the candidates. Returns false if another one touches the seed.
bool RemoveFan(std::vector<ProjectedTriangle>& candidates, QORPolyOverlayFace* face, int seedVertex) {
  KeySet<Triangle> fan;
  for (const OrientedTriangle& around : CoTipIterator(face, seedVertex)) fan.Insert(around.GetKey());
  std::erase_if(candidates,
                [&](const auto& other) { return fan.Contains(Triangle(other.face, other.triangle)); });
  const Point seed = GetVertexHandle(face, seedVertex);
  return std::none_of(candidates.begin(), candidates.end(),
                      [&](const auto& other) { return other.Contains(seed); });
}

/// Finds the highest candidate below the seed, or null. Fails when another one lies on it.
HRESULT FindHighest(const std::vector<ProjectedTriangle>& candidates, const Point& seed,
                    const ProjectedTriangle*& highest) {
  highest = nullptr;
  bool tied = false;
  for (const ProjectedTriangle& candidate : candidates) {
    if (!candidate.IsMetByLineThrough(seed) || candidate.GetHeightSign(seed) <= 0) continue;
    const int order = highest ? CompareHeights(candidate, *highest) : 1;
    if (order > 0) highest = &candidate;
    if (order >= 0) tied = order == 0;
  }
  return tied ? E_FAIL : S_OK;
}

}  // namespace

FindTriangleBelow::FindTriangleBelow()
    : _stopsAt([](QORPolyOverlayFace*, int) { return false; }),
      _accepts([](QORPolyOverlayFace* face, int triangle) { return !IsTriangleKept(face, triangle); }) {}

HRESULT FindTriangleBelow::SlideDown(QORPolyOverlayFace*& face, int& triangle, int& seedVertex) const {
  if (!face || !face->mesh->IsTriangle(triangle)) return E_FAIL;
  const int lowestOfStart = ImplicitLowestCornerZYX(ProjectedTriangle(face, triangle).corner);
  seedVertex = OrientedTriangle(face, triangle, 0).vertex[lowestOfStart];

  for (bool moved = true; moved;) {
    moved = false;
    for (const OrientedTriangle& around : CoTipIterator(face, seedVertex)) {
      if (!_accepts(around.face, around.triangle)) continue;
      if (_stopsAt(around.face, around.triangle)) return S_FALSE;
      const Point corners[3] = {around.GetExactPosition(0), around.GetExactPosition(1),
                                around.GetExactPosition(2)};
      const int lowest = ImplicitLowestCornerZYX(corners);
      if (lowest == 0) continue;
      if (ImplicitArePointsEqual3D(corners[0], corners[lowest])) return E_FAIL;
      if (ImplicitOrientationXY(corners[0], corners[1], corners[2]) != 0) continue;
      face = around.face;
      triangle = around.triangle;
      seedVertex = around.vertex[lowest];
      moved = true;
      break;
    }
  }
  return S_OK;
}

// Rounding keeps the order of coordinates, so a test on the rounded positions loses no triangle.
void FindTriangleBelow::AddCandidate(QORPolyOverlayFace* face, int triangle, const QORMathPoint& point,
                                     std::vector<ProjectedTriangle>& candidates) const {
  QORMathPoint a, b, c;
  if (!face || FAILED(face->mesh->GetTrianglePoints(triangle, a, b, c))) return;
  if (!IsInTriangleBox2D(point, a, b, c) || point.z < std::min({a.z, b.z, c.z})) return;
  if (!IsTriangleKept(face, triangle) && _accepts(face, triangle)) candidates.emplace_back(face, triangle);
}

std::vector<ProjectedTriangle> FindTriangleBelow::FindCandidates(const QORBVHTree& faceTree,
                                                                 const QORMathPoint& point) const {
  std::vector<ProjectedTriangle> candidates;
  const VerticalRay ray = {.origin = point, .hasSlack = true};
  std::vector<const QORBVHNodeConst*> open;
  if (faceTree.GetRoot()) open.push_back(faceTree.GetRoot());
  while (!open.empty()) {
    const QORBVHNodeConst& node = *open.back();
    open.pop_back();
    if (!ray.MayMeet(node)) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) open.push_back(&child);
    if (!node.IsLeaf()) continue;
    QORPolyOverlayFace* const face = CellBVHAttribute::GetOverlayFace(node);
    for (const QORBVHItem& item : faceTree.GetItems(node)) AddCandidate(face, item.number, point, candidates);
  }
  return candidates;
}

std::vector<ProjectedTriangle> FindTriangleBelow::FindCandidates(const QORPolyOverlayTriangleKDTree& tree,
                                                                 const QORMathPoint& point) const {
  QORPolyOverlayTriangleKDTree::Candidates near;
  tree.FindCandidatesBelow(point, near);
  std::vector<ProjectedTriangle> candidates;
  for (const Triangle& key : near.keys)
    AddCandidate(tree.GetOverlay().GetFace(key.cellId), key.triangle, point, candidates);
  return candidates;
}

template <class Tree>
HRESULT FindTriangleBelow::Search(const Tree& tree, QORPolyOverlayFace*& face, int& triangle, int& seedVertex,
                                  QORPolyOverlayFace*& faceBelow, int& triangleBelow,
                                  int& orientationBelow) const {
  faceBelow = nullptr;
  seedVertex = triangleBelow = orientationBelow = 0;
  if (const HRESULT code = SlideDown(face, triangle, seedVertex); code != S_OK) return code;

  std::vector<ProjectedTriangle> candidates = FindCandidates(tree, GetCellVertexPosition(face, seedVertex));
  const ProjectedTriangle* below = nullptr;
  if (!RemoveFan(candidates, face, seedVertex)) return E_FAIL;
  if (FAILED(FindHighest(candidates, GetVertexHandle(face, seedVertex), below))) return E_FAIL;
  if (below) {
    faceBelow = below->face;
    triangleBelow = below->triangle;
    orientationBelow = below->orientation;
  }
  return S_OK;
}

HRESULT FindTriangleBelow::Run(const QORBVHTree& faceTree, QORPolyOverlayFace*& face, int& triangle,
                               int& seedVertex, QORPolyOverlayFace*& faceBelow, int& triangleBelow,
                               int& orientationBelow) const {
  return Search(faceTree, face, triangle, seedVertex, faceBelow, triangleBelow, orientationBelow);
}

// FindTriangleBelowPoint would decide at a vertex from the fan that the records know, and so take the wrong
// shell where two shells of one operand touch. The line that is moved aside needs no fan.
HRESULT FindTriangleBelow::FindSeedVertexAndTriangleBelow(const QORPolyOverlayTriangleKDTree& tree,
                                                          QORPolyOverlayFace*& face, int& triangle,
                                                          int& seedVertex, QORPolyOverlayFace*& faceBelow,
                                                          int& triangleBelow, int& orientationBelow) const {
  return Search(tree, face, triangle, seedVertex, faceBelow, triangleBelow, orientationBelow);
}

}  // namespace PolyOverlay
