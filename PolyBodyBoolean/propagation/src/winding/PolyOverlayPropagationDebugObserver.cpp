/*
 * Turns steps of the propagation of winding numbers into small bodies and hands them to a debug
 * hook. A vertex fan is dumped in one call, whereas a bar is gathered between BeginBar and EndBar
 * and passed on with the result code. The overlay is dumped as the bodies of its volume pairs,
 * each with its front and back numbers.
 */
#include "PolyOverlayPropagationDebugObserver.h"

#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayVolumePairBodies.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {
namespace {

// Each triangle becomes a face with a mesh of its own. No vertices are shared, so all three
// corners can carry the flat normal of the triangle.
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
  // The counter goes on past the limit, and fans beyond it cost nothing more. The hook sees
  // numbers from 1 up to MaxNbFans.
  if (++_nbFans > MaxNbFans) return;
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative();
  for (const OrientedTriangle& around : CoTipIterator(face, vertex)) AddTriangleFace(*body, around);
  _hook.CaptureVertexFan(*body, _nbFans, S_OK);
}

// The first triangle sets the direction of the bar: later ones are reversed or not in relation to
// it.
void WNPropagationDebugObserver::BeginBar(const QORMathPoint& first, const QORMathPoint& second,
                                          const QORMathPoint& third) {
  ++_nbBars;
  _barEnds[0] = first;
  _barEnds[1] = second;
  _barBody = QORPolyBody::NewNative();
  AddBarTriangle(false, third);
}

void WNPropagationDebugObserver::AddBarTriangle(bool reversed, const QORMathPoint& third) {
  // The flag serves as an index: false gives the ends in the order 0, 1 and true gives 1, 0, which
  // turns the triangle over. Outside of a bar there is no body and the call does nothing.
  if (_barBody) AddTriangleFace(*_barBody, _barEnds[reversed], _barEnds[!reversed], third);
}

void WNPropagationDebugObserver::EndBar(HRESULT code) {
  if (!_barBody) return;
  _hook.CaptureBar(*_barBody, _nbBars, code);
  // Without a body, a second EndBar or a late triangle has no effect.
  _barBody.Reset();
}

void WNPropagationDebugObserver::DumpOverlay(QORPolyBodyOverlay& overlay) {
  // Adapts the hook to the interface that the builder of the bodies expects. It holds only a
  // reference and lives no longer than this call.
  struct Forwarder final : VolumePairObserver {
    explicit Forwarder(QORPolyBodyOverlayDebug::WNPropagateObserver& hook) : hook(hook) {}
    void AddVolumePairBody(QORPolyBody& body, const int front[2], const int back[2]) override {
      hook.ReceiveWindingNumbers(body, front, back);
    }
    QORPolyBodyOverlayDebug::WNPropagateObserver& hook;
  } forwarder(_hook);
  BuildVolumePairBodies(overlay, forwarder);
}

}  // namespace PolyOverlay
