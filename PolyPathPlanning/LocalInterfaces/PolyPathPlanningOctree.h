#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "QORMathBox.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyPathPlanningPath.h"

namespace Poly::Planning {

/// Space in cubes that are divided where a way might lead. The distance to the nearest wall tells what a cube
/// is, so it makes no difference how many triangles the wall has or how they lie.
class Octree {
 public:
  using Triangle = QORPolyMathGeoDistanceUtil::TriangleData;
  /// Openings that are less than this many times as wide as what passes count as shut. Those of 1.2 are
  /// promised, and rounding must not lose them.
  static constexpr double Wide = 1.15;

  /// Returns false if the distance is so small against the space that the cubes cannot be counted.
  static bool CanDivide(const QORMathBox& space, double distance);
  /// What passes keeps at least the distance from the walls.
  Octree(std::vector<Triangle> walls, double distance, const QORMathBox& space);

  /// Returns false if the point, which lies in the space, is too near to a wall.
  bool HasRoomAt(const QORMathPoint& point);
  /// Writes a way between two points that have room. There is one if an opening leads to the target that is a
  /// fifth wider than what passes. Returns S_FALSE if there is none, and E_OUTOFMEMORY if it would take too
  /// long.
  HRESULT FindWay(const QORMathPoint& start, const QORMathPoint& target, QORPolyPathPlanningPath& path);
  /// Returns true if it takes more memory than it is worth to remember what searches have found out.
  bool IsLarge() const;
  const QORMathBox& GetSpace() const { return _space; }
  double GetDistance() const { return _distance; }

 private:
  enum State : signed char {
    Unknown,
    Free,     ///< no point of it is too near to a wall
    Unclear,  ///< some are, others may not be; there is no wall in it
    Crossed,  ///< there may be a wall in it
    Shut      ///< too tight, or too small for being divided
  };
  /// A cube. Places and sizes are counted in the smallest ones.
  struct Cell {
    std::array<int, 3> low;
    int size;
    int children = 0;  ///< the first of eight; 0 for a leaf
    State state = Unknown;
    unsigned record = 0;  ///< where the search that came here last keeps its record of the cell
    std::pair<unsigned, unsigned> nearby;  ///< where `_nearby` has the triangles that matter here
  };
  /// The best way that a search knows into a leaf.
  struct Record {
    int cell;
    unsigned predecessor;  ///< its record; the cell of the start has record 0
    bool isReached;        ///< it has had its turn, and the way is settled
    QORMathPoint entry;
    double length;  ///< of the way to the entry
    double estimate;
  };

  std::int64_t GetMostLooks() const;
  QORMathBox GetCommon(const Cell& a, const Cell& b) const;
  double DistanceTo(int triangle, const QORMathPoint& point) const {
    return point.DistanceTo(QORPolyMathGeoDistanceUtil::ClosestPoint(point, _walls[triangle]).point);
  }
  void Judge(Cell& cell);
  unsigned GetNbNearby() const { return static_cast<unsigned>(_nearby.size()); }
  void Divide(int cell);
  bool IsDivided(int cell);
  int GetChildAt(const Cell& cell, const std::array<int, 3>& place) const;
  int Locate(const QORMathPoint& point);
  template <class Visit>
  void ForEachNeighbor(int cell, const Visit& visit);
  template <class Visit>
  void ForEachLeafBeside(int cell, int axis, bool isAbove, const Visit& visit);
  std::vector<Record> Search(int first, int last, const QORMathPoint& start, const QORMathPoint& target);

  std::vector<Triangle> _walls;
  double _distance;
  QORMathBox _space;
  double _unit;  ///< the width of the smallest cells
  std::vector<Cell> _cells;
  std::vector<int> _nearby;  ///< triangles, by cell
  std::int64_t _nbLooksLeft = 0;
};

}  // namespace Poly::Planning
