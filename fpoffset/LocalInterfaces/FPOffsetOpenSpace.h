#pragma once

#include <optional>
#include <span>
#include <unordered_map>

#include "FPOffsetBlockMesh.h"

namespace Poly::FPOffset {

/// The space where the border of the offset may run, as small cubes. Everywhere else the solid or a block
/// holds all that is there.
///
/// `CoveredContacts` needs all crossings to judge them. Where these are too many to be searched for, this
/// leaves most triangles out beforehand.
class OpenSpace {
 public:
  class Crossings;
  using Triangle = std::array<QORMathPoint, 3>;

  /// No cube is smaller than `smallest`. `outside` is the pair far away from everything.
  OpenSpace(const BlockMesh& mesh, WindingPair outside, double smallest, ThreadMode mode);

  /// Returns true if a part of the triangle may lie there.
  bool Holds(int triangle) const { return _first[triangle] < _first[triangle + 1]; }

 private:
  class Search;
  /// A triangle of the mesh.
  struct Sheet {
    Triangle corners;
    QORMathVector normal;
    double noise;  ///< a place this high above the plane, times the length of the normal, may lie in it
    WindingPair label;
  };
  struct Cube {
    QORMathPoint low;
    double size = 0;
    /// Returns the place at these shares of the sides.
    QORMathPoint At(const QORMathVector& shares) const { return low + size * shares; }
    Cube GetEighth(int i) const {
      return {At({0.5 * (i & 1), 0.5 * (i >> 1 & 1), 0.5 * (i >> 2)}), size / 2};
    }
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
  struct Segment {
    QORMathPoint start, end;
  };

  std::span<const int> GetTriangles(const OpenCube& open) const {
    return {_near.data() + open.begin, _near.data() + open.end};
  }
  template <class Visitor>
  bool ForEachCrossing(const QORMathPoint& from, const QORMathPoint& to, std::span<const int> triangles,
                       const Visitor& visit, std::pair<int, int> excluded = {}) const;
  std::optional<Known> Walk(const Known& from, const QORMathPoint& to, std::span<const int> triangles) const;
  template <class Judge>
  bool TryPlaces(const OpenCube& open, const Judge& judge) const;
  std::optional<Segment> GetCrossing(const Sheet& a, const Sheet& b) const;
  std::optional<Segment> CutInFrontOf(const Sheet& plane, const Sheet& sheet) const;

  std::vector<Sheet> _sheets;  ///< by triangle
  double _noise = 0;           ///< the rounding of the coordinates
  std::vector<OpenCube> _cubes;
  std::vector<int> _near;
  std::vector<int> _first, _cubesOf;  ///< those of triangle t are `_cubesOf[_first[t]]` and on, ascending
};

/// Tells which crossings with one triangle lie in the space.
class OpenSpace::Crossings {
 public:
  Crossings(const OpenSpace& space, int triangle) : _space(space), _triangle(triangle) {}

  int GetTriangle() const { return _triangle; }
  /// Returns true if the crossing with another triangle may lie there.
  bool Holds(int other);

 private:
  /// A crossing with a triangle.
  struct Cut {
    Segment segment;
    int triangle;
  };
  struct Event {
    double way;
    WindingPair change;
  };

  const std::vector<Cut>& GetCuts(int cube);
  bool IsCovered(const Segment& crossing, int other, int cube);

  const OpenSpace& _space;
  const int _triangle;
  std::unordered_map<int, std::vector<Cut>> _cuts;  ///< by cube
  /// On the way along a crossing back to its start, and on to its end.
  std::array<std::vector<Event>, 2> _events;
};

/// How often the triangles of a mesh cross each other.
struct CrossingEstimate {
  double count = 0;
  double density = 0;  ///< how many there are on a triangle, as seen from a crossing
};
/// Looks at some triangles only.
CrossingEstimate EstimateCrossings(const BlockMesh& mesh, ThreadMode mode);

}  // namespace Poly::FPOffset
