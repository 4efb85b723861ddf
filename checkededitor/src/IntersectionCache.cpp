/*
 * Remembers which triangles intersect, in a committed layer with a pending one on top, so that a
 * series of edits can be kept by Commit or dropped by Rollback. Reads look at pending lists first,
 * and a committed list is copied before an edit changes it. A known triangle with an empty list
 * meets no other, while a missing entry means that nothing is known. Nothing is added while the
 * cache is invalid.
 */
#include "IntersectionCache.h"

namespace Poly::CheckedEditor {

void IntersectionCache::SetValidity(bool isValid) {
  if (!isValid) *this = {};
  _isValid = isValid;
}

const std::vector<Triangle>* IntersectionCache::Find(Triangle triangle) const {
  if (const auto found = _pending.find(triangle); found != _pending.end()) return &found->second;
  const auto found = _committed.find(triangle);
  return found == _committed.end() || _forgotten.contains(triangle) ? nullptr : &found->second;
}

std::vector<Triangle>& IntersectionCache::Edit(Triangle triangle) {
  const std::vector<Triangle>* const known = Find(triangle);
  return known ? _pending.try_emplace(triangle, *known).first->second : _pending[triangle];
}

void IntersectionCache::AddIntersection(Triangle a, Triangle b) {
  AddOneWay(a, b);
  AddOneWay(b, a);
}

void IntersectionCache::AddOneWay(Triangle a, Triangle b) {
  if (!_isValid) return;
  std::vector<Triangle>& list = Edit(a);
  if (std::find(list.begin(), list.end(), b) == list.end()) list.push_back(b);
}

void IntersectionCache::AddNoIntersection(Triangle triangle) {
  if (_isValid) _pending[triangle].clear();
}

bool IntersectionCache::Lookup(Triangle triangle, std::vector<Triangle>& clashes) const {
  const std::vector<Triangle>* const known = Find(triangle);
  if (known) clashes = *known;
  return known != nullptr;
}

void IntersectionCache::Forget(Triangle triangle) {
  if (!_isValid) return;
  std::vector<Triangle> partners;
  Lookup(triangle, partners);
  _pending.erase(triangle);
  for (const Triangle partner : partners)
    if (Knows(partner)) std::erase(Edit(partner), triangle);
  // The committed list stays in place for Rollback and is only hidden by this entry. The partners
  // tell Rollback which lists may need new handles.
  _forgotten[triangle] = std::move(partners);
}

void IntersectionCache::Rename(Triangle former, Triangle triangle) {
  if (_isValid && former != triangle) _newHandles.emplace_back(former, triangle);
}

void IntersectionCache::Commit() {
  // Forgotten entries go first, so that a triangle that was forgotten and then added again keeps
  // its new list.
  for (const auto& forgotten : _forgotten) _committed.erase(forgotten.first);
  for (auto& [triangle, list] : _pending) _committed[triangle] = std::move(list);
  _pending.clear();
  _forgotten.clear();
  _newHandles.clear();
}

void IntersectionCache::Rollback() {
  // A committed list that names a forgotten triangle is that of one of its partners, or of a triangle that
  // was forgotten before it.
  std::vector<Triangle> concerned;
  for (const auto& [triangle, partners] : _forgotten) {
    concerned.push_back(triangle);
    concerned.insert(concerned.end(), partners.begin(), partners.end());
  }
  SortUnique(concerned);
  // Lists are corrected before the keys below, as concerned holds former handles. If B was
  // forgotten and comes back as C, the list {B} of its partner becomes {C}, and then the entry of
  // B moves to C.
  for (const Triangle triangle : concerned)
    if (const auto found = _committed.find(triangle); found != _committed.end())
      for (const auto& [former, now] : _newHandles)
        std::replace(found->second.begin(), found->second.end(), former, now);

  for (const auto& [former, now] : _newHandles)
    if (auto entry = _committed.extract(former)) _committed[now] = std::move(entry.mapped());
  _pending.clear();
  _forgotten.clear();
  _newHandles.clear();
}

}  // namespace Poly::CheckedEditor
