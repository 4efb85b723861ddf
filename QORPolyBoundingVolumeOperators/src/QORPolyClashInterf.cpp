/*
 * Holds the result of a clash between two objects: which contains or moves against the other, the
 * curves where they cross, and the solid they share. Curves are joined from loose segments on
 * first demand and then kept. Volume and centre of gravity are worked out as soon as the mesh is
 * set.
 */
#include "QORPolyClashInterf.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyCurveFromBarsIterator.h"
#include "QORPolyCurveListIterator.h"

void QORPolyClashInterf::SwapInterferingObjects() {
  QORPolyInterferenceImpl::SwapInterferingObjects();
  // Other values of the inclusion do not depend on the order of the objects and stay.
  if (_inclusion == FirstInSecond || _inclusion == SecondInFirst)
    _inclusion = _inclusion == FirstInSecond ? SecondInFirst : FirstInSecond;
  _moving = _moving == FirstMoves ? SecondMoves : FirstMoves;
}

std::unique_ptr<QORIPolyCurveIterator> QORPolyClashInterf::GetIntersectionCurve() const {
  if (!_curves) {
    if (_segments.empty()) return nullptr;
    QORPolyCurveFromBarsIterator joined;
    for (const auto& [start, end] : _segments) joined.GetConcatenator().AddBar(start, end);
    _curves = joined.GetConcatenator().GetCurveFactory();
  }
  std::vector<zul::SharedPtr<QORIPolyCurve>> curves;
  // Copies the curves to a list, so that the returned iterator has a position of its own and does
  // not share that of _curves.
  for (_curves->Begin(); !_curves->End(); ++*_curves) curves.emplace_back(_curves->Get());
  return std::make_unique<QORPolyCurveListIterator>(std::move(curves));
}

void QORPolyClashInterf::SetIntersection(QORIPolyMesh* mesh) {
  _intersection = mesh;
  // A volume of -1 means that none is known, which holds for a null mesh and for one that fails
  // the test at the end.
  _volume = -1.0;
  _centerOfGravity = {};
  if (!mesh) return;
  // Tetrahedra between one corner and all triangles: 6 times their volume, 24 times their first moments.
  QORMathPoint origin;
  double volume = 0.0;
  QORMathVector moment;
  bool hasOrigin = false;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    QORMathPoint p, q, r;
    mesh->GetTrianglePoints(triangle, p, q, r);
    if (!hasOrigin) origin = p, hasOrigin = true;
    const QORMathVector a = p - origin, b = q - origin, c = r - origin;
    // Signed, so parts outside the solid cancel out if the triangles are oriented alike. For edges
    // a, b, c along the axes with length 1 the weight is 1, the volume 1/6 and the centre 1/4
    // along each axis.
    const double weight = (a ^ b) * c;
    volume += weight;
    moment += weight * (a + b + c);
  }
  // Written as a negation so that NaN is turned away too, along with empty, flat and inward
  // oriented meshes.
  if (!(volume > 0.0) || !std::isfinite(volume)) return;
  _volume = volume / 6;
  _centerOfGravity = origin + moment / (4 * volume);
}
