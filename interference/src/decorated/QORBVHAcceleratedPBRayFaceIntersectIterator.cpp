/*
 * Narrows the faces that a ray may cross to those whose leaf boxes it meets, using the box tree of
 * the decorated body. Begin has to run for each new ray, as it gathers the candidates anew; they
 * are only possible hits, because no triangle is tested here.
 */
#include "QORBVHAcceleratedPBRayFaceIntersectIterator.h"

#include "BodyNodes.h"
#include "QORPolyBVHRay.h"
#include "QORPolyInterfDecoratedPolyBody.h"
#include "QORPolyInterferenceDecoratedMesh.h"

using namespace Poly::Interferences;

namespace {

void FindIntersectionWithRay(const QORBVHNodeConst& node, const Poly::Rays::QORPolyBVHRay& ray,
                             std::vector<const QORIPolyMesh*>& candidates) {
  if (!ray.Meets(node.GetBox())) return;
  for (const QORBVHNodeConst& child : node.GetChildren()) FindIntersectionWithRay(child, ray, candidates);
  if (!node.IsLeaf()) return;
  if (const QORIPolyMesh* const mesh = QORPolyInterferenceDecoratedMesh::ConstructFace(node))
    candidates.push_back(mesh);
}

}  // namespace

void QORBVHAcceleratedPBRayFaceIntersectIterator::Begin(const QORMathPoint& origin,
                                                        const QORMathDirection& direction,
                                                        const QORPolyBody*) {
  _candidates.clear();
  _index = 0;
  // Without a body the list stays empty.
  if (!_body) return;
  const QORBVHNodeConst& node = _body->GetCorrespondingNode();
  // The ray comes in the frame of the body, but the boxes are in that of the tree.
  const QORMathTransformation toTree = GetOwnPosition(node);
  const QORMathDirection inTree(toTree * QORMathVector(direction));
  const Poly::Rays::QORPolyBVHRay ray(toTree * origin, inTree, 0.0, _body->GetTolerance().GetNumericEpsilon(),
                                      node.GetBox());
  FindIntersectionWithRay(node, ray, _candidates);
}

HRESULT QORBVHAcceleratedPBRayFaceIntersectIterator::GetRayDirection(const QORMathPoint& point,
                                                                     const QORPolyBody* body, int index,
                                                                     QORMathDirection& direction) {
  // The first try points from the middle of the box to the point. From a point outside the box
  // such a ray cannot meet it, since a box is convex. A point right at the middle gives no
  // direction and is left to the base class, like later tries.
  if (index < 1) {
    QORMathTransformation toBody;
    if (!_body || FAILED(GetOwnPosition(_body->GetCorrespondingNode()).ComputeInverse(toBody))) return E_FAIL;
    const QORMathPoint center = toBody * QORMathBox(_body->GetCorrespondingNode().GetBox()).GetBoxCenter();
    if (center != point) {
      direction = QORMathDirection(point - center);
      return S_OK;
    }
  }
  return QORIPolyBodyRayFaceIntersectionIterator::GetRayDirection(point, body, index, direction);
}
