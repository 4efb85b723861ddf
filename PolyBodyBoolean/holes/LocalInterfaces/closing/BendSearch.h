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
  struct Node {
    QORMathPoint position;
    QORMathVector beyond;       ///< the normal of the surface at the side after the node, or a null vector
    QORMathVector faceToLeave;  ///< unless null, not all triangles at the node may have this normal
  };

  /// `isFree` tells which chords may be used, by their ends in the loop, the smaller one first.
  BendSearch(std::vector<Node> loop, std::function<bool(int, int)> isFree);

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
    /// Whether all triangles behind the chord at its ends lie in the faces to leave there.
    bool staysAtStart = true, staysAtEnd = true;
  };

  std::vector<Way>& At(int i, int j) { return _ways[i * _loop.size() + j]; }
  void FindWays(int i, int j);
  /// Adds the ways that have their apex at k.
  void AddWays(int i, int k, int j);
  bool LiesInFaceToLeave(const QORMathVector& normal, int node) const {
    return normal * _loop[node].faceToLeave > InOnePlane;
  }
  double GetBend(int i, int j, const QORMathVector& a, const QORMathVector& b) const;

  std::vector<Node> _loop;
  std::function<bool(int, int)> _isFree;
  std::vector<std::vector<Way>> _ways;
};

}  // namespace Poly::Holes
