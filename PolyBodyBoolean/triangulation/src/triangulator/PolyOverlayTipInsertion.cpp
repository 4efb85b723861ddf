#include "PolyOverlayTipInsertion.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayChartTriangulation.h"
#include "PolyOverlayChildWriter.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMatePropagation.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayPermanentMerge.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTipClusters.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleChart.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyCellPoint.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshPointDef.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperandEditor.h"
#include "QORPolyPolygon2D.h"

namespace PolyOverlay {
namespace {

/// The implicit elements of one dimension whose explicit counterpart is this element, each with its side
/// here.
template <class Side>
std::vector<Side*> GetLinkedSides(ContactLinkIterator<Side> sides) {
  std::vector<Side*> linked;
  for (Side* side : sides)
    if (side->owner->IsExplicitLink() && side->GetMate()->support->IsImplicit()) linked.push_back(side);
  return linked;
}

QORPolyCellPoint GetCellPoint(const QORPolyCopoint* place) {
  const double* weight = place->weight;
  QORPolyCellPoint point;
  point.cell = place->support->cell->cell;
  if (const QORPolyOverlayBar* bar = place->support->AsBar()) {
    point.point = QORPolyMeshPointDef(bar->vertex[0], bar->vertex[1], weight[0], weight[1]);
  } else {
    const QORPolyOverlayTriangle* triangle = place->support->AsTriangle();
    point.point = QORPolyMeshPointDef(triangle->index, triangle->vertex[0], triangle->vertex[1],
                                      triangle->vertex[2], weight[0], weight[1], weight[2]);
  }
  return point;
}

HRESULT MakeTipsExplicit(QORPolyOverlayElement* element) {
  QORPolyOverlayEdge* edge = element->cell->AsEdge();
  int previous = edge ? element->AsBar()->vertex[0] : 0;
  for (const QORPolyCopoint* place : GetLinkedSides(element->Points())) {
    QORPolyOverlayTip* tip = GetTipOfSide(place->GetMate());
    HRESULT code = S_OK;
    if (edge) {
      int vertex = 0;
      code = QORPolyOverlayOperandEditor::SplitEdgeBar(edge, previous, element->AsBar()->vertex[1],
                                                       GetCellPoint(place), tip->position, vertex);
      if (SUCCEEDED(code)) code = element->GetOverlay()->MakeTipExplicit(tip, vertex);
      previous = vertex;
    } else {
      code = QORPolyOverlayOperandEditor::AddVertexInFace(element->cell->AsFace(), GetCellPoint(place), tip);
    }
    if (code != S_OK) return FirstFailure(code, E_FAIL);
  }
  return S_OK;
}

/// The one new tip on an element that is being split, or null.
QORPolyOverlayTip* GetNewTip(const QORPolyOverlayElement* element) {
  return element->points ? GetTipOfSide(element->points->GetMate()) : nullptr;
}

HRESULT AddChildren(QORPolyOverlayFace* face, int parent, std::span<const std::array<int, 3>> children,
                    const ChildCallback& callback) {
  ChildWriter writer(face, parent);
  for (const std::array<int, 3>& vertices : children) {
    int child = 0;
    if (const HRESULT code = writer.AddChild(vertices, child); FAILED(code)) return code;
    if (const HRESULT code = callback(Triangle(face, child)); FAILED(code)) return code;
  }
  return S_OK;
}

/// Adds the implicit bar between two tips on `host`, and its copies on the permanent mates of the host.
HRESULT AddBarOnAllMates(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                         QORPolyOverlayElement* host) {
  QORPolyOverlayBar* bar = nullptr;
  const HRESULT code = a && b ? GetOrAddBarBetweenTips(overlay, a, b, bar, host, true) : E_FAIL;
  QORPolyCosegment* onHost = bar ? GetReferenceCosegment(bar) : nullptr;
  return onHost ? PropagateSegmentOnPermanentMates(bar, onHost) : FirstFailure(code, E_FAIL);
}

/// The insertion of one tip into the elements of a permanent cluster.
class Insertion {
 public:
  explicit Insertion(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  HRESULT RunOnBar(QORPolyOverlayBar* bar, const double weights[2], QORPolyOverlayTip*& tip) {
    std::vector<QORPolyOverlayBar*> bars;
    IterateOnContactMatesBar(bar, [&](QORPolyOverlayBar* mate) {
      bars.push_back(mate);
      _parents.Insert(mate);
      return S_OK;
    });
    HRESULT code = AddTipOnAllMates(bar, weights, tip);
    if (SUCCEEDED(code)) code = AddBarOnAllMates(_overlay, bar->GetTip(0), tip, bar);
    if (SUCCEEDED(code)) code = AddBarOnAllMates(_overlay, tip, bar->GetTip(1), bar);

    Poly::Map<QORPolyOverlayTriangle*, QORPolyOverlayBar*> barOfTriangle;
    for (QORPolyOverlayBar* mate : bars)
      for (const OrientedTriangle& around : EdgeTriangles(mate)) {
        QORPolyOverlayTriangle* triangle = around.GetOrAddTriangle();
        barOfTriangle.Insert(triangle, mate);
        if (SUCCEEDED(code))
          code = AddChildrenOrPolygon(triangle, GetNewTip(mate), around.face->GetOrAddTip(around.vertex[2]));
      }
    for (unsigned i = 0; i < barOfTriangle.Size(); ++i) _parents.Insert(barOfTriangle.GetKey(i));
    if (SUCCEEDED(code)) code = MakeParentsAdult();
    for (unsigned i = 0; i < barOfTriangle.Size() && SUCCEEDED(code); ++i)
      code = Subdivide(barOfTriangle.GetKey(i), barOfTriangle.GetValue(i));
    return FAILED(code) ? code : Finish();
  }

  HRESULT RunInTriangle(QORPolyOverlayTriangle* triangle, const double weights[3], QORPolyOverlayTip*& tip) {
    IterateOnContactMatesTriangle(triangle,
                                  [&](QORPolyOverlayTriangle* mate) { return _parents.Insert(mate); });
    HRESULT code = AddTipOnAllMates(triangle, weights, tip);
    if (SUCCEEDED(code)) code = MakeParentsAdult();
    for (QORPolyOverlayElement* parent : _parents)
      if (SUCCEEDED(code))
        code = SplitTriangleAtInnerTip(parent->cell->AsFace(), parent->index, NoteChildrenOf(parent));
    return FAILED(code) ? code : Finish();
  }

 private:
  HRESULT AddTipOnAllMates(QORPolyOverlayElement* element, const double* weights, QORPolyOverlayTip*& tip) {
    QORPolyOverlayPoint* link = nullptr;
    const HRESULT code = InsertImplicitTip(_overlay, element, weights, tip, link);
    return FAILED(code) ? code : PropagatePointOnPermanentMates(tip, &link->side[1]);
  }

  /// A flat triangle may have new tips on two sides, so it goes through its chart.
  HRESULT AddChildrenOrPolygon(QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* newTip,
                               QORPolyOverlayTip* opposite) {
    if (!IsTriangleOneSided(triangle))
      return triangle->segments ? S_OK : AddBarOnAllMates(_overlay, newTip, opposite, triangle);
    if (triangle->polygon) return S_OK;
    for (int corner = 0; corner < 3; ++corner) GetOrCreateTriangleTip(triangle, corner);
    std::unique_ptr<QORPolyPolygon2D> polygon;
    if (const HRESULT code = BuildCheckedTrianglePolygon(_overlay, triangle, polygon); FAILED(code))
      return code;
    triangle->polygon = std::move(polygon);
    return TriangulateTrianglePolygon(_overlay, triangle, nullptr, nullptr);
  }

  /// The bars stand before the triangles, as they must.
  HRESULT MakeParentsAdult() {
    for (QORPolyOverlayElement* parent : _parents)
      if (const HRESULT code = MakeAdult(parent); FAILED(code)) return code;
    return S_OK;
  }

  ChildCallback NoteChildrenOf(const QORPolyOverlayElement* parent) {
    return [this, isInCluster = HasPermanentMate(parent)](const Triangle& child) {
      return isInCluster ? _clusterChildren.Insert(child) : S_OK;
    };
  }

  HRESULT Subdivide(QORPolyOverlayTriangle* triangle, QORPolyOverlayBar* bar) {
    QORPolyOverlayFace* face = triangle->GetFace();
    if (!IsTriangleOneSided(triangle))
      return SplitTriangleAtSideTip(face, triangle->index, bar, NoteChildrenOf(triangle));
    return WriteTrianglePolygon(triangle, [face](const Triangle& child) {
      SetTriangleSided(face, child.triangle);
      return S_OK;
    });
  }

  HRESULT RemoveParentElements() {
    for (QORPolyOverlayElement* parent : _parents) {
      const HRESULT code = parent->IsTriangle()
                               ? parent->cell->AsFace()->RebuildEditableMesh()->RemoveTriangle(parent->index)
                               : _overlay.RemoveElement(parent);
      if (FAILED(code)) return code;
    }
    return S_OK;
  }

  HRESULT Finish() {
    const HRESULT code = RemoveParentElements();
    return FAILED(code) ? code : MergeTipsOfDegeneratedTriangles(_overlay, _clusterChildren);
  }

  QORPolyBodyOverlay& _overlay;
  KeySet<QORPolyOverlayElement*> _parents;
  KeySet<Triangle> _clusterChildren;
};

}  // namespace

HRESULT InsertImplicitTip(QORPolyBodyOverlay& overlay, QORPolyOverlayElement* element, const double* weights,
                          QORPolyOverlayTip*& tip, QORPolyOverlayPoint*& point) {
  point = nullptr;
  double place[3] = {};
  std::copy_n(weights, element->GetDimension() + 1, place);
  HRESULT code = overlay.AddTip(QORPolyOverlayTip(element->cell, WeightedVertexSum(element, place)), tip);
  if (tip) code = AddPointOnElement(overlay, tip, element, true, place, point);
  return point ? code : FirstFailure(code, E_FAIL);
}

HRESULT InsertTipOnBar(QORPolyBodyOverlay& overlay, const Bar& key, const double weights[2],
                       QORPolyOverlayTip*& tip, const QORMathPoint* target) {
  tip = nullptr;
  QORPolyOverlayBar* bar = GetOrCreateBar(overlay, key);
  if (!bar) return E_FAIL;
  // The weights are those of the key's vertices; along an edge the record may run the other way.
  const bool isReversed = GetVertexKey(bar, 0) != MakeTipKey(overlay.GetCell(key.cellId), key.vertex[0]);
  const double onBar[2] = {weights[isReversed], weights[!isReversed]};
  if (const HRESULT code = Insertion(overlay).RunOnBar(bar, onBar, tip); FAILED(code)) return code;
  tip = GetPermanentRefElement(tip);
  return target ? ReconcileAndTryToMerge(overlay, *target, tip, tip)
                : ReconcileAndTryToMerge(overlay, tip, tip);
}

HRESULT InsertTipInTriangle(QORPolyBodyOverlay& overlay, const Triangle& key, const double weights[3],
                            QORPolyOverlayTip*& tip) {
  tip = nullptr;
  QORPolyOverlayTriangle* triangle = GetOrCreateTriangle(overlay, key);
  const HRESULT code = triangle ? Insertion(overlay).RunInTriangle(triangle, weights, tip) : E_FAIL;
  if (SUCCEEDED(code)) tip = GetPermanentRefElement(tip);
  return code;
}

HRESULT MergeTipsOfDegeneratedTriangles(QORPolyBodyOverlay& overlay, KeySet<Triangle>& triangles) {
  for (Triangle key; triangles.GetOneElement(key) == S_OK;) {
    triangles.Remove(key);
    QORPolyOverlayTriangle* triangle = GetOrCreateTriangle(overlay, key);
    if (!triangle || IsTriangleOneSided(triangle)) continue;
    QORPolyOverlayTip* tips[3];
    FindTriangleTips(triangle, tips);
    if (!tips[0] || !tips[1] || !tips[2] ||
        overlay.GetArithmetic()->AreColinear(tips[0]->position, tips[1]->position, tips[2]->position))
      continue;

    KeySet<QORPolyOverlayTriangle*> cluster;
    if (const HRESULT code = GetTrianglesPermanentCluster(tips, cluster); FAILED(code)) return code;
    for (unsigned i = 0; i < cluster.Size(); ++i) {
      triangles.Remove(Triangle(cluster[i]));
      // Tips that were merged on one side only lie apart until they are reconciled; their triangles are tied
      // after that.
      for (unsigned j = 0; j < i; ++j)
        if (const HRESULT code =
                std::is_permutation(cluster[j]->corner, cluster[j]->corner + 3, cluster[i]->corner)
                    ? MergePermanentTriangles(cluster[j], cluster[i])
                    : S_FALSE;
            FAILED(code))
          return code;
    }
  }
  return S_OK;
}

HRESULT SplitTriangleAtSideTip(QORPolyOverlayFace* face, int triangle, QORPolyOverlayBar* bar,
                               const ChildCallback& callback) {
  const QORPolyOverlayTip* tip = GetNewTip(bar);
  int corners[3];
  if (!tip || FAILED(GetTriangleVertices(face, triangle, corners))) return E_FAIL;
  const int middle = face->GetVertexIndexOfElement(tip);
  for (int side = 0; side < 3; ++side) {
    const int a = corners[side], b = corners[(side + 1) % 3], c = corners[(side + 2) % 3];
    const std::array<int, 3> children[] = {{c, a, middle}, {c, middle, b}};
    if (face->GetBar(a, b) == bar) return AddChildren(face, triangle, children, callback);
  }
  return E_FAIL;
}

HRESULT SplitTriangleAtInnerTip(QORPolyOverlayFace* face, int triangle, const ChildCallback& callback) {
  const QORPolyOverlayTriangle* parent = face->GetTriangle(triangle);
  const QORPolyOverlayTip* tip = parent ? GetNewTip(parent) : nullptr;
  if (!tip) return E_FAIL;
  const int middle = face->GetVertexIndexOfElement(tip);
  const int* corner = parent->vertex;
  const std::array<int, 3> children[] = {
      {middle, corner[0], corner[1]}, {middle, corner[1], corner[2]}, {middle, corner[2], corner[0]}};
  return AddChildren(face, triangle, children, callback);
}

HRESULT MakeAdult(QORPolyOverlayElement* element) {
  QORPolyBodyOverlay& overlay = *element->GetOverlay();
  std::vector<QORPolyOverlayBar*> bars;
  for (const QORPolyCosegment* side : GetLinkedSides(element->Segments())) {
    QORPolyOverlayBar* bar = GetBarOfSide(side->GetMate());
    // A bar that passes over a tip is in no drawing, and so will be in no mesh.
    if (element->IsBar() && !GetTipsBetween(element->AsBar(), bar->GetTip(0), bar->GetTip(1)).empty())
      overlay.RemoveBar(bar);
    else
      bars.push_back(bar);
  }
  const HRESULT code = MakeTipsExplicit(element);
  return FAILED(code) ? code : MakeBarsExplicit(overlay, bars);
}

HRESULT MakeBarsExplicit(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayBar* const> bars) {
  for (QORPolyOverlayBar* bar : bars) {
    const QORPolyOverlayTip *first = bar->FindTip(0), *second = bar->FindTip(1);
    if (!bar->cell || !first || !second || first->IsImplicit() || second->IsImplicit()) return E_FAIL;
    int a = 0, b = 0;
    bar->cell->GetVertexIndicesOfEnds(first, second, a, b);
    const int index = bar->cell->GetOrAddBarIndex(a, b);
    if (const HRESULT code = overlay.MakeBarExplicit(bar, index); code != S_OK)
      return FirstFailure(code, E_FAIL);
  }
  return S_OK;
}

}  // namespace PolyOverlay
