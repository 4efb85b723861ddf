#include "QORPolyBodyVolume.h"

#include "ForEachTriangle.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyFaceIteratorImpl.h"

namespace {

/// Integrals over the tetrahedra between an origin and the triangles of a surface. Those of a closed surface
/// sum up to the integrals over the solid.
struct SolidIntegrals {
  double volume = 0;      ///< 6 times the integral of 1
  QORMathVector first;    ///< 24 times those of x, y, z
  QORMathVector squares;  ///< 120 times those of xx, yy, zz
  QORMathVector mixed;    ///< 120 times those of xy, yz, zx

  /// Corners relative to the origin; the sign is -1 for a triangle whose normal points into the solid.
  void Add(const QORMathVector& a, const QORMathVector& b, const QORMathVector& c, int sign,
           bool withSecond) {
    const double weight = sign * ((a ^ b) * c);
    const QORMathVector sum = a + b + c;
    volume += weight;
    first += weight * sum;
    if (!withSecond) return;
    for (const QORMathVector& p : {a, b, c, sum}) {
      const QORMathVector weighted = weight * p;
      squares += {weighted.x * p.x, weighted.y * p.y, weighted.z * p.z};
      mixed += {weighted.x * p.y, weighted.y * p.z, weighted.z * p.x};
    }
  }

  /// The integrals of xx, xy and so on from the centre, in which the solid has that volume.
  QORMath3x3Matrix GetSecondMoments(double solidVolume, const QORMathVector& center) const {
    const auto around = [&](double integral, double x, double y) {
      return integral / 120 - solidVolume * x * y;
    };
    const auto& [x, y, z] = center;
    const double xy = around(mixed.x, x, y), yz = around(mixed.y, y, z), zx = around(mixed.z, z, x);
    return {around(squares.x, x, x), xy, zx, xy, around(squares.y, y, y), yz, zx, yz,
            around(squares.z, z, z)};
  }
};

/// Of a solid whose second moments about its centre are known before a transformation.
QORMath3x3Matrix ToInertia(const QORMath3x3Matrix& moments, const QORMath3x3Matrix& matrix) {
  const QORMath3x3Matrix transposed(matrix.GetRow(1), matrix.GetRow(2), matrix.GetRow(3));
  const QORMath3x3Matrix moved = matrix * moments * transposed;
  const double stretch = std::abs(matrix.Determinant());
  const double xx = stretch * moved.GetCoef(1, 1), yy = stretch * moved.GetCoef(2, 2),
               zz = stretch * moved.GetCoef(3, 3);
  const double xy = stretch * moved.GetCoef(1, 2), yz = stretch * moved.GetCoef(2, 3),
               zx = stretch * moved.GetCoef(3, 1);
  return {yy + zz, -xy, -zx, -xy, xx + zz, -yz, -zx, -yz, xx + yy};
}

bool EnclosesSpace(const QORPolyBody& body) {
  const auto* const attributes = body.GetAttributes();
  if (attributes && attributes->dimensions[3]) return *attributes->dimensions[3];
  return body.GetNbVolumes() > 0 || QORPolyBodyIsGeometricallyClosed::IsBodyClosed(body) == S_OK;
}

}  // namespace

QORPolyBodyVolume::~QORPolyBodyVolume() {
  if (_observer) _observer->OnDestruction();
}

void QORPolyBodyVolume::SetObserver(std::unique_ptr<QORPolyBodyVolumeObserver> observer) {
  _observer = std::move(observer);
  if (_observer) _observer->OnConstruction(_computesInertia);
}

HRESULT QORPolyBodyVolume::GetInertiaMatrix(QORMath3x3Matrix& inertia) const {
  if (!_hasInertia) return E_FAIL;
  inertia = _inertia;
  return S_OK;
}

HRESULT QORPolyBodyVolume::ComputeBodyVolumeAndInertia(const QORPolyBody& body,
                                                       const QORPolyVolume* volumeCell,
                                                       const QORMathTransformation* transformation,
                                                       QORMathPoint& center, double& volume,
                                                       const QORTolerance& tolerance) {
  if (_observer) {
    _observer->OnInputs(body, volumeCell, transformation);
    _observer->OnTolerance(tolerance);
    _observer->OnComputeBegin();
  }
  volume = 0;
  if (body.GetNbFaces() == 0) return S_FALSE;
  if (!Poly::WithTriMeshOnly(body)) return E_FAIL;
  if (!volumeCell && !EnclosesSpace(body)) return S_FALSE;

  // Everything is measured from the first corner met, and only then moved to its place.
  SolidIntegrals integrals;
  QORMathPoint origin;
  bool hasOrigin = false;
  for (QORPolyFaceIteratorImpl faces(&body, volumeCell); !faces.End(); ++faces) {
    const int sign = faces.GetQualifier() == Poly::BothSidesOrbit ? 0 : faces.GetFaceOrientation();
    if (sign == 0) continue;
    const auto add = [&](int, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
      if (!hasOrigin) origin = a, hasOrigin = true;
      integrals.Add(a - origin, b - origin, c - origin, sign, _computesInertia);
    };
    if (const HRESULT result = ForEachTriangle(*faces.GetFace()->GetMesh(), add); FAILED(result))
      return result;
  }

  const QORMathTransformation place = transformation ? *transformation : QORMathTransformation();
  const double before = integrals.volume / 6, found = before * std::abs(place.GetMatrix().Determinant());
  if (!std::isfinite(found)) return E_FAIL;
  const double smallest = tolerance.GetLengthEpsilon();
  if (found < smallest * smallest * smallest) return S_FALSE;
  const QORMathVector fromOrigin = integrals.first / (24 * before);
  const QORMathPoint moved = place * origin + place * fromOrigin;
  if (!moved.IsFinite()) return E_FAIL;
  volume = found;
  center = moved;
  if (_computesInertia) {
    _inertia = ToInertia(integrals.GetSecondMoments(before, fromOrigin), place.GetMatrix());
    _hasInertia = true;
  }

  if (_observer) {
    _observer->OnVolume(volume);
    _observer->OnCenterOfGravity(center);
    if (_computesInertia) _observer->OnInertiaMatrix(_inertia);
    _observer->OnComputeEnd();
  }
  return S_OK;
}
