#pragma once

#include <limits>
#include <map>
#include <optional>
#include <queue>

#include "CellRoute.h"
#include "CellTracks.h"

namespace Poly::Routing {

/// Finds the cheapest way between two ports. It costs its length, a little for each bend, and something for
/// each piece that comes nearer to boxes than it should.
///
/// A way leads from cell to cell. Its length is that of lines that touch the obstacles they pass, from one
/// port to the other, so it does not matter where else the grid is cut. A line that bends can be moved back
/// to where it came from until it touches an obstacle on that side, without getting longer; so only such
/// places, and those in front of the two ports, need to be looked at, and long empty stretches are crossed in
/// one step. The way that was found then bends as late as it can.
class ConnectorSearch {
 public:
  explicit ConnectorSearch(RoutingGrid& grid);

  /// A bend costs as much as a piece of line that is as long as the distance from boxes. Where no distance is
  /// kept (it is 0, as always when the mode asks for no spacing), a bend costs next to nothing and only
  /// decides between ways of equal length. A way does not stay in a slit, a row or column of cells narrower
  /// than this, where it can lie beside it as well. With tracks it crosses no connector that they hold, and
  /// is added to them.
  CellRoute Run(const std::vector<PortGate>& starts, const std::vector<PortGate>& ends, bool throughBoxes,
                double boxDistance, double slit, CellTracks* tracks);

  /// Length, without what bends cost, of the way from the middle of the start's cell to this one as the last
  /// run found it, -1 when it did not come there.
  double LengthAt(GridCell cell, int region);

 private:
  using Length = std::int64_t;  ///< or a cost, in units, so that equal ways have equal lengths

  struct Gate : PortGate {
    Length sideAt, lowAt, highAt;  ///< the same in units
  };

  /// The latest label of each state that a search has opened: a hash table that starts small with every
  /// search, because most of them are short.
  class LabelTable {
   public:
    void Clear();
    /// -1 for a new key.
    int& operator[](std::uint64_t key);

   private:
    static constexpr std::uint64_t Free = ~std::uint64_t{0};
    struct Entry {
      std::uint64_t key = Free;
      int label = -1;
    };
    Entry& Find(std::uint64_t key);
    std::vector<Entry> _entries;  ///< a power of two, at most half of them in use
    std::size_t _count = 0;
  };

  /// The search has come to this cell in this direction.
  struct CellLabel {
    GridCell cell;
    int direction;
    int region;
    CellTracks::Range range;  ///< what the connectors beside the last line leave to it
    CellTracks::Range room;   ///< where that line misses least of its distance from boxes
    Length low, high;         ///< where the current line may lie across its direction
    Length along;             ///< how far it has come
    Length length;            ///< of the way so far
    Length price;             ///< what its bends cost, and the distances that it misses
    int previous = -1;        ///< none for the first cell in front of the start
    int rival = -1;           ///< an earlier label of the same state
    int gate = 0;             ///< by which it started or, once it is complete, ended
    bool isFirst = true;      ///< still on the line that leaves the start
    bool isLast = false;      ///< on a line that runs straight into an end
    bool isTurned = false;    ///< has just turned here
    bool isComplete = false;
    /// Where the way turns back within its cell: direction of the short piece between.
    int jog = 0;

    Length Cost() const { return length + price; }
  };
  struct SearchEntry {
    Length total;  ///< least cost of a complete way through this state
    Length left;
    int state;
    bool operator<(const SearchEntry& other) const {
      if (total != other.total) return total > other.total;
      if (left != other.left) return left > other.left;
      return state < other.state;  // goes on with the latest one, however many cells its way has crossed
    }
  };

  void MeasureGrid(double hair);
  Length Units(int axis, double value) const;
  std::vector<Gate> Measure(const std::vector<PortGate>& gates) const;
  std::pair<Length, Length> PlaceOf(const Gate& gate, int cell) const;
  Length SizeOf(int axis, int cell) const { return _at[axis][cell + 1] - _at[axis][cell]; }
  int FindWay();
  int Search();
  void HeedBoxes(CellLabel& label, Length length) const;
  void HeedCorner(CellLabel& label, int direction, const Gate* port) const;
  void GoOn(CellLabel& label, Length along) const;
  void Pass(CellLabel& label, int to) const;
  CellLabel Completed(int index, int gate) const;
  void Open(CellLabel state);
  Length LeastRest(const CellLabel& state) const;
  void Start();
  void Finish(int index);
  static std::array<CellTracks::Exit, 2> ExitsOf(const PortGate& start, const PortGate& end, bool isStraight);
  bool KeepsOrder(const CellLabel& complete) const;
  CellLabel Turned(int index, int sign, const Gate* end = nullptr) const;
  std::optional<CellLabel> Moved(int index, int to) const;
  void Turn(int index);
  void StepAside(int index);
  void Advance(int index);
  void Return(int index);
  int NextWall(GridCell from, int direction) const;
  int NextPortCell(int axis, int from, int sign) const;
  CellRoute Extract(int index) const;
  const CellLabel& FirstOf(const CellLabel& label) const;
  int BendLate(int complete);
  int Trace(const CellRoute& route, int complete);
  bool Remember(CellRoute& route, int index);
  void FindLengths();

  RoutingGrid& _grid;
  double _extent = 0;                      ///< of the drawing
  double _unit;                            ///< about an eighth of the tolerance
  double _precision = 0;                   ///< of coordinates; a multiple of the unit
  std::array<std::vector<Length>, 2> _at;  ///< the grid's lines in units

  bool _throughBoxes = false;
  double _boxDistance = 0;
  Length _bendCost = 0;         ///< the price of each bend
  Length _overhang = 0;         ///< by which a line reaches beyond its corner: the distance from boxes
  bool _keepsOffPorts = false;  ///< a way through boxes does not enter the cells of its own ports
  bool _heedsDistance = false;  ///< a distance from boxes that is missing costs something
  Length _mostCost = 0;         ///< of a way that may be taken
  CellTracks* _tracks = nullptr;
  std::vector<Gate> _starts, _ends;
  std::array<std::vector<int>, 2> _portCells;  ///< columns and rows in front of the ports, sorted
  std::vector<CellLabel> _states;
  std::priority_queue<SearchEntry> _open;
  LabelTable _latest;
  std::map<std::array<int, 3>, Length> _lengths;  ///< by cell and region, once somebody has asked
};

}  // namespace Poly::Routing
