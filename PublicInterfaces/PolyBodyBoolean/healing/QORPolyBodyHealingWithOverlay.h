#pragma once

#include <memory>
#include <span>

#include "QORPolyBodyHealingWithOverlayOptions.h"
#include "QORPolyBodyOperandInfo.h"

class QORPolyBodyGeoCheckerObserver;
class QORPolyBodyNaryObserver;
class QORPolyBodyOverlay;
class QORProgressCallback;
namespace Poly::HWO {
class Impl;
}

/// Makes a sound body of one with holes, gaps, overlaps, crossings and turned triangles. The body is laid
/// over itself and cut wherever it meets itself; holes are filled; then the options say which pieces of space
/// are solid and which sheets stay.
///
///     QORPolyBodyHealingWithOverlayOptions options;
///     options.SetContactMode(options.ContactExactConformity);
///     options.SetBuildExternalHullVolumes(true);
///     options.SetTouchingVolumesMode(options.KeepAllTouchingVolumes);
///     options.SetFillTheHoles(true);
///     options.GetFillHoleOptions().SetActifMethod(QORPolyOverlayFillHoleOptions::Robust);
///     QORPolyBodyHealingWithOverlay healing(&options);
///     if (healing.Run(body, nullptr, 0) == S_OK) result = healing.GetResult(nullptr);
///
/// That closes no gaps between sheets, but puts lids on them. To close them, take the contact mode
/// `ContactIterativeOffsetFilter`, and their width for `SetOverlayingTolerance`. With S_FALSE there is a
/// result, too, but it may lack a part. `QORPolyBodyRepair` tries both, and checks what comes.
///
/// The input is never changed, and must outlive the operator's use together with its transformation. The
/// result stands in the frame of the first operand, has no texture, and does not depend on the number of
/// threads. A progress callback that refuses ends a run with E_ABORT; the operator can then run again.
class QOR_EXPORT QORPolyBodyHealingWithOverlay {
 public:
  /// The bits of the argument of `ContinueAndEndRun`: steps of `ContactBasic` that are left out.
  enum SkippedStage : int { SelfIntersections = 0x1, MeshIntersections = 0x2, NonManifoldElements = 0x4 };

  /// The options are copied; null stands for the defaults.
  explicit QORPolyBodyHealingWithOverlay(const QORPolyBodyHealingWithOverlayOptions* options = nullptr);
  /// The volumic preset, with these options in the place of its base.
  explicit QORPolyBodyHealingWithOverlay(const QORPolyBodyOverlayOptions* options);
  ~QORPolyBodyHealingWithOverlay();
  QORPolyBodyHealingWithOverlay(const QORPolyBodyHealingWithOverlay&) = delete;
  QORPolyBodyHealingWithOverlay& operator=(const QORPolyBodyHealingWithOverlay&) = delete;

  /// These take effect only while the operator is being constructed: it keeps the options that it got first.
  void SetOptions(const QORPolyBodyHealingWithOverlayOptions& options);
  void SetOptions(const QORPolyBodyOverlayOptions& options);
  /// Replaces the input status of the operator's options.
  void SetPolyBodyStatus(int status);
  /// The callback is counted and may be null.
  void SetProgressCallback(QORProgressCallback* progress);

  /// E_FAIL if nothing would be left of the body. S_FALSE if the result is made of solids and a loose sheet
  /// is missing. That may have been a solid with a hole: fill the holes with the method `Robust`. Also
  /// S_FALSE if a cavity may have been filled, since its triangles turn both ways, and if lids lie in a gap
  /// that is no wider than the tolerance, but was not closed. The solid may lack a part there.
  HRESULT Run(std::span<const QORPolyBodyOperandInfo> operands);
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);

  // ---- a run in two halves, for a caller who searches the crossings with a checker of its own ----

  HRESULT StartRun(std::span<const QORPolyBodyOperandInfo> operands);
  HRESULT StartRun(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  /// Takes the reports of a checker on the first operand into the run. Null before `StartRun`; not counted.
  QORPolyBodyGeoCheckerObserver* GetGeoObserver();
  /// `stage` holds `SkippedStage` bits; after a full check through the observer it is 3. Where the first way
  /// of healing fails, others follow, as in `Run`; these search for themselves.
  HRESULT ContinueAndEndRun(int stage);

  // ---- results ----

  /// The caller releases the result, which is null for a body without triangles. S_FALSE, with nothing
  /// written, before a run; E_FAIL after one that has failed. A second call hands out the same body and tells
  /// the observer nothing.
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer);
  /// Null after a failure.
  zul::SharedPtr<QORPolyBody> GetResult(QORPolyBodyNaryObserver* observer);
  /// The overlay of the last run, which lives for as long as it is held. Null before `StartRun`.
  std::shared_ptr<QORPolyBodyOverlay> GetOverlay();

 private:
  std::unique_ptr<Poly::HWO::Impl> _engine;
};
