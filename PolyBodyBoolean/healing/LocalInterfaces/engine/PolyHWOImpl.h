#pragma once

#include <iosfwd>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "PolyHWOEngineOptions.h"
#include "PolyHWOSelfIntersectionObserver.h"
#include "PolyMap.h"
#include "PolyOverlayElementsList.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyOverlayDebug.h"
#include "QORProgressCallback.h"

class QORPolyBodyNaryObserver;

/// Healing with overlay.
namespace Poly::HWO {

/// The engine behind `QORPolyBodyHealingWithOverlay`. It owns the overlay of one run and calls the stages in
/// their order; the first failure ends the run.
class Impl {
 public:
  explicit Impl(const QORPolyBodyHealingWithOverlayOptions& options);
  ~Impl();

  void SetPolyBodyStatus(int status) { _options->SetStatus(status); }
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }

  HRESULT Run(std::span<const QORPolyBodyOperandInfo> operands);
  HRESULT StartRun(std::span<const QORPolyBodyOperandInfo> operands);
  HRESULT ContinueAndEndRun(int stage);
  HRESULT Build(QORPolyBody*& result, QORPolyBodyNaryObserver* observer);

  const std::shared_ptr<QORPolyBodyOverlay>& GetOverlay() const { return _overlay; }
  QORPolyBodyGeoCheckerObserver* GetGeoObserver() const {
    return _observers.empty() ? nullptr : _observers[0].get();
  }

 private:
  class ResultBuilder;
  using Options = QORPolyBodyHealingWithOverlayOptions;
  enum class State { Empty, Started, Failed, Ended };
  /// What the exact cut does if only rounding makes a closed surface cross itself.
  enum class SoundSurface { IsCut, IsCutUnlessInVain, Stays };

  // PolyHWOImpl.cpp
  void Clear();
  void DumpOptions(std::ostream& out) const;
  bool IsBasic() const;
  /// Returns true if passes merge what lies within the tolerance.
  bool IsTolerant() const;
  bool IsOpenMode() const { return _options->DoAllowOpenExternalHull(); }
  bool FillsHoles() const { return _options->DoFillTheHoles() && !_options->IsClosed(); }
  /// Lids over the gaps of a volume would hide them from the search for gaps to bridge. In a crack that the
  /// passes close, the lids of its two sides may cross and enclose too much.
  bool MustFillVolumesLate() const;
  /// The share of the engine's callback between two percentages.
  zul::SharedPtr<QORProgressCallback> GetShare(double from, double to) const;
  HRESULT RunStages(int stage);
  HRESULT FillHoles(QORProgressCallback* progress);
  std::vector<QORPolyOverlayFace*> GetLids() const;
  HRESULT PrepareOperands(int stage);
  HRESULT StitchVertices(QORProgressCallback* progress, bool reconcile);
  HRESULT SettleRoundedCuts();
  HRESULT OrientAndPartition(QORProgressCallback* progress);

  // PolyHWOImplContacts.cpp
  HRESULT Contacts(int stage, QORProgressCallback* progress);
  HRESULT BasicContacts(int stage, QORProgressCallback* progress);
  HRESULT IterativeContacts(QORProgressCallback* progress);
  HRESULT OffsetFilterContacts(QORProgressCallback* progress);
  HRESULT BorderHoleFillingContacts(QORProgressCallback* progress);
  /// S_FALSE if there is no gap between sheets that face each other.
  HRESULT BridgeGaps(QORProgressCallback* progress);
  HRESULT ExactContacts(QORProgressCallback* progress);

  // PolyHWOImplResult.cpp
  HRESULT NonManifoldRepairs(QORProgressCallback* progress);
  HRESULT FilterScales();
  /// E_FAIL if no triangle is left, or rounding has opened a solid. S_FALSE if a sheet that may have been a
  /// solid with a hole is missing among the solids of the result, or these touch each other at a fill.
  HRESULT CheckNothingIsLost();
  /// Returns true if a bar of a fill has more than two triangles of the result.
  bool HasFillAtForkedBar() const;
  HRESULT ReconcileKeptOrientation();
  /// Smaller sheets are not kept.
  double GetLeastSheetArea() const;
  /// Returns true if the triangle belongs to the result. `both` becomes true when it has solid on both sides.
  bool IsFaceKept(const QORPolyOverlayFace& face, int triangle, bool* both) const;

  std::shared_ptr<Options> _options;
  std::shared_ptr<EngineOptions> _engineOptions;  ///< those of the overlay
  std::shared_ptr<QORPolyOverlayDebug> _debug;    ///< null unless somebody watches
  zul::SharedPtr<QORProgressCallback> _progress;

  State _state = State::Empty;
  std::shared_ptr<QORPolyBodyOverlay> _overlay;
  const QORMathTransformation* _transformation = nullptr;             ///< that of the first operand
  std::vector<zul::SharedPtr<OperandGeoCheckerObserver>> _observers;  ///< by operand
  std::unique_ptr<Poly::Overlay::ElementsList> _elements;  ///< what the basic contact mode has changed
  int _healState = 0;
  bool _hasOpenHoles = false;      ///< the hole filler has refused some
  std::vector<unsigned> _lids;     ///< the faces that fill holes
  bool _hasLidsInCrack = false;    ///< a gap that the tolerance should have closed has got lids
  bool _hasLostSolid = false;      ///< one went because it touches a larger one
  double _looseArea = 0;           ///< of the sheets that are missing in the result, without fins
  bool _fillsVolumesLate = false;  ///< the volumes get their lids only after the contacts
  bool _isWithoutGaps = false;     ///< the search for gaps to bridge has found none
  bool _hasCracks = false;         ///< before that search, some borders ran along each other
  bool _closesCracks = false;      ///< this attempt closes cracks between borders in place of bridging gaps
  bool _mustStayClosed = false;    ///< the surface was closed before the tolerant passes
  bool _isSound = false;           ///< the surface is closed, and only rounding makes it cross itself
  SoundSurface _soundSurface = SoundSurface::IsCut;
  QORMapOfIntToInt
      _volumeMap;  ///< leads from each volume that the filter has joined to another towards that one
  std::optional<zul::SharedPtr<QORPolyBody>> _result;  ///< once it has been built; null when it is empty
};

}  // namespace Poly::HWO
