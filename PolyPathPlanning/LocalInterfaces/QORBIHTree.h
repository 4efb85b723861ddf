#pragma once

#include <array>
#include <vector>

#include "QORMathBox.h"

/// Divides a box of space into free cells and cells that a triangle comes near to. Nothing is divided before
/// somebody asks for it, and nothing finer than the tolerance; free cells are at least the tolerance away
/// from all triangles. Cells go by numbers, the whole box is 0. One thread at a time.
class QORBIHTree {
 public:
  using Triangle = std::array<QORMathPoint, 3>;
  enum State { Unknown, Divided, Free, Occupied };

  /// The box goes around all triangles, and so do ways: it leaves some room outside.
  QORBIHTree(std::vector<Triangle> triangles, QORMathBox box, double tolerance);

  double GetTolerance() const { return _tolerance; }
  const QORMathBox& GetBox(int cell) const { return _cells[cell].box; }
  /// Finds out about the cell, and divides it if it is neither free nor occupied. Throws std::bad_alloc when
  /// the tolerance asks for more cells than any memory should be spent on.
  State Expand(int cell);
  /// The two parts of a divided cell.
  std::array<int, 2> GetParts(int cell) const { return {_cells[cell].parts, _cells[cell].parts + 1}; }

  /// The free cell that holds the point; -1 when none does.
  int Locate(const QORMathPoint& point);
  /// The cells, as far as they are divided, that have a piece of a side in common with this one and are not
  /// occupied.
  std::vector<int> GetNeighbors(int cell) const;
  bool ShareSide(int a, int b) const;

 private:
  struct Cell {
    QORMathBox box;
    State state = Unknown;
    int parts = 0;               ///< number of the first; the other one follows
    std::vector<int> triangles;  ///< that come near, while unknown
  };

  void Divide(int cell, int axis, double at);
  bool IsNear(const Triangle& triangle, const QORMathBox& box) const;
  bool IsCovered(const Triangle& triangle, const QORMathBox& box) const;

  std::vector<Triangle> _triangles;
  double _tolerance;
  std::vector<Cell> _cells;
};
