/*
 * Ties a curve on a mesh to that mesh inside an overlay. The constructor does all the work: it
 * makes a body with the mesh as a face and the curve as an edge, computes an overlay with this
 * body as its only operand, and adds a point for each curve vertex. Side 0 of such a point lies on
 * the edge and side 1 on the face. If a step cannot be done, the editor is left without points,
 * and no error is reported.
 */
#include "QORPolyMeshCurveEditor.h"

#include <algorithm>

#include "PolyOverlayCreation.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayRecords.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyCurvePoint.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;

namespace {

/// Puts the side of a prototype on the element of the face that the definition names. Returns false when
/// there is none.
bool PlaceOnFace(QORPolyCopoint& side, QORPolyOverlayFace& face, const QORPolyMeshPointDef& point) {
  const int* const vertices = point.vertices;
  QORPolyOverlayElement* support = nullptr;
  if (point.GetType() == QORPolyMeshPointDef::Vertex) support = face.GetOrAddTip(vertices[0]);
  if (point.GetType() == QORPolyMeshPointDef::Bar)
    support = GetOrCreateBarOfVertexPair(&face, vertices[0], vertices[1]);
  if (point.GetType() == QORPolyMeshPointDef::Triangle) support = face.GetOrAddTriangle(point.triangle);
  if (!support) return false;

  double weights[3] = {0, 0, 0};
  // The element may list its vertices in another order than the definition, so weights are matched
  // by vertex. For vertices 7 and 4 with weights 0.25 and 0.75, a bar running from 4 to 7 gets
  // 0.75 and 0.25. Entries beyond the element's dimension stay 0.
  for (int i = 0; i <= support->GetDimension(); ++i) {
    const auto place =
        std::find(vertices, vertices + 3, face.GetVertexIndexOfTip(GetVertexKey(support, i))) - vertices;
    // The element has a vertex that the definition does not name, so no weight can be given to it.
    if (place == 3) return false;
    weights[i] = point.weights[place];
  }
  side.SetSupportAndCoordinates(support, weights, /*recomputePosition=*/true);
  return true;
}

}  // namespace

class QORPolyMeshCurveEditor::Impl {
 public:
  Impl(QORIPolyMeshCurve& curve, const QORPolyBodyOverlayOptions& options)
      : _debug(NewDebugContext(options)) {
    if (!dynamic_cast<QORPolyMeshCurve*>(&curve) || !_body->MakeFace(curve.GetMesh())) return;
    const auto makeVertex = [&](int vertex) {
      return _body->MakeVertex(
          zul::SharedPtr<QORPolyCurvePoint>::Attach(QORPolyCurvePoint::New(&curve, vertex)).get());
    };
    // A curve whose first and last vertex are the same gets no edge, and the test for edges below
    // then skips the tying.
    if (curve.GetFirstVertex() != curve.GetLastVertex()) {
      QORPolyVertex* const start = makeVertex(curve.GetFirstVertex());
      _body->MakeEdge(&curve, start, makeVertex(curve.GetLastVertex()));
    }

    const QORPolyBodyOperandInfo operands[] = {{_body.get(), nullptr, 0}};
    const QORMathTransformation* frame = nullptr;
    const HRESULT code =
        ComputeOverlayRange(std::make_shared<QORPolyBodyOverlayOptions>(options), operands,
                            std::make_shared<QORPolyExactArithmetic>(QORPolyExactArithmetic::IntegerGrid),
                            _overlay, frame, _debug.get());
    if (SUCCEEDED(code) && !_overlay->GetOperand(0)->edges.empty())
      TieCurveToMesh(curve, *_overlay->GetOperand(0));
  }

 private:
  // Vertices that cannot be placed are passed over, so _points may be shorter than the curve and
  // its indices need not be curve vertex numbers.
  void TieCurveToMesh(const QORIPolyMeshCurve& curve, const QORPolyOverlayOperand& operand) {
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      QORPolyMeshPointDef onMesh;
      QORPolyOverlayPoint prototype, *point = nullptr;
      QORPolyOverlayTip* const tip = operand.edges.front()->GetOrAddTip(vertex);
      if (!tip || FAILED(curve.GetMeshPoint(vertex, onMesh))) continue;
      prototype.side[0].SetSupport(tip);
      // Only S_OK counts; with any other code, even a success, the point is not listed.
      if (PlaceOnFace(prototype.side[1], *operand.faces.front(), onMesh) &&
          _overlay->AddPoint(prototype, point) == S_OK)
        _points.push_back(&point->side[0]);
    }
  }

  std::unique_ptr<QORPolyOverlayDebug> _debug;
  zul::SharedPtr<QORPolyBody> _body = QORPolyBody::New(false);
  std::shared_ptr<QORPolyBodyOverlay> _overlay;
  // They point into points of _overlay, so they are of use only while it keeps those points.
  std::vector<QORPolyCopoint*> _points;  ///< the sides on the curve, in its order
};

QORPolyMeshCurveEditor::QORPolyMeshCurveEditor(
    QORIPolyMeshCurve& curve, const std::shared_ptr<const QORPolyBodyOverlayOptions>& options)
    : _implementation(std::make_shared<Impl>(curve, options ? *options : QORPolyBodyOverlayOptions())) {}
