#include "PolyOverlayTriangleStateTable.h"

#include <algorithm>

namespace PolyOverlay {

TriangleStateTable::TriangleStateTable(const TriangleIndexMap& rows, int ownJump, int ownOperand,
                                       int nbOperands)
    : _rows(rows), _ownOperand(ownOperand), _windings(nbOperands) {
  GrowRows(ownJump);
}

void TriangleStateTable::GrowRows(int ownJump) {
  const auto size = static_cast<std::size_t>(_rows.GetCapacity());
  if (size <= _states.size()) return;
  for (int operand = 0; operand < static_cast<int>(_windings.size()); ++operand) {
    Winding initial;
    if (operand == _ownOperand) initial.first = ownJump;
    _windings[operand].resize(size, initial);
  }
  _marks.resize(size);
  _states.resize(size);
}

void TriangleStateTable::SetOperandCount(int nbOperands) {
  if (nbOperands > static_cast<int>(_windings.size()))
    _windings.resize(nbOperands, std::vector<Winding>(_states.size()));
}

HRESULT TriangleStateTable::ResetRow(int triangle, int ownJump) {
  const std::size_t row = Row(triangle);
  if (row >= _states.size()) return S_FALSE;
  _states[row] = 0;
  _marks[row] = 0;
  if (row < _values.size()) _values[row] = nullptr;
  for (std::vector<Winding>& windings : _windings) windings[row] = Winding();
  _windings[_ownOperand][row].first = ownJump;
  return S_OK;
}

// ---- winding numbers ----

TriangleStateTable::Winding* TriangleStateTable::Edit(int triangle, int operand) {
  const std::size_t row = Row(triangle);
  const bool exists = row < _states.size() && static_cast<std::size_t>(operand) < _windings.size();
  return exists ? &_windings[operand][row] : nullptr;
}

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
  wns.resize(_windings.size());
  for (int operand = 0; operand < static_cast<int>(wns.size()); ++operand)
    wns[operand] = GetFirstWN(triangle, operand);
}

void TriangleStateTable::GetAllTotalWN(int triangle, std::vector<int>& wns) const {
  wns.resize(_windings.size());
  for (int operand = 0; operand < static_cast<int>(wns.size()); ++operand)
    wns[operand] = GetSideFlag(triangle, operand) ? GetTotalWN(triangle, operand) : 0;
}

void TriangleStateTable::GetAllSecondWN(int triangle, std::vector<int>& wns) const {
  wns.resize(_windings.size());
  for (int operand = 0; operand < static_cast<int>(wns.size()); ++operand)
    wns[operand] = GetSecondWN(triangle, operand);
}

void TriangleStateTable::SetFirstWN(int triangle, int operand, int value) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return;
  winding->first = value;
  _modified = true;
}

HRESULT TriangleStateTable::SetAllWN(int triangle, std::span<const int> jumps) {
  if (jumps.size() != _windings.size()) return E_FAIL;
  for (int operand = 0; operand < static_cast<int>(jumps.size()); ++operand)
    SetFirstWN(triangle, operand, jumps[operand]);
  return S_OK;
}

HRESULT TriangleStateTable::UpdateWN(int triangle, int operand, int value) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return E_INVALIDARG;
  return FAILED(Fix(*winding, value)) ? E_FAIL : S_OK;
}

HRESULT TriangleStateTable::SetAllSecondWN(int triangle, std::span<const int> values) {
  if (values.size() != _windings.size()) return E_FAIL;
  HRESULT result = S_OK;
  for (int operand = 0; operand < static_cast<int>(values.size()) && SUCCEEDED(result); ++operand)
    result = UpdateWN(triangle, operand, values[operand]);
  return result;
}

HRESULT TriangleStateTable::AccumulateSecondWN(int triangle, int operand, int& value) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return E_INVALIDARG;
  const HRESULT result = Fix(*winding, value);
  value += winding->first;
  return result;
}

HRESULT TriangleStateTable::DeduceSecondWN(int triangle, int operand, int& value) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return S_FALSE;
  value -= winding->first;
  return Fix(*winding, value);
}

HRESULT TriangleStateTable::SetFirstSideExcluded(int triangle, int operand, bool on) {
  Winding* const winding = Edit(triangle, operand);
  if (!winding) return E_INVALIDARG;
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
  if (Winding* const winding = Edit(triangle, operand)) *winding = Winding{winding->first};
}

void TriangleStateTable::ClearAllSideFlags(int operand) {
  if (static_cast<std::size_t>(operand) >= _windings.size()) return;
  for (Winding& winding : _windings[operand]) winding = Winding{winding.first};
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
  return !(state & Sided) ? 0 : state & OneSided ? 1 : 2;
}

void TriangleStateTable::SetSideCode(int triangle, int side) {
  const unsigned code = side > 0 ? PositiveSide : side < 0 ? NegativeSide : 0;
  Write(triangle, SideCodeWritten | PositiveSide | NegativeSide, SideCodeWritten | code);
}

int TriangleStateTable::GetSideCode(int triangle) const {
  const unsigned state = State(triangle);
  return state & PositiveSide ? 1 : state & NegativeSide ? -1 : 0;
}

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
  if (row >= _values.size()) _values.resize(_states.size());
  _values[row] = value;
}

}  // namespace PolyOverlay
