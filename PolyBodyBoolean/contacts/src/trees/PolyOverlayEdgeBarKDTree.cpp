/*
 * Keeps a search tree over the bars of all overlay edges and finds those near a point. Build fills
 * the tree and registers an observer, which from then on notes the bars touched by edits of the
 * overlay. The notes take effect in Update, and a search fails until that has been called.
 */
#include "PolyOverlayEdgeBarKDTree.h"

#include "PolyOverlayCellEditObserver.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayIterators.h"
#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

/// Notes the bars at a vertex before and after every edit there: those that are gone then leave the tree.
class EdgeBarKDTree::Observer final : public CellEditObserver {
 public:
  explicit Observer(EdgeBarKDTree& tree) : _owner(tree) { _owner._overlay.AddCellObserver(this); }
  // The overlay must outlive the tree, because it is called here to drop the observer.
  ~Observer() override { _owner._overlay.RemoveCellObserver(this); }

  void ReactToSplitBar(QORPolyOverlayCell* cell, int a, int b, int newVertex) override {
    if (!cell->AsEdge()) return;
    // The bar from a to b no longer exists after the split. It is noted by its old key, and the
    // two bars that replace it are found at the new vertex.
    _owner._tree.NoteChange(Bar(cell, a, b));
    NoteBarsAt(cell, newVertex);
  }
  void ReactToAppendVertex(QORPolyOverlayCell* cell, int vertex) override { NoteBarsAt(cell, vertex); }
  // The removed vertex can be looked up only before the merge, the kept one gets its new bars only
  // after it. Hence both callbacks.
  void PrepareToMergeVertices(QORPolyOverlayCell* cell, int, int removed) override {
    NoteBarsAt(cell, removed);
  }
  void ReactToMergeVertices(QORPolyOverlayCell* cell, int kept, int) override { NoteBarsAt(cell, kept); }
  void PrepareToRemoveVertex(QORPolyOverlayCell* cell, int vertex) override { NoteBarsAt(cell, vertex); }
  void ReactToSetVertexPosition(QORPolyOverlayCell* cell, int vertex) override { NoteBarsAt(cell, vertex); }

 private:
  void NoteBarsAt(QORPolyOverlayCell* cell, int vertex) {
    QORPolyOverlayCell* owner = GetOverlayCellOfVertex(cell, vertex);
    IterateOnIncidentEdgeCells(owner, [&](QORPolyOverlayEdge* edge) {
      if (!edge->curve) return S_OK;
      if (edge == owner) NoteBarsOnEdge(edge, vertex);
      // Separate tests for start and end, not an alternative: a closed edge can have the same
      // vertex at both, and then the bars at both ends of its curve are noted.
      if (owner->AsVertex() && edge->IsStartVertex(owner->AsVertex()))
        NoteBarsOnEdge(edge, edge->curve->GetFirstVertex());
      if (owner->AsVertex() && edge->IsEndVertex(owner->AsVertex()))
        NoteBarsOnEdge(edge, edge->curve->GetLastVertex());
      return S_OK;
    });
  }
  void NoteBarsOnEdge(const QORPolyOverlayEdge* edge, int vertex) {
    int neighbours[2];
    edge->GetCurveNeighbours(vertex, neighbours[0], neighbours[1]);
    // A neighbour of 0 means that the curve ends here.
    for (const int neighbour : neighbours)
      if (neighbour != 0) _owner._tree.NoteChange(Bar(edge, vertex, neighbour));
  }

  EdgeBarKDTree& _owner;
};

EdgeBarKDTree::EdgeBarKDTree(QORPolyBodyOverlay& overlay, double tolerance)
    : _overlay(overlay),
      _tree([this](const Bar& bar, QORMathPoint corners[3]) { return GetBarPosition(bar, corners); }),
      _tolerance(tolerance) {}

EdgeBarKDTree::~EdgeBarKDTree() = default;

/// Writes the bar as a flat triangle. Returns the index of its operand, or -1 when its edge has no such bar.
int EdgeBarKDTree::GetBarPosition(const Bar& bar, QORMathPoint corners[3]) const {
  const QORPolyOverlayCell* cell = _overlay.GetCell(bar.cellId);
  const QORPolyOverlayEdge* edge = cell ? cell->AsEdge() : nullptr;
  if (!edge) return -1;
  for (int k = 0; k < 2; ++k)
    if (FAILED(edge->GetVertexPosition(bar.vertex[k], corners[k]))) return -1;
  // The repeated corner makes a triangle without area, which the tree handles like any other.
  corners[2] = corners[1];
  // Both vertices can survive a split of their bar. They are no longer next to each other then,
  // and -1 tells that the bar is gone.
  return IsNextVertexOnEdge(edge, bar.vertex[0], bar.vertex[1]) ? edge->operand->index : -1;
}

HRESULT EdgeBarKDTree::Build() {
  _observer = std::make_unique<Observer>(*this);
  std::vector<Bar> keys = OverlayEdgeBarIterator(_overlay);
  // Sorting brings equal keys together, so that unique leaves one of each.
  std::sort(keys.begin(), keys.end());
  keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
  _tree.SetThreadMode(_overlay.GetThreadMode());
  return _tree.Build(std::move(keys));
}

HRESULT EdgeBarKDTree::Update(unsigned mode) {
  const HRESULT code = _tree.Update();
  if (SUCCEEDED(code) && mode == ApplyChangesAndRebuild) _tree.Rebuild();
  return code;
}

HRESULT EdgeBarKDTree::GetElementsInRange(const QORMathPoint& point, double distance,
                                          KeySet<Bar>& found) const {
  if (!_tree.IsUpToDate()) return E_FAIL;
  const QORMathPoint corners[3] = {point, point, point};
  thread_local PieceTree::Found near;
  // The point is passed as a triangle shrunk to a single spot. A distance of 0.5 with a tree
  // tolerance of 0.01 searches within 0.51. Results are added to what `found` already holds.
  _tree.GetPieces().FindNear(corners, distance + _tolerance, AllGroups, near);
  for (const int item : near.items) found.Insert(_tree.GetKey(item));
  return S_OK;
}

}  // namespace PolyOverlay
