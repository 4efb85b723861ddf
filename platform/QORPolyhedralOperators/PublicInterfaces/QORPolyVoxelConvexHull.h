#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "QORMathBox.h"
#include "QORResult.h"

class QORIPolyMesh;
class QORMathTransformation;
class QORPolyBody;

/// The closed surface around the cells of a grid that bodies touch, with all that these shut in. Despite the
/// name it follows dents and openings. Inside the grid it encloses the bodies; what lies beyond is left out.
class QOR_EXPORT QORPolyVoxelConvexHull {
 public:
  static constexpr int MaxNbCells = 1 << 24;

  /// Forgets all bodies. E_INVALIDARG for a box without volume and for no cells or too many.
  HRESULT DefineGrid(const QORMathBox& box, int nx, int ny, int nz);
  /// The transformation may be null. E_FAIL without a grid, E_INVALIDARG for a point that is not finite.
  HRESULT AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation);
  /// Of all bodies so far.
  unsigned GetNbInputTriangles() const { return _nbTriangles; }
  /// Adds two triangles for each outer side of a cell, facing outwards. Cells that meet at an edge share it.
  HRESULT Run(QORIPolyMesh& result);

 private:
  using Cell = std::array<int, 3>;
  enum State : std::uint8_t { Unknown, Touched, Outside };

  int GetIndex(const Cell& cell) const { return (cell[2] * _counts[1] + cell[1]) * _counts[0] + cell[0]; }
  bool IsOutside(const Cell& cell) const;
  /// The corners are measured in cells.
  void AddTriangle(const std::array<QORMathVector, 3>& corners);
  void FloodOutside();

  QORMathBox _box;
  Cell _counts{};
  std::vector<State> _cells;
  unsigned _nbTriangles = 0;
};
