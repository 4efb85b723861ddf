// The README's first program: two tetrahedra are intersected, and the result is measured.

#include <QORMathTransformation.h>
#include <QORPolyBodyVolume.h>
#include <QORPolyExactBoolean3D.h>
#include <QORPolyMeshImpl.h>
#include <QORVersion.h>

#include <array>
#include <cmath>
#include <cstdio>

int main() {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  int number;
  for (const QORMathPoint& point : {QORMathPoint(0, 0, 0), {12, 0, 0}, {0, 12, 0}, {0, 0, 12}})
    mesh->AddVertex(point, number);
  for (const auto& [a, b, c] : {std::array{1, 3, 2}, {1, 2, 4}, {2, 3, 4}, {3, 1, 4}})
    mesh->AddTriangle(a, b, c, number);

  const QORMathTransformation shift(QORMathVector(6, 0, 0));
  const zul::SharedPtr<QORPolyBody> common =
      QORPolyExactBoolean3D().Run(QORPolyBoolean::eBooleanIntersection, *mesh, nullptr, *mesh, &shift);

  QORMathPoint center;
  double volume;
  if (!common || FAILED(QORPolyBodyVolume().ComputeBodyVolumeAndInertia(*common, center, volume))) return 1;
  std::printf("version %s: volume %g\n", QORGetVersion(), volume);
  return std::abs(volume - 36) < 1e-12 ? 0 : 1;
}
