#pragma once

#include <memory>
#include <span>
#include <vector>

#include "BooleanAttempts.h"
#include "PolyOverlayHeldOperands.h"
#include "QORPolyBodyBooleanOptions.h"
#include "QORPolyBoolean.h"
#include "QORProgressCallback.h"

class QORPolyBodyBooleanObserver;
class QORPolyBodyNaryObserver;
class QORPolyBodyOverlay;
class QORPolyBodyOverlayBuilder;
class QORPolyOverlayDebug;

/// Makes attempts at a boolean of two bodies, one at a time, and remembers what has become of them. Without
/// an overlay, it can also unite more. `QORPolyBodyBoolean` asks `PolyOverlay::PlanAttempt` which one comes
/// next.
class QORPolyBodyBooleanImpl {
 public:
  using Attempt = PolyOverlay::BooleanAttempt;

  /// Null stands for the default options.
  explicit QORPolyBodyBooleanImpl(const QORPolyBodyBooleanOptions* options = nullptr);
  ~QORPolyBodyBooleanImpl();

  /// Returns true for union, intersection and subtraction.
  static bool IsProvided(QORPolyBoolean::BooleanOperation operation);

  /// Sets the caller's options, and forgets all attempts.
  void SetOptions(const QORPolyBodyBooleanOptions& options);
  const QORPolyBodyBooleanOptions& GetOptions() const { return _options; }
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }
  QORProgressCallback* GetProgressCallback() const { return _progress.get(); }
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int* tag);
  std::span<const QORPolyBodyOperandInfo> GetOperands() const { return _operands; }

  /// The attempts since `ForgetAttempts`.
  std::span<const PolyOverlay::AttemptReport> GetReports() const { return _reports; }
  /// Discards the overlay, too.
  void ForgetAttempts();
  /// To be called before each result. Where one run could not serve the last one, the next one begins with
  /// one run all the same. The attempts that followed it are put aside, and `Make` does not repeat them.
  void PrepareForNextResult();
  /// Cuts the operands along each other. After a failure there is no overlay.
  HRESULT Make(Attempt attempt, QORPolyBodyBooleanObserver* captureObserver = nullptr);
  /// The overlay of the last attempt, or null.
  QORPolyBodyOverlay* GetOverlay() const;

  /// Builds a body from the overlay. The caller releases it; an empty result is a success with a null body.
  /// After a failure the last report says why the attempt was not good enough.
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                    QORPolyBoolean::BooleanOperation operation);

  /// Joins each of the first two operands into one mesh and combines these, without an overlay.
  HRESULT RunOnMeshes(QORPolyBoolean::BooleanOperation operation, QORPolyBody*& result);

  /// Its owner is about to delete the capture observer.
  void ForgetCaptureObserver() { _captureObserver = nullptr; }

 private:
  /// Prints a line if somebody watches.
  void TellOfAttempt(const char* outcome) const;
  HRESULT Refuse(HRESULT code, PolyOverlay::Refusal refusal);
  HRESULT Stop();
  /// The share of the caller's callback that the last attempt gets: seven tenths of what is left.
  zul::SharedPtr<QORProgressCallback> GetProgressOfAttempt() const;
  bool IsPartingSheet(std::size_t operand) const;
  /// Returns true if no operand has anything that only an overlay carries into a result.
  bool CanDoWithoutOverlay() const;
  HRESULT Cut();
  bool HasInsides(QORPolyBoolean::BooleanOperation operation) const;
  HRESULT BuildByWindingNumbers(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                                QORPolyBoolean::BooleanOperation operation);
  /// Builds the result straight from the contacts, by the rules of the tolerant boolean.
  HRESULT BuildByRules(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                       QORPolyBoolean::BooleanOperation operation);
  HRESULT BuildWithoutOverlay(QORPolyBody*& result, QORPolyBodyNaryObserver* observer,
                              QORPolyBoolean::BooleanOperation operation);

  QORPolyBodyBooleanOptions _options;           ///< as the caller has set them
  std::unique_ptr<QORPolyOverlayDebug> _debug;  ///< null unless somebody watches
  QORPolyBodyBooleanObserver* _captureObserver = nullptr;
  std::vector<PolyOverlay::AttemptReport> _reports;
  bool _isOverlayUsedUp = false;  ///< the rules have removed contacts that their operation did not need
  PolyOverlay::HeldOperands _operands;
  zul::SharedPtr<QORProgressCallback> _progress;
  std::unique_ptr<QORPolyBodyOverlayBuilder> _builder;
  struct {
    std::vector<PolyOverlay::AttemptReport> reports;
    std::unique_ptr<QORPolyBodyOverlayBuilder> builder;  ///< of the last one; null if it has failed
  } _kept;                                               ///< the attempts that have been put aside
};
