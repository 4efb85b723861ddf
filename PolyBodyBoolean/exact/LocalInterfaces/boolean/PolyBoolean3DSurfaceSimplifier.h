#pragma once

#include <algorithm>
#include <cmath>
#include <numeric>
#include <optional>
#include <span>
#include <utility>
#include <vector>

#include "PolyBoolean3DBoundary.h"
#include "PolyBoolean3DCornerLists.h"
#include "PolyBoolean3DRoundedPoints.h"
#include "PolyIndexLoops.h"

namespace Poly::Boolean3D {

/// Takes points and thin triangles out of a closed surface without a change of its shape. There are two
/// moves: a point inside a flat place, or on a straight border, goes onto a neighbour, and a thin triangle
/// and the one beyond its longest side get their other diagonal. Derived classes tell what else may go or has
/// to stay.
class SurfaceSimplifier {
 public:
  /// `triangles` change in place; their corners are positions in `points`. `directions`: for each triangle
  /// the unit normal that it had before rounding. `faces`: for each triangle a number for the face whose
  /// borders stay, or empty.
  SurfaceSimplifier(RoundedPoints points, std::vector<Boundary::Triangle>& triangles,
                    std::vector<QORMathVector> directions, std::vector<int> faces, ThreadMode mode)
      : _points(std::move(points)),
        _triangles(triangles),
        _directions(std::move(directions)),
        _faces(std::move(faces)),
        _mode(mode),
        _corners(triangles, _points.Size()) {}
  virtual ~SurfaceSimplifier() = default;

  void Run() {
    RemoveFlatPoints();
    if (FlipThinTriangles()) RemoveFlatPoints();
  }

 protected:
  /// An edge from a point, and the triangle between it and the next edge.
  struct Spoke {
    int end, nextEnd;
    int triangle;
  };

  /// The edges at a point.
  struct Ring {
    static constexpr int Capacity = 64;  ///< points with more edges stay

    const Spoke& operator[](int i) const { return spokes[i < size ? i : i - size]; }  ///< twice around

    Spoke spokes[Capacity];
    int size = 0;
    std::optional<double> leastHeight;  ///< of its triangles, once somebody has asked
  };

  // ---- what derived classes decide ----

  /// Returns the neighbour onto which a point goes, or -1. Fills the ring.
  virtual int FindTarget(int point, Ring& ring) const {
    return FindRing(point, ring) && SortRing(ring) ? FindNearestTarget(point, ring) : -1;
  }
  /// Returns true if a point may go onto neighbour i of its sorted ring, as far as the edges of faces matter.
  virtual bool KeepsEdges(const Ring& /*ring*/, int /*i*/) const { return true; }
  /// Returns true if the side from a to b between two triangles may go.
  virtual bool MayLoseSide(int /*a*/, int /*b*/, int /*triangle*/, int /*neighbour*/) const { return true; }
  /// Removes a triangle together with one that lies on it and looks the opposite way. Returns false if there
  /// is no such one.
  virtual bool RemoveIfOpposed(int /*triangle*/) { return false; }
  virtual void Collapse(int point, int target) {
    for (int corner; (corner = _corners.AnyAt(point)) >= 0;) {
      if (_corners.PointAt(CornerLists::Next(corner)) == target ||
          _corners.PointAt(CornerLists::Previous(corner)) == target)
        _corners.Remove(corner / 3);
      else
        _corners.Move(corner, target);
    }
  }

  // ---- points ----

  void RemoveFlatPoints() {
    const auto find = [this](int point, Ring& ring) { return FindTarget(point, ring); };
    std::vector<Move> waiting =
        Gather<Move>(_points.Size(), GeometryGrain, _mode, [&](int point, std::vector<Move>& moves) {
          Ring ring;
          if (const int target = find(point, ring); target >= 0) moves.push_back({point, target});
        });
    WalkFrom(std::move(waiting), find, [this](int point, int target, const Ring& ring) {
      Collapse(point, target);
      for (int k = 0; k < ring.size; ++k) RemoveIfOpposed(ring[k].triangle);
    });
  }

  /// A point and where it may go: onto a neighbour, nowhere (-1), or nobody has asked yet.
  struct Move {
    static constexpr int Unknown = -2;
    int point, target = Unknown;
  };

  /// Calls `remove(point, target, ring)` for the points for which `find(point, ring)` has a target, one after
  /// the other. Then their former neighbours have their turn once more.
  ///
  /// Finding takes most of the time. So all threads look ahead for all points that are waiting, and what they
  /// have found holds as long as nothing has changed at the point and its neighbours.
  template <class Find, class Remove>
  void WalkFrom(std::vector<Move> waiting, const Find& find, const Remove& remove) {
    std::vector<char> isWaiting(_points.Size());
    for (const Move& move : waiting) isWaiting[move.point] = true;
    std::vector<int> changes(_points.Size());  // the round in which something has changed at a point
    int round = 1;
    for (std::size_t i = 0, end = 0; i < waiting.size(); ++i) {
      if (i == end) {
        end = waiting.size();
        ++round;
        if (_mode != CallingThread) LookAhead(std::span(waiting).subspan(i), find);  // alone it only costs
      }
      const int point = waiting[i].point;
      int target = waiting[i].target;
      isWaiting[point] = false;
      Ring ring;
      const auto isChanged = [&](int at) { return changes[at] == round; };
      const auto isChangedAround = [&] {
        return isChanged(point) || std::any_of(ring.spokes, ring.spokes + ring.size, [&](const Spoke& spoke) {
                 return isChanged(spoke.end) || isChanged(spoke.nextEnd);
               });
      };
      if (target == Move::Unknown || !FindRing(point, ring) || isChangedAround()) {
        ring.size = 0;
        target = find(point, ring);
      } else if (target >= 0) {
        SortRing(ring);
      }
      if (target < 0) continue;
      remove(point, target, ring);
      changes[point] = round;
      for (int k = 0; k < ring.size; ++k) {
        changes[ring[k].end] = changes[ring[k].nextEnd] = round;
        if (!std::exchange(isWaiting[ring[k].end], true)) waiting.push_back({ring[k].end});
      }
    }
  }

  template <class Find>
  void LookAhead(std::span<Move> waiting, const Find& find) const {
    ForEachIndex(waiting.size(), GeometryGrain, _mode, [&](int i) {
      Ring ring;
      if (waiting[i].target == Move::Unknown) waiting[i].target = find(waiting[i].point, ring);
    });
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

  /// Returns the nearest neighbour in a sorted ring onto which the point can go without a change of shape, or
  /// -1.
  int FindNearestTarget(int point, Ring& ring) const {
    int best = -1;
    double least = HUGE_VAL;
    for (int i = 0; i < ring.size; ++i) {
      const double squareDistance = _points.Between(point, ring[i].end).SquareNorm();
      bool isBetter = squareDistance < least;
      // From the far side on: what lies next to the neighbour is more often in one plane with it.
      const int count = ring.size - 2;
      for (int k = count / 2; isBetter && k < count / 2 + count; ++k)
        isBetter = KeepsShape(point, ring[i].end, ring, ring[i + 1 + k % count]);
      // Two needles could still open into the two sides of a fin.
      if (isBetter && KeepsTopology(ring, i) && GrowthOfArea(point, ring[i].end, ring) <= 0 &&
          KeepsFaces(point, ring[i].end, ring) && KeepsEdges(ring, i))
        best = ring[i].end, least = squareDistance;
    }
    return best;
  }

  /// Returns true if the triangle beside a spoke stays in its plane, and turned as it is, when the point
  /// moves. It may become thin if the worst one of the ring is thinner.
  bool KeepsShape(int point, int target, Ring& ring, const Spoke& spoke) const {
    if (!_points.AreFlat(point, spoke.end, spoke.nextEnd, target)) return false;
    const Corners moved{target, spoke.end, spoke.nextEnd};
    const QORMathVector& direction = _directions[spoke.triangle];
    if (!_points.IsThin(moved))
      return IsTurnedTowards(_points.NormalOf(target, spoke.end, spoke.nextEnd), direction);
    if (!ring.leastHeight) {
      ring.leastHeight = HUGE_VAL;
      for (int i = 0; i < ring.size; ++i)
        ring.leastHeight = std::min(*ring.leastHeight, HeightOf(ring[i].triangle));
    }
    return HeightOf(moved, direction) > *ring.leastHeight;
  }

  /// Returns true if no edge and no triangle comes to be there twice when the point moves onto its neighbour
  /// i.
  bool KeepsTopology(const Ring& ring, int i) const {
    for (int j = i + 2; j + 1 < i + ring.size; ++j)
      if (_corners.AreJoined(ring[i].end, ring[j].end)) return false;
    return ring.size > 3 || _corners.FindTriangle(ring[i + 2].end, ring[i + 1].end, ring[i].end) < 0;
  }

  /// Returns by how much the triangles at a point would gain area if the point moved onto a neighbour, beyond
  /// what rounding explains.
  double GrowthOfArea(int point, int target, const Ring& ring) const {
    double growth = 0;
    for (int i = 0; i < ring.size; ++i) {
      const int a = ring[i].end, b = ring[i].nextEnd;
      const double slack = _points[point].slack + _points[target].slack + _points[a].slack;
      growth += _points.NormalOf(target, a, b).Norm() - _points.NormalOf(point, a, b).Norm() -
                slack * _points.Between(point, a).Norm();
    }
    return growth;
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
        else if (!_points.IsThin({point, target, end}))
          return false;
      }
    return goesAlong || !hasBorder;
  }

  /// Where a triangle comes from.
  struct Origin {
    int piece;
    bool isTurned;
    QORMathVector direction;
    int face;  ///< 0 if nobody has told
  };
  Origin GetOrigin(int t) const {
    return {_triangles[t].piece, _triangles[t].isTurned, _directions[t], _faces.empty() ? 0 : _faces[t]};
  }
  void SetOrigin(int t, const Origin& origin) {
    _triangles[t].piece = origin.piece;
    _triangles[t].isTurned = origin.isTurned;
    _directions[t] = origin.direction;
    if (!_faces.empty()) _faces[t] = origin.face;
  }

  // ---- thin triangles ----

  bool FlipThinTriangles() {
    // A flip changes the directions by which the next one is judged, so without an end they could go in
    // rounds.
    constexpr int MostFlips = 8;  // for each thin triangle
    std::vector<int> thin =
        Select(_triangles.size(), GeometryGrain, _mode, [&](int t) { return NeedsFlip(t); });
    bool isAny = false;
    for (std::size_t left = MostFlips * thin.size(); !thin.empty() && left > 0; --left) {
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

  bool NeedsFlip(int t) const {
    const auto [a, b, c] = _triangles[t].corners;
    return !_triangles[t].IsGone() && (_points[a].mayGo || _points[b].mayGo || _points[c].mayGo) &&
           _points.IsThin({a, b, c});
  }

  /// Cuts a triangle and its neighbour across the longest side along the other diagonal, if that makes the
  /// worse of them better. Returns the neighbour, or -1.
  int Flip(int t) {
    const int from = 3 * t + _points.LongestSide(_triangles[t].corners);
    const int a = _corners.PointAt(from), b = _corners.PointAt(CornerLists::Next(from)),
              apex = _corners.PointAt(CornerLists::Previous(from));
    const int beyond = _corners.FindEdge(
        b, a, [&](int corner) { return _triangles[corner / 3].shell == _triangles[t].shell; });
    if (beyond < 0) return -1;
    const int u = beyond / 3, far = _corners.PointAt(CornerLists::Previous(beyond));
    if (!MayLoseSide(a, b, t, u) || far == apex || _corners.AreJoined(apex, far)) return -1;
    if (std::min(HeightOf({b, apex, far}, _directions[u]), HeightOf({apex, a, far}, _directions[u])) <=
        std::min(HeightOf(t), HeightOf(u)))
      return -1;
    _corners.Move(beyond, apex);
    _corners.Move(from, far);
    SetOrigin(t, GetOrigin(u));
    return u;
  }

  /// Returns the height of a triangle over its longest side. It is below 0 if the triangle is turned over,
  /// and infinitely far below if more than rounding has turned it from its direction.
  double HeightOf(const Corners& c, const QORMathVector& direction) const {
    const QORMathVector normal = _points.NormalOf(c[0], c[1], c[2]);
    if (!IsTurnedTowards(normal, direction) && !_points.IsThin(c)) return -HUGE_VAL;
    const int k = _points.LongestSide(c);
    return std::copysign(normal.Norm() / _points.Between(c[k], c[(k + 1) % 3]).Norm(), normal * direction);
  }
  double HeightOf(int triangle) const {
    return HeightOf(_triangles[triangle].corners, _directions[triangle]);
  }
  /// Returns true if a normal is at most 60 degrees away from a unit vector.
  static bool IsTurnedTowards(const QORMathVector& normal, const QORMathVector& direction) {
    return normal * direction >= 0.5 * normal.Norm();
  }

  RoundedPoints _points;
  std::vector<Boundary::Triangle>& _triangles;
  std::vector<QORMathVector> _directions;
  std::vector<int> _faces;
  const ThreadMode _mode;
  CornerLists _corners;
};

}  // namespace Poly::Boolean3D
