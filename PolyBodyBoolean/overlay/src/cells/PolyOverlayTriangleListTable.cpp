/*
 * Stores for each triangle the faces it descends from, each with a pair of signed numbers. The
 * table's own face with (-1, 1) is the implied default: SetList strips it before storing and
 * GetList puts it back, so a triangle with only that entry needs no stored list. Merging reads the
 * full lists, sums them by face and stores the result through the same path.
 */
#include "PolyOverlayTriangleListTable.h"

#include <algorithm>

namespace PolyOverlay {

namespace {

FiliationEntry ImpliedEntry(QORPolyOverlayFace* face) { return {face, -1, 1}; }

FiliationEntry& FindOrAddEntry(FiliationList& list, QORPolyOverlayFace* face) {
  const auto found = std::ranges::find(list, face, &FiliationEntry::face);
  // A new entry starts at (0, 0), so that Accumulate can add to it directly.
  return found != list.end() ? *found : list.emplace_back(FiliationEntry{face, 0, 0});
}

}  // namespace

bool TriangleListTable::ContainsKey(const FiliationList& list, const QORPolyOverlayFace* face) {
  return std::ranges::any_of(list, [face](const FiliationEntry& entry) { return entry.face == face; });
}

void TriangleListTable::SetEntry(FiliationList& list, QORPolyOverlayFace* face, int first, int second) {
  FindOrAddEntry(list, face) = {face, first, second};
}

void TriangleListTable::Accumulate(FiliationList& sum, const FiliationList& list, int factor) {
  for (const FiliationEntry& entry : list) {
    FiliationEntry& total = FindOrAddEntry(sum, entry.face);
    total.first += factor * entry.first;
    total.second += factor * entry.second;
  }
}

HRESULT TriangleListTable::GetList(int triangle, FiliationList& list) const {
  list.clear();
  if (!Contains(triangle)) return E_INVALIDARG;
  _lists.Locate(triangle, list);
  if (!ContainsKey(list, _face)) list.push_back(ImpliedEntry(_face));
  return S_OK;
}

HRESULT TriangleListTable::ClearList(int triangle) {
  _lists.Remove(triangle);
  return Contains(triangle) ? S_OK : S_FALSE;
}

HRESULT TriangleListTable::SetList(int triangle, const FiliationList& list) {
  FiliationList stored = list;
  // Only the exact pair (-1, 1) is dropped. If a merge with factor -1 brings the own face to (0,
  // 0), that entry must stay, or GetList would read it back as (-1, 1).
  std::erase(stored, ImpliedEntry(_face));
  return SetListFrom(triangle, std::move(stored));
}

HRESULT TriangleListTable::SetListFrom(int triangle, FiliationList list) {
  if (!Contains(triangle)) return E_FAIL;
  return list.empty() ? ClearList(triangle) : _lists.Update(triangle, std::move(list));
}

HRESULT TriangleListTable::CopyList(int target, int source) {
  if (!Contains(source)) return E_FAIL;
  // A source without a stored list has the default filiation, and the empty list passed on clears
  // the target to the same.
  const FiliationList* const list = _lists.Find(source);
  return SetListFrom(target, list ? *list : FiliationList());
}

HRESULT TriangleListTable::MergeList(int target, int source, int factor) {
  FiliationList list;
  if (!Contains(target) || FAILED(GetList(source, list))) return E_FAIL;
  return AddList(target, list, _face, factor);
}

HRESULT TriangleListTable::AddList(int triangle, const FiliationList& list, QORPolyOverlayFace* owner,
                                   int factor) {
  FiliationList sum;
  if (const HRESULT result = GetList(triangle, sum); FAILED(result)) return result;
  Accumulate(sum, list, factor);
  // A list that leaves out its owner implies (-1, 1) for it, which has to be added with the same
  // factor.
  if (!ContainsKey(list, owner)) Accumulate(sum, {ImpliedEntry(owner)}, factor);
  return SetList(triangle, sum);
}

}  // namespace PolyOverlay
