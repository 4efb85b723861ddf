/*
 * Decides what happens to faces that have not been flagged as reached, one connected component at
 * a time. Marks left on the faces are asked first. If there are none, a ray is shot down from a
 * triangle of the component, and the classifier judges by the triangle it meets below. Where that
 * triangle belongs to an undecided component of the same operand, that one is decided first. A
 * settled component gets its flags on all faces and, if kept, goes to the builder with a signed
 * value. The flags are the shared state that keeps a component from being handled twice.
 */
#include "PolyOverlayComponentClassifiers.h"

#include <algorithm>
#include <vector>

#include "PolyComparePoints.h"
#include "PolyOverlayCellBVHAttribute.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayFaceWalks.h"
#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyBoolean.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

bool IsUnreached(QORPolyOverlayFace* face) { return !(face->flags & QORPolyOverlayFace::Reached); }

/// +1 when the vertex of `face` lies on the side of the triangle's normal.
int GetSideOfVertex(const QORPolyOverlayFace* face, int vertex, const QORPolyOverlayFace* other,
                    int triangle) {
  QORMathPoint a, b, c;
  other->mesh->GetTrianglePoints(triangle, a, b, c);
  return QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)
      .Orientation3D(a, b, c, GetCellVertexPosition(face, vertex));
}

// Zero without tolerant mode, so that the distance tests built on this react to exact contact
// alone.
double GetToleranceAt(const QORPolyOverlayFace& face) {
  const QORPolyBodyOverlayOptions& options = face.GetOverlay().GetOptions();
  return options.DoTolerant() ? options.GetOverlayingTolerance() : 0;
}

HRESULT FailOnShells(const QORPolyBodyOverlay& overlay) {
  overlay.ReportError(QORPolyBodyOverlayDiagnosis::eDetectionContacts_Shells);
  return E_FAIL;
}

// Flags the faces even if the component is dropped or there is no builder, because the flags are
// what stops `ClassifyAll` from taking up the same component again through another of its faces.
HRESULT Settle(const FaceSet& component, QORPolyOverlayBodyBuilder* builder, bool isKept, int value) {
  for (QORPolyOverlayFace* face : component) {
    face->flags |= QORPolyOverlayFace::Reached | QORPolyOverlayFace::Visited;
    if (const HRESULT code = isKept && builder ? AddWholeFace(*builder, face, value) : S_OK; FAILED(code))
      return code;
  }
  return S_OK;
}

/// Tries one triangle after the other until its ray starts clear of the other faces. The faces of `ignored`
/// are not met. The ray starts at the lowest corner. One that lies on the other operand may have come to its
/// wrong side, and is taken only if there is no better one: a surface that rests on a solid would count as
/// lying inside.
bool FindProbe(const QORBVHTree& tree, const FaceSet& component, const FaceSet& ignored,
               ComponentProbe& probe) {
  // The filter captures `ignored` by reference, so the set must stay unchanged while the search
  // runs.
  FindTriangleBelow search;
  search.SetFilter([&](QORPolyOverlayFace* face, int triangle) {
    return IsInPlay(face, triangle) && !ignored.Contains(face);
  });
  const auto isClear = [&](const QORPolyOverlayFace* face, int triangle) {
    QORMathPoint corners[3];
    face->mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
    const QORMathPoint& lowest = *std::ranges::min_element(
        corners,
        [](const QORMathPoint& p, const QORMathPoint& q) { return Poly::CompareBelowAbove(p, q) < 0; });
    // Hiding the face's own operand keeps the triangle and its neighbours, which touch the corner
    // at distance 0, from counting as an obstacle.
    return !FindNearestTriangle(tree, face->operand, lowest, GetToleranceAt(*face)).first;
  };
  // The first pass insists on a clear corner, the second takes what is left. `Shoot` may end on
  // another face than the one it was given, so a hit counts only if its face is still in this
  // component.
  for (const bool mustBeClear : {true, false})
    for (QORPolyOverlayFace* face : component)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        if ((!mustBeClear || isClear(face, triangle)) && probe.Shoot(search, tree, face, triangle) &&
            component.Contains(probe.face))
          return true;
  return false;
}

/// Decides about the component of a face, and first about those below it on which that depends.
HRESULT ClassifyComponents(QORPolyOverlayFace* start, Poly::FunctionRef<const QORBVHTree*()> getTree,
                           QORPolyOverlayBodyBuilder* builder, const ComponentClassifier& classifier) {
  // Only a component of the same operand has to be decided first. Two of these can each lie below the other,
  // so rays pass through those that wait.
  FaceSet waiting, component;
  // A face stays on the stack while the component below it is decided, then comes up again and
  // shoots anew. Components already in `waiting` are invisible to the rays, so none is pushed a
  // second time and the loop ends.
  for (std::vector<QORPolyOverlayFace*> stack{start}; !stack.empty();) {
    QORPolyOverlayFace* const face = stack.back();
    HRESULT code = ClassifyComponentByMarks(builder, face, classifier);
    // S_FALSE is a success code that `FAILED` does not catch, so it has to be tested by itself: it
    // says that no marks were found and a ray is needed.
    if (code == S_FALSE) {
      CollectConnectedFaces(face, component, IsUnreached);
      // The component's own faces go in as well, so its ray cannot stop at itself.
      for (QORPolyOverlayFace* member : component) waiting.Insert(member);
      ComponentProbe probe;
      if (!getTree() || !FindProbe(*getTree(), component, waiting, probe))
        return FailOnShells(face->GetOverlay());
      // A face of the other operand needs no decision first, as its geometry alone tells the side.
      if (probe.below && IsUnreached(probe.below) && probe.below->operand == face->operand) {
        stack.push_back(probe.below);
        continue;
      }
      int value = 0;
      const bool isKept = classifier.ClassifyByNearestTriangle(probe.face, probe.triangle, probe.vertex,
                                                               probe.below, probe.triangleBelow, value);
      code = Settle(component, builder, isKept, value);
      // From here on the component is decided, and rays of those still waiting may stop at it and
      // use its result.
      for (QORPolyOverlayFace* member : component) waiting.Remove(member);
    }
    if (FAILED(code)) return code;
    stack.pop_back();
  }
  return S_OK;
}

// Faces without triangles are left out, as no ray could start from them.
HRESULT ClassifyAll(QORPolyBodyOverlay& overlay, Poly::FunctionRef<const QORBVHTree*()> getTree,
                    QORPolyOverlayBodyBuilder* builder, const ComponentClassifier& classifier) {
  for (QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (QORPolyOverlayFace* face : operand->faces)
      if (classifier.Concerns(operand->index) && IsUnreached(face) && face->mesh->GetNbTriangles() > 0)
        if (const HRESULT code = ClassifyComponents(face, getTree, builder, classifier); FAILED(code))
          return code;
  return S_OK;
}

}  // namespace

// Returns a null face if nothing lies within `distance`. A triangle at exactly that distance still
// counts, which makes a distance of 0 a test for contact. With a null `hidden`, no operand is left
// out.
std::pair<QORPolyOverlayFace*, int> FindNearestTriangle(const QORBVHTree& tree,
                                                        const QORPolyOverlayOperand* hidden,
                                                        const QORMathPoint& point, double distance) {
  std::pair<QORPolyOverlayFace*, int> nearest{nullptr, 0};
  // Squared distances are compared throughout. With a distance of 0.5 the limit starts at 0.25; a
  // triangle 0.3 away lowers it to 0.09, and a later one 0.4 away (0.16) is passed over.
  double least = distance * distance;
  QORMathBox reach(point, point);
  reach.Inflate(distance);
  const QORPolyBoxf box(reach);
  std::vector<const QORBVHNodeConst*> open;
  if (tree.GetRoot()) open.push_back(tree.GetRoot());
  while (!open.empty()) {
    const QORBVHNodeConst& node = *open.back();
    open.pop_back();
    if (!node.GetBox().IsIntersecting(box)) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) open.push_back(&child);
    QORPolyOverlayFace* const face = node.IsLeaf() ? CellBVHAttribute::GetOverlayFace(node) : nullptr;
    if (!face || face->operand == hidden) continue;
    for (const QORBVHItem& item : tree.GetItems(node)) {
      QORMathPoint corners[3];
      if (!item.box.IsIntersecting(box) ||
          FAILED(face->mesh->GetTrianglePoints(item.number, corners[0], corners[1], corners[2])))
        continue;
      const double square = QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(point, corners);
      if (square > least) continue;
      least = square;
      nearest = {face, item.number};
    }
  }
  return nearest;
}

// Returns true with a null `below` if the ray meets nothing, which is a valid answer: the
// component has nothing under it. False means that this start tells nothing and another triangle
// should be tried.
bool ComponentProbe::Shoot(const FindTriangleBelow& search, const QORBVHTree& tree,
                           QORPolyOverlayFace* fromFace, int fromTriangle) {
  *this = {fromFace, nullptr, fromTriangle, 0, 0};
  int orientation = 0;
  if (search.Run(tree, face, triangle, vertex, below, triangleBelow, orientation) != S_OK) return false;
  if (!below) return true;
  const double tolerance = GetToleranceAt(*face);
  QORMathPoint corners[3];
  below->mesh->GetTrianglePoints(triangleBelow, corners[0], corners[1], corners[2]);
  const QORMathPoint position = GetCellVertexPosition(face, vertex);
  // A start within the tolerance of the triangle below could be on either side of it, so its side
  // would mean nothing.
  return QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(position, corners) > tolerance * tolerance;
}

HRESULT AddWholeFace(QORPolyOverlayBodyBuilder& builder, QORPolyOverlayFace* face, int value) {
  if (face->mesh->GetNbTriangles() == 0) return S_OK;
  // The numbers are written before the builder receives the face. A face that has been touched
  // gets the value on its single triangles too.
  SeedFaceWindingNumber(face, value);
  if (!face->IsUntouched())
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      UpdateOtherOperandWN(face, triangle, value);
  return builder.AddFaceFromMesh(face, value, false);
}

// One marked face speaks for the whole component. Returns S_FALSE, with nothing flagged, if no
// face carries a mark.
HRESULT ClassifyComponentByMarks(QORPolyOverlayBodyBuilder* builder, QORPolyOverlayFace* face,
                                 const ComponentClassifier& classifier) {
  FaceSet component;
  CollectConnectedFaces(face, component, IsUnreached);
  unsigned flags = 0;
  for (const QORPolyOverlayFace* member : component) flags |= member->flags;
  const bool inside = flags & QORPolyOverlayFace::Inside, outside = flags & QORPolyOverlayFace::Outside;
  // Equal values mean both or neither. If one face is marked inside and a connected one outside,
  // the component contradicts itself and the operation fails with a report.
  if (inside == outside) return inside ? FailOnShells(face->GetOverlay()) : S_FALSE;
  int value = 0;
  const bool isKept = classifier.ClassifyByMarks(face, inside, outside, value);
  return Settle(component, builder, isKept, value);
}

HRESULT ClassifyUnreachedFaces(QORPolyBodyOverlay& overlay, const QORBVHTree* tree,
                               QORPolyOverlayBodyBuilder* builder, const ComponentClassifier& classifier) {
  return ClassifyAll(
      overlay, [tree] { return tree; }, builder, classifier);
}

HRESULT ClassifyUnreachedFaces(QORPolyBodyOverlay& overlay, QORPolyOverlayBodyBuilder* builder,
                               const ComponentClassifier& classifier) {
  // Built when the first ray is needed and then reused, so an overlay whose components are decided
  // by marks does not pay for a tree.
  zul::SharedPtr<QORBVHTree> tree;
  const auto getTree = [&]() -> const QORBVHTree* {
    if (!tree) tree = BuildOperandBVHTree(overlay, 2, AllOperands);
    return tree.get();
  };
  return ClassifyAll(overlay, getTree, builder, classifier);
}

// Components with marks are dropped here whatever the marks say; they still become flagged as
// reached.
bool RayTriangleWindingTest::ClassifyByMarks(QORPolyOverlayFace*, bool, bool, int& value) const {
  value = 0;
  return false;
}

bool RayTriangleWindingTest::ClassifyByNearestTriangle(QORPolyOverlayFace* face, int, int probeVertex,
                                                       QORPolyOverlayFace* nearest, int nearestTriangle,
                                                       int& value) const {
  value = 0;
  if (!nearest || face->operand->index != _operand) return false;
  const int orientation = GetOtherOperandSecondWN(nearest, nearestTriangle);
  if (orientation != _value && orientation != -_value) return false;
  const int side = GetSideOfVertex(face, probeVertex, nearest, nearestTriangle);
  // The triangle's sign decides which side is kept. With `_value` 1 and a triangle of 1, the
  // vertex must lie behind the normal (side -1); with a triangle of -1 it must lie before it, as
  // side 1 is negated to -1. A coplanar vertex gives 0 and is dropped.
  if ((orientation == -_value ? -side : side) >= 0) return false;
  value = _value;
  return true;
}

// In a subtraction of both operands, faces of operand 1 are kept where they lie inside the other
// and get the negated value, while those of operand 0 are kept outside with `_value`. Once
// `_onlyOperand` is 0 or more, operand 1 is treated like operand 0.
bool BooleanComponentClassifier::ClassifyByMarks(QORPolyOverlayFace* face, bool inside, bool outside,
                                                 int& value) const {
  const bool isSubtracted =
      _type == QORPolyBoolean::eBooleanSubtraction && _onlyOperand < 0 && face->operand->index == 1;
  const bool keepsInside = _type == QORPolyBoolean::eBooleanIntersection || isSubtracted;
  const bool isKept = inside != outside && inside == keepsInside;
  value = !isKept ? 0 : isSubtracted ? -_value : _value;
  return isKept;
}

bool BooleanComponentClassifier::ClassifyByNearestTriangle(QORPolyOverlayFace* face, int, int probeVertex,
                                                           QORPolyOverlayFace* nearest, int nearestTriangle,
                                                           int& value) const {
  // Relies on `ClassifyComponents` having settled the component of `nearest` beforehand.
  if (nearest && nearest->operand == face->operand) {
    // No face of the other operand lies between the two, so they share their fate.
    value = GetChosenSide(nearest, nearestTriangle);
    return value != 0;
  }
  // Behind the nearest triangle's normal means inside. With nothing below, or a side of 0, the
  // component counts as outside.
  const bool inside = nearest && GetSideOfVertex(face, probeVertex, nearest, nearestTriangle) < 0;
  return ClassifyByMarks(face, inside, !inside, value);
}

}  // namespace PolyOverlay
