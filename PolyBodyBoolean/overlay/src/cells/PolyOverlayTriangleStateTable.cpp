/*
 * Keeps the state bits, edge marks, values and winding numbers of the triangles of one face,
 * addressed by rows from a shared index map. Low operands and the own operand have a dense column
 * each; others get an entry in a row only when one is edited, and read as 0 until then. A winding
 * holds the jump as `first` and the number behind as `second`, which counts only once `known` is
 * set. The rows must be grown after the index map grows, because writes to a row beyond the
 * current size are ignored or refused.
 */
#include "PolyOverlayTriangleStateTable.h"

#include <algorithm>

#include "PolyLargeArray.h"

namespace PolyOverlay {

TriangleStateTable::TriangleStateTable(const TriangleIndexMap& rows, int ownJump, int ownOperand,
                                       int nbOperands)
    : _rows(rows), _ownOperand(ownOperand) {
  // The column count has to be set before the rows grow, since GrowRows fills only the columns in
  // use.
  SetOperandCount(nbOperands);
  GrowRows(ownJump);
}

void TriangleStateTable::GrowRows(int ownJump) {
  const auto size = static_cast<std::size_t>(_rows.GetCapacity());
  if (size <= _states.size()) return;
  for (int column = 0; column < _nbColumns; ++column) {
    if (_states.empty()) Poly::ReserveLarge(_columns[column], size, Poly::AllThreads);
    // Only new rows receive the fill value; existing windings keep theirs. The own operand starts
    // with the jump of the face, the others with 0.
    _columns[column].resize(size, Winding{column == GetColumn(_ownOperand) ? ownJump : 0});
  }
  _marks.resize(size);
  _states.resize(size);
}

void TriangleStateTable::SetOperandCount(int nbOperands) {
  _nbOperands = std::max(_nbOperands, nbOperands);
  // An own operand beyond the low columns takes the extra column at OwnColumn, so its numbers stay
  // dense too.
  _nbColumns = _ownOperand >= OwnColumn ? OwnColumn + 1 : std::min(_nbOperands, OwnColumn);
  for (int column = 0; column < _nbColumns; ++column) _columns[column].resize(_states.size());
}

// The index map hands freed rows out again, so a row must be brought back to its initial state or
// the new triangle would inherit the data of the old one.
HRESULT TriangleStateTable::ResetRow(int triangle, int ownJump) {
  const std::size_t row = Row(triangle);
  if (row >= _states.size()) return S_FALSE;
  _states[row] = 0;
  _marks[row] = 0;
  if (row < _values.size()) _values[row] = nullptr;
  if (row < _entries.size()) _entries[row].clear();
  for (int column = 0; column < _nbColumns; ++column)
    _columns[column][row] = Winding{column == GetColumn(_ownOperand) ? ownJump : 0};
  return S_OK;
}

// ---- winding numbers ----

TriangleStateTable::Winding TriangleStateTable::ReadEntry(std::size_t row, int operand) const {
  // A stored entry takes precedence. Without one the jump and back number are 0, and they count as
  // known only if the operand was chosen and the row carries OthersKnown.
  if (row < _entries.size())
    for (const Entry& entry : _entries[row])
      if (entry.operand == operand) return entry.winding;
  const bool isChosen = static_cast<std::size_t>(operand) < _isOtherChosen.size() && _isOtherChosen[operand];
  return {0, 0, isChosen && (_states[row] & OthersKnown)};
}

/// The next call may move an entry.
TriangleStateTable::Winding* TriangleStateTable::Edit(int triangle, int operand) {
  const std::size_t row = Row(triangle);
  if (row >= _states.size() || operand < 0 || operand >= _nbOperands) return nullptr;
  if (const int column = GetColumn(operand); column >= 0) return &_columns[column][row];
  if (row >= _entries.size()) _entries.resize(_states.size());
  for (Entry& entry : _entries[row])
    if (entry.operand == operand) return &entry.winding;
  // Remembers that the operand has entries somewhere, which lets ClearAllSideFlags skip the walk
  // over the rows for operands without any.
  _hasEntries.resize(_nbOperands);
  _hasEntries[operand] = true;
  // Starts from what a read gives at this moment, so creating the entry changes no answer.
  _entries[row].push_back({operand, ReadEntry(row, operand)});
  return &_entries[row].back().winding;
}

void TriangleStateTable::ChooseOthers(const std::vector<bool>& isChosen) {
  _isOtherChosen = isChosen;
  // The bit refers to the former choice; left set, it would declare the newly chosen operands
  // known in those rows.
  for (std::uint16_t& state : _states) state = static_cast<std::uint16_t>(state & ~OthersKnown);
}

// A number is fixed once: the same value again gives S_FALSE, a different one E_FAIL, and the
// stored number stays. Only ClearSideFlag, ClearAllSideFlags or a row reset frees it.
HRESULT TriangleStateTable::Fix(Winding& winding, int value) {
  if (winding.known) return winding.second == value ? S_FALSE : E_FAIL;
  winding.second = value;
  winding.known = true;
  _modified = true;
  return S_OK;
}

bool TriangleStateTable::IsFirstSideSet(int triangle, int operand) const {
  const Winding winding = Read(triangle, operand);
  return winding.known && !winding.firstExcluded;
}

bool TriangleStateTable::IsSecondSideSet(int triangle, int operand) const {
  const Winding winding = Read(triangle, operand);
  return winding.known && !winding.secondExcluded;
}

void TriangleStateTable::GetAllWN(int triangle, std::vector<int>& wns) const {
  wns.assign(_nbOperands, 0);
  ForEachStoredOperand(triangle, [&](int operand) { wns[operand] = GetFirstWN(triangle, operand); });
}

void TriangleStateTable::GetAllTotalWN(int triangle, std::vector<int>& wns) const {
  wns.assign(_nbOperands, 0);
  ForEachStoredOperand(triangle, [&](int operand) {
    // The sum of back number and jump means nothing until the back number is known, so 0 is
    // reported instead.
    wns[operand] = GetSideFlag(triangle, operand) ? GetTotalWN(triangle, operand) : 0;
  });
}

void TriangleStateTable::GetAllSecondWN(int triangle, std::vector<int>& wns) const {
  wns.assign(_nbOperands, 0);
  ForEachStoredOperand(triangle, [&](int operand) { wns[operand] = GetSecondWN(triangle, operand); });
}

void TriangleStateTable::SetFirstWN(int triangle, int operand, int value) {
  if (Row(triangle) >= _states.size() || operand < 0 || operand >= _nbOperands) return;
  // Comparing first avoids creating an entry just to store the 0 that a missing one already reads
  // as.
  if (GetFirstWN(triangle, operand) != value) Edit(triangle, operand)->first = value;
  _modified = true;
}

HRESULT TriangleStateTable::SetAllWN(int triangle, std::span<const int> jumps) {
  if (std::ssize(jumps) != _nbOperands) return E_FAIL;
  ForEachStoredOperand(triangle, [&](int operand) { SetFirstWN(triangle, operand, jumps[operand]); });
  // The first pass covers operands with storage, including those that drop to 0. This one creates
  // entries for the rest, and only where the jump is not 0.
  for (int operand = OwnColumn; operand < _nbOperands; ++operand)
    if (jumps[operand] != 0) SetFirstWN(triangle, operand, jumps[operand]);
  return S_OK;
}

HRESULT TriangleStateTable::UpdateWN(int triangle, int operand, int value) {
  // Reading before editing keeps an already known number from creating an entry.
  if (const Winding former = Read(triangle, operand); former.known)
    return former.second == value ? S_OK : E_FAIL;
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return E_INVALIDARG;
  return FAILED(Fix(*winding, value)) ? E_FAIL : S_OK;
}

HRESULT TriangleStateTable::SetAllSecondWN(int triangle, std::span<const int> values) {
  if (std::ssize(values) != _nbOperands) return E_FAIL;
  HRESULT result = S_OK;
  // Stops at the first conflict; numbers written before it stay.
  for (int operand = 0; operand < static_cast<int>(values.size()) && SUCCEEDED(result); ++operand)
    result = UpdateWN(triangle, operand, values[operand]);
  return result;
}

// Crosses the triangle from back to front: `value` comes in as the back number and leaves as the
// front one. With jump 1, a value of 0 fixes the back at 0 and goes on as 1. It moves on even if
// the number conflicts, so the result has to be checked.
HRESULT TriangleStateTable::AccumulateSecondWN(int triangle, int operand, int& value) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return E_INVALIDARG;
  const HRESULT result = Fix(*winding, value);
  value += winding->first;
  return result;
}

// The opposite crossing: `value` comes in as the front number, and with jump 1 a front of 1 gives
// and fixes a back of 0.
HRESULT TriangleStateTable::DeduceSecondWN(int triangle, int operand, int& value) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return S_FALSE;
  value -= winding->first;
  return Fix(*winding, value);
}

HRESULT TriangleStateTable::SetFirstSideExcluded(int triangle, int operand, bool on) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return E_INVALIDARG;
  // Exclusion qualifies a known winding number, so it is not recorded before the number is fixed.
  if (!winding->known) return S_FALSE;
  winding->firstExcluded = on;
  return S_OK;
}

HRESULT TriangleStateTable::SetSecondSideExcluded(int triangle, int operand, bool on) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return E_INVALIDARG;
  if (!winding->known) return S_FALSE;
  winding->secondExcluded = on;
  return S_OK;
}

void TriangleStateTable::ClearSideFlag(int triangle, int operand) {
  // Rebuilding from the jump alone drops the back number and both exclusions together.
  if (Winding* const winding = Edit(triangle, operand)) *winding = Winding{winding->first};
}

void TriangleStateTable::ClearAllSideFlags(int operand) {
  const auto forget = [](Winding& winding) { winding = Winding{winding.first}; };
  const auto isSet = [&](const std::vector<bool>& flags) {
    return static_cast<std::size_t>(operand) < flags.size() && flags[operand];
  };
  if (const int column = GetColumn(operand); column >= 0) std::ranges::for_each(_columns[column], forget);
  // Without this, rows that carry OthersKnown would go on reporting the operand as known with 0.
  if (isSet(_isOtherChosen)) _isOtherChosen[operand] = false;
  if (!isSet(_hasEntries)) return;
  for (std::vector<Entry>& entries : _entries)
    for (Entry& entry : entries)
      if (entry.operand == operand) forget(entry.winding);
}

// ---- state ----

void TriangleStateTable::Write(int triangle, unsigned mask, unsigned bits) {
  const std::size_t row = Row(triangle);
  if (row >= _states.size()) return;
  _states[row] = static_cast<std::uint16_t>((_states[row] & ~mask) | bits);
  _modified = true;
}

int TriangleStateTable::GetSideCount(int triangle) const {
  const unsigned state = State(triangle);
  // OneSided counts only together with Sided; a sided triangle without it has two sides.
  return !(state & Sided) ? 0 : state & OneSided ? 1 : 2;
}

void TriangleStateTable::SetSideCode(int triangle, int side) {
  const unsigned code = side > 0 ? PositiveSide : side < 0 ? NegativeSide : 0;
  // Both side bits are in the mask, so a former side cannot remain beside the new one. Side 0
  // leaves only SideCodeWritten, which keeps "decided as none" apart from "not decided".
  Write(triangle, SideCodeWritten | PositiveSide | NegativeSide, SideCodeWritten | code);
}

int TriangleStateTable::GetSideCode(int triangle) const {
  const unsigned state = State(triangle);
  return state & PositiveSide ? 1 : state & NegativeSide ? -1 : 0;
}

// Going back to unwritten also erases the side; the other branch adds the written bit and leaves
// the side alone.
void TriangleStateTable::ResetSideCode(int triangle, bool unwritten) {
  if (unwritten)
    Write(triangle, SideCodeWritten | PositiveSide | NegativeSide, 0);
  else
    Write(triangle, SideCodeWritten, SideCodeWritten);
}

void TriangleStateTable::ClearAllMarks() {
  for (std::uint16_t& state : _states) state = static_cast<std::uint16_t>(state & ~Marked);
}

void TriangleStateTable::ClearAllEdgeFlags() { std::ranges::fill(_marks, 0); }

QORPolyFace* TriangleStateTable::GetValue(int triangle) const {
  const std::size_t row = Row(triangle);
  return row < _values.size() ? _values[row] : nullptr;
}

void TriangleStateTable::SetValue(int triangle, QORPolyFace* value) {
  const std::size_t row = Row(triangle);
  if (row >= _states.size()) return;
  // Values take no memory until the first one is set, which is why GetValue answers null for rows
  // beyond the array.
  if (_values.empty()) Poly::ReserveLarge(_values, _states.size(), Poly::AllThreads);
  if (row >= _values.size()) _values.resize(_states.size());
  _values[row] = value;
}

}  // namespace PolyOverlay
