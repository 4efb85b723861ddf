// Tips that coincide form a cluster. Those of one operand should become one vertex, but two vertices can only
// be merged inside one face or along one edge, and not every merge is allowed. So the cluster is sorted by
// the faces and edges that hold its tips, and these cells are worked through one by one. In a face, the tips
// inside it go into one on its border, if there is one. Along an edge, only neighbours are merged. What is
// left of the cluster is tied by permanent contacts. A merge may remove tips and even cells, which is why the
// optimizer listens to the overlay.

#include "PolyOverlayTipClusters.h"

#include <map>

#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayIncidentCells.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayTipMerging.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTrackers.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

namespace PolyOverlay {
namespace {

using TipSet = KeySet<QORPolyOverlayTip*>;

struct FacesFirst {
  bool operator()(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b) const {
    return a->GetDimension() != b->GetDimension() ? a->GetDimension() > b->GetDimension() : a->id < b->id;
  }
};

/// For each face and edge, the tips of a cluster that lie in it or on its border.
using CellMap = std::map<QORPolyOverlayCell*, TipSet, FacesFirst>;

bool HasTwoOfOneOperand(TipSpan tips) {
  KeySet<const QORPolyOverlayOperand*> operands;
  return std::any_of(tips.begin(), tips.end(), [&](const QORPolyOverlayTip* tip) {
    return operands.Insert(tip->GetOperand()) != S_OK;
  });
}

/// Nothing is to be done in a cell with one tip, so the usual cluster, of one tip an operand, gets an empty
/// map.
CellMap MakeCellMap(TipSpan tips) {
  CellMap map;
  if (!HasTwoOfOneOperand(tips)) return map;
  for (QORPolyOverlayTip* tip : tips) {
    const auto enter = [&](QORPolyOverlayCell* cell) { return map[cell].Insert(tip); };
    IterateOnIncidentEdgeCells(tip->cell, enter);
    IterateOnIncidentFaceCells(tip->cell, enter);
  }
  return map;
}

/// Merges the tips of a cluster, one cell at a time. It listens to the overlay, because a merge removes tips
/// and may change cells.
class ClusterOptimizer : private ScopedObserver {
 public:
  ClusterOptimizer(QORPolyBodyOverlay& overlay, TipSpan tips)
      : ScopedObserver(overlay), _cells(MakeCellMap(tips)) {}

  HRESULT Run() {
    HRESULT code = S_OK;
    while (!_cells.empty() && SUCCEEDED(code)) {
      QORPolyOverlayCell* cell = _cells.begin()->first;
      _tips = _cells.begin()->second;
      _hasCellChanged = false;
      code = cell->AsEdge() ? MergeAlongEdge(cell->AsEdge()) : MergeInFace(cell);
      if (!_hasCellChanged) _cells.erase(cell);
    }
    return code;
  }

 private:
  void RemoveCell(QORPolyOverlayCell* cell) override {
    _cells.erase(cell);
    _hasCellChanged = true;
  }

  void RemoveTip(QORPolyOverlayTip* tip) override {
    _tips.Remove(tip);
    for (auto& entry : _cells) entry.second.Remove(tip);
  }

  static HRESULT MergePair(QORPolyOverlayTip*& a, QORPolyOverlayTip*& b) {
    return MergeTips(a, b,
                     a->cell->AsVertex() && b->cell->AsVertex() ? KeepFirst : GetTipMergeDirection(a, b));
  }

  HRESULT MergeInFace(const QORPolyOverlayCell* face) {
    if (_tips.IsEmpty()) return S_OK;
    QORPolyOverlayTip* reference =
        *std::min_element(_tips.begin(), _tips.end(), [](const auto* a, const auto* b) {
          return std::pair(a->cell->GetDimension(), a->id) < std::pair(b->cell->GetDimension(), b->id);
        });
    HRESULT code = S_OK;
    for (QORPolyOverlayTip* tip : std::vector(_tips.begin(), _tips.end())) {
      if (_hasCellChanged || FAILED(code)) break;
      if (tip == reference || !_tips.Contains(tip) || tip->cell != face) continue;
      code = MergePair(reference, tip);
      if (!reference) reference = tip;
    }
    return code;
  }

  HRESULT MergeAlongEdge(const QORPolyOverlayEdge* edge) {
    HRESULT code = S_OK;
    while (!_tips.IsEmpty() && !_hasCellChanged && SUCCEEDED(code)) {
      QORPolyOverlayTip* anchor = _tips[0];
      for (const bool forwards : {false, true})
        if (SUCCEEDED(code)) code = MergeNeighbours(edge, anchor, forwards);
      _tips.Remove(anchor);
    }
    return code;
  }

  /// Merges the anchor with its neighbours in one direction, as long as these are of the cluster and it can
  /// be done. An edge whose faces are all gone has no curve any more.
  HRESULT MergeNeighbours(const QORPolyOverlayEdge* edge, QORPolyOverlayTip*& anchor, bool forwards) {
    while (!_hasCellChanged && edge->curve) {
      int previous = 0, next = 0;
      // The vertex of a loop is at both ends of the curve.
      const bool isAtEnd = !forwards && anchor->cell == edge->GetEndVertexCell();
      edge->GetCurveNeighbours(isAtEnd ? edge->curve->GetLastVertex() : edge->GetVertexIndexOfElement(anchor),
                               previous, next);
      QORPolyOverlayTip* neighbour = edge->GetTip(forwards ? next : previous);
      if (!neighbour || neighbour == anchor || !_tips.Contains(neighbour)) break;
      const HRESULT code = forwards ? MergePair(anchor, neighbour) : MergePair(neighbour, anchor);
      if (!anchor) anchor = neighbour;
      if (code != S_OK) return code == E_NOTIMPL ? S_OK : code;
    }
    return S_OK;
  }

  CellMap _cells;
  TipSet _tips;  ///< those of the cell at hand that are still to be looked at
  bool _hasCellChanged = false;
};

/// The tip of the lowest cell; among those the one nearest to the position, and then the first.
QORPolyOverlayTip* ChooseLowestAndNearest(TipSpan tips, const QORMathPoint& position) {
  const auto rank = [&](const QORPolyOverlayTip* tip) {
    return std::pair(tip->cell->GetDimension(), tip->position.SquareDistanceTo(position));
  };
  return *std::min_element(tips.begin(), tips.end(),
                           [&](const auto* a, const auto* b) { return rank(a) < rank(b); });
}

void TieAllPairs(QORPolyBodyOverlay& overlay, const KeySet<QORPolyOverlayElement*>& tips) {
  for (unsigned i = 0; i < tips.Size(); ++i)
    for (unsigned j = i + 1; j < tips.Size(); ++j) {
      QORPolyOverlayPoint* point = nullptr;
      Poly::ThrowIfFailed(overlay.AddPointOnElements(tips[i]->AsTip(), tips[j]->AsTip(), point));
      point->SetPermanent();
    }
}

/// Ties the bars that lead from a cluster to one and the same neighbouring cluster.
HRESULT ConnectBarsAround(QORPolyBodyOverlay& overlay, const Tip& reference) {
  return IterateThroughRefPermanentTip(overlay, reference, [&](const Tip& neighbour) {
    if (neighbour == reference) return S_OK;
    std::vector<Bar> bars;
    IterateThroughAllMinBarPermCluster(overlay, reference, neighbour, [&](const Bar& bar) {
      bars.push_back(bar);
      return S_OK;
    });
    return ConnectBarKeysPermanently(overlay, bars);
  });
}

}  // namespace

HRESULT OptimizeTipCluster(QORPolyBodyOverlay& overlay, TipSpan tips, const TipAcceptance* acceptance) {
  return acceptance && !tips.empty() ? E_NOTIMPL : ClusterOptimizer(overlay, tips).Run();
}

HRESULT OptimizeTipClusterAndUpdate(QORPolyBodyOverlay& overlay, TipSpan tips,
                                    const TipAcceptance* acceptance) {
  KeySet<Triangle> around, collapsing;
  for (const QORPolyOverlayTip* tip : tips)
    for (const OrientedTriangle& triangle : TipTriangleIterator(tip))
      if (around.Insert(triangle.GetKey()) != S_OK) collapsing.Insert(triangle.GetKey());

  class RemovedTriangles : public ScopedObserver {
   public:
    RemovedTriangles(QORPolyBodyOverlay& overlay, KeySet<Triangle>& keys)
        : ScopedObserver(overlay), _keys(keys) {}
    void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override {
      _keys.Remove(Triangle(face, triangle));
    }

   private:
    KeySet<Triangle>& _keys;
  } observer(overlay, collapsing);
  if (const HRESULT code = OptimizeTipCluster(overlay, tips, acceptance); FAILED(code)) return code;
  for (const Triangle& key : collapsing)
    if (QORPolyOverlayFace* face = overlay.GetFace(key.cellId)) SetTriangleSided(face, key.triangle);
  return S_OK;
}

void MoveTipsTo(TipSpan tips, const QORMathPoint& position) {
  for (QORPolyOverlayTip* tip : tips)
    if (tip->position != position) Poly::ThrowIfFailed(tip->GetOverlay()->SetTipPosition(tip, position));
}

void AlignTipsInFaceMeshes(TipSpan tips, const QORMathPoint& position) {
  for (const auto& entry : MakeCellMap(tips)) {
    if (!entry.first->AsFace()) break;
    const QORMathPoint common = ChooseLowestAndNearest(entry.second, position)->position;
    MoveTipsTo(entry.second, common);
  }
}

void SetTipsPosition(TipSpan tips, const QORMathPoint& position) {
  const QORMathPoint target = position;  // It may be that of one of the tips.
  AlignTipsInFaceMeshes(tips, target);
  MoveTipsTo(tips, target);
}

QORMathPoint GetTipClusterPosition(TipSpan tips) {
  if (tips.empty()) return {};
  QORMathVector sum;
  for (const QORPolyOverlayTip* tip : tips) sum += tip->position - QORMathPoint();
  const QORMathPoint mean = QORMathPoint() + sum / static_cast<double>(tips.size());
  const QORPolyOverlayTip* chosen = ChooseLowestAndNearest(tips, mean);
  return chosen->cell->AsFace() ? mean : chosen->position;
}

void ReconcileAndTryToMerge(QORPolyBodyOverlay& overlay, const QORMathPoint& position,
                            QORPolyOverlayTip*& tip, QORPolyOverlayTip* other) {
  if (!tip) return;
  const bool joinsTwo = other && other != tip;
  TipSet members;
  const auto gather = [&](QORPolyOverlayTip* member) { return members.Insert(member); };
  IterateOnContactMatesTip(tip, gather);
  if (joinsTwo) IterateOnContactMatesTip(other, gather);
  if (other) SetTipsPosition(members, position);

  KeySet<QORPolyOverlayElement*> survivors;
  for (QORPolyOverlayTip* member : members) survivors.Insert(member);
  {
    const TipTracker tracker(overlay, survivors, false);
    OptimizeTipCluster(overlay, members);  // Tips that cannot be merged are tied all the same.
  }
  if (survivors.IsEmpty()) return;
  if (joinsTwo) TieAllPairs(overlay, survivors);
  tip = GetPermanentRefElement(survivors[0]->AsTip());
  if (!tip) Poly::ThrowExceptionHR(E_FAIL);
  if (!joinsTwo) return;
  Poly::ThrowIfFailed(ConnectBarsAround(overlay, Tip(tip)));
  Poly::ThrowIfFailed(AddImplicitPermanentPatchAndUpgrade(overlay, tip));
}

void ReconcileAndTryToMerge(QORPolyBodyOverlay& overlay, QORPolyOverlayTip*& tip, QORPolyOverlayTip* other) {
  if (!tip) Poly::ThrowExceptionHR(E_FAIL);
  ReconcileAndTryToMerge(overlay, tip->position, tip, other);
}

}  // namespace PolyOverlay
