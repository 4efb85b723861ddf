// Triangles of several operands that lie on each other have to get the same pieces. Where all their tips
// correspond, the finished drawing of one is copied to the others (`TransferTrianglePolygon`). Elsewhere a
// common memory sees to it: the cluster graph joins two clusters of tips as soon as one triangle has a bar
// between them, and each further triangle that has tips in both clusters draws that bar too. So the order in
// which the triangles are drawn decides about their diagonals, and the second of two coinciding triangles
// finds nothing left to choose.
//
// In a drawing, no vertex may be added, since the triangles that are drawn already lack it. Of two bars that
// cross, the later one is therefore left out.

#include "PolyOverlayGraphPolygon.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayCrossingSearch.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTriangleChart.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBarIter2D.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyIntersection.h"
#include "QORPolyOverlayClusterGraph.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonObserver2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolyVertexIter2D.h"

namespace PolyOverlay {

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

QORPolyOverlayTip* TipOf(const QORPolyVertex2D* vertex) {
  return Poly::GetAttribute<QORPolyOverlayTip>(vertex);
}

/// Keeps the faces inside the outline of the triangle.
class UnitWindingRule : public QORPolyPolygonWNBuilder2D::WindingRule {
 public:
  using WindingRule::Keep;
  bool Keep(int winding) const override { return winding == 1; }
};

/// Keeps the overlay's implicit bars in step with the polygon while its faces are found. A bar that is split
/// has no counterpart any more, and a later search finds its contact again. A change of the vertices is a
/// failure: no tip would stand for a new one, nor would the triangles that lie on this one have it.
class GraphPolygonObserver final : public QORPolyPolygonObserver2D {
 public:
  explicit GraphPolygonObserver(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  bool HasLostVertices() const { return _hasLostVertices; }

  HRESULT ReactToAddVertex(QORPolyVertex2D*) override { return Refuse(); }
  HRESULT PrepareToRemoveVertex(QORPolyVertex2D*) override { return Refuse(); }
  HRESULT PrepareToRemoveBar(QORPolyBar2D*) override { return Refuse(); }
  HRESULT PrepareToMergeVertices(QORPolyVertex2D*, QORPolyVertex2D*) override { return Refuse(); }
  HRESULT ReactToSplitBar(QORPolyBar2D* bar, QORPolyVertex2D*, QORPolyBar2D* newBar) override {
    Drop(Poly::GetAttribute<QORPolyOverlayBar>(bar));
    for (QORPolyBar2D* part : {bar, newBar})
      Poly::SetAttribute(part, static_cast<QORPolyOverlayBar*>(nullptr));
    return S_OK;
  }
  HRESULT PrepareToMergeBars(QORPolyBar2D* kept, QORPolyBar2D* gone) override {
    QORPolyOverlayBar* const present = Poly::GetAttribute<QORPolyOverlayBar>(kept);
    QORPolyOverlayBar* const other = Poly::GetAttribute<QORPolyOverlayBar>(gone);
    if (!present)
      Poly::SetAttribute(kept, other);
    else if (other != present)
      Drop(other);
    return S_OK;
  }

 private:
  HRESULT Refuse() {
    _hasLostVertices = true;
    return S_OK;
  }
  void Drop(QORPolyOverlayBar* bar) {
    if (bar && bar->IsImplicit()) _overlay.RemoveBar(bar);
  }

  QORPolyBodyOverlay& _overlay;
  bool _hasLostVertices = false;
};

/// Returns false when the drawing has no face or does not keep its vertices.
bool FindFaces(QORPolyBodyOverlay& overlay, QORPolyPolygonWNBuilder2D& builder, QORPolyPolygon2D& polygon) {
  GraphPolygonObserver observer(overlay);
  polygon.RegisterObserver(&observer);
  const HRESULT code = builder.Run(UnitWindingRule());
  polygon.UnregisterObserver(&observer);
  return polygon.GetNbFaces() != 0 && SUCCEEDED(code) && !observer.HasLostVertices();
}

/// Removes the implicit bars inside the triangle that are not, as a whole, a bar of its polygon.
void RemoveBarsNotDrawn(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle) {
  KeySet<const QORPolyOverlayBar*> drawn;
  for (QORPolyBarIter2D bars(*triangle->polygon); !bars.End(); ++bars) {
    const QORPolyOverlayBar* bar = Poly::GetAttribute<QORPolyOverlayBar>(*bars);
    const auto isEnd = [&](const QORPolyVertex2D* vertex) {
      return TipOf(vertex) == bar->FindTip(0) || TipOf(vertex) == bar->FindTip(1);
    };
    if (bar && isEnd(Poly::StartVertex(*bars)) && isEnd(Poly::EndVertex(*bars)))
      drawn.Insert(bar);
    else
      Poly::SetAttribute(*bars, static_cast<QORPolyOverlayBar*>(nullptr));
  }
  std::vector<QORPolyOverlayBar*> others;
  for (const QORPolyCosegment* side : triangle->Segments())
    if (QORPolyOverlayBar* bar = GetBarOfSide(side->GetMate()); bar && !drawn.Contains(bar))
      others.push_back(bar);
  for (QORPolyOverlayBar* bar : others) overlay.RemoveBar(bar);
}

/// Where two new bars, or a new one and one that was there, truly cross, the later one is left out. Split
/// bars would need a vertex that the triangles of the same cluster lack.
class PolygonBuilderFromGraph {
 public:
  PolygonBuilderFromGraph(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                          QORPolyOverlayClusterGraph& graph, CrossingSearch& search)
      : _overlay(overlay), _triangle(triangle), _graph(graph), _search(search) {}

  void Run() {
    _polygon = _triangle->polygon.get();
    if (_polygon && (IsTriangleOneSided(_triangle) || !DoesHaveNewBars())) return;
    _triangle->polygon.reset();

    QORPolyPolygon2D drawing;
    _polygon = &drawing;
    BarOrientationMap orientations;
    if (!BuildTriangleSimplePolygon(_triangle, drawing, true, &orientations, nullptr))
      ThrowExceptionHR(E_FAIL);
    if (!IsTriangleOneSided(_triangle)) AddNewBars();
    BuildWithout(FindCrossingBars(orientations), orientations);
  }

 private:
  using NewBar = Poly::FunctionRef<void(QORPolyVertex2D* start, QORPolyVertex2D* end)>;

  std::size_t GetBarKey(int a, int b) const { return PairHash(std::min(a, b), std::max(a, b)); }

  void CollectBarKeys() {
    _barKeys.RemoveAll();
    for (QORPolyBarIter2D bars(*_polygon); !bars.End(); ++bars)
      _barKeys.Insert(GetBarKey(_graph.GetNode(TipOf(Poly::StartVertex(*bars))),
                                _graph.GetNode(TipOf(Poly::EndVertex(*bars)))));
  }

  /// Of several vertices in one node, that on the smallest element stands for it.
  void CollectVertexNodes() {
    _vertexOfNode.RemoveAll();
    const auto rank = [](const QORPolyVertex2D* vertex) {
      return std::pair(GetExplicitTip(TipOf(vertex))->GetDimension(), TipOf(vertex)->id);
    };
    for (QORPolyVertexIter2D vertices(*_polygon); !vertices.End(); ++vertices) {
      const int node = _graph.GetNode(TipOf(*vertices));
      if (QORPolyVertex2D** known = _vertexOfNode.Find(node); !known || rank(*vertices) < rank(*known))
        _vertexOfNode.Update(node, *vertices);
    }
  }

  /// Visits the pairs of vertices that the graph joins across the triangle, and the polygon does not, as long
  /// as `goesOn` holds.
  void ForEachNewBar(Poly::FunctionRef<bool()> goesOn, NewBar visit) {
    // An implicit tip has few neighbours, while a corner may have many. Two corners are never a new bar.
    for (unsigned i = 0; i < _vertexOfNode.Size(); ++i) {
      const int a = _vertexOfNode.GetKey(i);
      QORPolyVertex2D* const start = _vertexOfNode.GetValue(i);
      if (!TipOf(start)->IsImplicit()) continue;
      for (const int b : _graph.GetNeighbours(a)) {
        if (!goesOn()) return;
        QORPolyVertex2D** const end = b != a ? _vertexOfNode.Find(b) : nullptr;
        if (!end || _barKeys.Insert(GetBarKey(a, b)) != S_OK ||
            FindCommonSide(_triangle, TipOf(start), TipOf(*end)))
          continue;
        visit(start, *end);
      }
    }
  }

  bool DoesHaveNewBars() {
    CollectBarKeys();
    CollectVertexNodes();
    bool isFound = false;
    ForEachNewBar([&] { return !isFound; }, [&](QORPolyVertex2D*, QORPolyVertex2D*) { isFound = true; });
    return isFound;
  }

  /// The search looks only at bars with an attribute, so the new ones get the triangle.
  void AddNewBars() {
    CollectBarKeys();
    CollectVertexNodes();
    ForEachNewBar([] { return true; },
                  [&](QORPolyVertex2D* start, QORPolyVertex2D* end) {
                    QORPolyBar2D* bar = nullptr;
                    ThrowIfFailed(_polygon->AddBar(start, end, bar));
                    Poly::SetAttribute(bar, _triangle);
                  });
  }

  /// Of two bars that cross, the later one is to go. The bars from the graph are the last of all. A bar that
  /// passes over an end of the other one may stay: it is split there when the faces are found.
  KeySet<const QORPolyBar2D*> FindCrossingBars(const BarOrientationMap& orientations) {
    KeySet<const QORPolyBar2D*> crossing;
    _search.Run(*_polygon, [&](const QORPolyBar2D* later, const QORPolyBar2D* earlier,
                               const QORPolyIntersection& meeting) {
      const int* orientation = orientations.Find(later);
      const double(&ofEarlier)[2] = meeting.weights[1];
      const bool isAtEnd =
          meeting.type == QORPolyIntersection::Point && (ofEarlier[0] == 0 || ofEarlier[1] == 0);
      if (!isAtEnd && !crossing.Contains(earlier) && (!orientation || *orientation == 0))
        crossing.Insert(later);
    });
    return crossing;
  }

  void BuildWithout(const KeySet<const QORPolyBar2D*>& leftOut, const BarOrientationMap& orientations) {
    auto polygon = std::make_unique<QORPolyPolygon2D>();
    QORPolyPolygonWNBuilder2D builder(*_overlay.GetArithmetic(), *polygon);
    for (QORPolyVertexIter2D vertices(*_polygon); !vertices.End(); ++vertices) {
      QORPolyVertex2D* copy = nullptr;
      ThrowIfFailed(builder.AddVertex((*vertices)->position, copy));
      Poly::SetAttribute(copy, TipOf(*vertices));
    }
    for (QORPolyBarIter2D bars(*_polygon); !bars.End(); ++bars) {
      if (leftOut.Contains(*bars)) continue;
      const int* orientation = orientations.Find(*bars);  // null for a bar from the graph
      QORPolyBar2D* copy = nullptr;
      ThrowIfFailed(builder.AddBar(polygon->GetVertex(Poly::StartVertex(*bars)->index),
                                   polygon->GetVertex(Poly::EndVertex(*bars)->index),
                                   orientation ? *orientation : 0, copy));
      if (orientation) Poly::SetAttribute(copy, Poly::GetAttribute<QORPolyOverlayBar>(*bars));
    }
    if (!FindFaces(_overlay, builder, *polygon)) ThrowExceptionHR(E_FAIL);
    _triangle->polygon = std::move(polygon);
    RemoveBarsNotDrawn(_overlay, _triangle);
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayTriangle* _triangle;
  QORPolyPolygon2D* _polygon = nullptr;  ///< that of the triangle, or the one that is being drawn
  QORPolyOverlayClusterGraph& _graph;
  CrossingSearch& _search;
  KeySet<std::size_t> _barKeys;
  Poly::Map<int, QORPolyVertex2D*> _vertexOfNode;
};

/// The bar of the triangle, of one of its sides or of their pieces that joins two of its tips; null when
/// there is none.
QORPolyOverlayBar* FindBarOnTriangle(QORPolyBodyOverlay& overlay, const QORPolyOverlayTriangle* triangle,
                                     const QORPolyOverlayTip* a, const QORPolyOverlayTip* b) {
  QORPolyOverlayBar* side = FindCommonSide(triangle, a, b);
  if (!a->IsImplicit() && !b->IsImplicit()) return side;
  return overlay.FindImplicitBar(a, b, side ? side->cell : triangle->cell);
}

}  // namespace

void BuildTrianglePolygonFromGraph(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                                   QORPolyOverlayClusterGraph& graph, CrossingSearch& search) {
  PolygonBuilderFromGraph(overlay, triangle, graph, search).Run();
}

bool TransferTrianglePolygon(const QORPolyOverlayTriangle* source, QORPolyOverlayTriangle* target, int sign) {
  const QORPolyPolygon2D* original = source->polygon.get();
  if (!original || original->GetNbVertices() != CountTriangleExplicitContacts(target)) return false;
  QORPolyBodyOverlay& overlay = *source->GetOverlay();
  auto polygon = std::make_unique<QORPolyPolygon2D>();
  QORPolyPolygonWNBuilder2D builder(*overlay.GetArithmetic(), *polygon);

  std::vector<QORPolyVertex2D*> copies(original->GetMaxVertexIndex() + 1);
  KeySet<const QORPolyOverlayTip*> mates;
  for (QORPolyVertexIter2D vertices(*original); !vertices.End(); ++vertices) {
    const QORPolyOverlayTip* tip = TipOf(*vertices);
    QORPolyOverlayTip* mate = GetPermanentTipOnElement(TipOf(*vertices), target);
    if (!mate || GetExplicitTip(mate)->GetKind() != GetExplicitTip(tip)->GetKind() ||
        mates.Insert(mate) != S_OK)
      return false;
    const QORMathPoint2D& place = (*vertices)->position;
    QORPolyVertex2D*& copy = copies[(*vertices)->index];
    ThrowIfFailed(builder.AddVertex(sign > 0 ? place : QORMathPoint2D(place.y, place.x), copy));
    Poly::SetAttribute(copy, mate);
  }
  for (QORPolyBarIter2D bars(*original); !bars.End(); ++bars) {
    const QORPolyVertex2D *from = Poly::StartVertex(*bars), *to = Poly::EndVertex(*bars);
    const int outline = (QORPolyPolygonTools2D::GetFace(from, *bars) != nullptr) -
                        (QORPolyPolygonTools2D::GetFace(to, *bars) != nullptr);
    QORPolyVertex2D *start = copies[from->index], *end = copies[to->index];
    QORPolyOverlayBar* mate = FindBarOnTriangle(overlay, target, TipOf(start), TipOf(end));
    // The tips along each side have to come in the same order.
    if (outline != 0 && !mate && (TipOf(start)->IsImplicit() || TipOf(end)->IsImplicit())) return false;
    QORPolyBar2D* copy = nullptr;
    ThrowIfFailed(builder.AddBar(start, end, sign * outline, copy));
    Poly::SetAttribute(copy, mate);
  }
  if (!FindFaces(overlay, builder, *polygon)) return false;
  target->polygon = std::move(polygon);
  RemoveBarsNotDrawn(overlay, target);
  return true;
}

}  // namespace PolyOverlay
