/*
 * Turns the contacts between two operands into curves and points on the mesh of one of them, and
 * hands them to a receiver. For curves, a visitor is driven along chains of segments that stay on
 * the same pair of cells, and each chain becomes one mesh curve on a carrier face. Isolated points
 * are handled in a plain loop. Both operations call Begins first and Ends last, also on failure,
 * and S_FALSE means that nothing was produced.
 */
#include "PolyOverlayMeshCurveOperation.h"

#include "PolyOverlayEdgeTangentComputer.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayIntersectionCurveBuilder.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlaySegmentChains.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshPoint.h"

namespace PolyOverlay {

namespace {

// Contacts within one operand must be left out, since GetSideOnOperand needs a side on the operand
// that is asked for.
bool JoinsOperands(const QORPolyOverlayContact* contact) {
  return contact->GetSupport(0)->GetOperand() != contact->GetSupport(1)->GetOperand();
}

QORPolyOverlayFace* GetCarrierFace(QORPolyOverlayCell* cell) {
  QORPolyOverlayFace* carrier = nullptr;
  // The lowest id wins, so the choice does not depend on the order of iteration. The result stays
  // null for a cell without faces, such as the edge of a wire.
  IterateOnIncidentFaceCells(cell, [&](QORPolyOverlayFace* face) {
    if (!carrier || face->id < carrier->id) carrier = face;
    return S_OK;
  });
  return carrier;
}

/// E_FAIL when the side does not lie on the face.
HRESULT GetMeshPointDef(const QORPolyCopoint& side, const QORPolyOverlayFace& face,
                        QORPolyMeshPointDef& point) {
  // An implicit tip is no vertex yet, but its link says where it lies.
  const QORPolyCopoint* const place = side.support->IsImplicit() ? GetReferenceCopoint(side.support) : &side;
  if (!place) return E_FAIL;
  const QORPolyOverlayElement* const support = place->support;
  point = {};
  if (support->IsTriangle()) point.triangle = support->index;
  place->GetBarycentricCoordinates(point.weights[0], point.weights[1], point.weights[2]);
  // A tip, bar or triangle has 1, 2 or 3 corners. Each must also be a vertex of the carrier face,
  // whose indices start at 1, so 0 means that the corner is not on it.
  for (int i = 0; i <= support->GetDimension(); ++i) {
    point.vertices[i] = face.GetVertexIndexOfTip(GetVertexKey(support, i));
    if (point.vertices[i] == 0) return E_FAIL;
  }
  return S_OK;
}

class MeshCurveVisitor final : public SegmentChainVisitor {
 public:
  MeshCurveVisitor(MeshCurveOperation::Receiver& receiver, int operand)
      : _receiver(receiver), _operand(operand) {}
  HRESULT GetStatus() const { return _status; }

 private:
  // Returning 0 refuses the segment. Otherwise this sets up the state that Accept, Emit and
  // EndChain rely on for the chain, so it has to run before them.
  int GetDirection(QORPolyOverlaySegment* segment) override {
    if (!JoinsOperands(segment) || FAILED(_status)) return 0;
    for (const int operand : {0, 1}) _cells[operand] = GetSideOnOperand(segment, operand).support->cell;
    _carrier = GetCarrierFace(_cells[_operand]);
    if (!_carrier) return 0;
    _curve = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(_carrier->mesh.get()));
    _tangentLayer = _tangents.SetCells(_cells[0], _cells[1]) ? _curve->AddVertexTangentLayer() : nullptr;
    _previous = nullptr;
    _receiver.BeginCurve();
    // With tangents the curve runs the way they point; without them either direction will do.
    return _tangentLayer ? _tangents.GetSegmentOrientation(segment) : 1;
  }

  bool Accept(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    return LiesOnCells(point, _cells[0], _cells[1]) && LiesOnCells(segment, _cells[0], _cells[1]);
  }

  void Emit(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    QORPolyMeshPointDef onMesh;
    if (SUCCEEDED(_status)) _status = GetMeshPointDef(GetSideOnOperand(point, _operand), *_carrier, onMesh);
    if (SUCCEEDED(_status)) _status = _curve->AppendVertex(onMesh);
    // The failure stays in _status, so GetDirection refuses all later segments and EndChain does
    // not report the broken curve.
    if (FAILED(_status)) return;
    QORMathVector tangent;
    // S_FALSE means no tangent is available, so the test is for S_OK and not just for success.
    if (_tangentLayer && _tangents.ComputeTangent(point, tangent) == S_OK)
      _tangentLayer->Set(_curve->GetLastVertex(), tangent);
    // The receiver gets the segment of the preceding call: after Emit(p0, s0) and Emit(p1, s1), p0
    // comes with null and p1 with s0.
    _receiver.AddPoint(_curve->GetLastVertex(), std::exchange(_previous, segment), point);
  }

  void EndChain() override {
    if (SUCCEEDED(_status)) _receiver.EndCurve(*_curve, _cells[0], _cells[1]);
  }

  MeshCurveOperation::Receiver& _receiver;
  int _operand;
  HRESULT _status = S_FALSE;
  // The chain at hand.
  QORPolyOverlayCell* _cells[2] = {};
  QORPolyOverlayFace* _carrier = nullptr;
  EdgeTangentComputer _tangents;
  zul::SharedPtr<QORPolyMeshCurve> _curve;
  zul::SharedPtr<QORIPolyCurveVertexTangentLayer> _tangentLayer;
  QORPolyOverlaySegment* _previous = nullptr;
};

}  // namespace

HRESULT MeshCurveOperation::Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                                QORPolyOverlayDebug* debug) {
  _receiver.Begins(overlay, transformation, debug);
  MeshCurveVisitor visitor(_receiver, _operand);
  const bool isPair = overlay.GetNbOperands() == 2 && _operand < 2;
  if (isPair) SegmentChainWalker(visitor).WalkAll(overlay);
  const HRESULT code = isPair ? visitor.GetStatus() : E_FAIL;
  _receiver.Ends(code);
  return code;
}

HRESULT MeshPointOperation::Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                                QORPolyOverlayDebug* debug) {
  _receiver.Begins(overlay, transformation, debug);
  HRESULT code = S_FALSE;
  for (QORPolyOverlayPoint* point : overlay.Points()) {
    // Points with a ring are passed over here, as are those that touch only one operand.
    if (point->ring || !JoinsOperands(point)) continue;
    const QORPolyCopoint& side = GetSideOnOperand(point, _operand);
    const QORPolyOverlayFace* const carrier = GetCarrierFace(side.support->cell);
    if (!carrier) continue;
    QORPolyMeshPointDef onMesh;
    code = GetMeshPointDef(side, *carrier, onMesh);
    if (FAILED(code)) break;
    const auto meshPoint =
        zul::SharedPtr<QORPolyMeshPoint>::Attach(QORPolyMeshPoint::New(carrier->mesh.get()));
    meshPoint->SetMeshPoint(onMesh);
    _receiver.AddMeshPoint(*meshPoint, point);
  }
  _receiver.Ends(code);
  return code;
}

}  // namespace PolyOverlay
