#pragma once

#include <array>

#include "QORMathBox.h"
#include "QORRawColl.h"

/// A regular grid over a box: tells in which cells points and segments lie. What a cell holds is up to the
/// derived class. Cells count from 0 along each axis; the upper sides of the box belong to the last ones.
class QOR_EXPORT QORPolyBaseSpatialPartitionOper {
 public:
  using CellIndex = std::array<int, 3>;
  static constexpr int MostCells = 1 << 20;  ///< along one axis

  /// Counts are brought between 1 and `MostCells`. Without a box everything lies outside.
  QORPolyBaseSpatialPartitionOper(int nbX, int nbY, int nbZ);
  /// Cubes of at least that width over the box.
  QORPolyBaseSpatialPartitionOper(const QORMathBox& box, double width);
  virtual ~QORPolyBaseSpatialPartitionOper() = default;

  /// Before anything is entered.
  void SetBox(const QORMathBox& box);
  const QORMathBox& GetBox() const { return _box; }

  /// False for a point outside the box or with a coordinate that is no number.
  bool GetCellFromPoint(const QORMathPoint& point, CellIndex& cell) const;
  /// The block of cells, both ends included, that holds all within the radius. False when there is none.
  bool GetCells(const QORMathPoint& point, double radius, CellIndex& low, CellIndex& high) const;
  /// The cells that the segment crosses, from `p` to `q`.
  QORRawColl<CellIndex> GetBarCellsFromPoints(const QORMathPoint& p, const QORMathPoint& q) const;

 private:
  /// The nearest cell along the axis.
  int GetIndex(double coordinate, int axis) const;

  CellIndex _counts;
  QORMathBox _box;
  QORMathVector _density;  ///< cells per length; 0 where the box is flat
};
