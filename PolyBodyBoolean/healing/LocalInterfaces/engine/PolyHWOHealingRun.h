#pragma once

#include <iosfwd>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "PolyHWOEngineOptions.h"
#include "PolyHWOSelfIntersectionObserver.h"
#include "PolyHWOSolidVolumes.h"
#include "PolyMap.h"
#include "PolyOverlayElementsList.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyOverlayDebug.h"
#include "QORProgressCallback.h"

class QORPolyBodyNaryObserver;

/// Healing with overlay.
namespace Poly::HWO {

/// What the exact cut does if only rounding makes a closed surface cross itself. These ways are tried in
/// turn, as long as one fails or loses a part.
enum class SoundSurface { IsCutUnlessInVain, Stays, IsCut };

/// One way to heal a body. Whoever wants another way makes another value.
struct HealingAttempt {
  QORPolyBodyHealingWithOverlayOptions options;
  bool closesCracks = false;  ///< between borders, in place of bridging gaps
  SoundSurface soundSurface = SoundSurface::IsCutUnlessInVain;
};

/// What later attempts depend on.
struct HealingFindings {
  bool wasClosed = false;  ///< the surface was closed before the contacts, in a mode that must not tear it
  bool crossesByRounding = false;  ///< the surface is closed, and it crosses itself only by rounding
  bool mayHaveGaps = true;         ///< the search for gaps to bridge has found some, or there was none
  bool hasCracks = false;          ///< before that search, some borders ran along each other
  bool isTangled = false;          ///< already the first cut was given up, since so much crosses
  double looseArea = 0;            ///< of the sheets that are missing in the result, without fins
  unsigned error = 0;              ///< what a QORPolyBodyOverlayDiagnosis is told after a failure
};

/// Calls the stages of healing in their order, on an overlay of its own; the first failure ends the run. All
/// that they find out lives and dies with this object, so nothing is ever reset.
class HealingRun {
 public:
  using Options = QORPolyBodyHealingWithOverlayOptions;

  /// The callback and the debug context may be null.
  HealingRun(const HealingAttempt& attempt, QORProgressCallback* progress,
             std::shared_ptr<QORPolyOverlayDebug> debug);
  ~HealingRun();

  HRESULT Start(std::span<const QORPolyBodyOperandInfo> operands);
  HRESULT Continue(int stage);
  HRESULT Build(QORPolyBody*& result, QORPolyBodyNaryObserver* observer);

  /// That of the last of these steps but for `Build`.
  HRESULT GetCode() const { return _code; }
  /// For a caller who knows better what the result is worth. A failure discards it.
  void SetCode(HRESULT code) {
    _code = code;
    if (FAILED(code)) _state = State::Failed;
  }
  const HealingFindings& GetFindings() const { return _findings; }

  const std::shared_ptr<QORPolyBodyOverlay>& GetOverlay() const { return _overlay; }
  QORPolyBodyGeoCheckerObserver* GetGeoObserver() const {
    return _observers.empty() ? nullptr : _observers[0].get();
  }

 private:
  class ResultBuilder;
  enum class State { Empty, Started, Failed, Ended };

  // PolyHWOHealingRun.cpp
  void DumpOptions(std::ostream& out) const;
  bool IsBasic() const;
  /// Returns true if passes merge what lies within the tolerance.
  bool IsTolerant() const;
  bool IsOpenMode() const { return _options->DoAllowOpenExternalHull(); }
  bool FillsHoles() const { return _options->DoFillTheHoles() && !_options->IsClosed(); }
  /// Lids over the gaps of a volume would hide them from the search for gaps to bridge. In a crack that the
  /// passes close, the lids of its two sides may cross and enclose too much, and the passes would take twice
  /// as long on some machine parts.
  bool MustFillVolumesLate() const;
  /// The share of the engine's callback between two percentages.
  zul::SharedPtr<QORProgressCallback> GetShare(double from, double to) const;
  HRESULT RunStages(int stage);
  HRESULT OrientSheets();
  HRESULT FillHoles(QORProgressCallback* progress);
  HRESULT PrepareOperands(int stage);
  HRESULT StitchVertices(QORProgressCallback* progress, bool reconcile);
  HRESULT SettleRoundedCuts();
  HRESULT OrientAndPartition(QORProgressCallback* progress);

  // PolyHWOHealingRunContacts.cpp
  HRESULT Contacts(int stage, QORProgressCallback* progress);
  HRESULT BasicContacts(int stage, QORProgressCallback* progress);
  HRESULT IterativeContacts(QORProgressCallback* progress);
  HRESULT OffsetFilterContacts(QORProgressCallback* progress);
  HRESULT BorderHoleFillingContacts(QORProgressCallback* progress);
  /// S_FALSE if there is no gap between sheets that face each other.
  HRESULT BridgeGaps(QORProgressCallback* progress);
  HRESULT ExactContacts(QORProgressCallback* progress);

  // PolyHWOHealingRunResult.cpp
  HRESULT NonManifoldRepairs(QORProgressCallback* progress);
  HRESULT FilterScales();
  /// E_FAIL if hardly any triangle is left. S_FALSE if a sheet that may have been a solid with a hole is
  /// missing among the solids of the result, a cavity may have been filled, or lids may not fit.
  HRESULT CheckNothingIsLost();
  HRESULT ReconcileKeptOrientation();
  /// Smaller sheets are not kept.
  double GetLeastSheetArea() const;
  /// Returns true if the triangle belongs to the result. `both` becomes true when it has solid on both sides.
  bool IsFaceKept(const QORPolyOverlayFace& face, int triangle, bool* both) const;

  std::shared_ptr<Options> _options;
  std::shared_ptr<EngineOptions> _engineOptions;  ///< those of the overlay
  std::shared_ptr<QORPolyOverlayDebug> _debug;    ///< null unless somebody watches
  zul::SharedPtr<QORProgressCallback> _progress;
  const bool _closesCracks;
  const SoundSurface _soundSurface;

  HealingFindings _findings;
  HRESULT _code = S_FALSE;
  State _state = State::Empty;
  std::shared_ptr<QORPolyBodyOverlay> _overlay;
  const QORMathTransformation* _transformation = nullptr;             ///< that of the first operand
  std::vector<zul::SharedPtr<OperandGeoCheckerObserver>> _observers;  ///< by operand
  std::unique_ptr<Poly::Overlay::ElementsList> _elements;  ///< what the basic contact mode has changed
  std::unique_ptr<SolidVolumes> _solidVolumes;             ///< unless the outer skin is not asked for
  std::vector<unsigned> _lids;                             ///< the faces that fill holes
  bool _leavesGap = false;                                 ///< one gap between others could not be bridged
  double _buriedArea = 0;          ///< of what may have been around a cavity, and is within a solid
  bool _hasLostSolid = false;      ///< one went because it touches a larger one
  bool _fillsVolumesLate = false;  ///< the volumes get their lids only after the contacts
  /// Leads from each volume that the filter has joined to another towards that one.
  QORMapOfIntToInt _volumeMap;
  std::optional<zul::SharedPtr<QORPolyBody>> _result;  ///< once it has been built; null when it is empty
};

}  // namespace Poly::HWO
