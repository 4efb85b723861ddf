#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyThreadMode.h"
#include "QORMathPoint.h"

namespace Poly {

/// Triangles, filed by how they look from three fixed directions. `LineDepths` gives them a meaning.
class LineGrid {
 public:
  /// Hears of a triangle that a line meets: its number, the height above the place, how much that changes for
  /// each step aside, and whether the triangle looks up.
  using Visitor = FunctionRef<void(int triangle, double height, double slope, bool looksUp)>;

  void Add(const std::array<QORMathPoint, 3>& corners) { _triangles.push_back(corners); }
  void Build(ThreadMode mode, const QORMathVector* onlyNormal);
  void ForEachCrossing(const QORMathPoint& place, const QORMathVector& normal, double reach,
                       Visitor visit) const;
  double GetNoise() const { return _noise; }

 private:
  /// A point as it looks from one direction: two coordinates across, then the height towards the viewer.
  using Seen = std::array<double, 3>;
  using SeenTriangle = std::array<Seen, 3>;
  /// All triangles from one direction, in squares of the plane across it.
  struct View {
    void Build(const std::vector<std::array<QORMathPoint, 3>>& triangles, int direction);
    int GetSquare(double value, int axis) const;
    template <class Visit>
    void ForEachSquare(const SeenTriangle& triangle, const Visit& visit) const;

    std::vector<SeenTriangle> triangles;
    std::array<double, 2> low{};  ///< the corner of the first square
    double size = 1;              ///< of a square
    int nbAlong = 1;              ///< how many squares lie side by side
    std::vector<int> first;       ///< the triangles of square i are `listed[first[i]]` and on
    std::vector<int> listed;
  };

  static Seen See(const QORMathPoint& point, int direction);
  static bool IsLeft(const Seen& from, const Seen& to, const Seen& place);

  std::vector<std::array<QORMathPoint, 3>> _triangles;  ///< empty once they are filed
  std::array<View, 3> _views;
  double _noise = 0;
};

/// Tells what a straight line meets of many triangles, and so how deep a place lies in each of several
/// surfaces.
///
/// Each triangle carries a *label*: what lies behind it minus what lies in front of it, the front being the
/// side of its normal. With the label 1 on every triangle of a solid that looks out, and -1 on those that
/// look in, the labels above a place add up to how often the solid encloses it. A label of several numbers
/// does the same for several solids at once.
///
///     LineDepths<int> depths;
///     for (...) depths.Add(corners, 1);
///     depths.Build(AllThreads);
///     int depth = 0;
///     depths.ForEachCrossing(place, normal, [&](const LineDepths<int>::Crossing& crossing) {
///       if (crossing.height > 0) depth += crossing.change;
///     });
///
/// Lines run along one of three fixed directions at right angles, with which models are hardly ever aligned.
/// A question takes the one nearest to its normal, at most 55 degrees away, so the surface at a place is
/// always seen well along its own normal. It costs what lies on its line and little beside it.
///
/// No line slips through between two triangles with a common side, nor at a common corner: the sides are
/// compared exactly, and a line that meets one counts as a little beside it. Heights are rounded. A crossing
/// with `IsClear` false may lie on either side of the place.
///
/// `Label` needs `Label * int`. Questions may be asked from several threads at once.
template <class Label>
class LineDepths {
 public:
  struct Crossing {
    double height;  ///< above the place, measured along the question's normal
    double slope;   ///< how much the height changes for each step aside; large where the line grazes
    Label change;   ///< what lies below the crossing minus what lies above it
    int triangle;   ///< in the order of `Add`, from 0
  };

  void Add(const std::array<QORMathPoint, 3>& corners, Label label) {
    _grid.Add(corners);
    _labels.push_back(label);
  }
  /// Has to be called once, after all triangles have been added. With `onlyNormal`, which takes a third of
  /// the time, all questions must have that normal.
  void Build(ThreadMode mode, const QORMathVector* onlyNormal = nullptr) { _grid.Build(mode, onlyNormal); }

  /// Calls `visit` with each crossing of the line through the place, in no order that means anything, but not
  /// with those that are higher or lower than `reach`. The normal must not be zero.
  template <class Visit>
  void ForEachCrossing(const QORMathPoint& place, const QORMathVector& normal, const Visit& visit,
                       double reach = std::numeric_limits<double>::infinity()) const {
    _grid.ForEachCrossing(place, normal, reach, [&](int triangle, double height, double slope, bool looksUp) {
      visit(Crossing{height, slope, _labels[triangle] * (looksUp ? 1 : -1), triangle});
    });
  }
  /// Gives the same crossings, the lowest first.
  void GetCrossings(const QORMathPoint& place, const QORMathVector& normal, std::vector<Crossing>& met,
                    double reach = std::numeric_limits<double>::infinity()) const {
    met.clear();
    ForEachCrossing(
        place, normal, [&](const Crossing& crossing) { met.push_back(crossing); }, reach);
    std::sort(met.begin(), met.end(), [](const Crossing& a, const Crossing& b) {
      return a.height != b.height ? a.height < b.height : a.triangle < b.triangle;
    });
  }
  /// Returns false if rounding may decide whether the crossing lies above the place or below it.
  bool IsClear(const Crossing& crossing) const {
    return std::abs(crossing.height) > _grid.GetNoise() * (1 + crossing.slope);
  }

 private:
  LineGrid _grid;
  std::vector<Label> _labels;  ///< by triangle
};

}  // namespace Poly
