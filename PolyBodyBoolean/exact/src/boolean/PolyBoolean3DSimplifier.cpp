// `SurfaceSimplifier` has the two moves that take a point or a thin triangle out of a surface. This file
// chooses where they are made, and deals with what only booleans leave. `NearSurface` takes the triangles
// that were cut, and those around them, out of the boundary and writes them back in the end. So all others
// cost no more than a glance. `FoldSimplifier` also removes pairs of triangles that lie on each other back to
// back, and moves a point out of a fold to the neighbour that leaves the least area.
//
// In a second round, points go that are only there because files with few digits have made a flat face
// uneven. Nobody can tell beforehand whether that is harmless. So all of them are taken out at once, the
// result is tested, and where it crosses itself or has left its place, the points that it misses come back
// for good before the next try.
//
// `steps` and `folds` give for each point how far a file may have moved it, and 0 where none has.

#include "PolyBoolean3DSimplifier.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <optional>
#include <utility>

#include "PolyBoolean3DChangedSurface.h"
#include "PolyBoolean3DFileFolds.h"
#include "PolyBoolean3DSurfaceSimplifier.h"
#include "PolyBoolean3DUnevenFaces.h"
#include "PolyDisjointSets.h"
#include "PolyIndexLoops.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

/// Merges the ends of an edge that differ by no more than their slack. The one with the lower number stays,
/// which is a point of the input if there is one.
void MergeClosePoints(const RoundedPoints& points, std::vector<Boundary::Triangle>& triangles,
                      ThreadMode mode) {
  DisjointSets same(static_cast<int>(points.Size()));
  ForEachIndex(triangles.size(), GeometryGrain, mode, [&](int t) {
    const auto [a, b, c] = triangles[t].corners;
    for (const auto& [from, to] : {std::pair(a, b), {b, c}, {c, a}})
      if (points.AreClose(from, to)) same.Unite(from, to);
  });
  ForEachIndex(triangles.size(), mode, [&](int t) {
    for (int& corner : triangles[t].corners)
      if (points[corner].mayGo) corner = same.Find(corner);
  });
}

/// Also takes out what lies folded onto itself, such as the two sides of a fin or a crack that rounding has
/// left between copies of one face.
class FoldSimplifier final : public SurfaceSimplifier {
 public:
  using SurfaceSimplifier::SurfaceSimplifier;

  /// Returns the pairs of shells that have lost the wall between them.
  std::vector<std::pair<int, int>> Run() {
    for (int t : Select(_triangles.size(), GeometryGrain, _mode, [&](int t) { return FindOpposite(t) >= 0; }))
      RemoveIfOpposed(t);
    SurfaceSimplifier::Run();
    return std::move(_joinedShells);
  }

  /// Takes out points that are only there because files have made flat faces uneven, and returns them.
  /// `steps`: for each point how far the file may have moved it, or 0 if it is to stay.
  std::vector<int> RemoveUnevenPoints(const std::vector<double>& steps) {
    std::vector<Move> waiting;
    for (int i = 0; i < static_cast<int>(steps.size()); ++i) {
      if (steps[i] == 0) continue;
      _points.Loosen(i, steps[i]);
      waiting.push_back({i});
    }
    const auto find = [&](int point, Ring& ring) {
      return steps[point] == 0 ? -1 : SurfaceSimplifier::FindTarget(point, ring);
    };
    std::vector<int> removed;
    WalkFrom(std::move(waiting), find, [&](int point, int target, const Ring&) {
      Collapse(point, target);
      removed.push_back(point);
    });
    return removed;
  }

  /// Goes back to the triangles as they were.
  void Restore(const std::vector<Boundary::Triangle>& triangles) {
    _triangles = triangles;
    _corners.LinkAll();
  }

 private:
  bool RemoveIfOpposed(int t) override {
    const int opposite = FindOpposite(t);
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

  void Collapse(int point, int target) override {
    if (Ring ring; !_faces.empty() && FindRing(point, ring) && !KeepsFaces(point, target, ring))
      HandOverOrigins(point, target, ring);
    SurfaceSimplifier::Collapse(point, target);
  }
  /// A point that leaves a fold can leave the borders of its faces, too, and needles may then open over faces
  /// from which they do not come. So of the triangles in whose planes it lies, each gets the origin of the
  /// one that has covered its middle. One that opens turned over has not been covered, and a needle keeps its
  /// own origin if it can.
  void HandOverOrigins(int point, int target, const Ring& ring) {
    std::vector<Origin> origins;
    for (int i = 0; i < ring.size; ++i) origins.push_back(GetOrigin(ring[i].triangle));
    std::vector<double> heights(origins.size());
    for (int i = 0; i < ring.size; ++i) {
      const auto& [a, b, triangle] = ring[i];
      if (a == target || b == target) continue;
      const Corners corners{target, a, b};
      for (int k = 0; k < ring.size; ++k) heights[k] = HeightOver(point, origins[k].direction, corners);
      const double least = *std::ranges::min_element(heights);
      const bool isNeedle = HasNoNormal(corners);
      const QORMathVector normal = _points.NormalOf(target, a, b);
      const QORMathPoint middle =
          _points[target].position + (_points.Between(target, a) + _points.Between(target, b)) * (1.0 / 3);
      const auto getRank = [&](int k) {
        if (heights[k] > least) return std::pair(2, heights[k]);
        if (isNeedle) return std::pair(0, 0.0);
        const double distance = QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(
            middle,
            {_points[point].position, _points[ring[k].end].position, _points[ring[k].nextEnd].position});
        return std::pair(normal * origins[k].direction < 0 ? 1 : 0, distance);
      };
      int best = i;
      for (int k = 0; k < ring.size; ++k)
        if (getRank(k) < getRank(best)) best = k;
      SetOrigin(triangle, origins[best]);
    }
  }

  /// Returns how far corners leave a plane through a point, or 0 if rounding explains it.
  double HeightOver(int point, const QORMathVector& normal, const Corners& corners) const {
    const double reach = std::fabs(normal.x) + std::fabs(normal.y) + std::fabs(normal.z);
    double height = 0;
    for (const int corner : corners)
      height = std::max(height, std::fabs(_points.Between(point, corner) * normal) -
                                    reach * (_points[point].slack + _points[corner].slack));
    return height;
  }

  /// Returns true for a needle. Even if its corners are exact, its normal is not.
  bool HasNoNormal(const Corners& c) const {
    const int k = _points.LongestSide(c);
    return _points.IsThin(c) || _points.NormalOf(c[0], c[1], c[2]).Norm() <=
                                    _points[c[k]].slack * _points.Between(c[k], c[(k + 1) % 3]).Norm();
  }

  int FindTarget(int point, Ring& ring) const override {
    if (!FindRing(point, ring)) return -1;
    const bool isSheet = SortRing(ring);
    if (const int target = isSheet ? FindNearestTarget(point, ring) : -1; target >= 0) return target;
    const std::optional<double> folded = FoldedArea(point, ring);
    return folded || !isSheet ? FindTargetOfLeastArea(point, ring, folded) : -1;
  }

  /// Returns how much of the triangles at a point lies folded back on a neighbour, or nothing if no triangle
  /// does.
  std::optional<double> FoldedArea(int point, const Ring& ring) const {
    std::optional<double> area;
    for (int i = 0; i < ring.size; ++i)
      for (int j = 0; j < ring.size; ++j) {
        if (ring[i].nextEnd != ring[j].end) continue;
        const int a = ring[i].end, b = ring[j].end, c = ring[j].nextEnd;
        const QORMathVector first = _points.NormalOf(point, a, b), second = _points.NormalOf(point, b, c);
        if (first * second < 0 && _points.AreFlat(point, a, b, c))
          area = area.value_or(0) + std::min(first.Norm(), second.Norm());
      }
    return area;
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
               (_points.AreFlat(point, a, b, target) && (folded || !_points.IsThin({target, a, b})));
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

  /// Returns by how much the area may grow when a point leaves a fold, since a fold may have to get larger
  /// before its sides meet and vanish. One of a few needles, which is all that sound operands leave, must not
  /// open into a fin that shows in the area; in a tangle of them anything is better than keeping the point,
  /// for the next operation would double it. Both numbers come from trials.
  double AllowedGrowth(int point, const Ring& ring, double foldedArea) const {
    constexpr int Tangle = 5;
    constexpr double Factor = 1000;
    const auto isThin = [&](const Spoke& spoke) { return _points.IsThin({point, spoke.end, spoke.nextEnd}); };
    return std::count_if(ring.spokes, ring.spokes + ring.size, isThin) >= Tangle ? HUGE_VAL
                                                                                 : Factor * foldedArea;
  }

  std::vector<std::pair<int, int>> _joinedShells;
};

/// Returns the unit normal of the input triangle from which a triangle was cut. Rounding cannot turn that
/// over.
QORMathVector DirectionOf(const Boundary::Triangle& triangle, const QORPolyMeshArrangement& arrangement) {
  const MeshArrangement::MeshAccess& input = arrangement.GetTriangles();
  const int origin = arrangement.GetPiece(triangle.piece).origin;
  const auto side = [&](int k) {
    const QORMathVector v = input.Corner(origin, k) - input.Corner(origin, 0);
    return v * (1 / LargestOf(v));
  };
  const QORMathVector normal = side(1) ^ side(2);
  return normal * ((triangle.isTurned ? -1 : 1) / normal.Norm());
}

/// The triangles of a boundary that were cut, which may change, and those next to them, which tell what edges
/// there are.
class NearSurface {
 public:
  NearSurface(Boundary& boundary, const QORPolyMeshArrangement& arrangement, ThreadMode mode)
      : _boundary(boundary), _arrangement(arrangement), _mode(mode) {
    enum Touch : int { ByCutTriangle = 1, ByWholeTriangle = 2, ByNearTriangle = 4 };
    std::vector<int> touches(boundary.points.size());
    const auto touch = [&](int t, int how) {
      for (int corner : boundary.triangles[t].corners)
        std::atomic_ref(touches[corner]).fetch_or(how, std::memory_order_relaxed);
    };
    ForEachIndex(boundary.triangles.size(), mode, [&](int t) {
      if (WasCut(t)) touch(t, ByCutTriangle);
    });
    numbers = Select(boundary.triangles.size(), mode, [&](int t) {
      const auto [a, b, c] = boundary.triangles[t].corners;
      return touches[a] || touches[b] || touches[c];
    });
    ForEachIndex(numbers.size(), mode, [&](int i) {
      touch(numbers[i], ByNearTriangle | (WasCut(numbers[i]) ? 0 : ByWholeTriangle));
    });

    points = Select(touches.size(), mode, [&](int i) { return touches[i] != 0; });
    _mayGo.resize(points.size());
    std::vector<int>& places = touches;  // of the points in `points`
    ForEachIndex(points.size(), mode, [&](int i) {
      _mayGo[i] = !(touches[points[i]] & ByWholeTriangle);
      places[points[i]] = i;
    });
    triangles.resize(numbers.size());
    ForEachIndex(numbers.size(), mode, [&](int i) {
      triangles[i] = boundary.triangles[numbers[i]];
      for (int& corner : triangles[i].corners) corner = places[corner];
    });
  }

  /// `folds`: see `FindFileFolds`.
  RoundedPoints DescribePoints(const std::vector<double>& folds) const {
    std::vector<RoundedPoint> described(points.size());
    ForEachIndex(points.size(), GeometryGrain, _mode, [&](int i) {
      described[i] = {_boundary.points[points[i]], {}, _mayGo[i] != 0};
      const int origin = _boundary.origins[points[i]];
      if (_arrangement.IsInputPoint(origin)) return;
      const Exact::IntervalCoordinates bounds =
          QORPolyMeshArrangement::ExactPoint(_arrangement, origin).Get().GetIntervalCoordinates();
      for (int axis = 0; axis < 3; ++axis)
        described[i].rounded[axis] = bounds[axis].lower != bounds[axis].upper;
    });
    RoundedPoints result(std::move(described));
    for (std::size_t i = 0; i < points.size() && !folds.empty(); ++i)
      if (const double step = folds[points[i]]; step > 0) result.Loosen(static_cast<int>(i), step);
    return result;
  }

  /// Makes input points as coarse as new points next to them. `steps`: by point of the boundary, or empty.
  void SpreadToInputPoints(std::vector<double>& steps) const {
    if (steps.empty()) return;
    const std::vector<double> before = steps;
    for (int t : numbers) {
      const auto [a, b, c] = _boundary.triangles[t].corners;
      const double step = std::max({before[a], before[b], before[c]});
      for (int corner : {a, b, c})
        if (_arrangement.IsInputPoint(_boundary.origins[corner]))
          steps[corner] = std::max(steps[corner], step);
    }
  }

  /// Writes the triangles into the boundary.
  void Store() const {
    ForEachIndex(numbers.size(), _mode, [&](int i) {
      Boundary::Triangle& triangle = _boundary.triangles[numbers[i]] = triangles[i];
      for (int& corner : triangle.corners) corner = points[corner];
    });
  }

  std::vector<int> numbers;                   ///< of the triangles in the boundary, ascending
  std::vector<int> points;                    ///< the numbers of their points there, ascending
  std::vector<Boundary::Triangle> triangles;  ///< their corners are positions in `points`

 private:
  bool WasCut(int t) const {
    return !_arrangement.IsWhole(_arrangement.GetPiece(_boundary.triangles[t].piece));
  }

  Boundary& _boundary;
  const QORPolyMeshArrangement& _arrangement;
  const ThreadMode _mode;
  std::vector<char> _mayGo;  ///< by point: all triangles at it were cut
};

FoldSimplifier MakeSimplifier(NearSurface& near, const std::vector<double>& folds,
                              const QORPolyMeshArrangement& arrangement, ThreadMode mode) {
  const std::size_t count = near.triangles.size();
  const std::vector<int>& facesOfInput = arrangement.GetTriangles().faces;
  std::vector<QORMathVector> directions(count);
  std::vector<int> faces(facesOfInput.empty() ? 0 : count);
  ForEachIndex(count, GeometryGrain, mode, [&](int i) {
    directions[i] = DirectionOf(near.triangles[i], arrangement);
    if (!faces.empty()) faces[i] = facesOfInput[arrangement.GetPiece(near.triangles[i].piece).origin];
  });
  RoundedPoints points = near.DescribePoints(folds);
  MergeClosePoints(points, near.triangles, mode);
  return {std::move(points), near.triangles, std::move(directions), std::move(faces), mode};
}

/// Takes out the points with a step, by point of the boundary, as if nothing could go wrong by that. If the
/// surface then crosses itself, or has left its place, the points that it misses there stay, and all others
/// are tried again. So each round takes out fewer.
void RemoveUnevenPoints(std::vector<double> uneven, FoldSimplifier& simplifier, NearSurface& near,
                        const Boundary& boundary, ThreadMode mode) {
  const std::vector<Boundary::Triangle> before = near.triangles;
  const ChangedSurface surfaceBefore(boundary, near.numbers, mode);
  for (;;) {
    std::vector<double> steps(near.points.size());
    for (std::size_t i = 0; i < steps.size(); ++i) steps[i] = uneven[near.points[i]];
    const std::vector<int> removed = simplifier.RemoveUnevenPoints(steps);
    near.Store();

    const auto hasChanged = [&](int i) {
      return !near.triangles[i].IsGone() && near.triangles[i].corners != before[i].corners;
    };
    const auto hasLeftItsPlace = [&](int i) {
      double step = 0;
      for (int corner : before[i].corners) step = std::max(step, uneven[near.points[corner]]);
      return !surfaceBefore.IsNear(boundary.triangles[near.numbers[i]].corners,
                                   FileCoordinates::MostSteps * step);
    };
    std::vector<int> changed = Select(before.size(), mode, hasChanged);
    std::vector<int> faulty =
        Select(changed.size(), GeometryGrain, mode, [&](int i) { return hasLeftItsPlace(changed[i]); });
    for (int& i : faulty) i = near.numbers[changed[i]];
    for (int& i : changed) i = near.numbers[i];
    const std::vector<int> crossing = ChangedSurface(boundary, changed, mode).FindFaulty();
    faulty.insert(faulty.end(), crossing.begin(), crossing.end());
    if (faulty.empty()) return;

    std::vector<char> isNeeded(near.points.size());
    for (int t : faulty)
      for (int corner : before[std::ranges::lower_bound(near.numbers, t) - near.numbers.begin()].corners)
        isNeeded[corner] = true;
    for (int point : removed)
      if (isNeeded[point]) uneven[near.points[point]] = 0;
    simplifier.Restore(before);
  }
}

}  // namespace

void Simplify(Boundary& boundary, const QORPolyMeshArrangement& arrangement, const Positions& positions,
              ThreadMode mode) {
  NearSurface near(boundary, arrangement, mode);
  const std::array<FileCoordinates, 2> files = LearnFileCoordinates(arrangement, positions, mode);
  std::vector<double> folds = FindFileFolds(boundary, near.numbers, arrangement, files, mode);
  const bool hasFolds = std::ranges::any_of(folds, [](double step) { return step > 0; });
  near.SpreadToInputPoints(folds);

  FoldSimplifier simplifier = MakeSimplifier(near, folds, arrangement, mode);
  std::vector<std::pair<int, int>> joinedShells;
  std::vector<double> uneven;
  DoBoth(
      mode, [&] { joinedShells = simplifier.Run(); },
      [&] { uneven = FindUnevenPoints(boundary, arrangement, files, hasFolds, mode); });
  near.Store();
  near.SpreadToInputPoints(uneven);
  if (!uneven.empty()) RemoveUnevenPoints(std::move(uneven), simplifier, near, boundary, mode);
  JoinShells(boundary, joinedShells);
}

}  // namespace Poly::Boolean3D
