#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "PolyOverlayTriangleIndexMap.h"

class QORPolyFace;

namespace PolyOverlay {

/// The state, the flood marks, the result face and the winding numbers of each triangle of a face.
///
/// For each operand a triangle has a *first* winding number, its jump; a *second* one, at its back, which is
/// known once the *side flag* is set; and their *total*, in front of it. For a triangle that is not known, or
/// an operand that does not exist, getters answer 0 or false and setters do nothing.
///
/// Of many operands a triangle has to do with a few. So only the first two and the face's own have a column;
/// the others get an entry at a triangle when something is written for them there.
class TriangleStateTable {
 public:
  /// Every triangle starts with the jump `ownJump` for the face's own operand and 0 for the others.
  TriangleStateTable(const TriangleIndexMap& rows, int ownJump, int ownOperand, int nbOperands);

  /// Follows the index map after it has given out new rows.
  void GrowRows(int ownJump);
  void SetOperandCount(int nbOperands);
  /// Makes the row as a new one is. S_FALSE for a triangle that is not known.
  HRESULT ResetRow(int triangle, int ownJump);
  /// Returns true once a state or a winding number has been written; marks and result faces do not count.
  bool IsModified() const { return _modified; }

  // ---- winding numbers ----

  int GetFirstWN(int triangle, int operand) const { return Read(triangle, operand).first; }
  int GetSecondWN(int triangle, int operand) const { return Read(triangle, operand).second; }
  int GetTotalWN(int triangle, int operand) const {
    const Winding winding = Read(triangle, operand);
    return winding.first + winding.second;
  }
  bool GetSideFlag(int triangle, int operand) const { return Read(triangle, operand).known; }
  /// Returns true if the numbers are known and that side has not been excluded.
  bool IsFirstSideSet(int triangle, int operand) const;
  bool IsSecondSideSet(int triangle, int operand) const;
  /// One number for each operand: the jumps, and the numbers in front and at the back, 0 where unknown.
  void GetAllWN(int triangle, std::vector<int>& wns) const;
  void GetAllTotalWN(int triangle, std::vector<int>& wns) const;
  void GetAllSecondWN(int triangle, std::vector<int>& wns) const;

  void SetFirstWN(int triangle, int operand, int value);
  /// E_FAIL unless there is one jump for each operand.
  HRESULT SetAllWN(int triangle, std::span<const int> jumps);
  /// Fixes the number at the back. E_FAIL when it is known to be another, E_INVALIDARG for an unknown
  /// triangle.
  HRESULT UpdateWN(int triangle, int operand, int value);
  HRESULT SetAllSecondWN(int triangle, std::span<const int> values);  // spare
  /// As `UpdateWN`, but S_FALSE when the number was known and agrees; `value` comes back as the number in
  /// front.
  HRESULT AccumulateSecondWN(int triangle, int operand, int& value);
  /// The same from the front; `value` comes back as the number at the back. S_FALSE for an unknown triangle.
  HRESULT DeduceSecondWN(int triangle, int operand, int& value);  // spare
  /// S_FALSE, with nothing written, while the numbers are not known; E_INVALIDARG for an unknown triangle.
  HRESULT SetFirstSideExcluded(int triangle, int operand, bool on);
  HRESULT SetSecondSideExcluded(int triangle, int operand, bool on);
  /// Forgets all but the jump.
  void ClearSideFlag(int triangle, int operand);
  void ClearAllSideFlags(int operand);

  /// Calls `visit(operand)` for at least those operands that have a number other than 0 at the triangle.
  template <class Visitor>
  void ForEachStoredOperand(int triangle, const Visitor& visit) const {
    const std::size_t row = Row(triangle);
    if (row >= _states.size()) return;
    for (int column = 0; column < _nbColumns; ++column) visit(column < OwnColumn ? column : _ownOperand);
    if (row < _entries.size())
      for (const Entry& entry : _entries[row]) visit(entry.operand);
  }
  /// Names the operands for which `SetOthersKnown` speaks, and takes back all calls of it.
  void ChooseOthers(const std::vector<bool>& isChosen);
  /// Says that the number is 0 for all of them that are not stored at the triangle.
  void SetOthersKnown(int triangle) { Write(triangle, OthersKnown, OthersKnown); }

  // ---- state ----

  /// *Active* means absorbed by a coinciding triangle, and so out of play.
  void SetActive(int triangle, bool on) { Write(triangle, Active, on ? Active : 0); }
  bool GetActiveFlag(int triangle) const { return State(triangle) & Active; }
  /// Records that the triangle has been tested, and whether it is flat (*one-sided*).
  void SetSided(int triangle, bool oneSided) { Write(triangle, Flat, oneSided ? Flat : Sided); }
  void ClearSided(int triangle) { Write(triangle, Flat, 0); }
  /// 0 when it has not been tested, 1 when it is flat, else 2.
  int GetSideCount(int triangle) const;
  /// *Forced* out of play.
  void SetForced(int triangle, bool on) { Write(triangle, Forced, on ? Forced : 0); }
  bool GetForcedFlag(int triangle) const { return State(triangle) & Forced; }
  /// Returns true if the triangle is out of play: absorbed, flat or forced out.
  bool IsKept(int triangle) const { return State(triangle) & (Active | OneSided | Forced); }
  bool IsActiveOrBothSideBits(int triangle) const { return State(triangle) & (Active | OneSided); }
  void SetInverted(int triangle, int sign) { Write(triangle, Inverted, sign < 0 ? Inverted : 0); }
  int GetOrientationSign(int triangle) const { return State(triangle) & Inverted ? -1 : 1; }
  /// Stores the sign of the side that goes into the result, which also counts as disabling the triangle.
  void SetSideCode(int triangle, int side);
  int GetSideCode(int triangle) const;
  /// With `unwritten` the code is forgotten, else it only counts as written.
  void ResetSideCode(int triangle, bool unwritten);
  bool IsSideCodeUnwritten(int triangle) const { return !(State(triangle) & SideCodeWritten); }
  void SetMarked(int triangle, bool on = true) { Write(triangle, Marked, on ? Marked : 0); }
  bool IsMarked(int triangle) const { return State(triangle) & Marked; }
  void ClearAllMarks();

  // ---- flood marks: one for each of the edges 0 to 2, and one for the triangle ----

  void SetEdgeFlag(int triangle, int edge) { WriteMarks(triangle, EdgeBit(edge), true); }
  bool HasEdgeFlag(int triangle, int edge) const { return Marks(triangle) & EdgeBit(edge); }
  void ClearEdgeFlags(int triangle) { WriteMarks(triangle, AllEdges, false); }
  void SetTriangleFlag(int triangle) { WriteMarks(triangle, TriangleBit, true); }
  bool HasTriangleFlag(int triangle) const { return Marks(triangle) & TriangleBit; }
  void ClearTriangleFlag(int triangle) { WriteMarks(triangle, TriangleBit, false); }
  /// Clears all four marks of all triangles.
  void ClearAllEdgeFlags();

  // ---- the result face ----

  QORPolyFace* GetValue(int triangle) const;
  void SetValue(int triangle, QORPolyFace* value);
  void ClearAllValues() { _values.clear(); }

 private:
  static constexpr unsigned Active = 0x1, Sided = 0x2, OneSided = 0x4, Flat = Sided | OneSided, Forced = 0x8;
  static constexpr unsigned Inverted = 0x10, SideCodeWritten = 0x20, PositiveSide = 0x40, NegativeSide = 0x80;
  static constexpr unsigned Marked = 0x100, OthersKnown = 0x200;
  static constexpr unsigned AllEdges = 0x7, TriangleBit = 0x8;

  struct Winding {
    int first : 14 = 0, second : 14 = 0;
    bool known : 1 = false, firstExcluded : 1 = false, secondExcluded : 1 = false;
  };

  struct Entry {
    int operand;
    Winding winding;
  };
  static constexpr int OwnColumn = 2, NoColumn = -1;

  int GetColumn(int operand) const {
    const int column = operand < OwnColumn ? operand : operand == _ownOperand ? OwnColumn : NoColumn;
    return column < _nbColumns ? column : NoColumn;
  }
  Winding ReadEntry(std::size_t row, int operand) const;
  static unsigned EdgeBit(int edge) { return edge >= 0 && edge < 3 ? 1u << edge : 0; }
  /// The row, or a number beyond the arrays.
  std::size_t Row(int triangle) const { return static_cast<std::size_t>(_rows.GetRow(triangle)); }
  unsigned State(int triangle) const {
    const std::size_t row = Row(triangle);
    return row < _states.size() ? _states[row] : 0;
  }
  unsigned Marks(int triangle) const {
    const std::size_t row = Row(triangle);
    return row < _marks.size() ? _marks[row] : 0;
  }
  Winding Read(int triangle, int operand) const {
    const std::size_t row = Row(triangle);
    if (row >= _states.size()) return {};
    const int column = GetColumn(operand);
    return column >= 0 ? _columns[column][row] : ReadEntry(row, operand);
  }
  Winding* Edit(int triangle, int operand);
  /// Fixes the number at the back; S_FALSE when it was known and agrees.
  HRESULT Fix(Winding& winding, int value);
  void Write(int triangle, unsigned mask, unsigned bits);
  void WriteMarks(int triangle, unsigned mask, bool on) {
    const std::size_t row = Row(triangle);
    if (row < _marks.size())
      _marks[row] = static_cast<std::uint8_t>(on ? _marks[row] | mask : _marks[row] & ~mask);
  }

  const TriangleIndexMap& _rows;
  int _ownOperand;
  std::vector<std::uint16_t> _states;
  std::vector<std::uint8_t> _marks;
  std::vector<QORPolyFace*> _values;  ///< grows when it is written
  int _nbOperands = 0, _nbColumns = 0;
  std::vector<Winding> _columns[OwnColumn + 1];  ///< by row
  std::vector<std::vector<Entry>> _entries;      ///< by row; grows when it is written
  std::vector<bool> _isOtherChosen;              ///< by operand, or empty
  std::vector<bool> _hasEntries;                 ///< by operand: somewhere, now or earlier
  bool _modified = false;
};

}  // namespace PolyOverlay
