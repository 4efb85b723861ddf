/*
 * Draws the contacts of one overlay triangle in the plane, as vertices and bars of a 2D polygon or
 * of a winding number builder. `ChartDrawer` puts down corners, then tips on the sides and inside,
 * and after them the bars, which look up their ends among the tips already drawn. It stops at the
 * first thing it cannot draw, and the target is then incomplete. `BuildCheckedTrianglePolygon`
 * goes further: it runs the builder on the drawing and accepts it only if nothing had to be edited
 * and the outline winds once around each face. `FindCommonSide` works without a drawing and tells
 * which side two tips share.
 */
#include "PolyOverlayTriangleChart.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "PolyOverlayElementParameters.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonObserver2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"

namespace PolyOverlay {
namespace {

// The coordinates in the chart are the second and third barycentric weights. A place with weights
// 0.2, 0.5, 0.3 is drawn at (0.5, 0.3), and the corners fall on (0, 0), (1, 0) and (0, 1).
constexpr double CornerPlaces[3][2] = {{0, 0}, {1, 0}, {0, 1}};

/// Returns null for a bar that cannot be added.
QORPolyBar2D* AddOrientedBar(QORPolyPolygon2D& polygon, QORPolyVertex2D* start, QORPolyVertex2D* end, int) {
  // A plain polygon takes no orientation, so it is ignored here; a caller that needs it passes a
  // `BarOrientationMap`. The overloads let one drawer serve both targets.
  QORPolyBar2D* bar = nullptr;
  return SUCCEEDED(polygon.AddBar(start, end, bar)) ? bar : nullptr;
}

QORPolyBar2D* AddOrientedBar(QORPolyPolygonWNBuilder2D& builder, QORPolyVertex2D* start, QORPolyVertex2D* end,
                             int orientation) {
  QORPolyBar2D* bar = nullptr;
  return SUCCEEDED(builder.AddBar(start, end, orientation, bar)) ? bar : nullptr;
}

/// Each step returns false when it meets something that cannot be drawn.
template <class Target>
class ChartDrawer {
 public:
  ChartDrawer(const QORPolyOverlayTriangle* triangle, Target& target, bool consecutivePiecesOnly,
              BarOrientationMap* orientations, TipVertexMap& vertices)
      : _triangle(triangle),
        _target(target),
        _consecutivePiecesOnly(consecutivePiecesOnly),
        _orientations(orientations),
        _vertices(vertices) {}

  // The order is binding: bars need the vertices of their ends, and the corners must be the first
  // three entries of the vertex map, as `LinkContactMates` skips them by number. A forced triangle
  // is drawn without links even when it is one-sided.
  bool Run() {
    const bool isFlat = IsTriangleOneSided(_triangle) && !IsTriangleForced(_triangle);
    return AddCorner(0) && AddCorner(1) && AddCorner(2) && AddTipsOfSide(0) && AddTipsOfSide(1) &&
           AddTipsOfSide(2) && AddTipsInside() && AddBarsOfSide(0) && AddBarsOfSide(1) && AddBarsOfSide(2) &&
           AddBarsInside() && (!isFlat || LinkContactMates());
  }

 private:
  /// The vertices on a side have consecutive numbers, in the order of the side's bar.
  struct Side {
    // Null when the side has no bar record. It then carries no tips and is drawn as one bar from
    // corner to corner.
    QORPolyOverlayBar* bar = nullptr;
    // The direction of the bar against that of the triangle's side; 0 when it is undetermined,
    // which `AddTipsOfSide` refuses.
    int orientation = 0;
    // Has a meaning only when the side has at least one vertex.
    int firstVertex = 0;
    int nbVertices = 0;
  };

  static QORPolyOverlayTip* GetImplicitMate(const QORPolyCopoint* place) {
    QORPolyOverlayTip* tip = place->GetMate()->support->AsTip();
    return tip && tip->IsImplicit() ? tip : nullptr;
  }

  /// Returns null for a tip that has no number in its cell, or that has been drawn already.
  QORPolyVertex2D* AddVertex(QORPolyOverlayTip* tip, const QORMathPoint2D& place) {
    QORPolyVertex2D* vertex = nullptr;
    if (!tip || tip->cellPoint || FAILED(_target.AddVertex(place, vertex))) return nullptr;
    Poly::SetAttribute(vertex, tip);
    // A tip that was already drawn has left a second vertex in the target by now. The callers give
    // up on null, so such a target must not be used further.
    return _vertices.Insert(tip, vertex) == S_OK ? vertex : nullptr;
  }

  bool AddCorner(int number) {
    const auto& [x, y] = CornerPlaces[number];
    _corners[number] = AddVertex(FindTriangleTip(_triangle, number), {x, y});
    return _corners[number] != nullptr;
  }

  bool AddTipsOfSide(int number) {
    Side& side = _sides[number];
    side.bar = FindTriangleBarAndOrientation(_triangle, number, side.orientation);
    if (!side.bar) return true;
    // Without a direction the weights along the bar cannot be carried over to the side.
    if (side.orientation == 0) return false;
    for (const QORPolyCopoint* place : side.bar->Points()) {
      double weights[3];
      // Turns the two weights on the bar into three on the triangle. A place a quarter of the way
      // from corner 0 to corner 1 has weights 0.75, 0.25, 0 and is drawn at (0.25, 0).
      PlaceBarParametersOnTriangleSide(place, number, side.orientation, weights);
      const QORPolyVertex2D* vertex = AddVertex(GetImplicitMate(place), {weights[1], weights[2]});
      if (!vertex) return false;
      // Only the first number is kept. `GetRank` derives the others from it, so no other vertex
      // may be added between those of one side.
      if (side.nbVertices++ == 0) side.firstVertex = vertex->index;
    }
    return true;
  }

  bool AddTipsInside() {
    for (const QORPolyCopoint* place : _triangle->Points()) {
      QORPolyOverlayTip* tip = GetImplicitMate(place);
      if (!tip) return false;
      // A tip whose place is not known is left out without failing. If it is not drawn elsewhere,
      // a bar that ends in it makes the drawing fail later.
      if (!(place->known & QORPolyCopoint::WeightsKnown)) continue;
      if (!AddVertex(tip, {place->weight[1], place->weight[2]})) return false;
    }
    return true;
  }

  QORPolyVertex2D* FindVertex(const QORPolyOverlayTip* tip) const {
    QORPolyVertex2D* const* vertex = _vertices.Find(tip);
    return vertex ? *vertex : nullptr;
  }

  // The attribute leads from the drawn bar back to the overlay; it is null for bars without a
  // record there, such as a plain side or a link between mates.
  bool AddBar(QORPolyVertex2D* start, QORPolyVertex2D* end, QORPolyOverlayBar* attribute, int orientation) {
    QORPolyBar2D* bar = start && end ? AddOrientedBar(_target, start, end, orientation) : nullptr;
    if (!bar) return false;
    Poly::SetAttribute(bar, attribute);
    if (_orientations) _orientations->Insert(bar, orientation);
    return true;
  }

  bool AddBar(QORPolyOverlayBar* bar, int orientation) {
    return AddBar(FindVertex(bar->FindTip(0)), FindVertex(bar->FindTip(1)), bar, orientation);
  }

  /// The place of a tip among those of a side, from 0 at the first end of its bar; -1 when it is not there.
  int GetRank(const Side& side, const QORPolyOverlayTip* tip) const {
    if (tip == side.bar->FindTip(0)) return 0;
    if (tip == side.bar->FindTip(1)) return side.nbVertices + 1;
    const QORPolyVertex2D* vertex = FindVertex(tip);
    // With three tips on a side whose first vertex is 3, vertex 5 has rank 3, and the ends of the
    // bar have ranks 0 and 4. Vertices inside or on another side fall outside 1 to 3 and yield -1.
    // On a side without tips the range is empty.
    const int rank = vertex ? vertex->index - side.firstVertex + 1 : -1;
    return 1 <= rank && rank <= side.nbVertices ? rank : -1;
  }

  bool AddBarsOfSide(int number) {
    const Side& side = _sides[number];
    // The three cases are a side without a record, a bar that nothing divides, and a bar replaced
    // by its implicit pieces.
    if (!side.bar) return AddBar(_corners[number], _corners[(number + 1) % 3], nullptr, 1);
    if (!HasImplicitCounterpart(side.bar)) return AddBar(side.bar, side.orientation);
    for (const QORPolyCosegment* stretch : side.bar->Segments()) {
      QORPolyOverlayBar* piece = stretch->GetMate()->support->AsBar();
      if (!piece || !piece->IsImplicit() || !stretch->GetSegment()->IsExplicitLink()) continue;
      const int from = GetRank(side, piece->FindTip(0)), to = GetRank(side, piece->FindTip(1));
      if (from < 0 || to < 0) return false;
      // A piece from rank 1 to rank 3 passes over the tip at rank 2 and would lie on top of the
      // pieces 1 to 2 and 2 to 3.
      if (_consecutivePiecesOnly && std::abs(to - from) != 1) continue;
      // A piece may run against its side. From rank 2 to rank 1 on a side of orientation 1 it gets
      // -1, so that the outline still goes round in one sense.
      if (!AddBar(piece, from < to ? side.orientation : -side.orientation)) return false;
    }
    return true;
  }

  // Inner bars get orientation 0, as they are no part of the outline and must not count in the
  // winding. A segment whose mate is not an implicit bar makes the drawing fail.
  bool AddBarsInside() {
    for (const QORPolyCosegment* stretch : _triangle->Segments()) {
      QORPolyOverlayBar* bar = stretch->GetMate()->support->AsBar();
      if (!bar || !bar->IsImplicit() || !AddBar(bar, 0)) return false;
    }
    return true;
  }

  /// In a flat triangle the tips on the long side coincide with those on the short ones. A bar between each
  /// two keeps the pieces from reaching past them.
  bool LinkContactMates() {
    std::vector<const QORPolyOverlayTip*> tips;
    // The corners were inserted first and are skipped; they need no link.
    for (unsigned i = std::size(_corners); i < _vertices.Size(); ++i) tips.push_back(_vertices.GetKey(i));
    // Sorting makes the order of the added bars depend on the tips and not on the order in which
    // they were drawn.
    std::sort(tips.begin(), tips.end(), ElementLess);
    for (const QORPolyOverlayTip* tip : tips) {
      QORPolyVertex2D* mate = nullptr;
      for (const QORPolyCopoint* place : tip->Points()) {
        const QORPolyOverlayTip* other = place->GetMate()->support->AsTip();
        QORPolyVertex2D* vertex = other && other != tip && other->IsImplicit() ? FindVertex(other) : nullptr;
        if (!vertex) continue;
        // Two drawn mates for one tip leave no single partner to link it to, so the drawing is
        // refused.
        if (mate) return false;
        mate = vertex;
      }
      // Each pair is met from both of its tips, and the second time the bar is already there. A
      // tip without a drawn mate needs no link.
      if (!mate || QORPolyPolygonTools2D::GetBar(FindVertex(tip), mate)) continue;
      if (!AddBar(FindVertex(tip), mate, nullptr, 0)) return false;
    }
    return true;
  }

  const QORPolyOverlayTriangle* _triangle;
  Target& _target;
  bool _consecutivePiecesOnly;
  BarOrientationMap* _orientations;
  // Belongs to the caller, who can read from it afterwards which vertex stands for which tip.
  TipVertexMap& _vertices;
  QORPolyVertex2D* _corners[3] = {};
  Side _sides[3];
};

/// Notes whether anybody edits the vertices or bars of a polygon.
class FrozenPolygonObserver : public QORPolyPolygonObserver2D {
 public:
  bool IsEdited() const { return _isEdited; }

  HRESULT ReactToAddVertex(QORPolyVertex2D*) override { return NoteEdit(); }
  HRESULT PrepareToRemoveVertex(QORPolyVertex2D*) override { return NoteEdit(); }
  HRESULT ReactToAddBar(QORPolyBar2D*) override { return NoteEdit(); }
  HRESULT PrepareToRemoveBar(QORPolyBar2D*) override { return NoteEdit(); }
  HRESULT PrepareToMergeVertices(QORPolyVertex2D*, QORPolyVertex2D*) override { return NoteEdit(); }
  HRESULT PrepareToMergeBars(QORPolyBar2D*, QORPolyBar2D*) override { return NoteEdit(); }
  HRESULT ReactToSplitBar(QORPolyBar2D*, QORPolyVertex2D*, QORPolyBar2D*) override { return NoteEdit(); }

 private:
  // Returns S_OK so that the builder carries on; the edit is judged after the run.
  HRESULT NoteEdit() {
    _isEdited = true;
    return S_OK;
  }

  bool _isEdited = false;
};

/// Keeps every face, and counts those around which the outline winds once and the others.
class UnitFaceCountRule : public QORPolyPolygonWNBuilder2D::WindingRule {
 public:
  using WindingRule::Keep;
  // The rule is called through a const interface, hence the mutable counters. Returning true keeps
  // the face, so that faces with a wrong winding are counted and not silently dropped.
  bool Keep(const QORPolyFace2D*, int winding) const override {
    ++(winding == 1 ? _nbUnitFaces : _nbOtherFaces);
    return true;
  }
  // A drawing without any face fails as well.
  bool HasOnlyUnitFaces() const { return _nbUnitFaces > 0 && _nbOtherFaces == 0; }

 private:
  mutable int _nbUnitFaces = 0, _nbOtherFaces = 0;
};

}  // namespace

template <class Target>
bool BuildTriangleSimplePolygon(const QORPolyOverlayTriangle* triangle, Target& target,
                                bool consecutivePiecesOnly, BarOrientationMap* orientations,
                                TipVertexMap* vertices) {
  // Stands in when the caller does not want the map, because the drawer needs one for finding the
  // ends of bars. A map from the caller is emptied first, since leftover tips would count as
  // already drawn.
  TipVertexMap ownVertices;
  if (vertices) vertices->RemoveAll();
  return ChartDrawer<Target>(triangle, target, consecutivePiecesOnly, orientations,
                             vertices ? *vertices : ownVertices)
      .Run();
}

// The template body is in this source file, so the versions for both targets have to be
// instantiated here for other sources to link to them.
template bool BuildTriangleSimplePolygon(const QORPolyOverlayTriangle*, QORPolyPolygon2D&, bool,
                                         BarOrientationMap*, TipVertexMap*);
template bool BuildTriangleSimplePolygon(const QORPolyOverlayTriangle*, QORPolyPolygonWNBuilder2D&, bool,
                                         BarOrientationMap*, TipVertexMap*);

// Reuses the polygon it is given or makes a new one. When it returns false, the polygon may hold
// an incomplete or edited drawing.
bool BuildCheckedTrianglePolygon(const QORPolyBodyOverlay& overlay, const QORPolyOverlayTriangle* triangle,
                                 std::unique_ptr<QORPolyPolygon2D>& polygon) {
  if (polygon)
    polygon->Clear();
  else
    polygon = std::make_unique<QORPolyPolygon2D>();
  QORPolyPolygonWNBuilder2D builder(*overlay.GetArithmetic(), *polygon);
  // Only consecutive pieces are drawn, as overlapping ones would force the builder to edit the
  // bars.
  if (!BuildTriangleSimplePolygon(triangle, builder, true, nullptr, nullptr)) return false;

  FrozenPolygonObserver observer;
  const UnitFaceCountRule rule;
  // Registered after the drawing, whose own additions would otherwise count as edits, and removed
  // again before the observer goes out of scope.
  polygon->RegisterObserver(&observer);
  const HRESULT code = builder.Run(rule);
  polygon->UnregisterObserver(&observer);
  // An edit means that bars crossed or vertices fell together, so the polygon would no longer
  // match the overlay even if its faces look right.
  return SUCCEEDED(code) && rule.HasOnlyUnitFaces() && !observer.IsEdited();
}

QORPolyOverlayBar* FindCommonSide(const QORPolyOverlayTriangle* triangle, const QORPolyOverlayTip* a,
                                  const QORPolyOverlayTip* b) {
  QORPolyOverlayElement *underA = GetExplicitElement(a), *underB = GetExplicitElement(b);
  if (!underA || !underB || underA->IsTriangle() || underB->IsTriangle()) return nullptr;
  // After the swap the first element is a bar if either of them is. The other must then be the
  // same bar or one of its ends, and two different bars have no side in common.
  if (underB->IsBar()) std::swap(underA, underB);
  if (QORPolyOverlayBar* bar = underA->AsBar())
    return underB == bar || underB == bar->FindTip(0) || underB == bar->FindTip(1) ? bar : nullptr;
  // Both tips are at vertices here, so the side is the one that has both as ends. Only sides with
  // a bar record can be found.
  for (int side = 0; side < 3; ++side)
    if (QORPolyOverlayBar* bar = FindTriangleBar(triangle, side);
        bar && IsSubElementOf(a, bar) && IsSubElementOf(b, bar))
      return bar;
  return nullptr;
}

}  // namespace PolyOverlay
