#include "QORPolyBodyVolume.h"

#include "ForEachTriangle.h"
#include "QORMathTransformation.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyFaceIteratorImpl.h"

namespace {

/// Integrals over the tetrahedra between an origin and the triangles of a surface. Those of a closed surface
/// sum up to the integrals over the solid.
struct SolidIntegrals {
  double volume = 0;         ///< 6 times the integral of 1
  QORMathVector first;       ///< 24 times those of x, y, z
  double second[3][3] = {};  ///< 120 times those of xx, xy, ...; the upper half

  /// Corners relative to the origin; the sign is -1 for a triangle whose normal points into the solid.
  void Add(const QORMathVector& a, const QORMathVector& b, const QORMathVector& c, int sign,
           bool withSecond) {
    const double weight = sign * ((a ^ b) * c);
    const QORMathVector sum = a + b + c;
    volume += weight;
    first += weight * sum;
    if (!withSecond) return;
    for (int i = 0; i < 3; ++i)
      for (int j = i; j < 3; ++j)
        second[i][j] += weight * (a[i] * a[j] + b[i] * b[j] + c[i] * c[j] + sum[i] * sum[j]);
  }
};

/// Of a solid with this volume, centre (from the origin of the integrals) and integrals, about its centre.
QORMath3x3Matrix ToInertia(const SolidIntegrals& integrals, double volume, const QORMathVector& center) {
  const auto moment = [&](int i, int j) {
    return integrals.second[i][j] / 120 - volume * center[i] * center[j];
  };
  const double xx = moment(0, 0), yy = moment(1, 1), zz = moment(2, 2);
  const double xy = moment(0, 1), yz = moment(1, 2), xz = moment(0, 2);
  return {yy + zz, -xy, -xz, -xy, xx + zz, -yz, -xz, -yz, xx + yy};
}

bool EnclosesSpace(const QORPolyBody& body) {
  const auto* const attributes = body.GetAttributes();
  if (attributes && attributes->dimensions[3]) return *attributes->dimensions[3];
  return body.GetNbVolumes() > 0 || QORPolyBodyIsGeometricallyClosed(body) == S_OK;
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
  const QORMath3x3Matrix matrix = transformation ? transformation->GetMatrix() : QORMath3x3Matrix();
  const int mirror = matrix.Determinant() < 0 ? -1 : 1;
  SolidIntegrals integrals;
  QORMathPoint origin;
  bool hasOrigin = false;
  for (QORPolyFaceIteratorImpl faces(&body, volumeCell); !faces.End(); ++faces) {
    if (faces.GetQualifier() == Poly::BothSidesOrbit) continue;
    const int sign = mirror * faces.GetFaceOrientation();
    if (sign == 0) continue;
    const HRESULT result =
        ForEachTriangle(*faces.GetFace()->GetMesh(),
                        [&](int, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
                          if (!hasOrigin) origin = a, hasOrigin = true;
                          integrals.Add(matrix * (a - origin), matrix * (b - origin), matrix * (c - origin),
                                        sign, _computesInertia);
                        });
    if (FAILED(result)) return result;
  }

  const double found = integrals.volume / 6;
  if (!std::isfinite(found)) return E_FAIL;
  const double smallest = tolerance.GetLengthEpsilon();
  if (found < smallest * smallest * smallest) return S_FALSE;
  const QORMathVector fromOrigin = integrals.first / (24 * found);
  volume = found;
  center = (transformation ? *transformation * origin : origin) + fromOrigin;
  if (_computesInertia) {
    _inertia = ToInertia(integrals, volume, fromOrigin);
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
