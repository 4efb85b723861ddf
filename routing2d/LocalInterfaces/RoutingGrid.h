#pragma once

#include <cstdint>
#include <memory>
#include <optional>

#include "CellSet.h"
#include "QORPoly2DOrthogonalRoutingBox.h"

namespace Poly::Routing {

/// Coordinates of the grid's lines along x and y; cell k lies between lines k and k + 1.
struct GridLines {
  std::array<std::vector<double>, 2> at;

  int Cells(int axis) const { return std::max(0, static_cast<int>(at[axis].size()) - 1); }
  double Middle(int axis, int cell) const { return (at[axis][cell] + at[axis][cell + 1]) / 2; }
};

}  // namespace Poly::Routing

/// The direction in which a side of a box faces.
constexpr int OutOfSide(int side) { return std::array{2, 0, 1, 3}[side]; }

namespace Poly::Routing {

/// A stretch of a box side at which a connector may end, seen from the free cells in front of it.
struct PortGate {
  int out = 0;                      ///< direction in which a connector leaves the box
  int front = 0;                    ///< index, along `out`, of the cells in front of the side
  int first = 0, last = 0;          ///< these cells, counted along the side
  double side = 0;                  ///< coordinate of the side
  double low = 0, high = 0;         ///< where along the side a connector may end; equal for a fixed port
  std::optional<double> preferred;  ///< where between these the port likes it best

  bool IsFixed() const { return low == high; }
};

}  // namespace Poly::Routing

/// The plane cut along the edges of all boxes, with an outer ring of cells outside the drawing area.
/// Connectors run from cell to cell.
class RoutingGrid {
 public:
  struct Box {
    QORMathBox2D geometry;
    QORPoly2DRouting::CornerLimits corners;
    bool isActive, isRoot;

    static Box Of(const QORPoly2DOrthogonalRoutingBox& box) {
      return {box.GetGeometry(), box.GetCornerLimits(), box.IsActivated() != 0, box.GetId() == 0};
    }
  };
  /// The drawing area comes first.
  RoutingGrid(const std::vector<Box>& boxes, double tolerance);

  const std::shared_ptr<const Poly::Routing::GridLines>& Lines() const { return _lines; }
  /// Whether the cells would take gigabytes; then none are made.
  bool IsTooLarge() const { return static_cast<double>(Cells(0)) * Cells(1) > 2e9; }

  double Tolerance() const { return _tolerance; }
  int Cells(int axis) const { return _lines->Cells(axis); }
  double At(int axis, int line) const { return _lines->at[axis][line]; }
  const Poly::Routing::CellSet& Blocked() const { return _blocked; }

  /// The sides of the next boxes below and above this free cell, as a line along this axis passes them.
  std::pair<double, double> WallsBeside(int axis, GridCell cell) const;

  /// How far from its point a preferred port may be met: up to this distance, and between these points of its
  /// side.
  struct Reach {
    double distance;
    double first = 0, last = 1;
  };
  /// Where a connector of this port may end. Gates whose front cells are blocked are left out unless
  /// `evenBlocked`.
  std::vector<Poly::Routing::PortGate> Gates(const QORPoly2DOrthogonalRoutingPort& port, const Box& box,
                                             const Reach& reach, bool evenBlocked) const;

  /// Prepares `Bends`, which only a search needs.
  void FindBends();
  /// Cells where a way that travels in this direction may have to bend: where it goes on beside an obstacle
  /// that it touches on the side from which it came. That suffices whatever a bend costs, since a line that
  /// is moved there makes the way no longer and adds no bend. Lines run along the direction's axis.
  const Poly::Routing::BitLines& Bends(int direction) const { return _bends[direction]; }
  /// Lets ways bend everywhere on the free run of cells, along the axis, that holds this cell.
  void AllowBendsAlong(int axis, GridCell cell);

 private:
  struct Range {
    GridCell first, last;
    bool IsEmpty() const { return first[0] > last[0] || first[1] > last[1]; }
  };
  static Poly::Routing::GridLines MakeLines(const std::vector<Box>& boxes, double tolerance);
  Range CellsOf(const Box& box) const;
  void MarkRoot(const Box& root);
  void MarkBox(const Box& box);
  void MarkCorners(const Box& box);
  void AllowBends(int direction, int across, int first, int last);

  double _tolerance;
  std::shared_ptr<const Poly::Routing::GridLines> _lines;
  Poly::Routing::CellSet _blocked;
  Poly::Routing::BitLines _crowded;  ///< by row: covered by more than one active box
  Poly::Routing::BitLines _corner;   ///< by row: in a corner zone of a box
  std::array<Poly::Routing::BitLines, 4> _bends;
};
