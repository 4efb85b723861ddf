#pragma once

#include <cmath>

#include "QORMathPoint.h"

namespace PolyOverlay {

/// The space around one triangle in which others have nothing in common with it. Most triangles with a box
/// near that of another one lie there, which takes a few products in doubles to see. A sign counts only where
/// rounding cannot have turned it, so nothing is said of triangles that touch or nearly do.
class OuterSpace {
 public:
  explicit OuterSpace(const QORMathPoint corners[3]) : _plane(corners) {
    for (int k = 0; k < 3; ++k) _corners[k] = corners[k];
    int axis = std::fabs(_plane.normal[0]) > std::fabs(_plane.normal[1]) ? 0 : 1;
    if (std::fabs(_plane.normal[2]) > std::fabs(_plane.normal[axis])) axis = 2;
    _u = axis == 2 ? 0 : axis + 1;
    _v = 3 - axis - _u;
    _turn = GetTurn(corners);
  }

  /// Returns true if a triangle is known to be apart from this one: it is beside the plane, or an edge of
  /// either of the two parts them, as seen along the axis nearest to the normal.
  bool Holds(const QORMathPoint others[3]) const {
    return _plane.HasOnOneSide(others) || IsBeyondAnEdge(_corners, others, _turn) ||
           IsBeyondAnEdge(others, _corners, GetTurn(others));
  }

 private:
  /// Times the sum of the sizes of all products it bounds what rounding adds to any of the sums below.
  static constexpr double Error = 2e-15, Tiny = 1e-300;

  struct Plane {
    double point[3], normal[3], normalSize[3];

    explicit Plane(const QORMathPoint corners[3]) {
      double a[3], b[3];
      for (int x = 0; x < 3; ++x) {
        point[x] = corners[0][x];
        a[x] = corners[1][x] - point[x];
        b[x] = corners[2][x] - point[x];
      }
      for (int x = 0; x < 3; ++x) {
        const int y = x == 2 ? 0 : x + 1, z = 3 - x - y;
        const double left = a[y] * b[z], right = a[z] * b[y];
        normal[x] = left - right;
        normalSize[x] = std::fabs(left) + std::fabs(right);
      }
    }

    bool HasOnOneSide(const QORMathPoint corners[3]) const {
      int above = 0, below = 0;
      for (int k = 0; k < 3; ++k) {
        double height = 0, size = 0;
        for (int x = 0; x < 3; ++x) {
          const double step = corners[k][x] - point[x];
          height += normal[x] * step;
          size += normalSize[x] * std::fabs(step);
        }
        above += height > Error * size + Tiny;
        below += height < -(Error * size + Tiny);
      }
      return above == 3 || below == 3;
    }
  };

  /// +1 or -1 when the way from a over b to c clearly turns that way, else 0.
  int GetTurn(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) const {
    const double left = (b[_u] - a[_u]) * (c[_v] - a[_v]), right = (b[_v] - a[_v]) * (c[_u] - a[_u]);
    const double slack = Error * (std::fabs(left) + std::fabs(right)) + Tiny;
    return (left - right > slack) - (left - right < -slack);
  }
  int GetTurn(const QORMathPoint p[3]) const { return GetTurn(p[0], p[1], p[2]); }

  bool IsBeyondAnEdge(const QORMathPoint own[3], const QORMathPoint others[3], int turn) const {
    for (int e = 0; e < 3 && turn != 0; ++e) {
      int sum = 0;
      for (int k = 0; k < 3; ++k) sum += GetTurn(own[e], own[e == 2 ? 0 : e + 1], others[k]);
      if (sum == -3 * turn) return true;
    }
    return false;
  }

  QORMathPoint _corners[3];
  Plane _plane;
  int _u, _v;  ///< the axes of the view
  int _turn;   ///< of the triangle, seen so; 0 when it is too thin to tell
};

}  // namespace PolyOverlay
