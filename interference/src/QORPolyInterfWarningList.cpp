/*
 * Keeps warnings grouped by the ordered pair of object ids and stores equal warnings of a pair
 * once. Merging another list sends each of its warnings through AddWarning, so the same rule holds
 * there. Lookups give a pointer into the list, or null when the pair has no warnings.
 */
#include "QORPolyInterfWarningList.h"

#include "QORIPolyInterference.h"

bool QORPolyInterfWarningList::AddWarning(const QORPolyInterferenceWarning& warning) {
  const std::pair ids(warning.GetFirstObjectId(), warning.GetSecondObjectId());
  if (const auto pair = _pairs.find(ids); pair != _pairs.end()) {
    for (int i = 0; i < pair->second.Size(); ++i)
      if (*pair->second[i] == warning) return false;
    pair->second.AddWarning(std::make_unique<QORPolyInterferenceWarning>(warning));
    return true;
  }
  // The iterator relies on no pair being empty, also when memory runs out.
  QORPolyInterfObjectPairWarnings first;
  first.AddWarning(std::make_unique<QORPolyInterferenceWarning>(warning));
  _pairs.emplace(ids, std::move(first));
  return true;
}

void QORPolyInterfWarningList::AddWarnings(const QORPolyInterfWarningList& other) {
  for (Iterator warning(other); !warning.End(); ++warning) AddWarning(**warning);
}

const QORPolyInterfObjectPairWarnings* QORPolyInterfWarningList::GetObjectPairWarnings(int firstId,
                                                                                       int secondId) const {
  auto pair = _pairs.find({firstId, secondId});
  // When both objects come from one set, their order means little: a warning for 3 and 7 is also
  // found for 7 and 3. The order asked for is tried first.
  if (pair == _pairs.end() && _isSingleList) pair = _pairs.find({secondId, firstId});
  return pair == _pairs.end() ? nullptr : &pair->second;
}

const QORPolyInterfObjectPairWarnings* QORPolyInterfWarningList::GetInterferenceWarnings(
    const QORIPolyInterference* record) const {
  if (!record) return nullptr;
  return GetObjectPairWarnings(record->GetFirstInterferingObjectId(), record->GetSecondInterferingObjectId());
}
