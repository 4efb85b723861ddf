/*
 * Turns pairs of face triangles into contacts or patches of an overlay, and lists what lies around
 * one triangle. A pair is loaded from its faces and triangle numbers first and then handed to an
 * operator, which either intersects the two triangles or joins them into a patch where they
 * overlap. The two lists at the end are filled in their constructors and do not follow later
 * edits.
 */
#include "PolyOverlayTrianglePairOperators.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyTriangleOverlap.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

// The reclassifier and the point finder are made only for a tolerant overlay. Process hands on
// null pointers in their place otherwise.
OverlayTriangleIntersector::OverlayTriangleIntersector(QORPolyBodyOverlay& overlay, unsigned mode)
    : _intersector(QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)), _mode(mode) {
  _intersector.IgnoreCoplanarTriangles(!HandlesCoplanarPairs());
  if (!overlay.GetOptions().DoTolerant()) return;
  _reclassifier.emplace(overlay.GetOptions());
  _points.emplace(overlay, overlay.GetOptions().GetOverlayingTolerance());
}

HRESULT OverlayTriangleIntersector::Process(const FaceTrianglePair& pair) {
  if (_intersector.Intersect(pair.positions[0], pair.positions[1]) <= QORPolyTriangleIntersector::Nothing)
    return S_OK;
  const TriangleContactOptions options{_reclassifier ? &*_reclassifier : nullptr,
                                       _points ? &*_points : nullptr, !(_mode & CoplanarPolygons)};
  if (_intersector.GetKind() == QORPolyTriangleIntersector::InOnePlane && (_mode & CoplanarPolygons))
    return Poly::CodeOf([&] { AddCoplanarTriangleContacts(_intersector, pair, options); });

  int nbPoints = 0, nbShared = 0;
  _intersector.GetIntersectionPoints(nbPoints);
  // Neighbours in one face meet at their common vertices anyway. With a common edge nbShared is 2,
  // so two intersection points add nothing, while a third one leads to contacts. For different
  // faces nbShared stays 0.
  if (pair.faces[0] == pair.faces[1])
    for (const int vertex : pair.vertices[0])
      nbShared += std::count(pair.vertices[1], pair.vertices[1] + 3, vertex) > 0;
  if (nbPoints == nbShared) return S_OK;
  return Poly::CodeOf([&] { AddTriangleContacts(_intersector, pair, options); });
}

HRESULT CoplanarPatchOperator::Process(const FaceTrianglePair& pair) {
  Poly::TriangleOverlap overlap;
  const double tolerance = _options.DoTolerant() ? _options.GetOverlayingTolerance() : 0;
  // The second tolerance is capped by the first: 0.01 for overlaying and 0.1 for reclassification
  // give 0.01 for both.
  const HRESULT code =
      Poly::AreTrianglesOverlapping(pair.positions[0], pair.positions[1], tolerance,
                                    std::min(tolerance, _options.GetReclassificationTolerance()), overlap);
  // A success code other than S_OK also ends here, without a patch.
  if (code != S_OK) return code;
  QORPolyOverlayPatch* patch = nullptr;
  return pair.faces[0]->GetOverlay().AddPatchBetweenFaces(pair.faces[0], pair.triangles[0], pair.faces[1],
                                                          pair.triangles[1], overlap.orientation, {}, patch);
}

HRESULT IntersectFaceTriangles(TrianglePairOperator& operation, QORPolyOverlayFace* const faces[2],
                               const int triangles[2]) {
  FaceTrianglePair pair;
  std::copy_n(faces, 2, pair.faces);
  std::copy_n(triangles, 2, pair.triangles);
  const HRESULT code = pair.Load();
  return FAILED(code) ? code : operation.Process(pair);
}

AdjacentTriangleList::AdjacentTriangleList(QORPolyOverlayFace* face, int triangle) {
  int corners[3];
  if (!face || FAILED(GetTriangleVertices(face, triangle, corners))) return;
  for (int k = 0; k < 3; ++k) {
    int a = corners[k], b = corners[(k + 1) % 3];
    QORPolyOverlayCell* const owner = GetOverlayCellOfBar(face, a, b);
    for (const OrientedTriangle& around : EdgeTriangles(owner, a, b))
      if (around.GetKey() != Triangle(face, triangle)) _items.AppendIfNew(around.GetKey());
  }
  // Neighbours in the same face come first. The partition is stable, so both parts keep the order
  // in which the edges yielded them.
  std::stable_partition(_items.begin(), _items.end(),
                        [face](const Triangle& key) { return key.cellId == face->id; });
}

FaceTriangleElementIterator::FaceTriangleElementIterator(const QORPolyOverlayFace* face, int triangle) {
  int corners[3];
  if (FAILED(GetTriangleVertices(face, triangle, corners))) return;
  const auto append = [this](const QORPolyOverlayElement* element) {
    for (QORPolyCopoint* side = element ? element->points : nullptr; side; side = side->GetNext())
      _items.push_back(side);
  };
  // The order is the triangle, its three bars, then its three tips. An element that does not exist
  // adds nothing.
  append(face->GetTriangle(triangle));
  for (int k = 0; k < 3; ++k) append(face->GetBar(corners[k], corners[(k + 1) % 3]));
  for (const int corner : corners) append(face->GetTip(corner));
}

}  // namespace PolyOverlay
