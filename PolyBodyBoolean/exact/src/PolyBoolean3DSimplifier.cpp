#include "PolyBoolean3DSimplifier.h"

#include <algorithm>
#include <cmath>

#include "PolyDisjointSets.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

using Corners = std::array<int, 3>;

bool IsDegenerate(const Corners& corners) {
  const auto [a, b, c] = corners;
  return a == b || b == c || c == a;
}

/// Triangles by corner: corner k of triangle t is 3 t + k, and the corners at one point form a list. Only
/// triangles with a point that `isNear` tells are in the lists.
class CornerLists {
 public:
  CornerLists(std::vector<Boundary::Triangle>& triangles, const std::vector<bool>& isNear)
      : _triangles(triangles),
        _first(isNear.size(), -1),
        _counts(isNear.size()),
        _links(3 * triangles.size()) {
    for (std::size_t t = 0; t < triangles.size(); ++t) {
      const auto [a, b, c] = triangles[t].corners;
      if (!IsDegenerate(triangles[t].corners) && (isNear[a] || isNear[b] || isNear[c]))
        for (int k = 0; k < 3; ++k) Link(3 * static_cast<int>(t) + k);
    }
  }

  int Count(int point) const { return _counts[point]; }
  int PointAt(int corner) const { return _triangles[corner / 3].corners[corner % 3]; }
  static int Next(int corner) { return corner % 3 == 2 ? corner - 2 : corner + 1; }
  static int Previous(int corner) { return corner % 3 == 0 ? corner + 2 : corner - 1; }

  /// Stops and returns the corner for which `visit` is true, or -1.
  template <class Visit>
  int FindAt(int point, const Visit& visit) const {
    for (int corner = _first[point]; corner >= 0; corner = _links[corner].next)
      if (visit(corner)) return corner;
    return -1;
  }

  void Move(int corner, int point) {
    Unlink(corner);
    _triangles[corner / 3].corners[corner % 3] = point;
    Link(corner);
  }
  /// Leaves a triangle without area behind.
  void Remove(int triangle) {
    for (int k = 0; k < 3; ++k) Unlink(3 * triangle + k);
    _triangles[triangle].corners.fill(0);
  }

 private:
  void Link(int corner) {
    int& first = _first[PointAt(corner)];
    _links[corner] = {-1, first};
    if (first >= 0) _links[first].previous = corner;
    first = corner;
    ++_counts[PointAt(corner)];
  }
  void Unlink(int corner) {
    const auto [previous, next] = _links[corner];
    (previous >= 0 ? _links[previous].next : _first[PointAt(corner)]) = next;
    if (next >= 0) _links[next].previous = previous;
    --_counts[PointAt(corner)];
  }

  struct Links {
    int previous, next;
  };
  std::vector<Boundary::Triangle>& _triangles;
  std::vector<int> _first, _counts;  ///< by point
  std::vector<Links> _links;         ///< by corner
};

class Simplifier {
 public:
  Simplifier(Boundary& boundary, const QORPolyMeshArrangement& arrangement,
             const std::vector<bool>& isMovable)
      : _points(ScaleToOne(boundary.points)),
        _triangles(boundary.triangles),
        _arrangement(arrangement),
        _isMovable(isMovable),
        _corners(boundary.triangles, MergeClosePoints()) {}

  void Run() {
    RemoveFlatPoints();
    if (FlipThinTriangles()) RemoveFlatPoints();
  }

 private:
  static constexpr int MostAround = 64;  ///< triangles at a point that is tried

  /// So that products of lengths neither overflow nor vanish.
  static std::vector<QORMathPoint> ScaleToOne(std::vector<QORMathPoint> points) {
    double largest = 0;
    for (const QORMathPoint& p : points)
      largest = std::max({largest, std::fabs(p.x), std::fabs(p.y), std::fabs(p.z)});
    const int exponent = largest > 0 ? -std::ilogb(largest) : 0;
    for (QORMathPoint& p : points)
      p = {std::scalbn(p.x, exponent), std::scalbn(p.y, exponent), std::scalbn(p.z, exponent)};
    return points;
  }

  /// Four to eight units in the last place of the largest coordinate. A corner moves by less than one.
  double SmallestLength(const Corners& corners) const {
    double largest = 0;
    for (int corner : corners)
      for (int axis = 0; axis < 3; ++axis) largest = std::max(largest, std::fabs(_points[corner][axis]));
    return largest * 0x1p-50;
  }
  bool HasMovable(const Corners& corners) const {
    return _isMovable[corners[0]] || _isMovable[corners[1]] || _isMovable[corners[2]];
  }
  double SquareLength(int a, int b) const { return _points[a].SquareDistanceTo(_points[b]); }
  QORMathVector NormalOf(int a, int b, int c) const {
    return (_points[b] - _points[a]) ^ (_points[c] - _points[a]);
  }

  /// Tells the points in which all neighbours of movable points meet.
  std::vector<bool> MergeClosePoints() {
    DisjointSets same(static_cast<int>(_points.size()));
    bool isAny = false;
    for (const Boundary::Triangle& triangle : _triangles) {
      if (!HasMovable(triangle.corners)) continue;
      const double least = SmallestLength(triangle.corners);
      for (int k = 0; k < 3; ++k) {
        const int a = triangle.corners[k], b = triangle.corners[(k + 1) % 3];
        if ((_isMovable[a] || _isMovable[b]) && SquareLength(a, b) < least * least)
          same.Unite(a, b), isAny = true;
      }
    }
    if (isAny)
      for (Boundary::Triangle& triangle : _triangles)
        for (int& corner : triangle.corners) corner = same.Find(corner);
    std::vector<bool> isNear(_points.size());
    for (const Boundary::Triangle& triangle : _triangles)
      if (HasMovable(triangle.corners))
        for (int corner : triangle.corners) isNear[corner] = true;
    return isNear;
  }

  /// Of the input triangle from which a triangle was cut: what rounding cannot turn over.
  QORMathVector DirectionOf(const Boundary::Triangle& triangle) const {
    const MeshArrangement::MeshAccess& input = _arrangement.GetTriangles();
    const int origin = _arrangement.GetPiece(triangle.piece).origin;
    QORMathVector u = input.Corner(origin, 1) - input.Corner(origin, 0),
                  v = input.Corner(origin, 2) - input.Corner(origin, 0);
    const auto toOne = [](QORMathVector w) {
      const double size = std::max({std::fabs(w.x), std::fabs(w.y), std::fabs(w.z)});
      return w * (1 / size);
    };
    const QORMathVector normal = toOne(u) ^ toOne(v);
    return normal * ((triangle.isTurned ? -1 : 1) / normal.Norm());
  }

  /// Over its longest side, which is put out; below 0 when the triangle is turned over, and far below when it
  /// is not just rounding that turns it from its direction.
  double HeightOf(const Corners& corners, const QORMathVector& direction, int& longest) const {
    longest = 0;
    double lengths[3];
    for (int k = 0; k < 3; ++k) {
      lengths[k] = SquareLength(corners[k], corners[(k + 1) % 3]);
      if (lengths[k] > lengths[longest]) longest = k;
    }
    const QORMathVector normal = NormalOf(corners[0], corners[1], corners[2]);
    const double area = normal.Norm(), height = area / std::sqrt(lengths[longest]),
                 along = normal * direction;
    if (height >= SmallestLength(corners) && along < 0.5 * area) return -HUGE_VAL;
    return along < 0 ? -height : height;
  }
  double HeightOf(const Corners& corners, const QORMathVector& direction) const {
    int longest;
    return HeightOf(corners, direction, longest);
  }

  /// A thin triangle and its neighbour across the long side are cut along the other diagonal.
  bool FlipThinTriangles() {
    const auto isThin = [&](int t) {
      const Corners& corners = _triangles[t].corners;
      return !IsDegenerate(corners) && HasMovable(corners) &&
             std::fabs(HeightOf(corners, DirectionOf(_triangles[t]))) < SmallestLength(corners);
    };
    std::vector<int> thin;
    for (std::size_t t = 0; t < _triangles.size(); ++t)
      if (isThin(static_cast<int>(t))) thin.push_back(static_cast<int>(t));

    bool isAny = false;
    for (std::size_t left = 8 * thin.size(); !thin.empty() && left > 0; --left) {
      const int t = thin.back();
      thin.pop_back();
      if (!isThin(t)) continue;
      int side;
      const double height = HeightOf(_triangles[t].corners, DirectionOf(_triangles[t]), side);
      const int from = 3 * t + side, to = CornerLists::Next(from);
      const int a = _corners.PointAt(from), b = _corners.PointAt(to),
                apex = _corners.PointAt(CornerLists::Next(to));
      const int beyond = FindEdge(b, a, _triangles[t].shell);
      if (beyond < 0) continue;
      const int u = beyond / 3, far = _corners.PointAt(CornerLists::Previous(beyond));
      if (far == apex) {  // two sides of nothing
        _corners.Remove(t), _corners.Remove(u);
        isAny = true;
        continue;
      }
      if (FindEdge(apex, far) >= 0 || FindEdge(far, apex) >= 0) continue;
      const QORMathVector direction = DirectionOf(_triangles[u]);
      const double worst = std::min(height, HeightOf(_triangles[u].corners, direction));
      if (std::min(HeightOf({b, apex, far}, direction), HeightOf({apex, a, far}, direction)) <= worst)
        continue;
      _corners.Move(beyond, apex);
      _corners.Move(from, far);
      _triangles[t].piece = _triangles[u].piece;
      _triangles[t].isTurned = _triangles[u].isTurned;
      isAny = true;
      for (int changed : {t, u}) thin.push_back(changed);
    }
    return isAny;
  }

  /// The corner from which a triangle's edge starts, or -1. A shell below 0 is any.
  int FindEdge(int from, int to, int shell = -1) const {
    const auto isIn = [&](int corner) { return shell < 0 || _triangles[corner / 3].shell == shell; };
    if (_corners.Count(from) < _corners.Count(to))
      return _corners.FindAt(from, [&](int corner) {
        return _corners.PointAt(CornerLists::Next(corner)) == to && isIn(corner);
      });
    const int end = _corners.FindAt(to, [&](int corner) {
      return _corners.PointAt(CornerLists::Previous(corner)) == from && isIn(corner);
    });
    return end < 0 ? -1 : CornerLists::Previous(end);
  }

  void RemoveFlatPoints() {
    std::vector<int> left;
    for (int point = static_cast<int>(_points.size()) - 1; point >= 0; --point)
      if (_isMovable[point]) left.push_back(point);
    while (!left.empty()) {
      const int point = left.back();
      left.pop_back();
      if (!FindRing(point)) continue;
      const int target = FindTarget(point);
      if (target < 0) continue;
      Collapse(point, target);
      for (const Spoke& spoke : _ring)
        if (_isMovable[spoke.end]) left.push_back(spoke.end);
    }
  }

  /// An edge from a point, and the triangle between it and the next one.
  struct Spoke {
    int end;
    QORMathVector direction;  ///< of the triangle
  };

  /// False unless the triangles at a point form one closed fan of one shell, with no neighbour twice.
  bool FindRing(int point) {
    _ring.clear();
    const int count = _corners.Count(point);
    if (count < 3 || count > MostAround) return false;
    const int first = _corners.FindAt(point, [](int) { return true; });
    int corner = first;
    do {
      const Boundary::Triangle& triangle = _triangles[corner / 3];
      const int begin = _corners.PointAt(CornerLists::Next(corner)),
                end = _corners.PointAt(CornerLists::Previous(corner));
      const bool isKnown =
          std::any_of(_ring.begin(), _ring.end(), [&](const Spoke& s) { return s.end == begin; });
      if (isKnown || triangle.shell != _triangles[first / 3].shell) return false;
      _ring.push_back({begin, DirectionOf(triangle)});
      corner =
          _corners.FindAt(point, [&](int next) { return _corners.PointAt(CornerLists::Next(next)) == end; });
      if (corner < 0) return false;
    } while (corner != first);
    return static_cast<int>(_ring.size()) == count;
  }
  const Spoke& Around(std::size_t i) const { return _ring[i % _ring.size()]; }

  /// The neighbour onto which a point can move without a change of shape, and with the best triangles; or -1.
  int FindTarget(int point) const {
    double worst = HUGE_VAL;
    for (std::size_t i = 0; i < _ring.size(); ++i)
      worst = std::min(worst, HeightOf({point, _ring[i].end, Around(i + 1).end}, _ring[i].direction));
    int best = -1;
    double bestQuality = 0;
    for (std::size_t i = 0; i < _ring.size(); ++i) {
      double quality = HUGE_VAL;
      for (std::size_t j = i + 1; j + 1 < i + _ring.size() && quality > bestQuality; ++j)
        quality =
            std::min(quality, QualityAfterMove(point, _ring[i].end, Around(j), Around(j + 1).end, worst));
      if (quality <= bestQuality || !KeepsTopology(i)) continue;
      best = _ring[i].end;
      bestQuality = quality;
    }
    return best;
  }

  /// How far the triangle beside a spoke is from a needle when its first corner moves; 0 when that changes
  /// the surface or leaves a triangle thinner than the worst one was.
  double QualityAfterMove(int point, int target, const Spoke& spoke, int b, double worst) const {
    const int a = spoke.end;
    const Corners corners{target, a, b};
    const double least = SmallestLength(corners);
    // The height of the tetrahedron between the old surface and the new one.
    const QORMathVector before = NormalOf(point, a, b), after = NormalOf(target, a, b);
    const double volume = before * (_points[target] - _points[point]);
    const double squareArea =
        std::max({before.SquareNorm(), after.SquareNorm(), NormalOf(point, target, a).SquareNorm(),
                  NormalOf(point, target, b).SquareNorm()});
    if (volume * volume > least * least * squareArea) return 0;
    const double height = HeightOf(corners, spoke.direction);
    if (height < least && height <= worst) return 0;
    return std::max(after.Norm(), 1e-300) /
           std::max({SquareLength(target, a), SquareLength(a, b), SquareLength(b, target)});
  }

  /// Whether no edge and no triangle comes twice when the point moves onto its neighbour i.
  bool KeepsTopology(std::size_t i) const {
    const int target = _ring[i].end;
    for (std::size_t j = i + 2; j + 1 < i + _ring.size(); ++j)
      if (FindEdge(target, Around(j).end) >= 0 || FindEdge(Around(j).end, target) >= 0) return false;
    if (_ring.size() > 3) return true;
    const int opposite = FindEdge(Around(i + 2).end, Around(i + 1).end);
    return opposite < 0 || _corners.PointAt(CornerLists::Previous(opposite)) != target;
  }

  void Collapse(int point, int target) {
    for (int corner; (corner = _corners.FindAt(point, [](int) { return true; })) >= 0;) {
      if (_corners.PointAt(CornerLists::Next(corner)) == target ||
          _corners.PointAt(CornerLists::Previous(corner)) == target)
        _corners.Remove(corner / 3);
      else
        _corners.Move(corner, target);
    }
  }

  const std::vector<QORMathPoint> _points;
  std::vector<Boundary::Triangle>& _triangles;
  const QORPolyMeshArrangement& _arrangement;
  const std::vector<bool>& _isMovable;
  CornerLists _corners;
  std::vector<Spoke> _ring;  ///< around the point at work
};

}  // namespace

void Simplify(Boundary& boundary, const QORPolyMeshArrangement& arrangement) {
  std::vector<bool> isMovable(boundary.points.size());
  for (const Boundary::Triangle& triangle : boundary.triangles) {
    const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(triangle.piece);
    if (piece.corners != arrangement.GetTriangles().corners[piece.origin])
      for (int corner : triangle.corners) isMovable[corner] = true;
  }
  if (std::find(isMovable.begin(), isMovable.end(), true) == isMovable.end()) return;
  Simplifier(boundary, arrangement, isMovable).Run();

  std::erase_if(boundary.triangles,
                [](const Boundary::Triangle& triangle) { return IsDegenerate(triangle.corners); });
  std::vector<int> places(boundary.points.size(), -1);
  for (const Boundary::Triangle& triangle : boundary.triangles)
    for (int corner : triangle.corners) places[corner] = 0;
  int count = 0;
  for (std::size_t i = 0; i < places.size(); ++i) {
    if (places[i] < 0) continue;
    boundary.points[count] = boundary.points[i];
    boundary.origins[count] = boundary.origins[i];
    places[i] = count++;
  }
  boundary.points.resize(count);
  boundary.origins.resize(count);
  for (Boundary::Triangle& triangle : boundary.triangles)
    for (int& corner : triangle.corners) corner = places[corner];
}

}  // namespace Poly::Boolean3D
