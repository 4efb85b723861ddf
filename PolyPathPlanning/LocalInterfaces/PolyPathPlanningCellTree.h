#pragma once

#include <array>
#include <cstdint>
#include <utility>
#include <vector>

#include "QORMathBox.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyPathPlanningPath.h"

namespace Poly::Planning {

/// Space in boxes that are halved where a way might lead, across the axis along which the distance to the
/// nearest wall changes most. That distance tells what a box is, so it makes no difference how many triangles
/// the wall has, and hardly any how they lie.
class CellTree {
 public:
  using Triangle = QORPolyMathGeoDistanceUtil::TriangleData;

  /// Returns false if the distance is so small against the space that the cells cannot be counted.
  static bool CanDivide(const QORMathBox& space, double distance);
  /// What passes keeps at least the distance from the walls.
  CellTree(std::vector<Triangle> walls, double distance, const QORMathBox& space);

  /// Returns false if the point, which lies in the space, is too near to a wall.
  bool HasRoomAt(const QORMathPoint& point);
  /// Writes a way between two points that have room. There is one if an opening leads to the target that is a
  /// fifth wider than what passes. Returns S_FALSE if there is none, and E_OUTOFMEMORY if it would take too
  /// long.
  HRESULT FindWay(const QORMathPoint& start, const QORMathPoint& target, QORPolyPathPlanningPath& path);
  /// Returns how much memory stays for later searches, in cells. In fine meshes, the lists of the triangles
  /// that matter to them take most of it.
  std::size_t Size() const { return _cells.size() + _nearby.size() * sizeof(int) / sizeof(Cell); }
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
  /// A box. Places and sizes are counted in the smallest cubes.
  struct Cell {
    std::array<int, 3> low, size;
    int children = 0;  ///< the first of two; 0 for a leaf
    State state = Unknown;
    signed char axis = 0;  ///< across which it is halved; unless it is free or shut
    unsigned record = 0;   ///< where the search that came here last keeps its record of the cell
    std::pair<unsigned, unsigned> nearby;  ///< where `_nearby` has the triangles that matter here

    int GetMiddle() const { return low[axis] + size[axis] / 2; }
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
  class Surroundings;

  QORMathBox GetCommon(const Cell& a, const Cell& b) const;
  /// Returns the way to the point from the place on the triangle that is nearest to it.
  QORMathVector AwayFrom(int triangle, const QORMathPoint& point) const {
    return point - QORPolyMathGeoDistanceUtil::ClosestPoint(point, _walls[triangle]).point;
  }
  void Judge(Cell& cell);
  void JudgeBeside(int nearest, Cell& cell) const;
  unsigned GetNbNearby() const { return static_cast<unsigned>(_nearby.size()); }
  void Divide(int cell);
  bool IsDivided(int cell);
  int Locate(const QORMathPoint& point);
  template <class Visit>
  void ForEachNeighbor(const Cell& cell, int within, bool isBeside, const Visit& visit);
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
