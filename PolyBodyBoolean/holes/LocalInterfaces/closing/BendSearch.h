#pragma once

#include <functional>
#include <vector>

#include "HoleRims.h"

namespace Poly::Holes {

/// Spans a closed loop by the triangles on its vertices that bend least: the angles between them, and against
/// the surface beyond the loop, each times the length of the common side, have the least sum. Each triangle
/// has to continue another one or the surface.
///
/// Dynamic programming: what lies behind a chord is a triangle on it, and the best that lies behind its two
/// other sides. What is best there depends on the triangle before the chord, so each chord keeps a few ways
/// that face differently.
class BendSearch {
 public:
  struct Side {
    QORMathVector beyond;  ///< the normal of the surface there, or a null vector
    bool isEdge = false;   ///< the patch must not go on in its plane
  };

  /// Takes the side after each point. `isFree` tells which chords may be used, by the places of their ends in
  /// the loop, the smaller one first.
  BendSearch(std::vector<QORMathPoint> points, std::vector<Side> sides, std::function<bool(int, int)> isFree);

  /// Returns the triangles by the places of their corners in the loop; none if there is no such patch.
  Patch Run();

 private:
  /// One way to fill what lies behind a chord. Behind a side is the surface.
  struct Way {
    double cost = 0;
    QORMathVector normal;       ///< of the triangle on the chord
    bool isContinued = true;    ///< otherwise the triangle before the chord has to continue that triangle
    int apex = 0;               ///< of that triangle; 0 for a side
    int first = 0, second = 0;  ///< the ways taken behind its two other sides
  };

  std::vector<Way>& At(int i, int j) { return _ways[i * _points.size() + j]; }
  void FindWays(int i, int j);
  /// Adds the ways that have a triangle with that normal on the chord.
  void AddWays(int i, int k, int j, const QORMathVector& normal);
  double GetBend(int i, int j, const QORMathVector& a, const QORMathVector& b) const;

  std::vector<QORMathPoint> _points;
  std::vector<Side> _sides;
  std::function<bool(int, int)> _isFree;
  std::vector<std::vector<Way>> _ways;
};

}  // namespace Poly::Holes
