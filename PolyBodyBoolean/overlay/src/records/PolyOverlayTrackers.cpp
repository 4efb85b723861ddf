/*
 * Sets of elements that stay up to date while the overlay is edited. `ScopedObserver` ties the
 * registration to its own lifetime, and the trackers react to the record and cell events that the
 * overlay sends. Some sets hold records and must let go of a record when it is removed; others
 * hold keys made of a cell and its numbers and must follow changes to the numbering.
 */
#include "PolyOverlayTrackers.h"

#include <algorithm>

#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTipPolyOverlayBarIterator.h"

namespace PolyOverlay {

ScopedObserver::ScopedObserver(QORPolyBodyOverlay& overlay) : _overlay(overlay) {
  _overlay.AddObserver(this);
  _overlay.AddCellObserver(this);
}

// The overlay has to outlive this object, since the destructor still calls it.
ScopedObserver::~ScopedObserver() {
  _overlay.RemoveCellObserver(this);
  _overlay.RemoveObserver(this);
}

// ---- ElementSetObserver

void ElementSetObserver::AddTip(QORPolyOverlayTip* tip) { _elements.Insert(tip); }

void ElementSetObserver::RemoveTip(QORPolyOverlayTip* tip) { _elements.Remove(tip); }

// Does nothing unless `_pointTips` is set. A side without a support, or on a bar or a triangle, is
// passed over.
void ElementSetObserver::AddPoint(QORPolyOverlayPoint* point) {
  if (!_pointTips) return;
  for (const QORPolyCopoint& side : point->side)
    if (side.support && side.support->IsTip()) _elements.Insert(side.support);
}

void ElementSetObserver::PrepareMergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* mergedAway) {
  _elements.Insert(kept);
  _elements.Insert(mergedAway);
}

void ElementSetObserver::PrepareToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) {
  if (QORPolyOverlayTip* const tip = cell->GetTip(vertex)) _elements.Insert(tip);
}

// The vertex is looked up again after the move, so a tip that it has only now is collected too.
// One already found before the move is merely inserted a second time.
void ElementSetObserver::ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) {
  PrepareToSetVertexPosition(cell, vertex);
}

// ---- TipTracker and TipBarTracker

void TipTracker::AddTip(QORPolyOverlayTip* tip) {
  if (_collectTips) _elements.Insert(tip);
}

// Not tied to `_collectTips`: a tip that goes must leave the set however it got there.
void TipTracker::RemoveTip(QORPolyOverlayTip* tip) { _elements.Remove(tip); }

void TipBarTracker::AddBar(QORPolyOverlayBar* bar) { _elements.Insert(bar); }

void TipBarTracker::RemoveBar(QORPolyOverlayBar* bar) { _elements.Remove(bar); }

void TipBarTracker::RemoveTriangle(QORPolyOverlayTriangle* triangle) { _elements.Remove(triangle); }

// ---- FreeBarPruner

void FreeBarPruner::PrepareToRemoveVertex(QORPolyOverlayCell* cell, int vertex) {
  for (const Bar& bar : QORPolyOverlayTipPolyOverlayBarIterator(_overlay, MakeTipKey(cell, vertex), true))
    _bars.Remove(bar);
}

void FreeBarPruner::PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) {
  int vertices[3];
  if (FAILED(GetTriangleVertices(face, triangle, vertices))) return;
  // The triangle is still in place and counts itself, hence the 1. A bar with a count of 1 loses
  // its last triangle and is dropped; one with a count of 2 stays.
  for (int i = 0; i < 3; ++i) Prune(face, vertices[i], vertices[(i + 1) % 3], /*nbLeaving=*/1);
}

void FreeBarPruner::ReactToUpdateTriangle(QORPolyOverlayFace* face, int /*formerTriangle*/, int triangle,
                                          int formerVertex, int newVertex) {
  int vertices[3];
  if (formerVertex == newVertex || FAILED(GetTriangleVertices(face, triangle, vertices))) return;
  // If triangle 1, 2, 3 becomes 1, 2, 4, the bars it has left are 1-3 and 2-3, and these are
  // tested. The bar 1-2 still lies on it. The change is already made, so no leaving triangle is
  // allowed for.
  for (const int vertex : vertices)
    if (vertex != newVertex) Prune(face, vertex, formerVertex, /*nbLeaving=*/0);
}

/// Drops the bar when no triangle lies on it but the `nbLeaving` that are about to go.
void FreeBarPruner::Prune(QORPolyOverlayFace* face, int a, int b, int nbLeaving) {
  const Bar bar = MakeBarKey(face, a, b);
  // The triangles around a bar are counted just for bars in the set.
  if (_bars.Contains(bar) && EdgeTriangles(_overlay, bar).GetCount() <= nbLeaving) _bars.Remove(bar);
}

// ---- TriangleKeyTracker

void TriangleKeyTracker::RemoveTriangle(QORPolyOverlayTriangle* triangle) {
  _triangles.Remove(Triangle(triangle));
}

void TriangleKeyTracker::ReactToAddTriangle(QORPolyOverlayFace* face, int triangle) {
  if (_trackNew) _triangles.Insert(Triangle(face, triangle));
}

void TriangleKeyTracker::PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) {
  _triangles.Remove(Triangle(face, triangle));
}

void TriangleKeyTracker::ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle,
                                               int /*formerVertex*/, int /*newVertex*/) {
  // The key consists of the face and the triangle number, so a new vertex under the same number
  // leaves it valid. With a new number the old key goes, and the new one enters if `_trackNew` is
  // set.
  if (formerTriangle == triangle) return;
  PrepareToRemoveTriangle(face, formerTriangle);
  ReactToAddTriangle(face, triangle);
}

}  // namespace PolyOverlay
