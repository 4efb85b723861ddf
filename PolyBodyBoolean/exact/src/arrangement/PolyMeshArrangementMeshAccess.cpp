/*
 * Answers geometric questions about the triangles of a mesh, which are given by number.
 * Orientation predicates tell how a triangle turns in a projection and on which side of its plane
 * a corner of another one lies, and the choice of a projection and the test for coplanarity both
 * build on a result of 0.
 */
#include "PolyMeshArrangementMeshAccess.h"

#include "PolyExceptionHR.h"
#include "QORExpShewchuk.h"
#include "QORPolyTriangleIntersector.h"

namespace Poly::MeshArrangement {

// A triangle in the plane x = 0 is flat over the axes 0, 1 and 0, 2, so it gets 1, 2. Only corners
// on one line are flat in all three projections and end in the exception.
MeshAccess::Projection MeshAccess::ChooseProjection(int triangle) const {
  for (const Projection axes : {Projection{0, 1}, Projection{0, 2}, Projection{1, 2}})
    if (GetTurn(triangle, axes) != 0) return axes;
  ThrowExceptionHR(E_FAIL);
}

int MeshAccess::GetTurn(int triangle, Projection axes) const {
  double flat[3][2];
  for (int k = 0; k < 3; ++k)
    for (int i = 0; i < 2; ++i) flat[k][i] = Corner(triangle, k)[axes[i]];
  return static_cast<int>(QORExpShewchuk::orient2d(flat[0], flat[1], flat[2], flat[2]));
}

int MeshAccess::GetSide(int triangle, int other, int corner) const {
  const double* origin = Corner(triangle, 0).data();
  return static_cast<int>(QORExpShewchuk::orient3d(Corner(triangle, 1).data(), Corner(triangle, 2).data(),
                                                   Corner(other, corner).data(), origin, origin, origin));
}

bool MeshAccess::AreTrianglesCoplanar(int a, int b) const {
  return GetSide(a, b, 0) == 0 && GetSide(a, b, 1) == 0 && GetSide(a, b, 2) == 0;
}

// Nothing is copied here: the span views the array that the intersector hands out.
std::span<const QORPolyIntersectionPoint> MeshAccess::Intersect(
    int a, int b, QORPolyTriangleIntersector& intersector) const {
  const int result = intersector.Intersect(Corner(a, 0), Corner(a, 1), Corner(a, 2), Corner(b, 0),
                                           Corner(b, 1), Corner(b, 2));
  if (result < 0) ThrowExceptionHR(E_FAIL);
  int count;
  const QORPolyIntersectionPoint* found = intersector.GetIntersectionPoints(count);
  return {found, found + count};
}

}  // namespace Poly::MeshArrangement
