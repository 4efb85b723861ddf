#pragma once

#include <algorithm>
#include <cmath>

#include "PolygonGraph2D.h"
#include "QORPolyRegularizeOper2D.h"

/// Fills `places` of the working memory; false when the coordinates do not know a vertex even roughly.
template <class Coordinates>
bool EstimatePlaces(Poly::Planar::PolygonGraph2D& graph, Coordinates& coordinates,
                    const QORPolyRegularizeOper2D* regularizer) {
  Poly::Planar::SweepMemory2D& memory = graph.Memory();
  memory.places.resize(graph.VertexLimit() + 1);
  if (regularizer && regularizer->GetPositionProvider()) {
    for (const int vertex : memory.order)
      memory.places[vertex] = regularizer->GetPositionProvider()(&graph.Vertex(vertex));
    return true;
  }
  return std::all_of(memory.order.begin(), memory.order.end(),
                     [&](int vertex) { return coordinates.Estimate(vertex, memory.places[vertex]); });
}

namespace Poly::Planar {

/// Improves triangles by flipping the bars between them until they are Delaunay, or until 8 flips a bar are
/// spent: a smooth border of many points in front of a large face would ask for millions that gain nothing.
/// Under a regulariser, triangles that are flat are still flipped away after that.
///
/// Whether two triangles form a convex quadrilateral is exact. Their shape needs no more than rounded
/// positions: only a flip that surely improves is made, so that none is ever taken back.
template <class Coordinates, class Permission>
class DelaunayFlips2D {
 public:
  /// `mayFlip(bar)` holds for bars between two triangles only. Reads `places` of the working memory.
  /// Observers are told of flips when they know the bars already.
  DelaunayFlips2D(PolygonGraph2D& graph, Coordinates& coordinates, Permission mayFlip,
                  const QORPolyRegularizeOper2D* regularizer, bool doTell)
      : _graph(graph),
        _coordinates(coordinates),
        _mayFlip(mayFlip),
        _regularizer(regularizer),
        _doTell(doTell) {}

  /// Flips these bars, and after them their neighbours. Empties the list.
  void Run(std::vector<int>& bars) {
    const long budget = FlipsPerBar * static_cast<long>(bars.size());
    for (long spent = 0; !bars.empty();) {
      const int bar = bars.back();
      bars.pop_back();
      const Quad quad = QuadAround(2 * bar);
      if (!IsBetterFlipped(quad)) continue;
      if (spent >= budget && (!_regularizer || spent >= BudgetsForFlatTriangles * budget)) break;
      if (spent >= budget && !HasFlatTriangle(quad)) continue;
      ++spent;
      Flip(2 * bar, quad);
      for (const int side : quad.sides)
        if (_mayFlip(side >> 1)) bars.push_back(side >> 1);
    }
    bars.clear();
  }

 private:
  static constexpr long FlipsPerBar = 8;
  /// Only a flip function that contradicts itself gets this far.
  static constexpr long BudgetsForFlatTriangles = 1000;
  /// A triangle counts as flat when its height is less than this share of its longest side.
  static constexpr double FlatHeight = 1e-9;

  /// The two triangles along a bar from a to b: c on its left, d on its right. The sides run
  /// counter-clockwise around both: b to c, c to a, a to d, d to b.
  struct Quad {
    int sides[4];
  };

  Quad QuadAround(int end) {
    const int bc = _graph.End(end ^ 1).prev, ad = _graph.End(end).prev;
    return {{bc, _graph.End(bc ^ 1).prev, ad, _graph.End(ad ^ 1).prev}};
  }

  bool IsBetterFlipped(const Quad& quad) {
    const int b = _graph.VertexAt(quad.sides[0]), c = _graph.VertexAt(quad.sides[1]);
    const int a = _graph.VertexAt(quad.sides[2]), d = _graph.VertexAt(quad.sides[3]);
    const std::vector<QORMathPoint2D>& places = _graph.Memory().places;
    int answer = QORPolyRegularizeOper2D::NoOpinion;
    if (_regularizer && _regularizer->GetExternalFlipBarFunction())
      answer = _regularizer->GetExternalFlipBarFunction()(&_graph.Vertex(a), &_graph.Vertex(b),
                                                          &_graph.Vertex(c), &_graph.Vertex(d));
    const bool isWanted = answer == QORPolyRegularizeOper2D::NoOpinion
                              ? IsSurelyInCircle(places[a], places[b], places[c], places[d])
                              : answer == QORPolyRegularizeOper2D::Flip;
    return isWanted && _coordinates.Orientation(d, b, c) > 0 && _coordinates.Orientation(c, a, d) > 0;
  }

  bool HasFlatTriangle(const Quad& quad) {
    const auto at = [&](int side) { return _graph.Memory().places[_graph.VertexAt(quad.sides[side])]; };
    const QORMathVector2D bar = at(0) - at(2);
    const double least = FlatHeight * bar.SquareNorm();
    return (bar ^ (at(1) - at(2))) < least || ((at(3) - at(2)) ^ bar) < least;
  }

  static bool IsSurelyInCircle(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c,
                               const QORMathPoint2D& d) {
    const QORMathVector2D u = a - d, v = b - d, w = c - d;
    const double uu = u.SquareNorm(), vv = v.SquareNorm(), ww = w.SquareNorm();
    const double determinant = uu * (v ^ w) + vv * (w ^ u) + ww * (u ^ v);
    const auto size = [](const QORMathVector2D& p, const QORMathVector2D& q) {
      return std::fabs(p.x * q.y) + std::fabs(p.y * q.x);
    };
    return determinant > 2e-15 * (uu * size(v, w) + vv * size(w, u) + ww * size(u, v));
  }

  void Flip(int end, const Quad& quad) {
    if (_doTell) _graph.TellRemovedBar(end >> 1);
    const auto [bc, ca, ad, db] = quad.sides;
    const int a = _graph.VertexAt(ad), b = _graph.VertexAt(bc);
    if (_graph.Vertex(a).end == end) _graph.Vertex(a).end = ad;
    if (_graph.Vertex(b).end == (end ^ 1)) _graph.Vertex(b).end = bc;
    const int loop = _graph.End(end).loop, otherLoop = _graph.End(end ^ 1).loop;
    _graph.End(end).vertex = _graph.VertexAt(db);
    _graph.End(end ^ 1).vertex = _graph.VertexAt(ca);
    _graph.WriteTriangle({end, ca, ad}, loop);
    _graph.WriteTriangle({end ^ 1, db, bc}, otherLoop);
    if (_doTell) _graph.TellAddedBar(end >> 1);
  }

  PolygonGraph2D& _graph;
  Coordinates& _coordinates;
  Permission _mayFlip;
  const QORPolyRegularizeOper2D* _regularizer;  ///< may be null
  bool _doTell;
};

}  // namespace Poly::Planar
