/*
 * Outlines the areas where faces of the two operands lie on each other, using the patches that the
 * overlay already holds. For each patch of two triangles, the sides that lie on body edges are
 * matched with each other and with the opposite triangle, and the points found are joined as
 * tentative contacts. Run selects chains along the edges involved once all patches are done, then
 * removes the rest.
 */
#include "PolyOverlayFaceOverlaying.h"

#include "PolyExceptionHR.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayTentativeContacts.h"
#include "PolyOverlayTolerantPoints.h"
#include "PolySmallVector.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

struct EdgeBar {
  QORPolyOverlayEdge* edge;
  int a, b;
};

/// The edges of a triangle that lie on edges of the body.
Poly::SmallVector<EdgeBar, 3> GetEdgeBars(const QORPolyOverlayTriangle& triangle) {
  Poly::SmallVector<EdgeBar, 3> bars;
  for (int k = 0; k < 3; ++k) {
    EdgeBar bar{};
    bar.edge =
        FindEdgeOfBar(triangle.GetFace(), triangle.vertex[k], triangle.vertex[(k + 1) % 3], bar.a, bar.b);
    // A side inside a face has no body edge and is skipped, so a triangle gives 0 to 3 bars.
    if (bar.edge) bars.push_back(bar);
  }
  return bars;
}

void JoinAll(const TolerantPoints& found, TentativeContacts& contacts) {
  QORPolyOverlayPoint* points[std::tuple_size_v<decltype(found.points)>];
  for (int i = 0; i < found.count; ++i) {
    points[i] = contacts.AddPoint(found.points[i]);
    // Each new point is joined to all earlier ones: 3 points give 1 + 2 = 3 segments.
    for (int earlier = 0; earlier < i; ++earlier) contacts.AddSegment(points[earlier], points[i]);
  }
}

void OutlinePatch(const QORPolyOverlayPatch& patch, const MergeSettings& settings,
                  TentativeContacts& contacts, KeySet<QORPolyOverlayEdge*>& edges) {
  const QORPolyOverlayTriangle* const triangles[2] = {patch.GetSupport(0)->AsTriangle(),
                                                      patch.GetSupport(1)->AsTriangle()};
  if (!triangles[0] || !triangles[1]) return;
  const Poly::SmallVector<EdgeBar, 3> bars[2] = {GetEdgeBars(*triangles[0]), GetEdgeBars(*triangles[1])};
  TolerantPoints found;
  for (const EdgeBar& own : bars[0])
    for (const EdgeBar& other : bars[1]) {
      MakeBarBarPoints(settings, own.edge, own.a, own.b, other.edge, other.a, other.b, found);
      // Two points mark a stretch that both bars share; a single one is a mere touch or crossing.
      if (found.count != 2) continue;
      edges.Insert(own.edge);
      edges.Insert(other.edge);
      JoinAll(found, contacts);
    }
  for (const int k : {0, 1})
    for (const EdgeBar& own : bars[k]) {
      const QORPolyOverlayTriangle* const other = triangles[1 - k];
      MakeTriangleBarPoints(settings, other->GetFace(), other->index, own.edge, own.a, own.b, found, false);
      // A single point gives no segment, so neither it nor the edge is recorded.
      if (found.count < 2) continue;
      edges.Insert(own.edge);
      JoinAll(found, contacts);
    }
}

}  // namespace

HRESULT FaceOverlaying::Run(QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) {
  using namespace Poly::Overlay::Debug;
  if (debug) debug->BeginStage(eOverlay, eOverlayingFaces);
  const MergeSettings settings(overlay.GetOptions());
  TentativeContacts contacts(overlay);
  KeySet<QORPolyOverlayEdge*> edges;
  const HRESULT code = Poly::CodeOf([&] {
    for (const QORPolyOverlayPatch* patch : overlay.Patches())
      OutlinePatch(*patch, settings, contacts, edges);
  });
  // A chain may run through several patches, so selection waits for all of them. After a failure
  // nothing is selected, but the parameter layer is still released and RemoveRest still runs.
  for (QORPolyOverlayEdge* edge : edges) {
    if (SUCCEEDED(code)) contacts.SelectChains(*edge, TentativeContacts::AlongEdges);
    edge->ReleaseCurveParameterLayer();
  }
  contacts.RemoveRest();
  if (debug) debug->EndStage(eOverlay, eOverlayingFaces, &overlay, code);
  return code;
}

}  // namespace PolyOverlay
