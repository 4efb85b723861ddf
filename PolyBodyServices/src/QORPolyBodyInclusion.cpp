// The rule of odd and even: a ray from a point inside a closed surface crosses it an odd number of times. All
// the care is for rays that cannot be trusted. One that runs through an edge or a corner, or grazes a
// triangle, is *useless* and another direction is tried; of those that count, the majority decides. A point
// within the tolerance of a triangle lies on the surface, and counts as inside.
//
// Where two solids of a body overlap, the number of crossings is even although the point is inside. Then the
// ray leaves more solids than it enters. Triangles that are turned over look the same to a single ray, so
// five rays have to agree on that. Without a tree a ray looks at all triangles, with one only at those on its
// way.

#include "QORPolyBodyInclusion.h"

#include <algorithm>

#include "QORBVHTree.h"
#include "QORIPolyBodyRayFaceIntersectionIterator.h"
#include "QORIPolyFastMesh.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBVHRay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyRayTriangleIntersector.h"

using namespace Poly::Rays;

namespace {

using FaceIterator = QORIPolyBodyRayFaceIntersectionIterator;

/// All faces of a body, in order.
class QORPolyBodyRayFaceIterator final : public FaceIterator {
 public:
  void Begin(const QORMathPoint&, const QORMathDirection&, const QORPolyBody* body) override {
    _body = body;
    _face = 1;
  }
  FaceIterator& operator++() override {
    ++_face;
    return *this;
  }
  bool End() override { return !_body || _face > _body->GetNbFaces(); }
  const QORIPolyMesh* GetCandidate() override { return _body->GetFace(_face)->GetMesh(); }

 private:
  const QORPolyBody* _body = nullptr;
  int _face = 1;
};

/// A ray on its way through the triangles of a body, in any order.
class Ray {
 public:
  /// Without an answer the ray goes on; it may end as useless, for it cannot be said what it crosses.
  enum Answer { None, OnSurface, Useless };

  Ray(const QORMathPoint& origin, const QORMathDirection& direction, double tolerance)
      : _origin(origin), _direction(direction), _tolerance(tolerance) {}

  /// False when the answer is known.
  bool Cross(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
    if (IsNear(a, b, c)) _answer = OnSurface;
    if (_answer != None || _intersector.Run(_origin, _direction, a, b, c) != 0) return _answer == None;
    const QORMathVector normal = (b - a) ^ (c - a);
    const double facing = normal * _direction;
    if (std::abs(facing) <= 1e-3 * normal.Norm() + 1e-14 * (b - a).Norm() * (c - a).Norm()) {
      // Where the ray grazes a triangle, rounding decides whether it is hit, and from which side.
      if (IsAhead(a) || IsAhead(b) || IsAhead(c)) _answer = Useless;
      return _answer == None;
    }
    const int side = _arithmetic.Orientation3D(a, b, c, _origin);
    if (side == 0) _answer = OnSurface;
    if (side * facing < 0) {
      ++_nbCrossings;
      _nbMoreExits += facing > 0 ? 1 : -1;
      // Neighbours of a crossed edge may both be hit or only one.
      if (_intersector.w0 == 0.0 || _intersector.w1 == 0.0 || _intersector.w2 == 0.0) _answer = Useless;
    }
    return _answer == None;
  }

  std::vector<int> FindTriangles(const QORIPolyFastMesh& mesh) const {
    return mesh.FindTriangles(_origin, _direction, _tolerance);
  }
  Answer GetAnswer() const { return _answer; }
  bool IsOdd() const { return _nbCrossings % 2 != 0; }
  /// Returns true if the ray leaves more solids than it enters: then it starts inside an even number of them,
  /// unless it has crossed triangles that are turned over.
  bool MayLeaveOverlap() const { return !IsOdd() && _nbMoreExits > 0; }

 private:
  bool IsAhead(const QORMathPoint& p) const { return (p - _origin) * _direction >= 0.0; }
  bool IsNear(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) const {
    return QORMathBox(a, b, c).IsContaining(_origin, _tolerance) &&
           QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(_origin, {a, b, c}) <=
               _tolerance * _tolerance;
  }

  QORMathPoint _origin;
  QORMathDirection _direction;
  double _tolerance;
  QORPolyExactArithmetic _arithmetic{QORPolyExactArithmetic::Floating};
  QORPolyRayTriangleIntersector _intersector;
  int _nbCrossings = 0, _nbMoreExits = 0;
  Answer _answer = None;
};

/// No vector grows by more.
double GetStretch(const QORMathTransformation& transformation) {
  const QORMath3x3Matrix& m = transformation.GetMatrix();
  return std::sqrt(m.GetColumn(1).SquareNorm() + m.GetColumn(2).SquareNorm() + m.GetColumn(3).SquareNorm());
}

/// The point in question, and how far rounding may have taken it from where it was meant to be.
struct Query {
  QORMathPoint point;
  double noise;

  explicit Query(const QORMathPoint& p) : point(p), noise(GetNoise(p)) {}
  /// To where it was before the transformation, which may be null.
  HRESULT MoveBack(const QORMathTransformation* transformation) {
    if (!transformation) return S_OK;
    QORMathTransformation inverse;
    if (const HRESULT result = transformation->ComputeInverse(inverse); FAILED(result)) return result;
    point = inverse * point;
    noise = std::max(noise * GetStretch(inverse), GetNoise(point));
    return S_OK;
  }
  static double GetNoise(const QORMathPoint& p) {
    return 1e-14 * std::max({std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  }
};

/// `getDirection(i, direction)` gives the i-th direction, S_FALSE when there are no more of them;
/// `cast(ray, direction)` leads the ray through the triangles.
template <class GetDirection, class Cast>
HRESULT Vote(const QORMathPoint& point, double tolerance, int nbRays, const GetDirection& getDirection,
             const Cast& cast) {
  if (nbRays < 1) return E_FAIL;
  if (!point.IsFinite()) return E_INVALIDARG;
  constexpr int NbWitnesses = 5;  // turned triangles hardly deceive so many rays
  int inside = 0, outside = 0, leavingOverlap = 0;
  const auto doAllLeaveOverlap = [&] { return leavingOverlap > 0 && leavingOverlap == inside + outside; };
  for (int i = 0; inside + outside < nbRays || inside == outside ||
                  (doAllLeaveOverlap() && leavingOverlap < NbWitnesses);
       ++i) {
    QORMathDirection direction;
    const HRESULT found = getDirection(i, direction);
    if (FAILED(found)) return found;
    if (found != S_OK) break;
    Ray ray(point, direction, tolerance);
    const HRESULT result = cast(ray, direction);
    if (FAILED(result)) return result;
    if (ray.GetAnswer() == Ray::OnSurface) return S_OK;
    if (ray.GetAnswer() != Ray::None) continue;
    ++(ray.IsOdd() ? inside : outside);
    leavingOverlap += ray.MayLeaveOverlap();
  }
  if (inside + outside == 0) return E_FAIL;
  if (doAllLeaveOverlap() && leavingOverlap >= NbWitnesses) return S_OK;
  return outside > inside ? S_FALSE : S_OK;
}

/// Leads the ray through some triangles, until its answer is known.
template <class Triangles>
HRESULT GetIntersectionsWithMesh(Ray& ray, const QORIPolyMesh& mesh, Triangles&& triangles) {
  for (const int triangle : triangles) {
    QORMathPoint a, b, c;
    if (FAILED(mesh.GetTrianglePoints(triangle, a, b, c))) return E_FAIL;
    if (!ray.Cross(a, b, c)) break;
  }
  return S_OK;
}

/// The same through the faces of a walk that has begun.
HRESULT GetRayPolyBodyIntersections(Ray& ray, FaceIterator& faces) {
  for (; !faces.End() && ray.GetAnswer() == Ray::None; ++faces) {
    HRESULT result = E_FAIL;
    if (const QORIPolyFastMesh* const fast = faces.GetOptimizedCandidate())
      result = GetIntersectionsWithMesh(ray, fast->GetMesh(), ray.FindTriangles(*fast));
    else if (const QORIPolyMesh* const mesh = faces.GetCandidate())
      result = GetIntersectionsWithMesh(ray, *mesh, QORIPolyMeshTriangleIterator(mesh));
    if (FAILED(result)) return result;
  }
  return S_OK;
}

/// Of the face that the leaf belongs to; null when it belongs to none.
const QORIPolyMesh* GetMesh(const QORBVHNodeConst& leaf) {
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(leaf);
  const QORPolyFace* const face = attribute ? attribute->GetOwnerFace() : nullptr;
  return face ? face->GetMesh() : nullptr;
}

}  // namespace

HRESULT QORPolyBodyInclusion::IsPointInsidePolyBody(const QORMathPoint& point, const QORPolyBody* body,
                                                    const QORMathTransformation* position, int nbRays) const {
  Query query(point);
  if (const HRESULT result = query.MoveBack(position); FAILED(result)) return result;
  const QORMathPoint& local = query.point;
  QORPolyBodyRayFaceIterator allFaces;
  FaceIterator& faces = _iterator ? *_iterator : allFaces;
  return Vote(
      local, std::max(_tolerance, query.noise), nbRays,
      [&](int i, QORMathDirection& direction) { return faces.GetRayDirection(local, body, i, direction); },
      [&](Ray& ray, const QORMathDirection& direction) {
        faces.Begin(local, direction, body);
        return GetRayPolyBodyIntersections(ray, faces);
      });
}

HRESULT QORPolyBodyInclusion::IsPointInsidePolyBody(const QORMathPoint& point, const QORBVHTree& tree,
                                                    const QORMathTransformation* position, int nbRays) const {
  const QORBVHNodeConst* const root = tree.GetRoot();
  if (!root) return S_FALSE;
  const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(*root);
  const QORMathTransformation* const own = attribute ? attribute->GetPosition() : nullptr;
  // The boxes contain the tree's own position, the triangles do not.
  Query query(point);
  if (const HRESULT result = query.MoveBack(position); FAILED(result)) return result;
  const QORMathPoint inTree = query.point, &inBody = query.point;
  if (const HRESULT result = query.MoveBack(own); FAILED(result)) return result;
  QORPolyBodyRayFaceIterator directions;
  const double tolerance = std::max(_tolerance, query.noise),
               reach = own ? tolerance * GetStretch(*own) : tolerance;
  return Vote(
      inBody, tolerance, nbRays,
      [&](int i, QORMathDirection& direction) {
        return directions.GetRayDirection(inBody, nullptr, i, direction);
      },
      [&](Ray& ray, const QORMathDirection& direction) {
        const QORPolyBVHRay way(inTree, own ? *own * direction : QORMathVector(direction), 0.0, reach,
                                root->GetBox());
        HRESULT result = S_OK;
        way.Descend(
            tree, [](const QORBVHNodeConst&) { return true; },
            [&](const QORBVHNodeConst& leaf) {
              const QORIPolyMesh* mesh = nullptr;
              for (const QORBVHItem& item : tree.GetItems(leaf)) {
                if (!way.Meets(item.box)) continue;
                if (!mesh) mesh = GetMesh(leaf);
                QORMathPoint a, b, c;
                result = mesh ? mesh->GetTrianglePoints(item.number, a, b, c) : E_FAIL;
                if (FAILED(result) || !ray.Cross(a, b, c)) return false;
              }
              return true;
            });
        return result;
      });
}
