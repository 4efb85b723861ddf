/*
 * Adds the join changes to the overlay options: UpdateLevel refreshes the overlay changes first,
 * then the join changes from the same configuration.
 */
#include "QORPolyBodyJoinOptions.h"

QORPolyBodyJoinOptions::QORPolyBodyJoinOptions() : QORPolyBodyJoinOptions(QORPolyBodyOverlayOptions()) {
  // Reads the join changes, which the delegated constructor has already filled in through
  // UpdateLevel.
  _withPostHealing = IsJoinChangeActive(PolyOverlay::JoinLevel::PostHealing);
}

QORPolyBodyJoinOptions::QORPolyBodyJoinOptions(const QORPolyBodyOverlayOptions& options)
    : QORPolyBodyOverlayOptions(options) {
  QORPolyBodyJoinOptions::UpdateLevel();
}

bool QORPolyBodyJoinOptions::IsFromClassID(const QORPolyClassId& id) const {
  return CompareClassID(id, GetClassID()) == 0 || QORPolyBodyOverlayOptions::IsFromClassID(id);
}

void QORPolyBodyJoinOptions::UpdateLevel() {
  QORPolyBodyOverlayOptions::UpdateLevel();
  _joinChanges = PolyOverlay::GetJoinLevel(GetSoftwareConfiguration());
}
