/*
 * Collects the triangles that a propagation visits within one face and has the body builder make
 * result faces of them. Begin sets the face, TriangleVisited adds each triangle with its tag,
 * CrossInFace keeps the front inside the face, and End builds. The free functions test a triangle
 * for linked tips and take over a whole face at once, without visiting its triangles.
 */
#include "PolyOverlayFaceBuilderTriPropagationObserver.h"

#include "PolyOverlayContactQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWindingState.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTip.h"

namespace PolyOverlay {

HRESULT FaceBuilderTriPropagationObserver::Begin(QORPolyOverlayFace* face, int) {
  _face = face;
  return S_OK;
}

HRESULT FaceBuilderTriPropagationObserver::TriangleVisited(QORPolyOverlayFace* face, int triangle) {
  int vertices[3];
  face->mesh->GetTriangle(triangle, vertices);
  // A negative _tagOperand selects the face's own operand, as 0 is a usable index. A nonzero
  // _fixedTag overrides the computed tag.
  const int operand = _tagOperand >= 0 ? _tagOperand : face->operand->index;
  _builder->AddTriangle(triangle, vertices,
                        _fixedTag ? _fixedTag : GetTriangleFirstWNOrSign(face, triangle, operand));
  return S_OK;
}

HRESULT FaceBuilderTriPropagationObserver::End() {
  // Clearing _face makes an End without a new Begin fail.
  QORPolyOverlayFace* const face = std::exchange(_face, nullptr);
  return face ? _builder->BuildFaces(face, /*sameOrientation=*/false) : E_FAIL;
}

HRESULT FaceBuilderTriPropagationObserver::CrossInFace(
    const PropagatorAroundBars::PropagationParameters& parameters, PropagationFront& front) const {
  // A bar with several triangles beyond it, or one of another face, stops the front without an
  // error.
  if (parameters.crossed.size() == 1 && parameters.crossed[0].face == _face)
    PushTriangle(parameters.crossed[0], front);
  return S_OK;
}

bool IsTriangleFreeOfLinkedTips(const QORPolyOverlayFace* face, int triangle) {
  int vertices[3];
  face->mesh->GetTriangle(triangle, vertices);
  for (int i = 0; i < 3; ++i) {
    const QORPolyOverlayTip *const a = face->GetTip(vertices[i]), *const b =
                                                                      face->GetTip(vertices[(i + 1) % 3]);
    // A side with a tip missing at either end cannot be linked and is passed over.
    if (a && b && FindLinkingPoint(a, b)) return false;
  }
  return true;
}

HRESULT PropagateFromWholeFace(QORPolyOverlayFace* face, FaceSet& faces, PropagationFront* front,
                               QORPolyOverlayBodyBuilder* builder, int value) {
  face->flags |= QORPolyOverlayFace::Reached;
  // S_FALSE counts as success, so neighbours are pushed even without a builder. If adding the face
  // fails, they are not, but the face still leaves the set.
  HRESULT code = S_FALSE;
  if (builder) {
    code = builder->AddFaceFromMesh(face, value, /*sameOrientation=*/false);
    SeedFaceWindingNumber(face, value);
  }
  for (QORPolyOverlayEdge* edge : FaceEdgeCellIterator(face))
    if (SUCCEEDED(code)) code = PushNeighboursAcrossEdge(face, edge, faces, front);
  faces.Remove(face);
  return code;
}

}  // namespace PolyOverlay
