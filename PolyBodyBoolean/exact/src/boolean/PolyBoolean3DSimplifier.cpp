#include "PolyBoolean3DSimplifier.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <numeric>
#include <optional>
#include <utility>

#include "PolyBoolean3DChangedSurface.h"
#include "PolyBoolean3DCornerLists.h"
#include "PolyBoolean3DFileFolds.h"
#include "PolyBoolean3DUnevenFaces.h"
#include "PolyDisjointSets.h"
#include "PolyIndexLoops.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshArrangement.h"

// Each point has a slack, a few units in the last place of its largest coordinate. It counts only along the
// axes in which one of the points in question was rounded: where nothing was, all tests here are exact. Where
// a file has folded an operand, the slack is as coarse as that file, and counts along all axes.

namespace Poly::Boolean3D {

namespace {

using Corners = std::array<int, 3>;

QORMathVector Abs(const QORMathVector& v) { return {std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)}; }
QORMathVector Max(const QORMathVector& v, const QORMathVector& w) {
  return {std::max(v.x, w.x), std::max(v.y, w.y), std::max(v.z, w.z)};
}
double Largest(const QORMathVector& v) { return std::max({std::fabs(v.x), std::fabs(v.y), std::fabs(v.z)}); }
bool IsWithin(const QORMathVector& v, const QORMathVector& bounds) {
  return std::fabs(v.x) <= bounds.x && std::fabs(v.y) <= bounds.y && std::fabs(v.z) <= bounds.z;
}

/// Returns true if a normal is at most 60 degrees away from a unit vector.
bool IsTurnedTowards(const QORMathVector& normal, const QORMathVector& direction) {
  return normal * direction >= 0.5 * normal.Norm();
}

struct Point {
  QORMathPoint position;  ///< scaled, so that products of lengths neither overflow nor vanish
  QORMathVector rounded;  ///< 1 along the axes in which it may differ from the exact point, else 0
  double slack;
  bool mayGo;          ///< all triangles at it were cut
  bool isEnd = false;  ///< see `CutSurface`
};

/// An edge from a point, and the triangle between it and the next edge.
struct Spoke {
  int end, nextEnd;
  int triangle;
};

/// The edges at a point, in their turn.
struct Ring {
  static constexpr int Capacity = 64;  ///< points with more edges stay

  const Spoke& operator[](int i) const { return spokes[i < size ? i : i - size]; }  ///< twice around

  Spoke spokes[Capacity];
  int size = 0;
  std::optional<double> leastHeight;  ///< of its triangles, once somebody has asked
};

/// Works on triangles that are numbered for it alone.
class Simplifier {
 public:
  /// `directions`: for each triangle the unit normal that it had before rounding. `faces`: for each triangle
  /// a number for the face whose borders stay, or empty. `cells`: the surface of which also all faces and
  /// edges stay what they are, or null.
  Simplifier(std::vector<Point> points, std::vector<Boundary::Triangle>& triangles,
             std::vector<QORMathVector> directions, std::vector<int> faces, const CutSurface* cells,
             ThreadMode mode)
      : _points(std::move(points)),
        _triangles(triangles),
        _directions(std::move(directions)),
        _faces(std::move(faces)),
        _cells(cells),
        _mode(mode),
        _corners(cells ? triangles : MergeClosePoints(), _points.size()) {}

  /// Returns the pairs of shells that have lost the wall between them.
  std::vector<std::pair<int, int>> Run() {
    RemoveOppositeTriangles();
    RemoveFlatPoints();
    if (FlipThinTriangles()) RemoveFlatPoints();
    return _joinedShells;
  }

  /// Does the same, and returns for each point the one onto which it has gone, or itself.
  std::vector<int> RunWithTargets() {
    _targets.resize(_points.size());
    std::iota(_targets.begin(), _targets.end(), 0);
    Run();
    for (int& target : _targets)
      while (_targets[target] != target) target = _targets[target];
    return std::move(_targets);
  }

  /// Takes out points that are only there because files have made flat faces uneven, and returns them.
  /// `steps`: for each point how far the file may have moved it, or 0 if it is to stay.
  std::vector<int> RemoveUnevenPoints(const std::vector<double>& steps) {
    std::vector<int> waiting, removed;
    for (int i = 0; i < static_cast<int>(steps.size()); ++i) {
      if (steps[i] == 0) continue;
      _points[i].slack = std::max(_points[i].slack, steps[i]);
      _points[i].rounded = {1, 1, 1};
      waiting.push_back(i);
    }
    WalkFrom(std::move(waiting), [&](int point, Ring& ring) {
      if (steps[point] == 0 || !FindRing(point, ring) || !SortRing(ring)) return false;
      const int target = FindNearestTarget(point, ring);
      if (target < 0) return false;
      Collapse(point, target);
      removed.push_back(point);
      return true;
    });
    return removed;
  }

  /// Goes back to the triangles as they were.
  void Restore(const std::vector<Boundary::Triangle>& triangles) {
    _triangles = triangles;
    _corners.LinkAll();
  }

 private:
  QORMathVector Between(int a, int b) const { return _points[b].position - _points[a].position; }
  QORMathVector NormalOf(int a, int b, int c) const { return Between(a, b) ^ Between(a, c); }
  /// Returns a vector that is 1 along the axes in which any of these points was rounded, else 0.
  QORMathVector RoundedAxes(std::initializer_list<int> points) const {
    QORMathVector axes;
    for (int point : points) axes = Max(axes, _points[point].rounded);
    return axes;
  }
  int LongestSide(const Corners& c) const {
    const double lengths[] = {Between(c[0], c[1]).SquareNorm(), Between(c[1], c[2]).SquareNorm(),
                              Between(c[2], c[0]).SquareNorm()};
    return static_cast<int>(std::max_element(lengths, lengths + 3) - lengths);
  }

  /// Returns true if a corner lies within the slack of the opposite side, so that rounding may have turned
  /// the triangle over.
  bool IsThin(const Corners& c) const {
    QORMathVector lever;
    for (int k = 0; k < 3; ++k) lever += Abs(Between(c[(k + 1) % 3], c[(k + 2) % 3])) * _points[c[k]].slack;
    const QORMathVector axes = RoundedAxes({c[0], c[1], c[2]});
    return IsWithin(NormalOf(c[0], c[1], c[2]),
                    {lever.y * axes.z + lever.z * axes.y, lever.z * axes.x + lever.x * axes.z,
                     lever.x * axes.y + lever.y * axes.x});
  }

  /// Returns the height of a triangle over its longest side. It is below 0 if the triangle is turned over,
  /// and infinitely far below if more than rounding has turned it from its direction.
  double HeightOf(const Corners& c, const QORMathVector& direction) const {
    const QORMathVector normal = NormalOf(c[0], c[1], c[2]);
    if (!IsTurnedTowards(normal, direction) && !IsThin(c)) return -HUGE_VAL;
    const int k = LongestSide(c);
    return std::copysign(normal.Norm() / Between(c[k], c[(k + 1) % 3]).Norm(), normal * direction);
  }
  double HeightOf(int triangle) const {
    return HeightOf(_triangles[triangle].corners, _directions[triangle]);
  }

  /// Returns true if four points lie in one plane but for their slack.
  bool AreFlat(int a, int b, int c, int d) const {
    const QORMathVector extent = Abs(Between(a, b)) + Abs(Between(a, c)) + Abs(Between(a, d));
    if (extent.x == 0 || extent.y == 0 || extent.z == 0) return true;
    const QORMathVector base = NormalOf(a, b, c);
    const QORMathVector lever = Abs(NormalOf(b, c, d)) * _points[a].slack +
                                Abs(NormalOf(a, c, d)) * _points[b].slack +
                                Abs(NormalOf(a, b, d)) * _points[c].slack + Abs(base) * _points[d].slack;
    const double allowed = lever * RoundedAxes({a, b, c, d});
    if (allowed > 0) return std::fabs(base * Between(a, d)) <= allowed;
    return _arithmetic.Orientation3D(_points[a].position, _points[b].position, _points[c].position,
                                     _points[d].position) == 0;
  }

  /// Merges the ends of an edge that differ by no more than their slack. The one with the lower number stays,
  /// which is a point of the input if there is one.
  std::vector<Boundary::Triangle>& MergeClosePoints() {
    DisjointSets same(static_cast<int>(_points.size()));
    ForEachIndex(_triangles.size(), _mode, [&](int t) {
      for (int k = 0; k < 3; ++k) {
        const int a = _triangles[t].corners[k], b = _triangles[t].corners[(k + 1) % 3];
        if (IsWithin(Between(a, b), RoundedAxes({a, b}) * (_points[a].slack + _points[b].slack)))
          same.Unite(a, b);
      }
    });
    ForEachIndex(_triangles.size(), _mode, [&](int t) {
      for (int& corner : _triangles[t].corners)
        if (_points[corner].mayGo) corner = same.Find(corner);
    });
    return _triangles;
  }

  /// Removes a triangle together with the one that has the same corners and looks the opposite way: they are
  /// two sides of nothing. Returns false if there is no such one.
  bool RemoveIfOpposed(int t) {
    const int opposite = _cells ? -1 : FindOpposite(t);
    if (opposite < 0) return false;
    _corners.Remove(t), _corners.Remove(opposite);
    if (_triangles[t].shell != _triangles[opposite].shell)
      _joinedShells.push_back({_triangles[t].shell, _triangles[opposite].shell});
    return true;
  }
  int FindOpposite(int t) const {
    const auto [a, b, c] = _triangles[t].corners;
    if (_triangles[t].IsGone()) return -1;
    // Along the edge whose list is the shortest: the middle of a fan has thousands of triangles.
    const bool isFirst = std::min(_corners.Count(a), _corners.Count(b)) <= _corners.Count(c);
    return isFirst ? _corners.FindTriangle(b, a, c) : _corners.FindTriangle(c, b, a);
  }
  void RemoveOppositeTriangles() {
    if (_cells) return;
    for (int t : Select(_triangles.size(), _mode, [&](int t) { return FindOpposite(t) >= 0; }))
      RemoveIfOpposed(t);
  }

  // ---- thin triangles ----

  bool NeedsFlip(int t) const {
    const auto [a, b, c] = _triangles[t].corners;
    return !_triangles[t].IsGone() && (_points[a].mayGo || _points[b].mayGo || _points[c].mayGo) &&
           IsThin({a, b, c});
  }

  bool FlipThinTriangles() {
    std::vector<int> thin = Select(_triangles.size(), _mode, [&](int t) { return NeedsFlip(t); });
    bool isAny = false;
    for (std::size_t left = 8 * thin.size(); !thin.empty() && left > 0; --left) {
      const int t = thin.back();
      thin.pop_back();
      if (!NeedsFlip(t)) continue;
      if (RemoveIfOpposed(t)) {
        isAny = true;
      } else if (const int neighbour = Flip(t); neighbour >= 0) {
        isAny = true;
        thin.insert(thin.end(), {t, neighbour});
      }
    }
    return isAny;
  }

  /// Cuts a thin triangle and its neighbour across the long side along the other diagonal, if that makes the
  /// worse of them better. Returns the neighbour, or -1.
  int Flip(int t) {
    const int from = 3 * t + LongestSide(_triangles[t].corners);
    const int a = _corners.PointAt(from), b = _corners.PointAt(CornerLists::Next(from)),
              apex = _corners.PointAt(CornerLists::Previous(from));
    const int beyond = _corners.FindEdge(
        b, a, [&](int corner) { return _triangles[corner / 3].shell == _triangles[t].shell; });
    if (beyond < 0) return -1;
    const int u = beyond / 3, far = _corners.PointAt(CornerLists::Previous(beyond));
    if (_cells && (_faces[t] != _faces[u] || _corners.CountEdges(a, b) != 2 || IsInnerEdge(a, b))) return -1;
    if (far == apex || _corners.AreJoined(apex, far)) return -1;
    if (std::min(HeightOf({b, apex, far}, _directions[u]), HeightOf({apex, a, far}, _directions[u])) <=
        std::min(HeightOf(t), HeightOf(u)))
      return -1;
    _corners.Move(beyond, apex);
    _corners.Move(from, far);
    _triangles[t].piece = _triangles[u].piece;
    _triangles[t].isTurned = _triangles[u].isTurned;
    _directions[t] = _directions[u];
    if (!_faces.empty()) _faces[t] = _faces[u];
    return u;
  }

  bool IsInnerEdge(int a, int b) const {
    return std::ranges::binary_search(_cells->innerEdges, std::pair(std::min(a, b), std::max(a, b)));
  }

  // ---- flat points ----

  void RemoveFlatPoints() {
    std::vector<int> waiting = Select(_points.size(), _mode, [&](int point) {
      Ring ring;
      return FindTarget(point, ring) >= 0;
    });
    WalkFrom(std::move(waiting), [&](int point, Ring& ring) {
      const int target = FindTarget(point, ring);
      if (target < 0) return false;
      Collapse(point, target);
      for (int k = 0; k < ring.size; ++k) RemoveIfOpposed(ring[k].triangle);
      return true;
    });
  }

  /// Calls `remove(point, ring)` for these points. Where it answers true, the point has gone, and its former
  /// neighbours, which are in the ring, have their turn once more.
  template <class Remove>
  void WalkFrom(std::vector<int> waiting, const Remove& remove) {
    std::vector<char> isWaiting(_points.size());
    for (int point : waiting) isWaiting[point] = true;
    for (std::size_t i = 0; i < waiting.size(); ++i) {
      isWaiting[waiting[i]] = false;
      Ring ring;
      if (!remove(waiting[i], ring)) continue;
      for (int k = 0; k < ring.size; ++k)
        if (!std::exchange(isWaiting[ring[k].end], true)) waiting.push_back(ring[k].end);
    }
  }

  /// Puts the spokes in their turn. Returns false unless they form one closed fan of one shell, with no
  /// neighbour twice.
  bool SortRing(Ring& ring) const {
    if (ring.size < 3) return false;
    Spoke *const first = ring.spokes, *const last = first + ring.size;
    for (Spoke* spoke = first; spoke < last; ++spoke) {
      const auto follows = [end = spoke->nextEnd](const Spoke& other) { return other.end == end; };
      Spoke* const next = std::find_if(first, last, follows);
      if (next == last || (spoke + 1 < last ? next <= spoke : next != first)) return false;
      if (_triangles[spoke->triangle].shell != _triangles[first->triangle].shell) return false;
      if (spoke + 1 < last) std::swap(spoke[1], *next);
    }
    return true;
  }

  /// Returns false if the point stays in any case.
  bool FindRing(int point, Ring& ring) const {
    if (!_points[point].mayGo || _points[point].isEnd || _corners.Count(point) > Ring::Capacity) return false;
    _corners.ForEachAt(point, [&](int corner) {
      ring.spokes[ring.size++] = {_corners.PointAt(CornerLists::Next(corner)),
                                  _corners.PointAt(CornerLists::Previous(corner)), corner / 3};
    });
    return true;
  }

  /// Returns a neighbour onto which a point can move without a change of shape, or -1.
  int FindTarget(int point, Ring& ring) const {
    if (!FindRing(point, ring)) return -1;
    const bool isSheet = SortRing(ring);
    if (const int target = isSheet ? FindNearestTarget(point, ring) : -1; target >= 0) return target;
    if (_cells) return -1;
    const std::optional<double> folded = FoldedArea(point, ring);
    return folded || !isSheet ? FindTargetOfLeastArea(point, ring, folded) : -1;
  }

  /// Returns how much of the triangles at a point lies folded back on a neighbour, as the two sides of a fin
  /// or a crack do that rounding has left between copies of one face. Returns nothing if no triangle does.
  std::optional<double> FoldedArea(int point, const Ring& ring) const {
    std::optional<double> area;
    for (int i = 0; i < ring.size; ++i)
      for (int j = 0; j < ring.size; ++j) {
        if (ring[i].nextEnd != ring[j].end) continue;
        const int a = ring[i].end, b = ring[j].end, c = ring[j].nextEnd;
        const QORMathVector first = NormalOf(point, a, b), second = NormalOf(point, b, c);
        if (first * second < 0 && AreFlat(point, a, b, c))
          area = area.value_or(0) + std::min(first.Norm(), second.Norm());
      }
    return area;
  }

  /// Returns by how much the area may grow when a point leaves a fold, since a fold may have to get larger
  /// before its sides meet and vanish. One of a few needles, which is all that sound operands leave, must not
  /// open into a fin that shows in the area; in a tangle of them anything is better than keeping the point,
  /// for the next operation would double it. Both numbers come from trials.
  double AllowedGrowth(int point, const Ring& ring, double foldedArea) const {
    constexpr int Tangle = 5;
    constexpr double Factor = 1000;
    const auto isThin = [&](const Spoke& spoke) { return IsThin({point, spoke.end, spoke.nextEnd}); };
    return std::count_if(ring.spokes, ring.spokes + ring.size, isThin) >= Tangle ? HUGE_VAL
                                                                                 : Factor * foldedArea;
  }

  /// Finds where a point can go at which the surface is no plain sheet: the neighbour that leaves the least
  /// area, or -1. As long as every triangle stays in its plane, what is enclosed stays the same. Triangles
  /// may get thin, or get to lie on each other, which makes the area grow, only where there is a fold
  /// already.
  int FindTargetOfLeastArea(int point, const Ring& ring, std::optional<double> folded) const {
    const auto mayMoveTo = [&](int target) {
      return std::all_of(ring.spokes, ring.spokes + ring.size, [&](const Spoke& spoke) {
        const int a = spoke.end, b = spoke.nextEnd;
        return a == target || b == target ||
               (AreFlat(point, a, b, target) && (folded || !IsThin({target, a, b})));
      });
    };
    int best = -1;
    double least = folded ? AllowedGrowth(point, ring, *folded) : 0;
    for (int i = 0; i < ring.size; ++i) {
      if (!mayMoveTo(ring[i].end) || (!folded && !KeepsFaces(point, ring[i].end, ring))) continue;
      if (const double growth = GrowthOfArea(point, ring[i].end, ring); growth <= least)
        best = ring[i].end, least = growth;
    }
    return best;
  }

  /// Returns by how much the triangles at a point would gain area if the point moved onto a neighbour, beyond
  /// what rounding explains.
  double GrowthOfArea(int point, int target, const Ring& ring) const {
    double growth = 0;
    for (int i = 0; i < ring.size; ++i) {
      const int a = ring[i].end, b = ring[i].nextEnd;
      const double slack = _points[point].slack + _points[target].slack + _points[a].slack;
      growth +=
          NormalOf(target, a, b).Norm() - NormalOf(point, a, b).Norm() - slack * Between(point, a).Norm();
    }
    return growth;
  }

  /// Finds where a point inside one sheet can go, whose ring is sorted: the nearest neighbour that changes no
  /// shape, or -1.
  int FindNearestTarget(int point, Ring& ring) const {
    int best = -1;
    double least = HUGE_VAL;
    for (int i = 0; i < ring.size; ++i) {
      const double squareDistance = Between(point, ring[i].end).SquareNorm();
      bool isBetter = squareDistance < least;
      for (int j = i + 1; isBetter && j + 1 < i + ring.size; ++j)
        isBetter = KeepsShape(point, ring[i].end, ring, ring[j]);
      // Two needles could still open into the two sides of a fin.
      if (isBetter && KeepsTopology(ring, i) && GrowthOfArea(point, ring[i].end, ring) <= 0 &&
          KeepsFaces(point, ring[i].end, ring) && (!_cells || KeepsBorders(ring, i)))
        best = ring[i].end, least = squareDistance;
    }
    return best;
  }

  /// Returns true if the triangle beside a spoke stays in its plane, and turned as it is, when the point
  /// moves. It may become thin if the worst one of the ring is thinner.
  bool KeepsShape(int point, int target, Ring& ring, const Spoke& spoke) const {
    if (!AreFlat(point, spoke.end, spoke.nextEnd, target)) return false;
    const Corners moved{target, spoke.end, spoke.nextEnd};
    const QORMathVector& direction = _directions[spoke.triangle];
    if (!IsThin(moved)) return IsTurnedTowards(NormalOf(target, spoke.end, spoke.nextEnd), direction);
    if (!ring.leastHeight) {
      ring.leastHeight = HUGE_VAL;
      for (int i = 0; i < ring.size; ++i)
        ring.leastHeight = std::min(*ring.leastHeight, HeightOf(ring[i].triangle));
    }
    return HeightOf(moved, direction) > *ring.leastHeight;
  }

  /// Returns true if the borders between faces stay where they are when a point moves onto a neighbour: it
  /// has to go along one of them, and away from the others in their own line.
  bool KeepsFaces(int point, int target, const Ring& ring) const {
    if (_faces.empty()) return true;
    bool hasBorder = false, goesAlong = false;
    for (int i = 0; i < ring.size; ++i)
      for (int j = 0; j < ring.size; ++j) {
        const int end = ring[i].end;
        if (ring[j].nextEnd != end || _faces[ring[i].triangle] == _faces[ring[j].triangle]) continue;
        hasBorder = true;
        if (end == target)
          goesAlong = true;
        else if (!IsThin({point, target, end}))
          return false;
      }
    return goesAlong || !hasBorder;
  }

  /// Returns true if no two borders between faces become one when the point of a sorted ring moves onto its
  /// neighbour i, and three faces do not meet at it.
  bool KeepsBorders(const Ring& ring, int i) const {
    const int before = i == 0 ? ring.size - 1 : i - 1, after = i + 1 == ring.size ? 0 : i + 1;
    const auto faceBehind = [&](int k) { return _faces[ring[k].triangle]; };
    const auto isBorder = [&](int k) { return faceBehind(k) != faceBehind(k == 0 ? ring.size - 1 : k - 1); };
    int count = 0;
    for (int k = 0; k < ring.size; ++k) count += isBorder(k);
    if (count > 2) return false;
    // The triangles on both sides of the edge to the neighbour go. One of their other edges has to lie inside
    // a face.
    const auto isBorderBeyond = [&](int k, int face) {
      const int end = ring[k].end, target = ring[i].end;
      const auto isOther = [&](int corner) { return _faces[corner / 3] != face; };
      return _corners.FindEdge(end, target, isOther) >= 0 || _corners.FindEdge(target, end, isOther) >= 0;
    };
    return !(isBorder(after) && isBorderBeyond(after, faceBehind(i))) &&
           !(isBorder(before) && isBorderBeyond(before, faceBehind(before)));
  }

  /// Returns true if no edge and no triangle comes to be there twice when the point moves onto its neighbour
  /// i.
  bool KeepsTopology(const Ring& ring, int i) const {
    for (int j = i + 2; j + 1 < i + ring.size; ++j)
      if (_corners.AreJoined(ring[i].end, ring[j].end)) return false;
    return ring.size > 3 || _corners.FindTriangle(ring[i + 2].end, ring[i + 1].end, ring[i].end) < 0;
  }

  void Collapse(int point, int target) {
    if (!_targets.empty()) _targets[point] = target;
    for (int corner; (corner = _corners.AnyAt(point)) >= 0;) {
      if (_corners.PointAt(CornerLists::Next(corner)) == target ||
          _corners.PointAt(CornerLists::Previous(corner)) == target)
        _corners.Remove(corner / 3);
      else
        _corners.Move(corner, target);
    }
  }

  const QORPolyExactArithmetic _arithmetic{QORPolyExactArithmetic::Floating};
  std::vector<Point> _points;
  std::vector<Boundary::Triangle>& _triangles;
  std::vector<QORMathVector> _directions;
  std::vector<int> _faces;
  const CutSurface* const _cells;
  const ThreadMode _mode;
  CornerLists _corners;
  std::vector<std::pair<int, int>> _joinedShells;
  std::vector<int> _targets;  ///< by point: where it has gone, if somebody wants to know
};

/// Returns the unit normal of the input triangle from which a triangle was cut. Rounding cannot turn that
/// over.
QORMathVector DirectionOf(const Boundary::Triangle& triangle, const QORPolyMeshArrangement& arrangement) {
  const MeshArrangement::MeshAccess& input = arrangement.GetTriangles();
  const int origin = arrangement.GetPiece(triangle.piece).origin;
  const auto side = [&](int k) {
    const QORMathVector v = input.Corner(origin, k) - input.Corner(origin, 0);
    return v * (1 / Largest(v));
  };
  const QORMathVector normal = side(1) ^ side(2);
  return normal * ((triangle.isTurned ? -1 : 1) / normal.Norm());
}

/// What the triangles at a point of the boundary are.
enum Touch : int { ByCutTriangle = 1, ByWholeTriangle = 2, ByNearTriangle = 4 };

bool WasCut(const Boundary::Triangle& triangle, const QORPolyMeshArrangement& arrangement) {
  const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(triangle.piece);
  return piece.corners != arrangement.GetTriangles().corners[piece.origin];
}

/// Lists the triangles that were cut, which may change, and those next to them, which tell what edges there
/// are.
std::vector<int> FindNearTriangles(const Boundary& boundary, const QORPolyMeshArrangement& arrangement,
                                   ThreadMode mode, std::vector<int>& touches) {
  const auto touch = [&](int t, int how) {
    for (int corner : boundary.triangles[t].corners)
      std::atomic_ref(touches[corner]).fetch_or(how, std::memory_order_relaxed);
  };
  ForEachIndex(boundary.triangles.size(), mode, [&](int t) {
    if (WasCut(boundary.triangles[t], arrangement)) touch(t, ByCutTriangle);
  });
  std::vector<int> near = Select(boundary.triangles.size(), mode, [&](int t) {
    const auto [a, b, c] = boundary.triangles[t].corners;
    return touches[a] || touches[b] || touches[c];
  });
  ForEachIndex(near.size(), mode, [&](int i) {
    touch(near[i], ByNearTriangle | (WasCut(boundary.triangles[near[i]], arrangement) ? 0 : ByWholeTriangle));
  });
  return near;
}

/// Returns the power of 2 that brings the largest coordinate near 1.
double ScaleFor(double largest) { return std::ldexp(1.0, -std::ilogb(largest)); }
double SlackAt(const QORMathPoint& position) { return Largest(position - QORMathPoint()) * 0x1p-50; }

double ScaleOf(const std::vector<int>& numbers, const Boundary& boundary) {
  double largest = 0x1p-1000;
  for (int number : numbers) largest = std::max(largest, Largest(boundary.points[number] - QORMathPoint()));
  return ScaleFor(largest);
}

/// Makes input points as coarse as new points next to them.
void SpreadToInputPoints(std::vector<double>& steps, const Boundary& boundary, const std::vector<int>& near,
                         const QORPolyMeshArrangement& arrangement) {
  const std::vector<double> before = steps;
  for (int t : near) {
    if (before.empty()) return;
    const auto [a, b, c] = boundary.triangles[t].corners;
    const double step = std::max({before[a], before[b], before[c]});
    for (int corner : {a, b, c})
      if (arrangement.IsInputPoint(boundary.origins[corner])) steps[corner] = std::max(steps[corner], step);
  }
}

/// Describes the points with these numbers in the boundary. `folds`: see `FindFileFolds`.
std::vector<Point> DescribePoints(const std::vector<int>& numbers, double scale,
                                  const std::vector<int>& touches, const std::vector<double>& folds,
                                  const Boundary& boundary, const QORPolyMeshArrangement& arrangement,
                                  ThreadMode mode) {
  std::vector<Point> points(numbers.size());
  ForEachIndex(numbers.size(), mode, [&](int i) {
    Point& point = points[i];
    point.position = boundary.points[numbers[i]] * scale;
    point.slack = SlackAt(point.position);
    point.mayGo = !(touches[numbers[i]] & ByWholeTriangle);
    if (!folds.empty() && folds[numbers[i]] > 0) {
      point.slack = std::max(point.slack, folds[numbers[i]] * scale);
      point.rounded = {1, 1, 1};
      return;
    }
    const int origin = boundary.origins[numbers[i]];
    if (arrangement.IsInputPoint(origin)) return;
    const Exact::IntervalCoordinates bounds =
        QORPolyMeshArrangement::ExactPoint(arrangement, origin).Get().GetIntervalCoordinates();
    for (int axis = 0; axis < 3; ++axis) point.rounded[axis] = bounds[axis].lower != bounds[axis].upper;
  });
  return points;
}

}  // namespace

void Simplify(Boundary& boundary, const QORPolyMeshArrangement& arrangement, const Positions& positions,
              ThreadMode mode) {
  std::vector<int> touches(boundary.points.size());
  const std::vector<int> near = FindNearTriangles(boundary, arrangement, mode, touches);
  const std::vector<int> numbers = Select(touches.size(), mode, [&](int i) { return touches[i] != 0; });
  const std::array<FileCoordinates, 2> files = LearnFileCoordinates(arrangement, positions);
  std::vector<double> folds = FindFileFolds(boundary, near, arrangement, files, mode);
  const bool hasFolds = std::ranges::any_of(folds, [](double step) { return step > 0; });
  SpreadToInputPoints(folds, boundary, near, arrangement);
  const double scale = ScaleOf(numbers, boundary);
  std::vector<Point> points = DescribePoints(numbers, scale, touches, folds, boundary, arrangement, mode);

  std::vector<int> places = std::move(touches);
  ForEachIndex(numbers.size(), mode, [&](int i) { places[numbers[i]] = i; });
  std::vector<Boundary::Triangle> triangles(near.size());
  std::vector<QORMathVector> directions(near.size());
  const std::vector<int>& facesOfInput = arrangement.GetTriangles().faces;
  std::vector<int> faces(facesOfInput.empty() ? 0 : near.size());
  ForEachIndex(near.size(), mode, [&](int i) {
    triangles[i] = boundary.triangles[near[i]];
    for (int& corner : triangles[i].corners) corner = places[corner];
    directions[i] = DirectionOf(triangles[i], arrangement);
    if (!faces.empty()) faces[i] = facesOfInput[arrangement.GetPiece(triangles[i].piece).origin];
  });
  Simplifier simplifier(std::move(points), triangles, std::move(directions), std::move(faces),
                        /*cells=*/nullptr, mode);
  const auto joinedShells = simplifier.Run();
  const auto storeCorners = [&] {
    ForEachIndex(near.size(), mode, [&](int i) {
      boundary.triangles[near[i]] = triangles[i];
      for (int& corner : boundary.triangles[near[i]].corners) corner = numbers[corner];
    });
  };
  storeCorners();

  std::vector<double> uneven = FindUnevenPoints(boundary, arrangement, files, hasFolds, mode);
  SpreadToInputPoints(uneven, boundary, near, arrangement);
  if (uneven.empty()) return JoinShells(boundary, joinedShells);

  // Points are taken out as if nothing could go wrong by that. If the surface then crosses itself, or has
  // left its place, the points that it misses there stay, and all others are tried again. So each round takes
  // out fewer.
  const std::vector<Boundary::Triangle> before = triangles;
  const ChangedSurface surfaceBefore(boundary, near, mode);
  const auto stepOf = [&](int point) { return uneven[numbers[point]]; };
  for (bool isSound = false; !isSound;) {
    std::vector<double> steps(numbers.size());
    for (int i = 0; i < static_cast<int>(steps.size()); ++i) steps[i] = stepOf(i) * scale;
    const std::vector<int> removed = simplifier.RemoveUnevenPoints(steps);
    storeCorners();

    std::vector<int> changed, faulty;
    for (int i = 0; i < static_cast<int>(near.size()); ++i) {
      if (triangles[i].IsGone() || triangles[i].corners == before[i].corners) continue;
      changed.push_back(near[i]);
      const auto [a, b, c] = before[i].corners;
      const double distance = FileCoordinates::MostSteps * std::max({stepOf(a), stepOf(b), stepOf(c)});
      if (!surfaceBefore.IsNear(boundary.triangles[near[i]].corners, distance)) faulty.push_back(near[i]);
    }
    const std::vector<int> crossing = ChangedSurface(boundary, changed, mode).FindFaulty();
    faulty.insert(faulty.end(), crossing.begin(), crossing.end());
    std::vector<char> isNeeded(numbers.size());
    for (int t : faulty)
      for (int corner : before[std::ranges::lower_bound(near, t) - near.begin()].corners)
        isNeeded[corner] = true;
    for (int point : removed)
      if (isNeeded[point]) uneven[numbers[point]] = 0;
    isSound = faulty.empty();
    if (!isSound) simplifier.Restore(before);
  }
  JoinShells(boundary, joinedShells);
}

std::vector<int> SimplifyWithinFaces(CutSurface& surface, ThreadMode mode) {
  double largest = 0x1p-1000;
  for (const CutSurface::Point& point : surface.points)
    largest = std::max(largest, Largest(point.position - QORMathPoint()));
  const double scale = ScaleFor(largest);
  std::vector<Point> points(surface.points.size());
  for (std::size_t i = 0; i < points.size(); ++i) {
    const auto& [position, rounded, mayGo, isEnd] = surface.points[i];
    points[i] = {position * scale, rounded, SlackAt(position * scale), mayGo, isEnd};
  }
  std::vector<Boundary::Triangle> triangles;
  triangles.reserve(surface.corners.size());
  for (const Corners& corners : surface.corners) triangles.push_back({corners, 0, 0, false});
  std::vector<int> targets =
      Simplifier(std::move(points), triangles, surface.directions, surface.faces, &surface, mode)
          .RunWithTargets();
  for (std::size_t t = 0; t < triangles.size(); ++t) surface.corners[t] = triangles[t].corners;
  return targets;
}

}  // namespace Poly::Boolean3D
