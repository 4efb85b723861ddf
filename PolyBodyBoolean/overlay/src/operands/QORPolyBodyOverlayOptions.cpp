/*
 * Holds the settings of an overlay run as flags, tolerances, a set of active behaviour changes and
 * one word of keep bits. Setters that feed derived values recompute them at once: a new tolerance
 * refreshes the reclassification tolerances, and a new configuration refreshes the active changes.
 * The keep setters unpack the word into KeepInResultFlags, change it and store it back, so the
 * word is the sole state behind the keep queries.
 */
#include "QORPolyBodyOverlayOptions.h"

#include "PolyOverlayKeepInResultFlags.h"
#include "QORGetEnv.h"
#include "QORTolerance.h"

using PolyOverlay::KeepInResultFlags;

QORPolyBodyOverlayOptions::QORPolyBodyOverlayOptions() {
  // One environment switch governs both flags, so they start out together on or together off.
  SetFlag(EditableResultFlag | BodyRegularizationFlag, QORPolyBodyOverlayWithEditableResult());
  UpdateReclassificationTolerance();
  QORPolyBodyOverlayOptions::UpdateLevel();
}

QORPolyBodyOverlayOptions::~QORPolyBodyOverlayOptions() = default;

bool QORPolyBodyOverlayOptions::QORPolyBodyOverlayWithEditableResult() {
  // Read once per process; a later change of the environment has no effect.
  static const bool isOn = QORGetEnvInteger("QORPolyBodyOverlayWithEditableResult") > 0;
  return isOn;
}

bool QORPolyBodyOverlayOptions::IsFromClassID(const QORPolyClassId& id) const {
  return CompareClassID(id, GetClassID()) == 0;
}

int QORPolyBodyOverlayOptions::CompareClassID(const QORPolyClassId& a, const QORPolyClassId& b) {
  return (a > b) - (a < b);
}

void QORPolyBodyOverlayOptions::SetDoGriddedArithmetic(bool on, const double* range) {
  SetFlag(GriddedArithmeticFlag, on);
  // A null, zero or negative range leaves the former one in place.
  if (range && *range > 0) _arithmeticRange = *range;
}

// ---- tolerances ----

void QORPolyBodyOverlayOptions::SetGMTolerance(const QORTolerance* tolerance) {
  _tolerance = tolerance;
  SetDoTolerant(tolerance != nullptr);
  if (tolerance) _overlayingTolerance = tolerance->GetResolution();
  // Must come last, since it reads the flag and the tolerance set above. With null, the overlaying
  // tolerance keeps its former value.
  UpdateReclassificationTolerance();
}

double QORPolyBodyOverlayOptions::GetGMResolution() const {
  return _tolerance ? _tolerance->GetResolution() : 0;
}

void QORPolyBodyOverlayOptions::UpdateReclassificationTolerance() {
  constexpr double ShareOfResolution = 0.1;
  constexpr double WithoutTolerance = ShareOfResolution / 100;
  // With a resolution of 0.05 this gives 0.005; without tolerance it is the fixed 0.001, while the
  // tolerance below becomes 0 if no tolerance object is set.
  _reclassificationTolerance = DoTolerant() ? GetGMResolution() * ShareOfResolution : WithoutTolerance;
  _reclassificationToleranceDiffCell = GetGMResolution();
}

// ---- behaviour levels ----

void QORPolyBodyOverlayOptions::SetSoftwareConfiguration(QORSoftwareConfiguration* configuration) {
  _configuration = configuration;
  UpdateLevel();
}

void QORPolyBodyOverlayOptions::UpdateLevel() {
  _activeChanges = PolyOverlay::GetOverlayLevel(_configuration.get());
  // The flag is raised here but not lowered: a configuration without this change leaves it as it
  // was.
  if (IsOverlayChangeActive(PolyOverlay::OverlayLevel::RegulThinTriangles))
    SetFlag(RemoveThinTrianglesFlag, true);
}

// ---- cells that go into the result ----

bool QORPolyBodyOverlayOptions::DoKeepFull(int cellDimension, int contextDimension) const {
  return KeepInResultFlags(_keepBits).DoKeepFull(cellDimension, contextDimension);
}

void QORPolyBodyOverlayOptions::SetKeepFull(int cellDimension, int contextDimension, bool on) {
  KeepInResultFlags keep(_keepBits);
  keep.SetKeepFull(cellDimension, contextDimension, on);
  _keepBits = keep.GetWord();
}

bool QORPolyBodyOverlayOptions::DoKeepDividing(int dimension) const {
  return KeepInResultFlags(_keepBits).DoKeepDividing(dimension);
}

void QORPolyBodyOverlayOptions::SetKeepDividing(int dimension, bool on) {
  KeepInResultFlags keep(_keepBits);
  keep.SetKeepDividing(dimension, on);
  _keepBits = keep.GetWord();
}

bool QORPolyBodyOverlayOptions::DoKeepExternal(int dimension) const {
  return KeepInResultFlags(_keepBits).DoKeepExternal(dimension);
}

void QORPolyBodyOverlayOptions::SetKeepExternal(int dimension, bool on) {
  KeepInResultFlags keep(_keepBits);
  keep.SetKeepExternal(dimension, on);
  _keepBits = keep.GetWord();
}

bool QORPolyBodyOverlayOptions::DoNotKeepElementFromDegeneration(int dimension) const {
  return KeepInResultFlags(_keepBits).DoNotKeepElementFromDegeneration(dimension);
}

void QORPolyBodyOverlayOptions::SetNotKeepElementFromDegeneration(int dimension, bool on) {
  KeepInResultFlags keep(_keepBits);
  keep.SetNotKeepElementFromDegeneration(dimension, on);
  _keepBits = keep.GetWord();
}
