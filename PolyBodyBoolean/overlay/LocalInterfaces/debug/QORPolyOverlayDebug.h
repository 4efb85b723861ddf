#pragma once

#include <functional>
#include <iosfwd>
#include <memory>

#include "PolyOverlayStages.h"
#include "QORResult.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyBodyOverlay;
class QORPolyBodyOverlayDebug;

/// The debug context of one run of an overlay operator. Stages announce their beginning and their end here;
/// it prints reports on the standard output, tells the caller's callbacks and captures bodies to files.
///
/// An operator makes one only when its options carry a `QORPolyBodyOverlayDebug` or the debug level is not 0,
/// and hands the stages a pointer that is null otherwise. No result depends on it. Most reports are printed
/// only at level 1. Bodies are captured when the environment variable FolderToCapturePolyData names the head
/// of the file names.
class QORPolyOverlayDebug {
 public:
  using OperationType = Poly::Overlay::Debug::OperationType;

  /// The operator that a capture series or a result line speaks of.
  enum OperatorKind : int {
    eUnknownOperator,
    eBoolean,
    eCombine,
    eSplitter,
    eIntersect,
    eNaryJoin,
    eHealingWithOverlay,
    eNaryCombine
  };
  /// The reasons that `ReportFailure` knows.
  enum Failure : int { eNoOverlay, eNotConformal };

  /// Builds the body of the segments or of the patches on one side (0 or 1) of an overlay and shows it.
  using ContactBodyBuilder =
      std::function<HRESULT(QORPolyBodyOverlay&, int side, const std::function<void(QORPolyBody&)>& show)>;

  /// The owner holds the caller's callbacks. It may be null, and is not owned.
  explicit QORPolyOverlayDebug(QORPolyBodyOverlayDebug* owner);
  ~QORPolyOverlayDebug();

  /// Bodies are built by a later stage than this class belongs to, so the operator says how.
  void SetContactBodyBuilders(ContactBodyBuilder segments, ContactBodyBuilder patches);

  /// The caller's callbacks, or null.
  QORPolyBodyOverlayDebug* GetOwner() const;

  void BeginStage(OperationType type, unsigned stage);
  /// The overlay may be null. `result` is the code of the stage.
  void EndStage(OperationType type, unsigned stage, QORPolyBodyOverlay* overlay, HRESULT result);

  /// Opens a series of captures unless one is open, and prints the operator's name and the description.
  void OpenCaptureSeries(OperatorKind kind, const std::ostringstream& description);
  void OpenCaptureSeries(OperatorKind kind);
  void CloseCaptureSeries();  // spare

  /// To be called right after an overlay is created, before its operands are captured. Until `EndOverlay`
  /// the overlay's options report their errors and warnings to this context.
  void BeginOverlay(QORPolyBodyOverlay& overlay);
  void EndOverlay(QORPolyBodyOverlay& overlay, HRESULT result);

  /// Checks the next operand, prints what was found and captures it. The transformation may be null.
  void CaptureOperand(const QORPolyBody& body, const QORMathTransformation* transformation);
  /// Captures a result and returns the code of its check; without an overlay it is not checked.
  HRESULT CaptureResult(QORPolyBodyOverlay* overlay, const QORPolyBody& body);
  HRESULT CheckResultBody(QORPolyBodyOverlay& overlay, const QORPolyBody& body);

  /// Prints which result is asked for; `resultKind` is the value of the operator's own enumeration.
  void TraceGetResult(OperatorKind kind, int resultKind);
  void ReportFailure(int code);

 private:
  void ReportStage(unsigned stage, QORPolyBodyOverlay* overlay, HRESULT result) const;

  struct State;
  std::unique_ptr<State> _state;
};
