// A new vertex on a bar or in a triangle of a conformal overlay has to appear in all elements that coincide
// there, or the operands no longer agree. `Insertion` first gives the tip a point on each member of the
// permanent cluster, and on a bar also draws the implicit bars from it to the corners around. Then all these
// are written into the cells, bars before triangles, and each parent triangle is replaced by its two or three
// children. Flat triangles may have got a tip on two sides at once. These are drawn in their chart and
// triangulated there.

#include "PolyOverlayTipInsertion.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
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

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

/// The implicit elements of one dimension whose explicit counterpart is this element, each with its side
/// here.
template <class Side>
std::vector<Side*> GetLinkedSides(ContactLinkIterator<Side> sides) {
  // The sides are copied into a list before any of them is used. `MakeAdult` removes bars and
  // makes tips explicit while it walks the result, and doing that during the iteration over the
  // links themselves could change them underfoot.
  std::vector<Side*> linked;
  for (Side* side : sides)
    if (side->owner->IsExplicitLink() && side->GetMate()->support->IsImplicit()) linked.push_back(side);
  return linked;
}

// Rewrites a place on an overlay element as a point of the mesh, by vertex numbers and weights. A
// bar takes two weights and a triangle three. The support has to be one of these, as whatever is
// not a bar is read as a triangle.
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

// Gives a vertex number to each implicit tip that lies on the element. On an edge the bar is cut
// progressively, so the tips have to come in the order from its first vertex to its second. On a
// bar from 4 to 9, if the first tip becomes vertex 12, the second one splits the piece from 12 to
// 9.
void MakeTipsExplicit(QORPolyOverlayElement* element) {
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
      // The face editor is handed the tip itself, so unlike on an edge there is no separate call
      // to make it explicit.
      code = QORPolyOverlayOperandEditor::AddVertexInFace(element->cell->AsFace(), GetCellPoint(place), tip);
    }
    // A success code other than S_OK, such as S_FALSE, ends the insertion as well. E_FAIL is
    // passed along so that there is a failure to throw in that case.
    if (code != S_OK) ThrowExceptionHR(FirstFailure(code, E_FAIL));
  }
}

/// The one new tip on an element that is being split, or null.
QORPolyOverlayTip* GetNewTip(const QORPolyOverlayElement* element) {
  // Reads just the head of the point list, so it suits an element that carries a single tip.
  return element->points ? GetTipOfSide(element->points->GetMate()) : nullptr;
}

// Writes the children next to their parent, which stays in place: `Finish` removes it once nothing
// needs its number any more. The callback gets each child directly after it has been written.
void AddChildren(QORPolyOverlayFace* face, int parent, std::span<const std::array<int, 3>> children,
                 const ChildCallback& callback) {
  ChildWriter writer(face, parent);
  for (const std::array<int, 3>& vertices : children) {
    int child = 0;
    ThrowIfFailed(writer.AddChild(vertices, child));
    callback(Triangle(face, child));
  }
}

/// Adds the implicit bar between two tips on `host`, and its copies on the permanent mates of the host.
void AddBarOnAllMates(QORPolyBodyOverlay& overlay, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                      QORPolyOverlayElement* host) {
  // The bar stays null when a tip is missing or the bar could not be made. Then there is no
  // segment to propagate either, and the failure is thrown in place of a copy on the mates.
  QORPolyOverlayBar* bar = nullptr;
  const HRESULT code = a && b ? GetOrAddBarBetweenTips(overlay, a, b, bar, host, true) : E_FAIL;
  QORPolyCosegment* onHost = bar ? GetReferenceCosegment(bar) : nullptr;
  ThrowIfFailed(onHost ? PropagateSegmentOnPermanentMates(bar, onHost) : FirstFailure(code, E_FAIL));
}

/// The insertion of one tip into the elements of a permanent cluster.
class Insertion {
 public:
  // An object serves for one tip: the parents and children it gathers are not reset between runs,
  // so each insertion makes a new one.
  explicit Insertion(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// Returns the new tip.
  QORPolyOverlayTip* RunOnBar(QORPolyOverlayBar* bar, const double weights[2]) {
    // The bars of the cluster are also kept in a list of their own, because `_parents` receives
    // triangles later on and could no longer be walked for bars alone.
    std::vector<QORPolyOverlayBar*> bars;
    IterateOnContactMatesBar(bar, [&](QORPolyOverlayBar* mate) {
      bars.push_back(mate);
      _parents.Insert(mate);
      return S_OK;
    });
    // The tip has to be on all mates before anything else is drawn. The two bars below end in it,
    // `GetNewTip` reads it from each mate, and the chart of a flat triangle must show the tips of
    // all its sides at once.
    QORPolyOverlayTip* tip = AddTipOnAllMates(bar, weights);
    AddBarOnAllMates(_overlay, bar->GetTip(0), tip, bar);
    AddBarOnAllMates(_overlay, tip, bar->GetTip(1), bar);

    // A flat triangle can be reached from two bars of the cluster. Keyed by triangle, it is
    // subdivided once; which of its bars is kept does not matter then, since `Subdivide` uses the
    // bar only for a triangle that is not flat.
    Poly::Map<QORPolyOverlayTriangle*, QORPolyOverlayBar*> barOfTriangle;
    for (QORPolyOverlayBar* mate : bars)
      for (const OrientedTriangle& around : EdgeTriangles(mate)) {
        QORPolyOverlayTriangle* triangle = around.GetOrAddTriangle();
        barOfTriangle.Insert(triangle, mate);
        // The third vertex of the oriented triangle is the corner opposite the bar. The implicit
        // bar from the new tip to it is the cut between the two children.
        AddChildrenOrPolygon(triangle, GetNewTip(mate), around.face->GetOrAddTip(around.vertex[2]));
      }
    // The triangles join the parents after all bars. A bar inside a triangle ends in the new tip,
    // which becomes explicit when the bar below it is handled, and `MakeBarsExplicit` throws on an
    // implicit end.
    for (unsigned i = 0; i < barOfTriangle.Size(); ++i) _parents.Insert(barOfTriangle.GetKey(i));
    MakeParentsAdult();
    // The children are written only now, because they name the new tip by its vertex number in the
    // face, and it has none before the parents are adult.
    for (unsigned i = 0; i < barOfTriangle.Size(); ++i)
      Subdivide(barOfTriangle.GetKey(i), barOfTriangle.GetValue(i));
    Finish();
    return tip;
  }

  QORPolyOverlayTip* RunInTriangle(QORPolyOverlayTriangle* triangle, const double weights[3]) {
    // The whole cluster is gathered before the tip is added, so that each triangle in it is later
    // made adult, cut in three and removed.
    IterateOnContactMatesTriangle(triangle,
                                  [&](QORPolyOverlayTriangle* mate) { return _parents.Insert(mate); });
    QORPolyOverlayTip* tip = AddTipOnAllMates(triangle, weights);
    MakeParentsAdult();
    // The parents are still in their meshes here, so their numbers and vertices can be read. No
    // bars were drawn beforehand: the three children follow directly from the corners and the tip.
    for (QORPolyOverlayElement* parent : _parents)
      SplitTriangleAtInnerTip(parent->cell->AsFace(), parent->index, NoteChildrenOf(parent));
    Finish();
    return tip;
  }

 private:
  // Side 0 of the new point belongs to the tip and side 1 to the element. The side on the element
  // is the one to propagate, as it holds the place that is carried over to the permanent mates.
  QORPolyOverlayTip* AddTipOnAllMates(QORPolyOverlayElement* element, const double* weights) {
    QORPolyOverlayPoint* link = InsertImplicitTip(_overlay, element, weights);
    QORPolyOverlayTip* tip = GetTipOfSide(&link->side[0]);
    ThrowIfFailed(PropagatePointOnPermanentMates(tip, &link->side[1]));
    return tip;
  }

  /// A flat triangle may have new tips on two sides, so it goes through its chart.
  void AddChildrenOrPolygon(QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* newTip,
                            QORPolyOverlayTip* opposite) {
    if (!IsTriangleOneSided(triangle)) {
      // A triangle that already has segments is left alone, so the cut to the opposite corner is
      // not drawn over existing ones.
      if (!triangle->segments) AddBarOnAllMates(_overlay, newTip, opposite, triangle);
      return;
    }
    // The first visit has drawn the tips of all sides, since they were added before the loop
    // began. A second visit from another side finds the polygon and has nothing to add.
    if (triangle->polygon) return;
    // The chart looks up the corner tips without creating them and fails when one is missing.
    for (int corner = 0; corner < 3; ++corner) GetOrCreateTriangleTip(triangle, corner);
    std::unique_ptr<QORPolyPolygon2D> polygon;
    if (!BuildCheckedTrianglePolygon(_overlay, triangle, polygon)) ThrowExceptionHR(E_FAIL);
    // The polygon is stored only after it has passed the check, so a polygon on the triangle also
    // tells later visits that the work is done.
    triangle->polygon = std::move(polygon);
    TriangulateTrianglePolygon(_overlay, triangle, nullptr);
  }

  /// The bars stand before the triangles, as they must.
  void MakeParentsAdult() {
    for (QORPolyOverlayElement* parent : _parents) MakeAdult(parent);
  }

  // Whether the parent has a permanent mate is asked once, when the callback is made, and kept by
  // value. Children of a parent without mates are not noted, as they have no counterparts to be
  // tied to.
  ChildCallback NoteChildrenOf(const QORPolyOverlayElement* parent) {
    return [this, isInCluster = HasPermanentMate(parent)](const Triangle& child) {
      if (isInCluster) _clusterChildren.Insert(child);
    };
  }

  // The children of a flat triangle come from its polygon and inherit the one-sided mark. They are
  // not noted for merging, which would pass over flat triangles anyway.
  void Subdivide(QORPolyOverlayTriangle* triangle, QORPolyOverlayBar* bar) {
    QORPolyOverlayFace* face = triangle->GetFace();
    if (IsTriangleOneSided(triangle))
      WriteTrianglePolygon(triangle,
                           [face](const Triangle& child) { SetTriangleSided(face, child.triangle); });
    else
      SplitTriangleAtSideTip(face, triangle->index, bar, NoteChildrenOf(triangle));
  }

  // Removes the split elements, triangles from the mesh of their face and bars from the overlay,
  // and then ties the children that coincide. This has to come last, because the subdivision reads
  // the vertices and bars of the parents.
  void Finish() {
    for (QORPolyOverlayElement* parent : _parents) {
      ThrowIfFailed(parent->IsTriangle()
                        ? parent->cell->AsFace()->RebuildEditableMesh()->RemoveTriangle(parent->index)
                        : _overlay.RemoveElement(parent));
    }
    ThrowIfFailed(MergeTipsOfDegeneratedTriangles(_overlay, _clusterChildren));
  }

  QORPolyBodyOverlay& _overlay;
  // The elements that are split, each held once. `MakeParentsAdult` depends on their order, and
  // `Finish` removes them.
  KeySet<QORPolyOverlayElement*> _parents;
  // Children still to be tied to their counterparts on the permanent mates; `Finish` uses the set
  // up.
  KeySet<Triangle> _clusterChildren;
};

}  // namespace

QORPolyOverlayPoint* InsertImplicitTip(QORPolyBodyOverlay& overlay, QORPolyOverlayElement* element,
                                       const double* weights) {
  // A bar has two weights and a triangle three, and the rest stays zero. For a bar, 0.25 and 0.75
  // become 0.25, 0.75, 0, so nothing is read past the end of the caller's array.
  double place[3] = {};
  std::copy_n(weights, element->GetDimension() + 1, place);
  QORPolyOverlayTip* tip = nullptr;
  QORPolyOverlayPoint* point = nullptr;
  HRESULT code = overlay.AddTip(QORPolyOverlayTip(element->cell, WeightedVertexSum(element, place)), tip);
  if (tip) code = AddPointOnElement(overlay, tip, element, true, place, point);
  // Success is judged by the point and not by the code, so a success code other than S_OK is
  // accepted as long as there is a point.
  if (!point) ThrowExceptionHR(FirstFailure(code, E_FAIL));
  return point;
}

QORPolyOverlayTip* InsertTipOnBar(QORPolyBodyOverlay& overlay, const Bar& key, const double weights[2],
                                  const QORMathPoint* target) {
  QORPolyOverlayBar* bar = GetOrCreateBar(overlay, key);
  if (!bar) ThrowExceptionHR(E_FAIL);
  // The weights are those of the key's vertices; along an edge the record may run the other way.
  const bool isReversed = GetVertexKey(bar, 0) != MakeTipKey(overlay.GetCell(key.cellId), key.vertex[0]);
  // The flag serves as an index. Weights of 0.2 and 0.8 stay as they are when the directions
  // agree; when the record is reversed, `weights[1]` comes first and gives 0.8 and 0.2.
  const double onBar[2] = {weights[isReversed], weights[!isReversed]};
  // The insertion leaves one tip on each member of the cluster; the reference element of that
  // cluster stands for all of them from here on.
  QORPolyOverlayTip* tip = GetPermanentRefElement(Insertion(overlay).RunOnBar(bar, onBar));
  if (target)
    ReconcileAndTryToMerge(overlay, *target, tip, tip);
  else
    ReconcileAndTryToMerge(overlay, tip, tip);
  return tip;
}

// The weights are handed on unchanged, so they must follow the vertex order of the triangle
// record. Unlike on a bar, the tip is not reconciled here.
QORPolyOverlayTip* InsertTipInTriangle(QORPolyBodyOverlay& overlay, const Triangle& key,
                                       const double weights[3]) {
  QORPolyOverlayTriangle* triangle = GetOrCreateTriangle(overlay, key);
  if (!triangle) ThrowExceptionHR(E_FAIL);
  return GetPermanentRefElement(Insertion(overlay).RunInTriangle(triangle, weights));
}

// Treats the set as a queue and uses it up: each key taken out leads to the cluster around its
// three tips, in which the triangles with equal corners are tied in pairs. Exceptions come back as
// a code.
HRESULT MergeTipsOfDegeneratedTriangles(QORPolyBodyOverlay& overlay, KeySet<Triangle>& triangles) {
  return Poly::CodeOf([&] {
    for (Triangle key; triangles.GetOneElement(key) == S_OK;) {
      // The key goes before any test, so that a triangle that is passed over below cannot be drawn
      // again and keep the loop running.
      triangles.Remove(key);
      QORPolyOverlayTriangle* triangle = GetOrCreateTriangle(overlay, key);
      if (!triangle || IsTriangleOneSided(triangle)) continue;
      // Three tips that are missing in part or lie on one line determine no triangle, so no
      // cluster can be looked up by them.
      QORPolyOverlayTip* tips[3];
      FindTriangleTips(triangle, tips);
      if (!tips[0] || !tips[1] || !tips[2] ||
          overlay.GetArithmetic()->AreColinear(tips[0]->position, tips[1]->position, tips[2]->position))
        continue;

      KeySet<QORPolyOverlayTriangle*> cluster;
      ThrowIfFailed(GetTrianglesPermanentCluster(tips, cluster));
      // Each pair is met once: with three triangles these are 1 and 0, 2 and 0, 2 and 1. All
      // members leave the queue too, because their pairs are dealt with here. Corners are compared
      // in any order, since coincident triangles may start at different ones or run the other way.
      for (unsigned i = 0; i < cluster.Size(); ++i) {
        triangles.Remove(Triangle(cluster[i]));
        // Tips that were merged on one side only lie apart until they are reconciled; their triangles are
        // tied after that.
        for (unsigned j = 0; j < i; ++j)
          if (std::is_permutation(cluster[j]->corner, cluster[j]->corner + 3, cluster[i]->corner))
            ThrowIfFailed(MergePermanentTriangles(cluster[j], cluster[i]));
      }
    }
  });
}

void SplitTriangleAtSideTip(QORPolyOverlayFace* face, int triangle, QORPolyOverlayBar* bar,
                            const ChildCallback& callback) {
  const QORPolyOverlayTip* tip = GetNewTip(bar);
  int corners[3];
  if (!tip || FAILED(GetTriangleVertices(face, triangle, corners))) ThrowExceptionHR(E_FAIL);
  const int middle = face->GetVertexIndexOfElement(tip);
  for (int side = 0; side < 3; ++side) {
    // Both children keep the sense of the parent. With corners 5, 6, 7, the bar between 6 and 7
    // and the new vertex 9, side 1 matches: a is 6, b is 7, c is 5, and the children are 5, 6, 9
    // and 5, 9, 7.
    const int a = corners[side], b = corners[(side + 1) % 3], c = corners[(side + 2) % 3];
    const std::array<int, 3> children[] = {{c, a, middle}, {c, middle, b}};
    if (face->GetBar(a, b) == bar) return AddChildren(face, triangle, children, callback);
  }
  // Reached when the bar is not a side of this triangle.
  ThrowExceptionHR(E_FAIL);
}

void SplitTriangleAtInnerTip(QORPolyOverlayFace* face, int triangle, const ChildCallback& callback) {
  const QORPolyOverlayTriangle* parent = face->GetTriangle(triangle);
  const QORPolyOverlayTip* tip = parent ? GetNewTip(parent) : nullptr;
  if (!tip) ThrowExceptionHR(E_FAIL);
  // The tip must already be a vertex of the face, so `MakeAdult` has to run on the parent first.
  const int middle = face->GetVertexIndexOfElement(tip);
  const int* corner = parent->vertex;
  // Each child joins the tip to one side in the direction of the parent: corners 5, 6, 7 and tip 9
  // give 9, 5, 6, then 9, 6, 7, then 9, 7, 5.
  const std::array<int, 3> children[] = {
      {middle, corner[0], corner[1]}, {middle, corner[1], corner[2]}, {middle, corner[2], corner[0]}};
  AddChildren(face, triangle, children, callback);
}

// Turns what is implicit on an element into vertices and bars of its cell. The bars are collected
// first, and those on a bar that skip a tip are removed instead of being carried over.
void MakeAdult(QORPolyOverlayElement* element) {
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
  // Tips come first, because a bar can only be written between vertices that have numbers.
  MakeTipsExplicit(element);
  MakeBarsExplicit(overlay, bars);
}

// Expects bars that have a cell and two explicit ends, and throws on any other.
void MakeBarsExplicit(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayBar* const> bars) {
  for (QORPolyOverlayBar* bar : bars) {
    const QORPolyOverlayTip *first = bar->FindTip(0), *second = bar->FindTip(1);
    if (!bar->cell || !first || !second || first->IsImplicit() || second->IsImplicit())
      ThrowExceptionHR(E_FAIL);
    int a = 0, b = 0;
    bar->cell->GetVertexIndicesOfEnds(first, second, a, b);
    // A bar that the cell already has between these vertices is reused, so neighbouring elements
    // can name the same one.
    const int index = bar->cell->GetOrAddBarIndex(a, b);
    if (const HRESULT code = overlay.MakeBarExplicit(bar, index); code != S_OK)
      ThrowExceptionHR(FirstFailure(code, E_FAIL));
  }
}

}  // namespace PolyOverlay
