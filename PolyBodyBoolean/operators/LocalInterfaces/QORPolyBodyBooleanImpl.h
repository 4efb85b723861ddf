#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORPolyBodyBooleanOptions.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORPolyBoolean.h"
#include "QORProgressCallback.h"

class QORPolyBodyBooleanObserver;
class QORPolyBodyNaryObserver;
class QORPolyBodyOverlay;
class QORPolyBodyOverlayBuilder;
class QORPolyOverlayDebug;
namespace PolyOverlay {
struct WallLosses;
}

/// Makes single attempts at a boolean of two bodies. `QORPolyBodyBoolean` decides which ones, and in which
/// order.
class QORPolyBodyBooleanImpl {
 public:
  /// Null stands for the default options.
  explicit QORPolyBodyBooleanImpl(const QORPolyBodyBooleanOptions* options = nullptr);
  ~QORPolyBodyBooleanImpl();

  /// Returns true for union, intersection and subtraction.
  static bool IsProvided(QORPolyBoolean::BooleanOperation operation);

  /// Sets the caller's options, and discards the overlay.
  void SetOptions(const QORPolyBodyBooleanOptions& options);
  /// The options of the next attempt.
  const QORPolyBodyBooleanOptions& GetOptions() const { return _options; }
  /// No stage reads this option, so the overlay stays as good as it is.
  void SwitchOffFiltering();
  /// Discards the overlay.
  void SwitchToGrid();

  /// Says that the caller will fall back on `RunExactConformity` wherever the options allow it. The passes
  /// then leave operands with overlapping shells to that attempt, which alone cuts an operand along itself.
  void ExpectLastAttempt() { _expectsLastAttempt = true; }
  /// Returns false if the caller has asked for a tolerance or for the grid.
  bool AllowsLastAttempt() const {
    return !_requestedOptions.DoTolerant() && !_requestedOptions.DoGriddedArithmetic();
  }
  /// The next run is a first attempt again, with the requested options.
  void ForgetAttempts();
  /// Returns true if `RunNextTolerantAttempt` is worth a try.
  bool HasTolerantAttemptLeft() const {
    return _options.DoTolerant() && _options.DoIterativeConstruction() && _requestedOptions.DoFiltering() &&
           _attempt != TolerantAttempt::JoiningCracks;
  }

  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  std::span<const QORPolyBodyOperandInfo> GetOperands() const { return _operands; }

  /// Builds the overlay by passes over rounded points. Without exactly two operands it answers E_FAIL and
  /// changes nothing; after any other failure there is no overlay.
  HRESULT Run(QORPolyBodyBooleanObserver* captureObserver = nullptr);
  /// The same with a tolerance as small as the rounding of coordinates: what lies on each other but for that
  /// then counts as coincident. Comes after `Run`. The requested options are in force again afterwards.
  HRESULT RunWithinRounding();
  /// Repeats an attempt that has failed because it has lost a wall, and keeps that wall out of the tolerance.
  /// After any other failure it makes the next of the attempts that `TolerantAttempt` lists. Where an attempt
  /// may have left nothing but slivers, a result that is no thicker than the caller's tolerance is a failure.
  HRESULT RunNextTolerantAttempt(QORPolyBodyBooleanObserver* captureObserver);
  /// Builds the overlay in one step on exact points, with the requested options, which are in force again
  /// afterwards.
  HRESULT RunExactConformity();
  /// The overlay of the last successful run, or null.
  QORPolyBodyOverlay* GetOverlay() const;
  void DestroyBuilder();

  /// Builds a body from the overlay. The caller releases it; an empty result is a success with a null body.
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                    QORPolyBoolean::BooleanOperation operation);

  /// Joins each of the first two operands into one mesh and combines these, without an overlay.
  HRESULT RunOnMeshes(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result);

  /// Its owner is about to delete the capture observer.
  void ForgetCaptureObserver() { _captureObserver = nullptr; }

 private:
  /// The attempts of a tolerant run, in their order.
  enum class TolerantAttempt {
    Plain,
    /// Triangles go that are much thinner than the tolerance. That ends most runs in which cuts multiply. It
    /// is left out if the plain attempt has not come past its first pass, where this would not help.
    WithoutThinTriangles,
    /// Also has half as much tolerance again. Faces that lie just beyond the tolerance from each other leave
    /// strips whose corners are close enough to be merged one by one, so that they cross.
    Wider,
    /// Joins the sides of narrow cracks instead.
    JoiningCracks
  };

  bool RemovesThinTriangles() const { return _attempt != TolerantAttempt::Plain; }
  TolerantAttempt GetNextTolerantAttempt() const;
  void CreateBuilder();
  HRESULT RunBuilder(bool postProcess);
  /// Returns true if the last run has lost a wall to the caller's tolerance, and remembers that wall.
  bool FindLostWalls(const PolyOverlay::WallLosses& losses);
  void TellCaptureObserverOfRun() const;
  /// Whether the result is to be built straight from the contacts, by the rules of the tolerant boolean.
  bool UsesRules() const;
  HRESULT BuildByRules(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                       QORPolyBoolean::BooleanOperation operation);

  QORPolyBodyBooleanOptions _options;
  QORPolyBodyBooleanOptions _requestedOptions;  ///< as they were before any of them was relaxed for a retry
  std::unique_ptr<QORPolyOverlayDebug> _debug;  ///< null unless somebody watches
  QORPolyBodyBooleanObserver* _captureObserver = nullptr;
  double _rounding = 0;  ///< of the operands' coordinates, as far as it is to be expected
  bool _expectsLastAttempt = false;
  bool _isOverlayUsedUp = false;
  TolerantAttempt _attempt = TolerantAttempt::Plain;
  PolyOverlay::KeySet<PolyOverlay::Triangle> _lostWalls;  ///< of all attempts
  bool _hasLostWall = false;                              ///< so the last attempt has failed
  int _nbRescues = 0;                                     ///< attempts that were made because of that
  bool _hasCrushedSolid = false;  ///< an attempt has found an operand as thin as the tolerance
  bool _hasCutOperands = false;   ///< the last run has come past its first pass
  std::vector<QORPolyBodyOperandInfo> _operands;
  zul::SharedPtr<QORProgressCallback> _progress;
  std::unique_ptr<QORPolyBodyOverlayBuilder> _builder;
};
