/*
 * Records which tips, triangles and points of an overlay change, so that later work can be limited
 * to them. A nested observer, attached by the constructor, turns the overlay's notifications into
 * insertions and removals in the list's sets. AttachObserver and DetachObserver start and stop
 * that recording without emptying the sets.
 */
#include "PolyOverlayElementsList.h"

#include <utility>
#include <vector>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTrackers.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"

namespace Poly::Overlay {

using PolyOverlay::Tip;
using PolyOverlay::Triangle;

class ElementsList::Observer : public PolyOverlay::ScopedObserver {
 public:
  explicit Observer(ElementsList& list) : ScopedObserver(list._overlay), _list(list) {}

  void ReactToAddVertex(QORPolyOverlayCell* cell, int vertex) override {
    _list.changedTips.Insert(Tip(cell, vertex));
  }

  void PrepareToRemoveVertex(QORPolyOverlayCell* cell, int vertex) override {
    _list.changedTips.Remove(Tip(cell, vertex));
    _list.farMovedTips.Remove(Tip(cell, vertex));
  }

  void ReactToAddTriangle(QORPolyOverlayFace* face, int triangle) override {
    _list.changedTriangles.Insert(Triangle(face, triangle));
  }

  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override {
    _list.trianglesToProcess.Remove(Triangle(face, triangle));
    _list.changedTriangles.Remove(Triangle(face, triangle));
  }

  void PrepareToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override {
    // The old position has to be saved before the move, as ReactToSetVertexPosition measures the
    // distance from it. A threshold of 0 turns the measuring off.
    if (_list.squareMoveThreshold > 0) _formerPosition = PolyOverlay::GetCellVertexPosition(cell, vertex);
  }

  void ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override {
    const Tip tip(cell, vertex);
    if (_list.squareMoveThreshold > 0 &&
        PolyOverlay::GetCellVertexPosition(cell, vertex).SquareDistanceTo(_formerPosition) >
            _list.squareMoveThreshold)
      _list.farMovedTips.Insert(tip);
    _list.changedTips.Insert(tip);
    // A move reshapes the triangles around the vertex although their vertex numbers stay the same,
    // so they count as changed too.
    for (const PolyOverlay::OrientedTriangle& triangle : PolyOverlay::TipTriangleIterator(cell, vertex))
      _list.changedTriangles.Insert(triangle.GetKey());
  }

  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int, int) override {
    // The two notifications pass the former and the new triangle in opposite order, hence the
    // swap.
    ReactToRenameTriangle(face, triangle, formerTriangle);
  }

  void ReactToRenameTriangle(QORPolyOverlayFace* face, int triangle, int formerTriangle) override {
    if (formerTriangle != triangle) PrepareToRemoveTriangle(face, formerTriangle);
    ReactToAddTriangle(face, triangle);
  }

  /// The vertices of an edge or vertex cell that goes live on in the faces around it.
  void RemoveCell(QORPolyOverlayCell* cell) override {
    if (!cell->AsEdge() && !cell->AsVertex()) return;
    // The tips are copied out first because the loop below alters changedTips, which must not
    // happen while it is being iterated.
    std::vector<Tip> ownTips;
    for (const Tip& tip : _list.changedTips)
      if (tip.cellId == cell->id) ownTips.push_back(tip);
    if (ownTips.empty()) return;
    PolyOverlay::KeySet<QORPolyOverlayFace*> faces;
    PolyOverlay::CollectIncidentFaceCells(cell, faces);
    for (const Tip& tip : ownTips) {
      _list.changedTips.Remove(tip);
      // Vertex index 0 means that the face does not use this vertex.
      for (const QORPolyOverlayFace* face : faces)
        if (const int vertex = face->GetVertexIndex(cell, tip.vertex))
          _list.changedTips.Insert(Tip(face, vertex));
    }
  }

  void AddPoint(QORPolyOverlayPoint* point) override {
    if (_list.recordsPoints) _list.addedPoints.Insert(point);
  }

  // Removal ignores recordsPoints, so a point recorded earlier does not linger once recording is
  // switched off.
  void RemovePoint(QORPolyOverlayPoint* point) override { _list.addedPoints.Remove(point); }

 private:
  ElementsList& _list;
  QORMathPoint _formerPosition;
};

ElementsList::ElementsList(QORPolyBodyOverlay& overlay) : _overlay(overlay) { AttachObserver(); }

// Defaulted here, where Observer is a complete type, as destroying the owned observer requires.
ElementsList::~ElementsList() = default;

void ElementsList::AttachObserver() {
  if (!_observer) _observer = std::make_unique<Observer>(*this);
}

void ElementsList::DetachObserver() { _observer.reset(); }

void ElementsList::Clear() {
  trianglesToProcess.RemoveAll();
  tipsToProcess.RemoveAll();
  addedPoints.RemoveAll();
  ClearSecondAndFourthSets();
}

// Keeps the points that settled does not hold: {a, b, c} against {b} leaves {a, c}. A second set
// is filled so that nothing is removed during iteration.
void ElementsList::ForgetAddedPoints(const ElementsList& settled) {
  PolyOverlay::KeySet<QORPolyOverlayPoint*> others;
  for (QORPolyOverlayPoint* point : addedPoints)
    if (!settled.addedPoints.Contains(point)) others.Insert(point);
  addedPoints = std::move(others);
}

void ElementsList::ClearSecondAndFourthSets() {
  changedTriangles.RemoveAll();
  changedTips.RemoveAll();
}

}  // namespace Poly::Overlay
