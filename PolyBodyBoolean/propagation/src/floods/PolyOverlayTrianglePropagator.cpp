/*
 * Runs a breadth-first flood from one seed. The queue holds keys of triangles or, with triangle 0,
 * of whole faces; each is handed to the policy, which puts neighbours into the front, and Enqueue
 * moves them to the queue. Visit marks live on the faces, so they outlast a run, and Note keeps
 * the failure that ends the loop.
 */
#include "PolyOverlayTrianglePropagator.h"

#include <algorithm>

#include "PolyOverlayFaceWalks.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

void TrianglePropagator::AddObserver(Observer* observer) {
  if (observer && std::find(_observers.begin(), _observers.end(), observer) == _observers.end())
    _observers.emplace_back(observer);
}

void TrianglePropagator::RemoveObserver(Observer* observer) { std::erase(_observers, observer); }

HRESULT TrianglePropagator::RunFromTriangle(QORPolyOverlayFace* face, int triangle) {
  PropagationFront front;
  front.Insert(Triangle(face, triangle));
  return Run(face->GetOverlay(), front);
}

HRESULT TrianglePropagator::Run(QORPolyBodyOverlay& overlay, PropagationFront& front) {
  Triangle seed;
  // One element of the front is taken as seed and the rest is dropped; without a seed the
  // observers get End but no Begin.
  _result = front.GetKeys().GetOneElement(seed);
  front.Clear();
  _queue.clear();
  if (_result == S_OK) {
    for (const auto& observer : _observers)
      Note(observer->Begin(overlay.GetFace(seed.cellId), seed.triangle));
    _queue.push_back(seed);
  }
  while (!_queue.empty() && SUCCEEDED(_result)) {
    const Triangle key = _queue.front();
    _queue.pop_front();
    QORPolyOverlayFace* const face = overlay.GetFace(key.cellId);
    if (face && key.triangle != 0) StepOnTriangle(face, key.triangle, front);
    if (face && key.triangle == 0) StepOnFace(face, front);
  }
  for (const auto& observer : _observers) Note(observer->End());
  return _result;
}

void TrianglePropagator::StepOnTriangle(QORPolyOverlayFace* face, int triangle, PropagationFront& front) {
  // A triangle may be queued from several sides before its turn, and the later entries end here.
  if (face->IsTriangleVisited(triangle)) return;
  int vertices[3];
  if (FAILED(face->mesh->GetTriangle(triangle, vertices))) return Note(E_FAIL);
  if (_policy) Note(_policy->VisitTriangle(face, *face->mesh, triangle, vertices));
  for (int side = 0; side < 3 && _policy && SUCCEEDED(_result); ++side) {
    // A marked side is one the triangle was entered by, or one crossed before, and is not crossed
    // again.
    if (face->TestTriangleBarMark(triangle, side)) continue;
    Note(_policy->CrossSide(face, triangle, vertices, side, front));
    face->SetTriangleBarMark(triangle, side);
  }
  Enqueue(front);
  face->MarkTriangleVisited(triangle);
  for (const auto& observer : _observers) Note(observer->TriangleVisited(face, triangle));
}

void TrianglePropagator::StepOnFace(QORPolyOverlayFace* face, PropagationFront& front) {
  if (!face->IsUntouched() || (face->flags & QORPolyOverlayFace::Visited)) return;
  for (QORPolyOverlayEdge* edge : FaceEdgeCellIterator(face)) {
    if (!_policy || FAILED(_result)) break;
    Note(_policy->CrossEdge(face, edge, front));
    Enqueue(front);
  }
  face->flags |= QORPolyOverlayFace::Visited;
  for (const auto& observer : _observers) Note(observer->FaceVisited(face));
}

void TrianglePropagator::Enqueue(PropagationFront& front) {
  _queue.insert(_queue.end(), front.GetKeys().begin(), front.GetKeys().end());
  front.Clear();
}

void TrianglePropagator::Note(HRESULT code) {
  // S_OK is passed over, so a later success can't hide a failure.
  if (code != S_OK) _result = FirstFailure(_result, code);
}

}  // namespace PolyOverlay
