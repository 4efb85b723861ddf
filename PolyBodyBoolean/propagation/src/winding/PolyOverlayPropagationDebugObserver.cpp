#include "PolyOverlayPropagationDebugObserver.h"

#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {
namespace {

void AddTriangleFace(QORPolyBody& body, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  const auto mesh =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, /*normals=*/true));
  const QORMathVector normal = QORPolyComputeTriangleNormal(a, b, c);
  int vertices[3] = {}, triangle = 0;
  for (int i = 0; i < 3; ++i) {
    mesh->AddVertex(i == 0 ? a : i == 1 ? b : c, vertices[i]);
    mesh->GetVertexNormalLayer()->Set(vertices[i], normal);
  }
  mesh->AddTriangle(vertices[0], vertices[1], vertices[2], triangle);
  mesh->Freeze();
  body.MakeFace(mesh.get());
}

void AddTriangleFace(QORPolyBody& body, const OrientedTriangle& triangle) {
  AddTriangleFace(body, triangle.GetPosition(0), triangle.GetPosition(1), triangle.GetPosition(2));
}

}  // namespace

WNPropagationDebugObserver::WNPropagationDebugObserver(QORPolyBodyOverlayDebug::WNPropagateObserver& hook)
    : _hook(hook) {}

WNPropagationDebugObserver::~WNPropagationDebugObserver() = default;

void WNPropagationDebugObserver::DumpVertexFan(QORPolyOverlayFace* face, int vertex) {
  if (++_nbFans > MaxNbFans) return;
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative();
  for (const OrientedTriangle& around : CoTipIterator(face, vertex)) AddTriangleFace(*body, around);
  _hook.CaptureVertexFan(*body, _nbFans, S_OK);
}

void WNPropagationDebugObserver::BeginBar(const QORMathPoint& first, const QORMathPoint& second,
                                          const QORMathPoint& third) {
  ++_nbBars;
  _barEnds[0] = first;
  _barEnds[1] = second;
  _barBody = QORPolyBody::NewNative();
  AddBarTriangle(false, third);
}

void WNPropagationDebugObserver::AddBarTriangle(bool reversed, const QORMathPoint& third) {
  if (_barBody) AddTriangleFace(*_barBody, _barEnds[reversed], _barEnds[!reversed], third);
}

void WNPropagationDebugObserver::EndBar(HRESULT code) {
  if (!_barBody) return;
  _hook.CaptureBar(*_barBody, _nbBars, code);
  _barBody.Reset();
}

void WNPropagationDebugObserver::DumpOverlay(QORPolyBodyOverlay& overlay) {
  if (overlay.GetNbOperands() < 2) return;
  const auto show = [&](QORPolyOverlayFace* face, int triangle) {
    int front[2] = {}, back[2] = {};
    if (!GetTriangleSideFlag(face, triangle, 0) || !GetTriangleSideFlag(face, triangle, 1)) return;
    if (FAILED(GetTotalWNPair(face, triangle, front)) || FAILED(GetSecondWNPair(face, triangle, back)))
      return;
    const zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative();
    if (triangle == 0)
      body->MakeFace(zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(face->mesh.get())).get());
    else
      AddTriangleFace(*body, OrientedTriangle(face, triangle, 0));
    _hook.ReceiveWindingNumbers(*body, front, back);
  };
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    if (face->IsUntouched()) {
      show(face, 0);
      continue;
    }
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) show(face, triangle);
  }
}

}  // namespace PolyOverlay
