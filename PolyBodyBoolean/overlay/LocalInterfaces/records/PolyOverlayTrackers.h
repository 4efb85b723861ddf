#pragma once

#include "PolyOverlayCellEditObserver.h"
#include "PolyOverlayElementObserver.h"
#include "PolyOverlayKeySet.h"

// Working sets that follow the overlay while an operator edits it. A set that is handed in stays the
// caller's; it and the overlay must outlive the tracker.

namespace PolyOverlay {

/// Hears both kinds of events of an overlay for as long as it lives.
class ScopedObserver : public ElementObserver, public CellEditObserver {
 public:
  explicit ScopedObserver(QORPolyBodyOverlay& overlay);
  ScopedObserver(const ScopedObserver&) = delete;
  ScopedObserver& operator=(const ScopedObserver&) = delete;
  ~ScopedObserver() override;

 protected:
  QORPolyBodyOverlay& _overlay;
};

/// Gathers the tips that are added, moved or merged, and with `pointTips` those that get a new point.
class ElementSetObserver : public ScopedObserver {
 public:
  ElementSetObserver(QORPolyBodyOverlay& overlay, bool pointTips)
      : ScopedObserver(overlay), _pointTips(pointTips) {}

  KeySet<QORPolyOverlayElement*>& GetElements() { return _elements; }

  void AddTip(QORPolyOverlayTip* tip) override;
  void RemoveTip(QORPolyOverlayTip* tip) override;
  void AddPoint(QORPolyOverlayPoint* point) override;
  void PrepareMergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* mergedAway) override;
  void PrepareToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override;
  void ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override;

 private:
  KeySet<QORPolyOverlayElement*> _elements;
  bool _pointTips;
};

/// Takes removed tips out of the set, and with `collectTips` puts new ones in.
class TipTracker : public ScopedObserver {
 public:
  TipTracker(QORPolyBodyOverlay& overlay, KeySet<QORPolyOverlayElement*>& elements, bool collectTips)
      : ScopedObserver(overlay), _elements(elements), _collectTips(collectTips) {}

  void AddTip(QORPolyOverlayTip* tip) override;
  void RemoveTip(QORPolyOverlayTip* tip) override;

 protected:
  KeySet<QORPolyOverlayElement*>& _elements;

 private:
  bool _collectTips;
};

/// A TipTracker that also puts new bars in, and takes removed bars and triangles out.
class TipBarTracker : public TipTracker {
 public:
  using TipTracker::TipTracker;

  void AddBar(QORPolyOverlayBar* bar) override;
  void RemoveBar(QORPolyOverlayBar* bar) override;
  void RemoveTriangle(QORPolyOverlayTriangle* triangle) override;
};

/// Takes the bars that lose a vertex or their last triangle out of the set.
class FreeBarPruner : public ScopedObserver {
 public:
  FreeBarPruner(QORPolyBodyOverlay& overlay, KeySet<Bar>& bars) : ScopedObserver(overlay), _bars(bars) {}

  void PrepareToRemoveVertex(QORPolyOverlayCell* cell, int vertex) override;
  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override;
  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int formerVertex,
                             int newVertex) override;

 private:
  void Prune(QORPolyOverlayFace* face, int a, int b, int nbLeaving);

  KeySet<Bar>& _bars;
};

/// Takes removed and renumbered triangles out of the set, and with `trackNew` puts new numbers in.
class TriangleKeyTracker : public ScopedObserver {
 public:
  TriangleKeyTracker(QORPolyBodyOverlay& overlay, KeySet<Triangle>& triangles, bool trackNew)
      : ScopedObserver(overlay), _triangles(triangles), _trackNew(trackNew) {}

  void RemoveTriangle(QORPolyOverlayTriangle* triangle) override;
  void ReactToAddTriangle(QORPolyOverlayFace* face, int triangle) override;
  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override;
  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int formerVertex,
                             int newVertex) override;

 private:
  KeySet<Triangle>& _triangles;
  bool _trackNew;
};

}  // namespace PolyOverlay
