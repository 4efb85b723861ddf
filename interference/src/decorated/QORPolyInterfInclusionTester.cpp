/*
 * Decides whether one of two bodies lies inside the other by testing single points of one against
 * the other. SetBodies starts a pair, contacts and intersections are then recorded in the shared
 * state, and ComputeInclusion reads that state last. For each direction it picks one point per
 * group of connected faces, away from the other body's surface, and casts rays from it. Bodies
 * that intersect are reported as not included, without a test.
 */
#include "QORPolyInterfInclusionTester.h"

#include <algorithm>

#include "BodyNodes.h"
#include "NormalClusters.h"
#include "QORPolyBVProperties.h"
#include "QORPolyBodyInclusion.h"
#include "QORPolyInterfDecoratedTree.h"
#include "QORPolyInterfFaceGroups.h"
#include "QORPolyInterferenceDecoratedMesh.h"

using namespace Poly::Interferences;
using Warning = QORPolyInterferenceWarning;

namespace {

/// Whether a point of the world is so close to the body's surface that rounding would choose its side.
bool IsOnSurface(const QORPolyInterfDecoratedPolyBody& body, const QORMathPoint& point) {
  // Of the largest coordinate that a change of frames meets; more than the rays take for the surface's
  // thickness.
  constexpr double RelativeRounding = 1e-13;
  QORMathTransformation toTree;
  // Without an inverse the point counts as off the surface, and the caller goes on to use it.
  if (FAILED(body.GetTreeTransformation().ComputeInverse(toTree))) return false;
  const QORMathPoint inTree = toTree * point;
  const QORBVHNodeConst& node = body.GetCorrespondingNode();
  const double radius = QORPolyBVProperties::GetRadius(*node.GetBoundingVolume());
  // The offset counts as well as the point: with an offset of 1e6 the rounding is 1e-7, even if
  // the point lands near the tree's origin.
  const double rounding = RelativeRounding * std::max(inTree.ToVector().Norm(), toTree.GetVector().Norm());
  return IsNearSurface(node, inTree, std::max(radius * body.GetTolerance().GetRelativeFactor(), rounding));
}

}  // namespace

// Contacts of the previous pair are dropped first. The bodies are kept as plain pointers and must
// outlive the test.
void QORPolyInterfInclusionTester::SetBodies(QORPolyInterfDecoratedPolyBody& first,
                                             QORPolyInterfDecoratedPolyBody& second) {
  Clear();
  _bodies[0] = &first;
  _bodies[1] = &second;
}

void QORPolyInterfInclusionTester::Clear() {
  _intersect = false;
  for (int side = 0; side < 2; ++side) {
    _bodies[side] = nullptr;
    _touched[side].RemoveAll();
  }
}

// Fails without bodies, with an empty body or when neither has faces. A recorded intersection is a
// success with nothing inside.
HRESULT QORPolyInterfInclusionTester::ComputeInclusion(Inclusion& inclusion) {
  inclusion = {};
  if (!_bodies[0]) return E_FAIL;
  if (_intersect) return S_OK;
  if (_bodies[0]->IsEmpty() || _bodies[1]->IsEmpty() ||
      (_bodies[0]->HasNoFaces() && _bodies[1]->HasNoFaces()))
    return E_FAIL;

  bool isTested = false;
  HRESULT result = TestBodyInBody(0, inclusion, isTested);
  // A surfacic first body cannot contain the second, so the other direction could add nothing but
  // a warning.
  if (inclusion.isInside[0] && _bodies[0]->IsSurfacic()) return S_OK;
  // The second direction runs even if the first has failed, as its result may still be filled in.
  result = FirstFailure(result, TestBodyInBody(1, inclusion, isTested));
  // If a point was tested in either direction, the answer stands. What follows is only for pairs
  // where no usable point was found at all.
  if (FAILED(result) || isTested) return result;

  // Two solids that touch each other with all of their triangles are the same.
  for (int side = 0; side < 2; ++side)
    if (_bodies[side]->IsSurfacic() || inclusion.asContainer[side] != Warning::NoWarning) return S_OK;
  inclusion.isInside[0] = inclusion.isInside[1] = true;
  return S_OK;
}

// Tests the body at side against the other one as container. A failing ray test returns before
// isPartial and isInside are written, while isTested is already set.
HRESULT QORPolyInterfInclusionTester::TestBodyInBody(int side, Inclusion& inclusion, bool& isTested) {
  const QORPolyInterfDecoratedPolyBody& container = *_bodies[1 - side];
  if (container.IsSurfacic()) {
    if (_options.warnsOfSurfacic) inclusion.asContainer[1 - side] = Warning::SurfacicContainer;
    return S_OK;
  }
  const bool isOpen = _options.checksWaterTightness && !container.IsClosed();
  if (isOpen) inclusion.asContainer[1 - side] = Warning::OpenContainer;
  // An open container is warned of in any case, but is only looked into on request, and then with
  // two rays instead of one.
  if (isOpen && !_options.looksInsideOpenObjects) return S_OK;

  QORPolyInterfFaceGroups groups;
  // If the groups are not built, all faces share group 0 and a single point decides for the whole
  // body.
  if (_options.isComplete) groups.Build(*_bodies[side]->GetPolyBody());
  bool isAnyInside = false, isAnyOutside = false;
  for (const std::optional<QORMathPoint>& point : FindTestPoints(side, groups)) {
    // A group without a point lies on the container's surface, which is not inside.
    isAnyOutside |= !point;
    if (!point) continue;
    isTested = true;
    const HRESULT inside = IsPointInside(container, *point, isOpen ? 2 : 1);
    if (FAILED(inside)) return inside;
    (inside == S_OK ? isAnyInside : isAnyOutside) = true;
    // Both flags are set, so further points could not change the result.
    if (isAnyInside && isAnyOutside) break;
  }
  // With one group inside and one outside, isPartial is set and isInside is not. A body that is
  // wholly inside sets both.
  inclusion.isPartial |= isAnyInside;
  inclusion.isInside[side] = isAnyInside && !isAnyOutside;
  return S_OK;
}

// Gives one entry per group, left empty where no point was found. The second search fills only the
// gaps of the first, and needs a closed body because its points lie within the solid.
QORPolyInterfInclusionTester::TestPoints QORPolyInterfInclusionTester::FindTestPoints(
    int side, const QORPolyInterfFaceGroups& groups) {
  TestPoints points(groups.GetNbGroups());
  int nbMissing = groups.GetNbGroups();
  // The leaves are taken in the order of the tree, so that the points do not depend on what is cached.
  const auto search = [&](const auto& findPoint) {
    ForEachLeaf(_bodies[side]->GetCorrespondingNode(), [&](const QORBVHNodeConst& leaf) {
      const QORPolyFace* const face = GetOwnerFace(leaf);
      if (!face || points[groups.GetGroup(*face)]) return true;
      points[groups.GetGroup(*face)] = findPoint(leaf);
      if (points[groups.GetGroup(*face)]) --nbMissing;
      // Ends the walk as soon as the last group has its point.
      return nbMissing > 0;
    });
  };
  search([&](const QORBVHNodeConst& leaf) { return FindTestPoint(side, leaf); });
  if (nbMissing > 0 && _bodies[side]->IsClosed())
    search([&](const QORBVHNodeConst& leaf) { return FindInnerTestPoint(side, leaf); });
  return points;
}

// Gives a point of the leaf's surface that is clear of the other body, or nothing if the leaf has
// no mesh or all its triangles touch.
std::optional<QORMathPoint> QORPolyInterfInclusionTester::FindTestPoint(int side,
                                                                        const QORBVHNodeConst& leaf) const {
  QORPolyInterferenceDecoratedSurface* const surface = _bodies[side]->GetCorrespondingSurface(leaf);
  if (!surface || !surface->CastAsDecoMesh()) return {};
  QORPolyInterferenceDecoratedMesh& mesh = *surface->CastAsDecoMesh();
  for (const QORPolyInterfDecoratedTriangle& triangle : mesh.GetTriangles()) {
    // Touching triangles are known by address, so they must be the same objects as when the
    // contact was recorded.
    if (_touched[side].Contains(&triangle)) continue;
    // Walls that are flush may miss each other by rounding, and then nobody has recorded them as touching.
    const std::array<QORMathPoint, 3> corners = mesh.GetCorners(triangle);
    // The centre is tried because a corner may lie on the other body while the rest of the
    // triangle does not. Corners (0,0,0), (3,0,0) and (0,3,0) give (1,1,0).
    for (const QORMathPoint& point : {corners[0], (corners[0] + corners[1] + corners[2]) * (1.0 / 3)})
      if (!IsOnSurface(*_bodies[1 - side], point)) return point;
  }
  return {};
}

std::optional<QORMathPoint> QORPolyInterfInclusionTester::FindInnerTestPoint(int side,
                                                                             const QORBVHNodeConst& leaf) {
  QORPolyInterfDecoratedPolyBody& body = *_bodies[side];
  QORPolyInterferenceDecoratedSurface* const surface = body.GetCorrespondingSurface(leaf);
  if (!surface || !surface->CastAsDecoMesh()) return {};
  // The other body may reach in by both accuracies and still only touch; and a point that is within rounding
  // of its surface would count as inside.
  double accuracy = 0.0;
  for (const QORPolyInterfDecoratedPolyBody* const each : _bodies) {
    const double rounding = each->GetTree().GetRadius() * body.GetTolerance().GetRelativeFactor();
    accuracy = std::max({accuracy, each->GetAccuracy(), rounding});
  }
  QORPolyInterferenceDecoratedMesh& mesh = *surface->CastAsDecoMesh();
  for (const QORPolyInterfDecoratedTriangle& triangle : mesh.GetTriangles()) {
    const std::array<QORMathPoint, 3> corners = mesh.GetCorners(triangle);
    const QORMathVector normal = GetUnitNormal(corners.data());
    // Twice the larger accuracy covers the sum of both: 0.1 and 0.2 may overlap by 0.3, and the
    // step is 0.4.
    const QORMathPoint point = (corners[0] + corners[1] + corners[2]) * (1.0 / 3) - normal * (2 * accuracy);
    // The step could pass through a thin wall, so the point must prove to be inside its own body.
    if (normal != QORMathVector() && IsPointInside(body, point, 1) == S_OK) return point;
  }
  return {};
}

// S_OK means inside and S_FALSE outside. Both are successes, so callers must compare with S_OK.
HRESULT QORPolyInterfInclusionTester::IsPointInside(const QORPolyInterfDecoratedPolyBody& body,
                                                    const QORMathPoint& point, int nbRays) {
  QORMathTransformation toTree;
  if (const HRESULT result = body.GetTreeTransformation().ComputeInverse(toTree); FAILED(result))
    return result;
  // Spares the rays for points outside the box, which is in the tree's frame, unlike the point.
  if (!QORMathBox(body.GetCorrespondingNode().GetBox()).IsContaining(toTree * point)) return S_FALSE;
  QORPolyBodyInclusion inclusion(body.GetTolerance());
  // The iterator is shared by all queries and must be set to this body before each one.
  _iterator.SetPolyBodyAdditionalInfo(body);
  inclusion.SetFaceIterator(&_iterator);
  return inclusion.IsPointInsidePolyBody(point, nullptr, &body.GetPosition(), nbRays);
}
