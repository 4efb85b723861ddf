/*
 * Finds the triangle that lies directly under a shell, starting from one triangle of it. The seed
 * vertex first slides down over upright triangles until none around it leads lower. Then a
 * vertical ray goes down from the seed through a tree of triangles, in stretches that grow until a
 * highest triangle below is certain or nothing is left. The triangles around the seed are taken
 * out of the candidates, and the line is moved aside by an infinitesimal step, so that it need not
 * be decided what happens at the seed itself. Both entry points share this search and differ only
 * in the tree that supplies the candidates.
 */
#include "PolyOverlayFindTriangleBelow.h"

#include <algorithm>

#include "PolyOverlayCellBVHAttribute.h"
#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlayTriangleState.h"
#include "QORBVHTree.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangleKDTree.h"

namespace PolyOverlay {
namespace {

using Point = QORPolyOverlayExactPoint;

// With a height of 4096 over the bottom of the box, the stretches reach down 1, 8, 64 and 512. The
// next reach of 4096 is no longer less than the height, so the search then goes on without a
// floor.
constexpr double FirstShareOfRay = 1.0 / 4096, GrowthOfRay = 8;

double GetLowestHeight(const ProjectedTriangle& triangle) {
  QORMathPoint a, b, c;
  triangle.face->mesh->GetTrianglePoints(triangle.triangle, a, b, c);
  return std::min({a.z, b.z, c.z});
}

// Rounding keeps the order of coordinates, so a test on the rounded positions loses no triangle.
bool MayMeetRay(const QORPolyMeshImpl& mesh, int triangle, const QORMathPoint& point, double floor) {
  QORMathPoint a, b, c;
  return SUCCEEDED(mesh.GetTrianglePoints(triangle, a, b, c)) && IsInTriangleBox2D(point, a, b, c) &&
         point.z >= std::min({a.z, b.z, c.z}) && floor <= std::max({a.z, b.z, c.z});
}

/// Any sense of moving the line gives a right answer. Under the seed's own triangles it meets the next shell
/// of a regular stack at once, where otherwise it could pass by all of them.
VerticalLine MakeLineUnderFan(const CoTipIterator& fan) {
  // Only the signs of the sum matter: an inwards vector of (-3, 2) moves the line by (-1, 1), and
  // a zero counts as positive. The fan must not be empty, because its first triangle supplies the
  // point.
  QORMathVector inwards;
  for (const OrientedTriangle& around : fan)
    for (const int corner : {1, 2}) inwards += around.GetPosition(corner) - around.GetPosition(0);
  return {fan[0].GetExactPosition(0), inwards.x < 0 ? -1 : 1, inwards.y < 0 ? -1 : 1};
}

/// Takes the triangles around the seed out of the candidates. Returns false if another one touches the seed.
bool RemoveFan(std::vector<ProjectedTriangle>& candidates, const KeySet<Triangle>& fan, const Point& seed) {
  std::erase_if(candidates,
                [&](const auto& other) { return fan.Contains(Triangle(other.face, other.triangle)); });
  return std::none_of(candidates.begin(), candidates.end(),
                      [&](const auto& other) { return other.Contains(seed); });
}

/// Finds the highest candidate below the line's point, or null. Fails when another one lies on it.
HRESULT FindHighest(const std::vector<ProjectedTriangle>& candidates, const VerticalLine& line,
                    const ProjectedTriangle*& highest) {
  highest = nullptr;
  bool tied = false;
  for (const ProjectedTriangle& candidate : candidates) {
    if (!candidate.IsMetBy(line) || candidate.GetHeightSign(line.point) <= 0) continue;
    const int order = highest ? CompareHeights(candidate, *highest) : 1;
    if (order > 0) highest = &candidate;
    // A higher candidate clears an earlier tie: heights 3, 3, 5 end without one, while 3, 5, 5 end
    // with one.
    if (order >= 0) tied = order == 0;
  }
  return tied ? E_FAIL : S_OK;
}

}  // namespace

// Unless told otherwise, the slide stops nowhere, and the triangles in play are the ones that
// count, both for the slide and as candidates.
FindTriangleBelow::FindTriangleBelow()
    : _stopsAt([](QORPolyOverlayFace*, int) { return false; }),
      _accepts([](QORPolyOverlayFace* face, int triangle) { return IsInPlay(face, triangle); }) {}

// Moves the seed to a lower corner as long as an accepted triangle around it stands upright, that
// is, has no area seen from above. On S_OK, face and triangle name a triangle that has the seed as
// a corner. S_FALSE means that the slide came upon a triangle at which it has to stop.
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
      // Corner 0 is the seed, so this triangle leads no lower.
      if (lowest == 0) continue;
      // A step to a corner at the same place would gain no height, and the slide could go round
      // forever.
      if (ImplicitArePointsEqual3D(corners[0], corners[lowest])) return E_FAIL;
      if (ImplicitOrientationXY(corners[0], corners[1], corners[2]) != 0) continue;
      face = around.face;
      triangle = around.triangle;
      seedVertex = around.vertex[lowest];
      moved = true;
      // The iterator still walks around the old seed, so the walk must begin again around the new
      // one.
      break;
    }
  }
  return S_OK;
}

void FindTriangleBelow::AddCandidate(QORPolyOverlayFace* face, int triangle, const QORMathPoint& point,
                                     double floor, std::vector<ProjectedTriangle>& candidates) const {
  if (!face || !MayMeetRay(*face->mesh, triangle, point, floor)) return;
  if (_accepts(face, triangle)) candidates.emplace_back(face, triangle);
}

HRESULT FindTriangleBelow::FindCandidates(const QORBVHTree& faceTree, const QORMathPoint& point, double floor,
                                          std::vector<ProjectedTriangle>& candidates) const {
  candidates.clear();
  // Walks the tree with a stack of its own instead of recursion. A box whose top is under the
  // floor is dropped with all that it holds.
  const VerticalRay ray = {.origin = point, .hasSlack = true};
  std::vector<const QORBVHNodeConst*> open;
  if (faceTree.GetRoot()) open.push_back(faceTree.GetRoot());
  while (!open.empty()) {
    const QORBVHNodeConst& node = *open.back();
    open.pop_back();
    if (node.GetBox().high[2] < floor || !ray.MayMeet(node)) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) open.push_back(&child);
    if (!node.IsLeaf()) continue;
    // The items of a leaf carry only triangle numbers; the face they belong to comes from the
    // leaf.
    QORPolyOverlayFace* const face = CellBVHAttribute::GetOverlayFace(node);
    for (const QORBVHItem& item : faceTree.GetItems(node))
      AddCandidate(face, item.number, point, floor, candidates);
  }
  return S_OK;
}

HRESULT FindTriangleBelow::FindCandidates(const QORPolyOverlayTriangleKDTree& tree, const QORMathPoint& point,
                                          double floor, std::vector<ProjectedTriangle>& candidates) const {
  candidates.clear();
  thread_local QORPolyOverlayTriangleKDTree::Candidates near;
  // The stretch is handed over as a triangle with two equal corners, which is just the segment
  // from the point down to the floor.
  const QORMathPoint stretch[3] = {point, point, {point.x, point.y, floor}};
  // Without a floor there is no lower end to build such a segment from, hence the other query.
  const HRESULT code =
      floor == NoFloor ? tree.FindCandidatesBelow(point, near) : tree.FindCandidates(stretch, 0, -1, near);
  for (const Triangle& key : near.keys)
    AddCandidate(tree.GetOverlay().GetFace(key.cellId), key.triangle, point, floor, candidates);
  return code;
}

// The ray is followed in growing stretches, so that a seed on top of many shells pays only for the
// nearest.
template <class Tree>
HRESULT FindTriangleBelow::Search(const Tree& tree, QORPolyOverlayFace*& face, int& triangle, int& seedVertex,
                                  QORPolyOverlayFace*& faceBelow, int& triangleBelow,
                                  int& orientationBelow) const {
  faceBelow = nullptr;
  seedVertex = triangleBelow = orientationBelow = 0;
  // S_FALSE leaves here too, so a caller must tell it from S_OK, which with a null faceBelow means
  // that nothing lies below.
  if (const HRESULT code = SlideDown(face, triangle, seedVertex); code != S_OK) return code;

  const CoTipIterator fan(face, seedVertex);
  KeySet<Triangle> keysOfFan;
  for (const OrientedTriangle& around : fan) keysOfFan.Insert(around.GetKey());
  const VerticalLine line = MakeLineUnderFan(fan);

  const QORMathPoint position = GetCellVertexPosition(face, seedVertex);
  // The height over the bottom of the overlay's box is the longest way that the ray can need. A
  // seed on the bottom has a height of 0 and is searched without a floor at once.
  const double height = position.z - face->GetOverlay().GetBox().GetLow().z;
  double reach = height * FirstShareOfRay;
  std::vector<ProjectedTriangle> candidates;
  for (double floor = reach > 0 ? position.z - reach : NoFloor;;) {
    const ProjectedTriangle* below = nullptr;
    if (const HRESULT code = FindCandidates(tree, position, floor, candidates); FAILED(code)) return code;
    if (!RemoveFan(candidates, keysOfFan, line.point)) return E_FAIL;
    const HRESULT code = FindHighest(candidates, line, below);
    // A triangle that dips under the floor may be met by the ray down there, while another
    // triangle between the two was not collected. The floor therefore goes down to its lowest
    // corner and the search is repeated, before any tie is judged.
    if (below && GetLowestHeight(*below) < floor) {
      floor = GetLowestHeight(*below);  // the ray may meet it only beyond the stretch, after another one
    } else if (below) {
      // Now all that could lie higher has been collected, so a tie is real and leaves no single
      // answer.
      if (FAILED(code)) return code;
      faceBelow = below->face;
      triangleBelow = below->triangle;
      orientationBelow = below->orientation;
      return S_OK;
    } else {
      // The whole ray was searched and met nothing, which is a success with a null face.
      if (floor == NoFloor) return S_OK;
      reach *= GrowthOfRay;
      floor = reach < height ? position.z - reach : NoFloor;
    }
  }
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
