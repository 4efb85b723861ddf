#pragma once

#include <array>
#include <optional>
#include <span>

#include "FPOffsetBlockMesh.h"

namespace Poly::FPOffset {

/// The space where the border of the offset may run, as small cubes. Everywhere else the solid or a block
/// holds all that is there.
///
/// `CoveredContacts` needs all crossings to judge them. Where these are too many to be searched for, this
/// leaves most triangles out beforehand.
class OpenSpace {
 public:
  using Triangle = std::array<QORMathPoint, 3>;

  /// No cube is smaller than `smallest`. `outside` is the pair far away from everything.
  OpenSpace(const BlockMesh& mesh, WindingPair outside, double smallest, ThreadMode mode);

  /// Returns true if a part of the triangle may lie there.
  bool Holds(int triangle) const { return !GetCubes(triangle).empty(); }

  struct Cube {
    QORMathPoint low;
    double size = 0;
    /// Returns the place at these shares of the sides.
    QORMathPoint At(const QORMathVector& shares) const { return low + size * shares; }
    Cube GetEighth(int i) const {
      return {At({0.5 * (i & 1), 0.5 * (i >> 1 & 1), 0.5 * (i >> 2)}), size / 2};
    }
  };

  const Cube& GetCube(int cube) const { return _cubes[cube].cube; }
  /// The cubes near which a triangle comes.
  std::span<const int> GetCubes(int triangle) const {
    return {_cubesOf.data() + _first[triangle], _cubesOf.data() + _first[triangle + 1]};
  }
  /// All triangles that come near a cube.
  std::span<const int> GetTriangles(int cube) const {
    return {_near.data() + _cubes[cube].begin, _near.data() + _cubes[cube].end};
  }
  /// Returns the pair in front of a triangle, at a place on it in the cube, unless rounding might decide.
  std::optional<WindingPair> GetPairInFront(int cube, int triangle, const QORMathPoint& place) const;

 private:
  class Search;
  /// A triangle of the mesh.
  struct Sheet {
    Triangle corners;
    QORMathVector normal;
    double noise;  ///< a place this high above the plane, times the length of the normal, may lie in it
    WindingPair label;
  };
  /// A place with its pair.
  struct Known {
    QORMathPoint place;
    WindingPair pair;
  };
  struct OpenCube {
    Cube cube;
    std::optional<Known> known;  ///< not where rounding might decide about the pair
    int begin, end;              ///< of the triangles that come near it, in `_near`
  };
  std::optional<Known> Walk(const Known& from, const QORMathPoint& to, std::span<const int> triangles,
                            int excluded = 0) const;

  const double _noise;         ///< what lies nearer than this may have been met in any order
  std::vector<Sheet> _sheets;  ///< by triangle
  std::vector<OpenCube> _cubes;
  std::vector<int> _near;
  std::vector<int> _first, _cubesOf;  ///< those of triangle t are `_cubesOf[_first[t]]` and on, ascending
};

/// How often the triangles of a mesh cross each other.
struct CrossingEstimate {
  double count = 0;
  double density = 0;          ///< how many there are on a triangle, as seen from a crossing
  double touchingDensity = 0;  ///< the same for triangles that only touch, or lie in one plane
};
/// Looks at some triangles only.
CrossingEstimate EstimateCrossings(const BlockMesh& mesh, ThreadMode mode);

}  // namespace Poly::FPOffset
