#include "PolyOverlayGraphPolygon.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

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
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolyVertexIter2D.h"

namespace PolyOverlay {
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

/// Finds the faces. Fails when that takes or makes a vertex.
HRESULT FindFaces(QORPolyPolygonWNBuilder2D& builder, const QORPolyPolygon2D& polygon) {
  const int nbVertices = polygon.GetNbVertices();
  const HRESULT code = builder.Run(UnitWindingRule());
  const bool isSame = polygon.GetNbVertices() == nbVertices && polygon.GetMaxVertexIndex() == nbVertices;
  return isSame && polygon.GetNbFaces() > 0 ? code : E_FAIL;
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

class PolygonBuilderFromGraph {
 public:
  PolygonBuilderFromGraph(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                          QORPolyOverlayClusterGraph& graph, CrossingSearch& search)
      : _overlay(overlay), _triangle(triangle), _graph(graph), _search(search) {}

  HRESULT Run() {
    if (_triangle->polygon && FindNewBars(*_triangle->polygon).empty()) return S_OK;
    _triangle->polygon.reset();

    QORPolyPolygon2D drawing;
    BarOrientationMap orientations;
    HRESULT code = BuildTriangleSimplePolygon(_triangle, drawing, true, &orientations, nullptr);
    if (SUCCEEDED(code)) code = AddNewBars(drawing);
    if (SUCCEEDED(code)) code = BuildWithout(FindCrossingBars(drawing, orientations), drawing, orientations);
    if (SUCCEEDED(code)) RemoveBarsNotDrawn(_overlay, _triangle);
    return code;
  }

 private:
  using VertexPair = std::pair<QORPolyVertex2D*, QORPolyVertex2D*>;

  /// The pairs of vertices that the graph joins across the triangle, and the polygon does not.
  std::vector<VertexPair> FindNewBars(const QORPolyPolygon2D& polygon) {
    if (IsTriangleOneSided(_triangle)) return {};
    Poly::Map<int, QORPolyVertex2D*> vertexOfNode;
    for (QORPolyVertexIter2D vertices(polygon); !vertices.End(); ++vertices) {
      const auto rank = [](const QORPolyVertex2D* vertex) {
        return std::pair(GetExplicitTip(TipOf(vertex))->GetDimension(), TipOf(vertex)->id);
      };
      const int node = _graph.GetNode(TipOf(*vertices));
      if (QORPolyVertex2D** known = vertexOfNode.Find(node); !known || rank(*vertices) < rank(*known))
        vertexOfNode.Update(node, *vertices);
    }
    KeySet<std::size_t> barKeys;
    for (QORPolyBarIter2D bars(polygon); !bars.End(); ++bars) {
      const int a = _graph.GetNode(TipOf(Poly::StartVertex(*bars))),
                b = _graph.GetNode(TipOf(Poly::EndVertex(*bars)));
      barKeys.Insert(PairHash(std::min(a, b), std::max(a, b)));
    }

    // An implicit tip has few neighbours, while a corner may have many. Two corners are never a new bar.
    std::vector<VertexPair> found;
    for (unsigned i = 0; i < vertexOfNode.Size(); ++i) {
      const int a = vertexOfNode.GetKey(i);
      QORPolyVertex2D* start = vertexOfNode.GetValue(i);
      if (!TipOf(start)->IsImplicit()) continue;
      for (const int b : _graph.GetNeighbours(a)) {
        QORPolyVertex2D** end = b != a ? vertexOfNode.Find(b) : nullptr;
        if (end && barKeys.Insert(PairHash(std::min(a, b), std::max(a, b))) == S_OK &&
            !FindCommonSide(_triangle, TipOf(start), TipOf(*end)))
          found.emplace_back(start, *end);
      }
    }
    return found;
  }

  /// The search looks only at bars with an attribute, so the new ones get the triangle.
  HRESULT AddNewBars(QORPolyPolygon2D& drawing) {
    for (const auto& [start, end] : FindNewBars(drawing)) {
      QORPolyBar2D* bar = nullptr;
      if (const HRESULT code = drawing.AddBar(start, end, bar); FAILED(code)) return code;
      Poly::SetAttribute(bar, _triangle);
    }
    return S_OK;
  }

  /// Of two bars that cross, the later one is to go. The bars from the graph are the last of all. A bar that
  /// passes over an end of the other one may stay: it is split there when the faces are found.
  KeySet<const QORPolyBar2D*> FindCrossingBars(const QORPolyPolygon2D& drawing,
                                               const BarOrientationMap& orientations) {
    KeySet<const QORPolyBar2D*> crossing;
    _search.Run(drawing, [&](const QORPolyBar2D* later, const QORPolyBar2D* earlier,
                             const QORPolyIntersection& meeting) {
      const int* orientation = orientations.Find(later);
      const double(&ofEarlier)[2] = meeting.weights[1];
      const bool isAtEnd =
          meeting.type == QORPolyIntersection::Point && (ofEarlier[0] == 0 || ofEarlier[1] == 0);
      if (!isAtEnd && !crossing.Contains(earlier) && (!orientation || *orientation == 0))
        crossing.Insert(later);
      return S_OK;
    });
    return crossing;
  }

  HRESULT BuildWithout(const KeySet<const QORPolyBar2D*>& leftOut, const QORPolyPolygon2D& drawing,
                       const BarOrientationMap& orientations) {
    auto polygon = std::make_unique<QORPolyPolygon2D>();
    QORPolyPolygonWNBuilder2D builder(*_overlay.GetArithmetic(), *polygon);
    for (QORPolyVertexIter2D vertices(drawing); !vertices.End(); ++vertices) {
      QORPolyVertex2D* copy = nullptr;
      if (const HRESULT code = builder.AddVertex((*vertices)->position, copy); FAILED(code)) return code;
      Poly::SetAttribute(copy, TipOf(*vertices));
    }
    for (QORPolyBarIter2D bars(drawing); !bars.End(); ++bars) {
      if (leftOut.Contains(*bars)) continue;
      const int* orientation = orientations.Find(*bars);  // null for a bar from the graph
      QORPolyBar2D* copy = nullptr;
      const HRESULT code = builder.AddBar(polygon->GetVertex(Poly::StartVertex(*bars)->index),
                                          polygon->GetVertex(Poly::EndVertex(*bars)->index),
                                          orientation ? *orientation : 0, copy);
      if (FAILED(code)) return code;
      if (orientation) Poly::SetAttribute(copy, Poly::GetAttribute<QORPolyOverlayBar>(*bars));
    }
    const HRESULT code = FindFaces(builder, *polygon);
    if (SUCCEEDED(code)) _triangle->polygon = std::move(polygon);
    return code;
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayTriangle* _triangle;
  QORPolyOverlayClusterGraph& _graph;
  CrossingSearch& _search;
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

HRESULT BuildTrianglePolygonFromGraph(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle,
                                      QORPolyOverlayClusterGraph& graph, CrossingSearch& search) {
  return PolygonBuilderFromGraph(overlay, triangle, graph, search).Run();
}

HRESULT TransferTrianglePolygon(const QORPolyOverlayTriangle* source, QORPolyOverlayTriangle* target,
                                int sign) {
  const QORPolyPolygon2D* original = source->polygon.get();
  if (!original || original->GetNbVertices() != CountTriangleExplicitContacts(target)) return E_FAIL;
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
      return E_FAIL;
    const QORMathPoint2D& place = (*vertices)->position;
    QORPolyVertex2D*& copy = copies[(*vertices)->index];
    if (const HRESULT code = builder.AddVertex(sign > 0 ? place : QORMathPoint2D(place.y, place.x), copy);
        FAILED(code))
      return code;
    Poly::SetAttribute(copy, mate);
  }
  for (QORPolyBarIter2D bars(*original); !bars.End(); ++bars) {
    const QORPolyVertex2D *from = Poly::StartVertex(*bars), *to = Poly::EndVertex(*bars);
    const int outline = (QORPolyPolygonTools2D::GetFace(from, *bars) != nullptr) -
                        (QORPolyPolygonTools2D::GetFace(to, *bars) != nullptr);
    QORPolyVertex2D *start = copies[from->index], *end = copies[to->index];
    QORPolyOverlayBar* mate = FindBarOnTriangle(overlay, target, TipOf(start), TipOf(end));
    // The tips along each side have to come in the same order.
    if (outline != 0 && !mate && (TipOf(start)->IsImplicit() || TipOf(end)->IsImplicit())) return E_FAIL;
    QORPolyBar2D* copy = nullptr;
    if (const HRESULT code = builder.AddBar(start, end, sign * outline, copy); FAILED(code)) return code;
    Poly::SetAttribute(copy, mate);
  }
  if (const HRESULT code = FindFaces(builder, *polygon); FAILED(code)) return code;
  target->polygon = std::move(polygon);
  RemoveBarsNotDrawn(overlay, target);
  return S_OK;
}

}  // namespace PolyOverlay
