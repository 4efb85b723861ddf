#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "QORMathBox.h"
#include "QORResult.h"

class QORIPolyMesh;
class QORMathTransformation;
class QORPolyBody;

/// Is told what the hull operator reads, on the thread that adds the bodies.
class QORPolyVoxelConvexHullObserver {
 public:
  virtual ~QORPolyVoxelConvexHullObserver() = default;
  virtual void TriangleRead() = 0;
};

/// The closed surface around the cells of a grid that bodies touch, with all that these shut in. Despite the
/// name it follows dents and openings. Inside the grid it encloses the bodies; what lies beyond is left out.
class QOR_EXPORT QORPolyVoxelConvexHull {
 public:
  static constexpr int MaxNbCells = 1 << 24;

  /// Not owned; null for none.
  void SetObserver(QORPolyVoxelConvexHullObserver* observer) { _observer = observer; }
  /// How many threads add a body and build the surface. The result does not depend on it.
  void SetNbThreads(int count) { _nbThreads = std::max(count, 1); }
  /// Whether the surface gets as few triangles as rectangles of sides allow, else two for each side of a
  /// cell. It is the same surface.
  void MergeSides(bool merge) { _mergeSides = merge; }
  /// Forgets all bodies. E_INVALIDARG for a box without volume and for no cells or too many.
  HRESULT DefineGrid(const QORMathBox& box, int nx, int ny, int nz);
  /// The transformation may be null. E_FAIL without a grid, E_INVALIDARG for a point that is not finite.
  HRESULT AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation);
  /// Adds triangles that face outwards. Cells that meet at an edge share it.
  HRESULT Run(QORIPolyMesh& result);

 private:
  using Cell = std::array<int, 3>;
  enum State : std::uint8_t { Unknown, Touched, Outside };
  /// Sides of cells that lie in one plane and face the same way.
  struct Rectangle {
    Cell corner;
    int u, v;  ///< the axes; counterclockwise seen from outside
    int width, height;
  };

  int GetIndex(const Cell& cell) const {
    return ((cell[2] + 1) * (_counts[1] + 2) + cell[1] + 1) * (_counts[0] + 2) + cell[0] + 1;
  }
  /// Returns the way in `_cells` over the lower and the upper side across each axis.
  std::array<int, 6> GetSteps() const;
  /// The corners are measured in cells.
  void AddTriangle(const std::array<QORMathVector, 3>& corners);
  void FloodOutside();
  /// Adds rectangles over the lower or upper sides of cells that lie in one layer across an axis.
  void CoverSides(int axis, bool isUpper, std::vector<Cell>& cells, std::vector<Rectangle>& rectangles) const;
  std::vector<Rectangle> FindRectangles() const;
  /// What gives each thread one range, unless these would be short.
  std::size_t GetGrain(std::size_t count, std::size_t least) const;

  QORMathBox _box;
  Cell _counts{};
  std::vector<State> _cells;  ///< with a rim around the grid that nothing touches
  QORPolyVoxelConvexHullObserver* _observer = nullptr;
  int _nbThreads = 1;
  bool _mergeSides = false;
};
