#include "QORPolyInterferenceList.h"

#include <algorithm>
#include <tuple>

void QORPolyInterferenceList::AddInterferences(QORPolyInterferenceList& other) {
  if (&other == this) return;
  std::ranges::move(other._interferences, std::back_inserter(_interferences));
  other._interferences.clear();
}

std::unique_ptr<QORIPolyInterference> QORPolyInterferenceList::RemoveInterference(
    const QORIPolyInterference* interference) {
  const auto found =
      std::ranges::find_if(_interferences, [=](const auto& held) { return held.get() == interference; });
  if (found == _interferences.end()) return nullptr;
  auto removed = std::move(*found);
  _interferences.erase(found);
  return removed;
}

void QORPolyInterferenceList::Sort() {
  const auto keyOf = [](const std::unique_ptr<QORIPolyInterference>& interference) {
    const QORMapOfBodyFaceToMesh& meshes = interference->GetFirstInterferingTriangles();
    int nbTriangles = 0;
    for (unsigned i = 0; i < meshes.Size(); ++i)
      if (const auto& mesh = meshes.GetValue(i)) nbTriangles += mesh->GetNbTriangles();
    return std::tuple(interference->GetFirstInterferingObjectId(),
                      interference->GetSecondInterferingObjectId(), nbTriangles);
  };
  std::ranges::stable_sort(_interferences, {}, keyOf);
}

void QORPolyInterferenceList::Sort(Comparison comparison) {
  std::ranges::stable_sort(_interferences,
                           [=](const auto& a, const auto& b) { return comparison(a.get(), b.get()) < 0; });
}

void QORPolyInterferenceList::SetLowerIdsFirst() {
  for (const auto& interference : _interferences)
    if (interference->GetFirstInterferingObjectId() > interference->GetSecondInterferingObjectId())
      interference->SwapInterferingObjects();
}
