#pragma once

#include <span>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolySmallVector.h"

namespace PolyOverlay {

/// How often each operand encloses a place, or how much that changes across a sheet.
class Windings {
 public:
  struct Item {
    int operand, value;
  };

  int Get(int operand) const;
  void Add(int operand, int value);
  void Add(const Windings& other, int sign = 1);
  bool IsZero() const { return _items.empty(); }
  /// Returns true if some number is neither 0 nor 1. Only the operands whose bits are set count.
  bool HasOverlap(unsigned operands = ~0u) const;
  const Item* begin() const { return _items.begin(); }
  const Item* end() const { return _items.end(); }

 private:
  Poly::SmallVector<Item, 2> _items;  ///< by ascending operand, without zeros
};

/// Joins the sides of sheets to regions of space, and tells how often each operand encloses these.
///
/// Two sides that see each other border on one region: neighbours in a turn around a bar, and neighbours on a
/// straight line through everything. So a graph of sides is all that is needed; crossing a sheet changes the
/// numbers by its jumps. Where things lie so near to each other that rounding decides about their order,
/// everything else is settled first. Then they are met in the order in which they lie if that agrees with
/// what is known and no operand encloses a place twice, or else in one that does.
///
/// Sides are numbered: 2 * sheet at the back, and one more in front.
class SpaceGraph {
 public:
  /// A sheet on a way through space.
  struct Crossing {
    int enter, leave;         ///< its sides; the same one where the way only touches the sheet
    bool liesOnNext = false;  ///< rounding decides which of the two comes first
  };
  using Way = std::vector<Crossing>;
  /// Passes through a sheet.
  static Crossing Cross(int sheet, bool fromFront) { return {2 * sheet + fromFront, 2 * sheet + !fromFront}; }

  /// The jumps of each sheet. The numbers of the operands whose bits are set may contradict each other.
  explicit SpaceGraph(std::vector<Windings> jumps, unsigned toleratedOperands = 0);

  /// A way around a bar. `parting` says how far its crossings are apart; of turns with an order in doubt, the
  /// clearest ones count first.
  void AddTurn(const Way& turn, double parting = 0);
  const Windings& GetJumps(int sheet) const { return _jumps[sheet]; }
  /// Sheets of one piece hang together by turns without a doubt.
  int GetPiece(int sheet) const { return _pieces.Find(sheet); }
  /// A way from infinity to infinity. Each piece needs a line that meets it.
  void AddLine(Way line) { _lines.push_back(std::move(line)); }
  /// Finds the regions and the numbers of all sheets.
  void Solve();

  /// For numbers that begin somewhere else than at infinity: fixes those at a side, and carries them on as
  /// far as turns reach. Appends the sheets that had none.
  void Reach(int side, const Windings& numbers, std::vector<int>& reached);

  bool IsKnown(int sheet) const { return _isKnown[sheet]; }
  Windings GetNumbers(int side) const;
  /// Regions are numbered without gaps; 1 reaches to infinity.
  unsigned GetRegion(int side) const { return _regionNumbers[side + FirstSide]; }
  bool HasContradiction() const { return _hasContradiction; }
  /// Returns true if a solid has a hole, at which its two sides meet.
  bool HasBorder() const { return _hasBorder; }
  /// Returns true if a line comes from infinity into an operand, at a sheet whose numbers say that it is not
  /// outside there.
  bool HasMisplacedOperand() const;
  /// Returns true if an operand has a number below 0 somewhere and nowhere one above: the outside was taken
  /// for the inside.
  bool HasOperandInsideOut() const;
  /// Returns true if an operand whose bit is set encloses some region otherwise than once.
  bool HasOverlap(unsigned operands = ~0u) const;

 private:
  static constexpr int Infinity = 1, FirstSide = 2;

  struct DoubtfulTurn {
    Way way;
    double parting;
    bool isSolved = false;
  };

  bool Contradict(const Windings& a, const Windings& b) const;
  void Step(const Crossing& crossing, Windings& numbers) const;
  void Tie(int a, int b);
  void SortTies();
  void Carry(int side, const Windings& numbers);
  bool Fits(const Crossing& crossing, const Windings& numbers, bool mayOverlap) const;
  bool Arrange(std::span<Crossing> way, Windings numbers, bool mayOverlap) const;
  bool SolveTurn(const Way& turn, bool mayOverlap);
  void SolveTurns();
  void SolveLine(const Way& line, bool isLast);

  std::vector<Windings> _jumps, _backs;  ///< by sheet
  std::vector<bool> _isKnown;            ///< by sheet
  unsigned _toleratedOperands;
  Poly::DisjointSets _pieces;              ///< of sheets
  Poly::DisjointSets _regions;             ///< of sides, which begin at `FirstSide`
  std::vector<unsigned> _regionNumbers;    ///< by side, in the same way
  std::vector<std::pair<int, int>> _ties;  ///< sides that see each other; once sorted, both ways
  std::vector<int> _firstTies;             ///< of each sheet, once they are sorted
  std::vector<DoubtfulTurn> _doubtful;
  std::vector<std::vector<int>> _doubtfulOf;  ///< by sheet
  std::vector<std::pair<double, int>> _next;  ///< a heap of doubtful turns, by parting and falling number
  std::vector<Way> _lines;
  std::vector<int> _reached;
  bool _hasContradiction = false, _hasBorder = false;
};

}  // namespace PolyOverlay
