#include "QORPolyBodyVolume.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>
#include <vector>

#include "ForEachTriangle.h"
#include "Placements.h"
#include "PolyExceptionHR.h"
#include "PolyMeshShells.h"
#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyFaceIteratorImpl.h"

namespace {

constexpr int GeometricallyOpen = 0x10000084;  // in a body's diagnosis

/// The sums over one coordinate of a triangle's corners of which its integrals are made, with the letters of
/// Eberly's "Polyhedral Mass Properties".
struct Subexpressions {
  double f1, f2, f3, g[3];

  Subexpressions(double w0, double w1, double w2) {
    const double t1 = w0 * w0, t2 = t1 + w1 * (w0 + w1);
    f1 = w0 + w1 + w2;
    f2 = t2 + w2 * f1;
    f3 = w0 * t1 + w1 * t2 + w2 * f2;
    g[0] = f2 + w0 * (f1 + w0), g[1] = f2 + w1 * (f1 + w1), g[2] = f2 + w2 * (f1 + w2);
  }
  /// Returns the sum that also takes in another coordinate of the corners.
  double Mix(double v0, double v1, double v2) const { return v0 * g[0] + v1 * g[1] + v2 * g[2]; }
};

/// Calls `visit(a, b, c)` for each triangle between inside and outside. Its corners turn counter-clockwise
/// seen from outside.
template <class Visit>
HRESULT ForEachBoundingTriangle(QORPolyFaceIteratorImpl faces, const Visit& visit) {
  for (; !faces.End(); ++faces) {
    const int orientation = faces.GetFaceOrientation();
    if (orientation == 0 || faces.GetQualifier() == Poly::BothSidesOrbit) continue;
    const auto turn = [&](int, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
      visit(a, orientation > 0 ? b : c, orientation > 0 ? c : b);
    };
    const QORIPolyMesh* const mesh = faces.GetFace()->GetMesh();
    if (const HRESULT result = mesh ? ForEachTriangle(*mesh, turn) : E_FAIL; FAILED(result)) return result;
  }
  return S_OK;
}

/// Integrals over a solid, summed up as flows through the triangles of its surface. They are taken from a
/// point of that surface, so that a small body far away keeps its digits.
struct SolidIntegrals {
  QORMathPoint origin;
  double volume = 0;      ///< 6 times the integral of 1
  QORMathVector first;    ///< 24 times those of x, y, z
  QORMathVector squares;  ///< 60 times those of xx, yy, zz
  QORMathVector mixed;    ///< 120 times those of xy, yz, zx

  /// The corners turn counter-clockwise seen from outside.
  void ComputeTriangleContrib(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2,
                              bool withSecond) {
    const QORMathVector d = (p1 - p0) ^ (p2 - p0), a = p0 - origin, b = p1 - origin, c = p2 - origin;
    const Subexpressions x(a.x, b.x, c.x), y(a.y, b.y, c.y), z(a.z, b.z, c.z);
    volume += d.x * x.f1;
    first += {d.x * x.f2, d.y * y.f2, d.z * z.f2};
    if (!withSecond) return;
    squares += {d.x * x.f3, d.y * y.f3, d.z * z.f3};
    mixed += {d.x * x.Mix(a.y, b.y, c.y), d.y * y.Mix(a.z, b.z, c.z), d.z * z.Mix(a.x, b.x, c.x)};
  }

  HRESULT AddFaces(QORPolyFaceIteratorImpl faces, bool withSecond) {
    bool hasOrigin = false;
    return ForEachBoundingTriangle(std::move(faces),
                                   [&](const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
                                     if (!std::exchange(hasOrigin, true)) origin = a;
                                     ComputeTriangleContrib(a, b, c, withSecond);
                                   });
  }

  double GetVolume() const { return volume / 6; }
  QORMathVector GetCenter() const { return first / (4 * volume); }  ///< from the origin
  /// The integrals of xx, xy and so on, from the centre.
  QORMath3x3Matrix GetSecondMoments() const {
    const auto [x, y, z] = GetCenter();
    const double v = GetVolume();
    const double xx = squares.x / 60 - v * x * x, yy = squares.y / 60 - v * y * y,
                 zz = squares.z / 60 - v * z * z;
    const double xy = mixed.x / 120 - v * x * y, yz = mixed.y / 120 - v * y * z,
                 zx = mixed.z / 120 - v * z * x;
    return {xx, xy, zx, xy, yy, yz, zx, yz, zz};
  }
};

/// Returns the inertia of a solid after a transformation, from its second moments about the centre before it.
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

/// Returns true if the body itself tells that it is a solid.
bool IsKnownSolid(const QORPolyBody& body) {
  const auto* const attributes = body.GetAttributes();
  return (attributes && attributes->dimensions[3] == true) || body.GetNbVolumes() > 0;
}

/// Returns true for a solid. What the body does not tell, its shape does. The test takes longer than the
/// measure, so a solid undergoes it only when it has a diagnosis that would show the outcome.
bool IsSolid(const QORPolyBody& body) {
  const auto* const attributes = body.GetAttributes();
  if (attributes && attributes->dimensions[3] == false) return false;
  QORPolyBodyGeoDiagnosis* const diagnosis = Poly::FindGeoDiagnosis(body);
  if (IsKnownSolid(body) && !diagnosis) return true;
  // What cannot be read is left to the measure, which fails on it.
  if (QORPolyBodyIsGeometricallyClosed::IsBodyClosed(body) != S_FALSE) return true;
  if (diagnosis &&
      std::ranges::count(diagnosis->GetErrors(), GeometricallyOpen, &QORPolyBodyDiagnosis::Error::code) == 0)
    diagnosis->LogError(GeometricallyOpen);
  return IsKnownSolid(body);
}

/// Returns true if a solid of the body is inside out, so that it would count against the others.
bool HasSolidInsideOut(const QORPolyBody& body) {
  std::vector<std::array<QORMathPoint, 3>> triangles;
  Poly::ThrowIfFailed(
      ForEachBoundingTriangle(QORPolyFaceIteratorImpl(&body, nullptr),
                              [&](const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
                                triangles.push_back({a, b, c});
                              }));
  return std::ranges::count(Poly::FindTurnedTriangles(triangles), true) > 0;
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
  if (body.GetNbFaces() == 0 || (!volumeCell && !IsSolid(body))) return S_FALSE;
  SolidIntegrals integrals;
  const HRESULT result = integrals.AddFaces(QORPolyFaceIteratorImpl(&body, volumeCell), _computesInertia);
  if (FAILED(result)) return result;

  // The body is measured where it lies, and only the results are moved.
  const QORMathTransformation place = OrIdentity(transformation);
  const double found = integrals.GetVolume() * std::abs(place.GetMatrix().Determinant());
  if (!std::isfinite(found)) return E_FAIL;
  const double smallest = tolerance.GetLengthEpsilon();
  if (found < smallest * smallest * smallest) return S_FALSE;
  if (!volumeCell && !IsKnownSolid(body) && HasSolidInsideOut(body)) return S_FALSE;
  const QORMathPoint moved = place * integrals.origin + place * integrals.GetCenter();
  if (!moved.IsFinite()) return E_FAIL;
  volume = found;
  center = moved;
  if (_computesInertia) {
    _inertia = ToInertia(integrals.GetSecondMoments(), place.GetMatrix());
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
