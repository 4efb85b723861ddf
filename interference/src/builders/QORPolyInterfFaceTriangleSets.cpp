/*
 * Keeps a set of triangles in lists by mesh, each triangle once, together with their number and
 * common box. Add maintains all three, and IsTriangleNearSet uses the boxes to find out cheaply
 * whether a triangle adjoins the set.
 */
#include "QORPolyInterfFaceTriangleSets.h"

#include <algorithm>

void QORPolyInterfFaceTriangleSets::Add(const Triangle& triangle) {
  if (Contains(triangle)) return;
  // This relies on Insert leaving the list of a known mesh untouched; the triangle is then
  // appended to it.
  _sets.Insert(triangle.mesh, {});
  _sets.Find(triangle.mesh)->push_back(&triangle);
  _box.AddInside(triangle.box);
  ++_count;
}

void QORPolyInterfFaceTriangleSets::AddAll(const QORPolyInterfFaceTriangleSets& other) {
  for (const Triangle* const triangle : other.GetTriangles()) Add(*triangle);
}

bool QORPolyInterfFaceTriangleSets::Contains(const Triangle& triangle) const {
  const std::vector<const Triangle*>* const set = _sets.Find(triangle.mesh);
  return set && std::find(set->begin(), set->end(), &triangle) != set->end();
}

bool QORPolyInterfFaceTriangleSets::IsTriangleNearSet(const Triangle& triangle, double squareBound) const {
  // The boxes of the set, of each mesh and of each member are tried before the nine distances
  // between corners. Only corners count, and the bound is strict, so with a bound of 0 just
  // members themselves are near.
  if (_count == 0 || !_box.IsIntersecting(triangle.box)) return false;
  if (Contains(triangle)) return true;
  const std::array<QORMathPoint, 3> corners = triangle.mesh->GetCorners(triangle);
  // A descent works its way through space, so that neighbours are mostly among the latest.
  for (unsigned i = _sets.Size(); i-- > 0;) {
    if (!_sets.GetKey(i)->GetBoundingBoxf().IsIntersecting(triangle.box)) continue;
    for (const Triangle* const member : _sets.GetValue(i)) {
      if (!member->box.IsIntersecting(triangle.box)) continue;
      for (const QORMathPoint& a : member->mesh->GetCorners(*member))
        for (const QORMathPoint& b : corners)
          if (a.SquareDistanceTo(b) < squareBound) return true;
    }
  }
  return false;
}

std::vector<const QORPolyInterfDecoratedTriangle*> QORPolyInterfFaceTriangleSets::GetTriangles() const {
  std::vector<const Triangle*> triangles;
  triangles.reserve(_count);
  for (unsigned i = 0; i < _sets.Size(); ++i)
    triangles.insert(triangles.end(), _sets.GetValue(i).begin(), _sets.GetValue(i).end());
  return triangles;
}
