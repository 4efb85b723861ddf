/*
 * Keeps a search tree of tips in step with an overlay while its cells are edited. Build registers
 * an observer and fills the tree; from then on the observer inserts and removes single tips as the
 * edits are announced. A removal needs the position under which the tip was stored, so tips leave
 * the tree before an edit moves or merges them and return afterwards.
 */
#include "QORPolyOverlayTipKDTree.h"

#include "PolyOverlayCellEditObserver.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipFaceCellIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;

/// Several cells may report one vertex, so every reaction can be repeated without harm.
class QORPolyOverlayTipKDTree::Observer final : public CellEditObserver {
 public:
  explicit Observer(QORPolyOverlayTipKDTree& tree) : _owner(tree) { _owner._overlay.AddCellObserver(this); }
  ~Observer() override { _owner._overlay.RemoveCellObserver(this); }

  void ReactToAddVertex(QORPolyOverlayCell* cell, int vertex) override { Insert(cell, vertex); }
  void ReactToSplitBar(QORPolyOverlayCell* cell, int, int, int newVertex) override {
    // Only the announcement by an edge counts here; those of other cells are ignored.
    if (!cell->AsEdge()) return;
    // The faces have announced it before it lay on the edge.
    for (const FaceVertex& inFace : TipFaceCellIterator(cell, newVertex))
      Remove(Tip(inFace.face, inFace.vertex));
    Insert(cell, newVertex);
  }
  // Both tips go while their old positions can still be read; only the kept one comes back after
  // the merge.
  void PrepareToMergeVertices(QORPolyOverlayCell* cell, int kept, int removed) override {
    Remove(MakeTipKey(cell, kept));
    Remove(MakeTipKey(cell, removed));
  }
  void ReactToMergeVertices(QORPolyOverlayCell* cell, int kept, int) override { Insert(cell, kept); }
  void PrepareToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override {
    Remove(MakeTipKey(cell, vertex));
  }
  void ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override { Insert(cell, vertex); }
  void PrepareToRemoveVertex(QORPolyOverlayCell* cell, int vertex) override { Remove(Tip(cell, vertex)); }

 private:
  // Removing the key first leaves one entry when several cells announce the same vertex.
  void Insert(const QORPolyOverlayCell* cell, int vertex) {
    const Tip key = MakeTipKey(cell, vertex);
    Remove(key);
    _owner._tree.Insert(key);
  }
  // A tip without a readable position is passed over, since the tree cannot look it up.
  void Remove(const Tip& key) {
    if (QORMathPoint position; SUCCEEDED(GetTipPosition(_owner._overlay, key, position)))
      _owner._tree.Remove(key, position);
  }

  QORPolyOverlayTipKDTree& _owner;
};

QORPolyOverlayTipKDTree::QORPolyOverlayTipKDTree(QORPolyBodyOverlay& overlay)
    : _overlay(overlay), _tree([&overlay](const Tip& tip, QORMathPoint& position) {
        return GetTipPosition(overlay, tip, position);
      }) {}

// Stands here because the observer's type is complete only in this file.
QORPolyOverlayTipKDTree::~QORPolyOverlayTipKDTree() = default;

HRESULT QORPolyOverlayTipKDTree::Build() { return Build(OverlayTipIterator(_overlay)); }

HRESULT QORPolyOverlayTipKDTree::Build(const std::vector<Tip>& tips) {
  // The observer is registered before the tree is filled. On a second call the new one is added
  // before the old one is removed.
  _observer = std::make_unique<Observer>(*this);
  return _tree.Build(tips);
}

// Tips whose position cannot be read are left out without an error.
void QORPolyOverlayTipKDTree::AddTip(const Tip& tip) {
  if (QORMathPoint position; SUCCEEDED(GetTipPosition(_overlay, tip, position)))
    _tree.Append({tip, position});
}
