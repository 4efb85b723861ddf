// The README's program, word for word.

#include <QORIPolyMeshTriangleIterator.h>
#include <QORMathTransformation.h>
#include <QORPolyBodyVolume.h>
#include <QORPolyExactBoolean3D.h>
#include <QORPolyMeshImpl.h>
#include <QORVersion.h>

#include <array>
#include <cmath>
#include <cstdio>

using enum QORPolyBoolean::BooleanOperation;
using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

MeshPtr MakeMesh() { return MeshPtr::Attach(QORPolyMeshImpl::New()); }

int main() {
  // Your own triangles: vertices count from 1, corners turn counter-clockwise seen from outside.
  const MeshPtr solid = MakeMesh(), corner = MakeMesh(), rest = MakeMesh();
  int number;
  for (const QORMathPoint& point : {QORMathPoint(0, 0, 0), {12, 0, 0}, {0, 12, 0}, {0, 0, 12}})
    if (FAILED(solid->AddVertex(point, number))) return 1;
  for (const auto& [a, b, c] : {std::array{1, 3, 2}, {1, 2, 4}, {2, 3, 4}, {3, 1, 4}})
    if (FAILED(solid->AddTriangle(a, b, c, number))) return 1;

  // What the solid has in common with itself, moved by 6. The result goes into an empty mesh.
  QORPolyExactBoolean3D boolean;
  const QORMathTransformation move(QORMathVector(6, 0, 0));
  if (FAILED(boolean.Run(eBooleanIntersection, *solid, nullptr, *solid, &move, *corner, nullptr))) return 1;

  // That result is the next operand. The last argument asks for a body, too, which can be measured.
  zul::SharedPtr<QORPolyBody> body;
  if (FAILED(boolean.Run(eBooleanSubtraction, *solid, nullptr, *corner, nullptr, *rest, &body))) return 1;

  QORMathPoint center;
  double volume;
  if (QORPolyBodyVolume().ComputeBodyVolumeAndInertia(*body, center, volume) != S_OK) return 1;
  std::printf("qorpoly %s: volume %g\n", QORGetVersion(), volume);

  for (const int triangle : QORIPolyMeshTriangleIterator(*rest)) {
    QORMathPoint a, b, c;
    if (FAILED(rest->GetTrianglePoints(triangle, a, b, c))) return 1;
    std::printf("(%g %g %g) (%g %g %g) (%g %g %g)\n", a.x, a.y, a.z, b.x, b.y, b.z, c.x, c.y, c.z);
  }
  return std::abs(volume - 252) < 1e-9 ? 0 : 1;
}
