#pragma once

#include <cstdint>

#include "PolyOverlayLevels.h"
#include "QORPolyClassId.h"
#include "QORSharedPtr.h"
#include "QORSoftwareConfiguration.h"

class QORPolyBodyOverlayDebug;
class QORPolyBodyOverlayDiagnosis;
class QORTolerance;

/// What a caller may choose for any operator that overlays bodies. Operators copy the options that they are
/// given, so later changes do not reach them. Switches are off by default unless their comment says
/// otherwise.
class QOR_EXPORT QORPolyBodyOverlayOptions {
 public:
  QORPolyBodyOverlayOptions();
  QORPolyBodyOverlayOptions(const QORPolyBodyOverlayOptions&) = default;
  QORPolyBodyOverlayOptions& operator=(const QORPolyBodyOverlayOptions&) = default;
  virtual ~QORPolyBodyOverlayOptions();
  void Copy(const QORPolyBodyOverlayOptions& other) { *this = other; }

  static QORPolyClassId GetClassID() { return QORPolyClassId("A2A4D7FF-4AC6-4219-BD5F-2995196D5583"); }
  /// Returns true if the options are of the class with that identifier, or derive from it.
  virtual bool IsFromClassID(const QORPolyClassId& id) const;

  // ---- switches ----

  /// Elements closer than the overlaying tolerance touch. **That takes this switch and the tolerance.** Joins
  /// and healing need only the tolerance.
  bool DoTolerant() const { return HasFlag(TolerantFlag); }
  void SetDoTolerant(bool on) { SetFlag(TolerantFlag, on); }
  /// The operands are prepared before contacts are looked for.
  bool DoPreprocessing() const { return HasFlag(PreprocessingFlag); }
  void SetDoPreprocessing(bool on) { SetFlag(PreprocessingFlag, on); }
  /// The triangles that the cut has made stay as they are: tips that lie on each other are not merged.
  bool DoConformalRegularization() const { return HasFlag(ConformalRegularizationFlag); }
  void SetDoConformalRegularization(bool on) { SetFlag(ConformalRegularizationFlag, on); }
  /// On by default. Without it, a boolean with a tolerance makes its first attempt only.
  bool DoFiltering() const { return !HasFlag(NoFilteringFlag); }
  void SetDoFiltering(bool on) { SetFlag(NoFilteringFlag, !on); }
  /// The debug output tells how long each stage takes.
  bool DoTimer() const { return HasFlag(TimerFlag); }
  void SetDoTimer(bool on) { SetFlag(TimerFlag, on); }
  /// Returns true if the choice about filtering was made explicitly.
  bool FilteringSet() const { return HasFlag(FilteringChosenFlag); }
  /// All work is done on the calling thread. The result is the same.
  bool DoDisableMultithreading() const { return HasFlag(NoMultithreadingFlag); }
  void SetDisableMultithreading(bool on) { SetFlag(NoMultithreadingFlag, on); }
  /// The meshes of the result are editable instead of frozen.
  bool DoBuildEditableResult() const { return HasFlag(EditableResultFlag); }
  void BuildEditableResult(bool on) { SetFlag(EditableResultFlag, on); }
  /// Changes nothing. `SetActivateRegularization` rids a tolerant result of tiny angles.
  bool DoBodyRegularization() const { return HasFlag(BodyRegularizationFlag); }
  void SetDoBodyRegularization(bool on) { SetFlag(BodyRegularizationFlag, on); }
  /// The result is checked and healed after the run.
  bool DoCheckAndHealPostProcess() const { return HasFlag(CheckAndHealFlag); }
  void SetDoCheckAndHealPostProcess(bool on) { SetFlag(CheckAndHealFlag, on); }
  /// The overlay is built in passes unless this is disabled.
  bool DoIterativeConstruction() const { return !HasFlag(NoIterativeConstructionFlag); }
  void SetDisableIterativeOverlay(bool on) { SetFlag(NoIterativeConstructionFlag, on); }
  /// No pass follows the first one.
  bool DoDisableIterativeConvergence() const { return HasFlag(NoIterativeConvergenceFlag); }
  void SetDisableIterativeConvergence(bool on) { SetFlag(NoIterativeConvergenceFlag, on); }
  /// The result keeps all points of the cut, also those that its shape does not need.
  bool DoDisableDecimation() const { return HasFlag(NoDecimationFlag); }
  void SetDisableDecimation(bool on) { SetFlag(NoDecimationFlag, on); }
  /// Bars inside a face that more than two triangles share are removed. On by default.
  bool DoRemoveNonManifoldInnerFaceBar() const { return !HasFlag(KeepNonManifoldInnerFaceBarFlag); }
  void SetRemoveNonManifoldInnerFaceBar(bool on) { SetFlag(KeepNonManifoldInnerFaceBarFlag, !on); }
  /// The origins of the result's cells agree with the way in which these hang together.
  bool DoBuildTopoConsistentFiliation() const { return HasFlag(TopoConsistentFiliationFlag); }
  void SetBuildTopoConsistentFiliation(bool on) { SetFlag(TopoConsistentFiliationFlag, on); }
  /// The passes remove thin triangles.
  bool DoIterativeRemoveThinTriangles() const { return HasFlag(RemoveThinTrianglesFlag); }
  void SetActivateIterativeRemoveThinTriangles(bool on) { SetFlag(RemoveThinTrianglesFlag, on); }
  /// Triangles that were cut are regularised before the next cut, which may leave a few needles again.
  bool DoRegularization() const { return HasFlag(RegularizationFlag); }
  void SetActivateRegularization(bool on) { SetFlag(RegularizationFlag, on); }
  /// All points are snapped to a grid. It covers the operands, and coordinates up to `range` if that is given
  /// and positive.
  bool DoGriddedArithmetic() const { return HasFlag(GriddedArithmeticFlag); }
  void SetDoGriddedArithmetic(bool on, const double* range = nullptr);
  double GetArithmeticRange() const { return _arithmeticRange; }
  /// Operands that `Poly::IsValid` rejects are taken all the same.
  bool AcceptNonManifoldElement() const { return _acceptNonManifoldElement; }
  void SetAcceptNonManifoldElement(bool on) { _acceptNonManifoldElement = on; }

  // ---- tolerances ----

  double GetOverlayingTolerance() const { return _overlayingTolerance; }
  void SetOverlayingTolerance(double tolerance) { _overlayingTolerance = tolerance; }
  /// A tolerance object makes the overlay tolerant, with its resolution as the overlaying tolerance; null
  /// makes it exact again. The object is not owned.
  void SetGMTolerance(const QORTolerance* tolerance);
  const QORTolerance* GetGMTolerance() const { return _tolerance; }
  double GetGMResolution() const;  ///< 0 without a tolerance object
  /// How close a contact has to be to the border of its element to be moved there.
  double GetReclassificationTolerance() const { return _reclassificationTolerance; }
  /// The same where the border belongs to another cell.
  double GetReclassificationToleranceDiffCell() const { return _reclassificationToleranceDiffCell; }
  /// Changes nothing.
  void SetDefaultReclassificationTolerance(double) {}

  // ---- cells that go into the result beside those which the operation selects ----
  // Dimensions are 0 for vertices, 1 for edges, 2 for faces and 3 for volumes. Combinations that make no
  // sense answer false and are not written.

  /// All cells of one dimension that lie inside a volume (3) or a face (2).
  bool DoKeepFull(int cellDimension, int contextDimension) const;
  void SetKeepFull(int cellDimension, int contextDimension, bool on);
  /// Inner faces or edges, as far as they divide.
  bool DoKeepDividing(int dimension) const;
  void SetKeepDividing(int dimension, bool on);
  /// Cells outside the result.
  bool DoKeepExternal(int dimension) const;
  void SetKeepExternal(int dimension, bool on);
  /// Cells that remain of a larger one which has collapsed. Dimensions 0 and 2 share one switch.
  bool DoNotKeepElementFromDegeneration(int dimension) const;
  void SetNotKeepElementFromDegeneration(int dimension, bool on);
  bool DoKeepAllInnerSurfaces() const { return DoKeepFull(2, 3); }
  void SetKeepAllInnerSurfaces(bool on) { SetKeepFull(2, 3, on); }
  bool DoKeepDividingInnerSurfaces() const { return DoKeepDividing(2); }
  void SetKeepDividingInnerSurfaces(bool on) { SetKeepDividing(2, on); }

  // ---- behaviour levels ----

  QORSoftwareConfiguration* GetSoftwareConfiguration() const { return _configuration.get(); }
  /// The options count the configuration, which may be null, and work out the active changes from it.
  void SetSoftwareConfiguration(QORSoftwareConfiguration* configuration);
  bool IsOverlayChangeActive(PolyOverlay::OverlayLevel change) const {
    return (_activeChanges >> static_cast<int>(change)) & 1;
  }
  bool AreOverlayChangesActive() const { return true; }
  bool AreOverlayChangesPartiallyActive() const { return true; }

  // ---- listeners, which are not owned ----

  QORPolyBodyOverlayDebug* GetDebugOverlay() const { return _debug; }
  void SetDebugOverlay(QORPolyBodyOverlayDebug* debug) { _debug = debug; }
  QORPolyBodyOverlayDiagnosis* GetDiagnosis() const { return _diagnosis; }
  void SetDiagnosis(QORPolyBodyOverlayDiagnosis* diagnosis) { _diagnosis = diagnosis; }

 protected:
  /// A new one takes 0x20 or follows the last: QORPolyBodyBooleanOptions has the bits 0x800 and 0x1000.
  enum Flag : unsigned {
    TolerantFlag = 0x1,
    PreprocessingFlag = 0x2,
    ConformalRegularizationFlag = 0x4,
    NoFilteringFlag = 0x8,
    GriddedArithmeticFlag = 0x10,
    TimerFlag = 0x40,
    FilteringChosenFlag = 0x80,
    NoMultithreadingFlag = 0x100,
    EditableResultFlag = 0x200,
    BodyRegularizationFlag = 0x400,
    CheckAndHealFlag = 0x2000,
    NoIterativeConstructionFlag = 0x4000,
    NoIterativeConvergenceFlag = 0x8000,
    NoDecimationFlag = 0x10000,
    KeepNonManifoldInnerFaceBarFlag = 0x20000,
    TopoConsistentFiliationFlag = 0x40000,
    RemoveThinTrianglesFlag = 0x80000,
    RegularizationFlag = 0x100000,
  };
  bool HasFlag(unsigned flag) const { return _flags & flag; }
  void SetFlag(unsigned flag, bool on) { _flags = on ? _flags | flag : _flags & ~flag; }

  /// Works out the active changes from the configuration. An override calls this one first.
  virtual void UpdateLevel();
  /// Returns 0 when the identifiers are equal, else the sign of their order.
  static int CompareClassID(const QORPolyClassId& a, const QORPolyClassId& b);
  void SetReclassificationTolerance(double tolerance) { _reclassificationTolerance = tolerance; }
  void SetReclassificationToleranceDiffCell(double tolerance) {
    _reclassificationToleranceDiffCell = tolerance;
  }

 private:
  void UpdateReclassificationTolerance();
  static bool QORPolyBodyOverlayWithEditableResult();

  unsigned _flags = 0;
  unsigned _keepBits = 0;  ///< the word of a PolyOverlay::KeepInResultFlags
  double _overlayingTolerance = 0;
  double _reclassificationTolerance = 0;
  double _reclassificationToleranceDiffCell = 0;
  double _arithmeticRange = 0;
  bool _acceptNonManifoldElement = false;
  zul::SharedPtr<QORSoftwareConfiguration> _configuration;
  const QORTolerance* _tolerance = nullptr;
  QORPolyBodyOverlayDiagnosis* _diagnosis = nullptr;
  QORPolyBodyOverlayDebug* _debug = nullptr;
  std::uint64_t _activeChanges = 0;  ///< one bit for each PolyOverlay::OverlayLevel
};
