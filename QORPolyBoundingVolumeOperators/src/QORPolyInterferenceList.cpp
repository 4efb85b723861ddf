/*
 * Owns a list of interference records and merges, sorts and normalises them. Records that are
 * removed pass to the caller, who must delete them. SetLowerIdsFirst belongs before a sort with
 * IdSort, since swapping the objects of a record changes the ids compared.
 */
#include "QORPolyInterferenceList.h"

#include <algorithm>

void QORPolyInterferenceList::AddInterferences(QORPolyInterferenceList* other) {
  // Merging a list with itself would append to the vector while it is being read, and the clear
  // would then drop everything.
  if (!other || other == this) return;
  std::ranges::move(other->_interferences, std::back_inserter(_interferences));
  other->_interferences.clear();
}

QORIPolyInterference* QORPolyInterferenceList::RemoveInterference(const QORIPolyInterference* interference) {
  const auto found =
      std::ranges::find_if(_interferences, [=](const auto& held) { return held.get() == interference; });
  if (found == _interferences.end()) return nullptr;
  // Released before the erase, which would otherwise delete the record that is returned. A record
  // that is not in the list gives null and changes nothing.
  QORIPolyInterference* const removed = found->release();
  _interferences.erase(found);
  return removed;
}

std::vector<QORIPolyInterference*> QORPolyInterferenceList::RemoveAllInterferences() {
  std::vector<QORIPolyInterference*> removed;
  removed.reserve(_interferences.size());
  for (auto& interference : _interferences) removed.push_back(interference.release());
  _interferences.clear();
  return removed;
}

// Orders by first id, then second id, then number of triangles: ids (1, 7) come before (2, 3). A
// negative result puts the first record in front.
int QORPolyInterferenceList::IdSort(const QORIPolyInterference* first, const QORIPolyInterference* second) {
  const auto idsOf = [](const QORIPolyInterference* record) {
    return std::pair(record->GetFirstInterferingObjectId(), record->GetSecondInterferingObjectId());
  };
  const auto countTriangles = [](const QORIPolyInterference* record) {
    int count = 0;
    // Counts the first object's triangles alone. A record without a map counts as 0.
    if (const QORMapOfBodyFaceToMesh* const meshes = record->GetFirstInterferingTriangles())
      for (QORMapOfBodyFaceToMesh::Iterator face(*meshes); !face.End(); ++face)
        if (face.GetMesh()) count += face.GetMesh()->GetNbTriangles();
    return count;
  };
  if (idsOf(first) != idsOf(second)) return idsOf(first) < idsOf(second) ? -1 : 1;
  return countTriangles(first) - countTriangles(second);
}

void QORPolyInterferenceList::Sort(Comparison comparison) {
  // Stable, so records that compare equal keep the order in which they were added.
  std::ranges::stable_sort(_interferences,
                           [=](const auto& a, const auto& b) { return comparison(a.get(), b.get()) < 0; });
}

void QORPolyInterferenceList::SetLowerIdsFirst() {
  for (const auto& interference : _interferences)
    if (interference->GetFirstInterferingObjectId() > interference->GetSecondInterferingObjectId())
      interference->SwapInterferingObjects();
}
