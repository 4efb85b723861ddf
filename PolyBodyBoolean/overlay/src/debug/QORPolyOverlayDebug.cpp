/*
 * Follows an overlay run for debugging: it prints the progress of stages, checks operands, overlay
 * and result, hands intermediate geometry to registered callbacks, and writes bodies and a log to
 * disk when a capture folder is set. The shared State holds the series and overlay numbers that
 * name the files, the side log and the logger attached to the options of the current overlay.
 * BeginOverlay prepares what CaptureOperand uses, so it must come first; CloseCaptureSeries ends
 * the numbering of one series and readies the next.
 */
#include "QORPolyOverlayDebug.h"

#include <cstdio>
#include <fstream>
#include <sstream>

#include "PolyOverlayBodyReport.h"
#include "PolyOverlayConsistency.h"
#include "PolyOverlayDebugLine.h"
#include "QORGetEnv.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyOverlayDebugDiagnosis.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyStreamPolyBody.h"
#include "QORechTimer.h"

using namespace Poly::Overlay::Debug;
using PolyOverlay::PrintLine;

namespace {

using Callbacks = QORPolyBodyOverlayDebug::Callbacks;
using StageCallBack = QORPolyBodyOverlayDebug::StageCallBack;

// Passed to PrintLine for lines that are not meant for the side log.
constexpr std::ostream* NoLog = nullptr;

// Only level 1 counts as verbose; a higher level does not include it. The level is read again at
// each call, so the answer can change during a run.
bool IsVerbose() { return QORPolyBodyOverlayDebug::Level() == 1; }

/// The head of the names of all captured files; null when nothing is to be captured.
const char* GetCaptureFolder() { return QORGetEnv("FolderToCapturePolyData"); }

template <class Number>
std::string Format(const char* format, Number number) {
  // Text beyond 31 characters is cut off, so this suits only short numbers such as "%03d" with 7,
  // which gives "007".
  char text[32];
  std::snprintf(text, sizeof text, format, number);
  return text;
}

std::string GetStageName(OperationType type, unsigned stage) {
  const std::string name = GetName(type, stage);
  // GetName returns an empty string for a stage outside its list, and the log should still show a
  // word there.
  return name.empty() ? "Unknown" : name;
}

/// Calls `visit` with the stage as a value of its family's enumeration; not at all for an unknown family.
template <class Visitor>
void VisitStage(OperationType type, unsigned stage, const Visitor& visit) {
  switch (type) {
    case eGeneral:
      return visit(GeneralStage{stage});
    case eOverlay:
      return visit(OverlayStage{stage});
    case ePropagate:
      return visit(PropagateStage{stage});
    case eContact:
      return visit(ContactStage{stage});
    case eHWO:
      return visit(HWOStage{stage});
    case eIterative:
      return visit(IterativeStage{stage});
    case Poly::Overlay::Debug::eNarySplitter:
      return visit(NarySplitterStage{stage});
  }
}

const char* GetOperatorName(QORPolyOverlayDebug::OperatorKind kind) {
  constexpr const char* names[] = {"UnknownOperator",
                                   "QORPolyBodyBoolean",
                                   "QORPolyBodyCombine",
                                   "QORPolyBodySplitter",
                                   "QORPolyBodyIntersect",
                                   "QORPolyBodyNaryJoin",
                                   "QORPolyBodyHealingWithOverlay",
                                   "QORPolyBodyNaryCombine"};
  // A kind beyond the table falls back to entry 0, the unknown operator. The table must keep the
  // order of OperatorKind.
  return names[static_cast<unsigned>(kind) < std::size(names) ? kind : 0];
}

const char* GetResultLine(QORPolyOverlayDebug::OperatorKind kind, int resultKind) {
  using enum QORPolyOverlayDebug::OperatorKind;
  // The same number means different things for different operators, so a line is found by the pair
  // of both: 3 is a subtraction for eBoolean but both sides for eSplitter.
  static constexpr struct {
    QORPolyOverlayDebug::OperatorKind kind;
    int resultKind;
    const char* line;
  } lines[] = {{eBoolean, 0, "*** GetResult: eBooleanNone ***"},
               {eBoolean, 1, "*** GetResult: eBooleanUnion ***"},
               {eBoolean, 2, "*** GetResult: eBooleanIntersection ***"},
               {eBoolean, 3, "*** GetResult: eBooleanSubtraction ***"},
               {eCombine, 1, "*** GetResult: eRHSRHS ***"},
               {eCombine, 2, "*** GetResult: eRHSLHS ***"},
               {eCombine, 3, "*** GetResult: eLHSRHS ***"},
               {eCombine, 4, "*** GetResult: eLHSLHS ***"},
               {eSplitter, -1, "*** GetResult: eRHS ***"},
               {eSplitter, 1, "*** GetResult: eLHS ***"},
               {eSplitter, 3, "*** GetResult: eBothSides ***"}};
  for (const auto& entry : lines)
    if (entry.kind == kind && entry.resultKind == resultKind) return entry.line;
  // For the three operators in the table, a miss means an unknown result kind. Intersection and
  // n-ary join have no result kinds here and get a plain line, whatever number is passed; the
  // remaining operators are reported as unknown.
  if (kind == eBoolean || kind == eCombine || kind == eSplitter) return "*** GetResult: Unknown ***";
  return kind == eIntersect || kind == eNaryJoin ? "*** GetResult ***" : "*** UNKNOWN OPERATOR ***";
}

// Compares what the overlay claims about its conformity with what CheckOverlay finds, and prints a
// warning when the two differ, in either direction. A claim of false together with a successful
// check gives the first of the two messages. The counts and contact curves are printed in both
// cases.
void ReportConformity(QORPolyBodyOverlay& overlay, unsigned stage) {
  const bool isClaimed = overlay.AreAllPointsConformal();
  if (stage == eTriangulate && !isClaimed)
    PrintLine(NoLog, "** Non-conformal overlay after triangulation. **");
  // Starts as false, so the overlay counts as conformal only if the check says so. The returned
  // code is a separate matter and is reported at the end.
  bool isConformal = false;
  const HRESULT check = PolyOverlay::CheckOverlay(overlay, nullptr, isConformal, std::cout);
  PrintLine(NoLog, isConformal ? "Conformal Overlay: " : "OVERLAY DEBUG: ");
  if (isConformal != isClaimed)
    PrintLine(NoLog, isConformal ? "** Non-conformal overlay has checked as a conformal overlay. **"
                                 : "** Conformal overlay has checked as a non-conformal overlay. **");
  PrintLine(NoLog, "  ", overlay.GetNbTips(), " Tips; ", overlay.GetNbBars(), " Bars; ",
            overlay.GetNbTriangles(), " Triangles. ");
  PrintLine(NoLog, "  ", overlay.GetNbPoints(), " Points; ", overlay.GetNbSegments(), " Segments; ",
            overlay.GetNbPatches(), " Patches. ");
  PolyOverlay::ReportContactCurves(std::cout, overlay);
  if (FAILED(check)) PrintLine(NoLog, "OVERLAY DEBUG: *** OVERLAY FAILURE ***");
}

void ShowPoints(const QORPolyBodyOverlay& overlay, Callbacks& callbacks) {
  QORListValQORMathPoint bySide[2];
  // Each point adds one position to both lists, so equal indices in the two lists belong to the
  // same point.
  for (const QORPolyOverlayPoint* const point : overlay.Points())
    for (int i = 0; i < 2; ++i) bySide[i].Append(point->side[i].GetPosition());
  for (unsigned i = 0; i < 2; ++i) callbacks.OverlayPoints(i, bySide[i]);
}

// The lists hold pairs of end positions without separators: three segments give six entries, and
// entries 2 and 3, counted from 0, are the second segment. The third list pairs the two sides of
// each point in the same way.
void ShowSegments(const QORPolyBodyOverlay& overlay, Callbacks& callbacks) {
  // The segments on each side, then the gaps between the sides of the points.
  QORListValQORMathPoint lists[3];
  for (const QORPolyOverlaySegment* const segment : overlay.Segments())
    for (int i = 0; i < 2; ++i) {
      lists[i].Append(segment->begin->side[i].GetPosition());
      lists[i].Append(segment->end->side[i].GetPosition());
    }
  for (const QORPolyOverlayPoint* const point : overlay.Points())
    for (const QORPolyCopoint& side : point->side) lists[2].Append(side.GetPosition());
  for (unsigned i = 0; i < 3; ++i) callbacks.OverlaySegments(i, lists[i]);
}

void ShowContactBodies(QORPolyBodyOverlay& overlay, const QORPolyOverlayDebug::ContactBodyBuilder& build,
                       Callbacks& callbacks, void (Callbacks::*show)(unsigned, QORPolyBody&)) {
  // Bodies are built for one side at a time, which is done only for an overlay of exactly two
  // operands and when a builder has been set.
  if (!build || overlay.GetNbOperands() != 2) return;
  // A builder hands its body to the callback through the function it receives. The first failure
  // ends the loop, so side 1 is not tried after side 0 has failed.
  for (int side = 0; side < 2; ++side)
    if (FAILED(build(overlay, side, [&](QORPolyBody& body) { (callbacks.*show)(side, body); }))) return;
}

}  // namespace

struct QORPolyOverlayDebug::State {
  template <class Kind>
  Kind* GetCallback() const {
    // Without an owner there are no callbacks, and callers treat the null like a kind that is not
    // registered.
    return owner ? owner->Get<Kind>() : nullptr;
  }

  // Call this only when a capture folder is set, because the null pointer cannot be joined to a
  // string. The numbers follow the folder text directly, without a separator: "cap/" with series 2
  // and overlay 1 gives "cap/S002-001", and operand 0 then gets "cap/S002-001_Operand00.poly".
  std::string GetPrefix() const {
    return GetCaptureFolder() + Format("S%03d", seriesNumber) + Format("-%03d", overlayNumber);
  }
  std::string GetOperandFile(int operand) const {
    return GetPrefix() + "_Operand" + Format("%02d", operand) + ".poly";
  }

  void DetachLogger() {
    // The diagnosis is cleared only if it is still this logger; one that was set by somebody else
    // in the meantime stays in place.
    if (loggingOptions && loggingOptions->GetDiagnosis() == &logger) loggingOptions->SetDiagnosis(nullptr);
    loggingOptions.reset();
  }

  // Asks the callbacks what they want at this stage and builds only that. The question about
  // operand bodies comes first, and an implementation that counts stages there depends on this
  // order. Done is called even when nothing was wanted, so it marks the end of the stage for the
  // callbacks.
  void RunBuildCallbacks(QORPolyBodyOverlay& overlay, unsigned stage) const {
    if (Callbacks* const callbacks = GetCallback<Callbacks>()) {
      if (callbacks->DoBuildOperandBodies(eGeneral, stage))
        for (const QORPolyOverlayOperand* const operand : overlay.GetOperands())
          callbacks->OverlayOperandBody(operand->index, *operand->editable);
      if (callbacks->DoBuildPoints(eGeneral, stage)) ShowPoints(overlay, *callbacks);
      if (callbacks->DoBuildSegments(eGeneral, stage)) ShowSegments(overlay, *callbacks);
      if (callbacks->DoBuildSegmentBodies(eGeneral, stage))
        ShowContactBodies(overlay, buildSegmentBody, *callbacks, &Callbacks::OverlaySegmentBody);
      if (callbacks->DoBuildPatchBodies(eGeneral, stage))
        ShowContactBodies(overlay, buildPatchBody, *callbacks, &Callbacks::OverlayPatchBody);
      callbacks->Done();
    }
    // The statistics do not depend on any callback being registered.
    if (stage == eEnd && IsVerbose()) PolyOverlay::ReportTriangleStatistics(std::cout, overlay);
  }

  QORPolyBodyOverlayDebug* owner = nullptr;
  ContactBodyBuilder buildSegmentBody, buildPatchBody;

  std::ofstream sideLog;  ///< ignores what is written while it is closed
  // Keeps the address of sideLog. Opening a new file assigns to that same stream object, so the
  // pointer stays valid from one series to the next.
  QORPolyOverlayDebugDiagnosis logger{&sideLog};
  // Shared ownership keeps the options alive until the logger has been removed from them, even if
  // the overlay goes first.
  std::shared_ptr<QORPolyBodyOverlayOptions> loggingOptions;  ///< those that report to `logger`
  // Borrowed from the options of the overlay given to BeginOverlay, and used by the checks of
  // operands and result.
  const QORTolerance* tolerance = nullptr;

  // True while no series has been opened since the start or the last close; BeginOverlay then
  // opens one itself.
  bool isSeriesPending = true;
  int seriesNumber = 0;
  int overlayNumber = 0;  ///< within the series
  // Also the index of the next operand, both in its file name and in its check.
  int nbCapturedOperands = 0;
  QORechTimer timer;
};

QORPolyOverlayDebug::QORPolyOverlayDebug(QORPolyBodyOverlayDebug* owner) : _state(std::make_unique<State>()) {
  _state->owner = owner;
}

// The logger dies with the state, so options that outlive this object must not keep pointing to
// it.
QORPolyOverlayDebug::~QORPolyOverlayDebug() { _state->DetachLogger(); }

void QORPolyOverlayDebug::SetContactBodyBuilders(ContactBodyBuilder segments, ContactBodyBuilder patches) {
  _state->buildSegmentBody = std::move(segments);
  _state->buildPatchBody = std::move(patches);
}

QORPolyBodyOverlayDebug* QORPolyOverlayDebug::GetOwner() const { return _state->owner; }

void QORPolyOverlayDebug::BeginStage(OperationType type, unsigned stage) {
  PrintLine(NoLog, " << Begin ", GetStageName(type, stage), " stage...");
  VisitStage(type, stage, [this](auto typedStage) {
    if (StageCallBack* const callback = _state->GetCallback<StageCallBack>())
      callback->ReactBeginStage(typedStage);
    _state->timer.Reset();
    _state->timer.Start();
  });
}

void QORPolyOverlayDebug::EndStage(OperationType type, unsigned stage, QORPolyBodyOverlay* overlay,
                                   HRESULT result) {
  // The callback hears of the end of a stage in every known family and also after a failure; the
  // timing, reports and bodies below are for eGeneral alone.
  if (StageCallBack* const callback = _state->GetCallback<StageCallBack>())
    VisitStage(type, stage, [callback](auto typedStage) { callback->ReactToEndStage(typedStage); });
  if (type != eGeneral) return;
  _state->timer.Stop();
  // With the null pointer, ReportStage leaves out the time and the conformity check, and the build
  // callbacks are not run.
  if (FAILED(result)) overlay = nullptr;  // it may be half done, and is not shown
  if (IsVerbose()) ReportStage(stage, overlay, result);
  if (overlay) _state->RunBuildCallbacks(*overlay, stage);
}

void QORPolyOverlayDebug::ReportStage(unsigned stage, QORPolyBodyOverlay* overlay, HRESULT result) const {
  if (overlay && overlay->GetOptions().DoTimer())
    PrintLine(NoLog, "Time (ms): Elapsed ", Format("%g", _state->timer.GetElapsedTime()), "; CPU ",
              Format("%g", _state->timer.GetCPUTime()));
  if (FAILED(result)) PrintLine(NoLog, "OVERLAY DEBUG: *** FAILURE (HRESULT) ***");
  // Conformity is checked up to and including ePostProcessContacts, not in the later stages.
  if (overlay && stage <= ePostProcessContacts) ReportConformity(*overlay, stage);
  PrintLine(NoLog, "Done ", GetStageName(eGeneral, stage), ".");
}

void QORPolyOverlayDebug::OpenCaptureSeries(OperatorKind kind, const std::ostringstream& description) {
  State& state = *_state;
  // Skips the series numbers whose first operand file exists, so earlier captures are kept: with
  // S000 and S001 present, the new series becomes 2. The log file is created under the same
  // prefix. When the series is already open, the log stays and only the heading is written again.
  if (GetCaptureFolder() && state.isSeriesPending) {
    while (std::ifstream(state.GetOperandFile(0))) ++state.seriesNumber;
    state.sideLog = std::ofstream(state.GetPrefix() + ".txt");
  }
  state.isSeriesPending = false;
  PrintLine(&state.sideLog, "*** ", GetOperatorName(kind), " ***");
  PrintLine(&state.sideLog, description.str());
}

void QORPolyOverlayDebug::OpenCaptureSeries(OperatorKind kind) {
  OpenCaptureSeries(kind, std::ostringstream());
}

void QORPolyOverlayDebug::CloseCaptureSeries() {
  // The number moves on only if a series was opened, so closing twice leaves no gap.
  if (!_state->isSeriesPending) ++_state->seriesNumber;
  _state->isSeriesPending = true;
  _state->overlayNumber = 0;
  _state->sideLog.close();
}

void QORPolyOverlayDebug::BeginOverlay(QORPolyBodyOverlay& overlay) {
  State& state = *_state;
  std::ostream* const log = &state.sideLog;
  // An overlay started without a named operator still gets its own series, under the unknown
  // operator.
  if (state.isSeriesPending) OpenCaptureSeries(eUnknownOperator);
  if (GetCaptureFolder()) PrintLine(log, "Session ", state.GetPrefix());
  state.nbCapturedOperands = 0;
  // Releases the options of an earlier overlay that may not have reached EndOverlay, before the
  // pointer to them is replaced.
  state.DetachLogger();
  state.loggingOptions = overlay.GetSharedOptions();
  state.loggingOptions->SetDiagnosis(&state.logger);

  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  PrintLine(log, options.DoTolerant() ? "=== TOLERANT OVERLAY BEGIN ===" : "=== OVERLAY BEGIN ===");
  PrintLine(log, options.DoGriddedArithmetic() ? "Integer arithmetic (grid)." : "Double arithmetic.");
  if (options.DoGriddedArithmetic() && overlay.GetArithmetic())
    PrintLine(log, "  Range: ", overlay.GetArithmetic()->GetRange());
  PrintLine(log, "Overlaying Tolerance: ", options.GetOverlayingTolerance());
  PrintLine(log, "Resolution: ", options.GetGMResolution());
  PrintLine(log, "Reclassification Tolerance: ", options.GetReclassificationTolerance());
  state.tolerance = options.GetGMTolerance();
}

void QORPolyOverlayDebug::EndOverlay(QORPolyBodyOverlay& overlay, HRESULT result) {
  State& state = *_state;
  state.DetachLogger();
  state.RunBuildCallbacks(overlay, eEnd);
  if (!IsVerbose()) return;
  ++state.overlayNumber;
  state.tolerance = nullptr;
  if (FAILED(result)) PrintLine(&state.sideLog, "OVERLAY DEBUG: *** FAILURE ***");
  PrintLine(&state.sideLog,
            overlay.GetOptions().DoTolerant() ? "=== TOLERANT OVERLAY END ===" : "=== OVERLAY END ===");
}

void QORPolyOverlayDebug::CaptureOperand(const QORPolyBody& body,
                                         const QORMathTransformation* transformation) {
  State& state = *_state;
  // The check runs even without a capture folder, and it sees the body as given, while the
  // transformation goes only to the file writer.
  PolyOverlay::CheckBody(body, state.nbCapturedOperands, state.tolerance, true, &state.sideLog);
  if (GetCaptureFolder())
    QORPolyStreamPolyBody(state.GetOperandFile(state.nbCapturedOperands), body, transformation);
  ++state.nbCapturedOperands;
}

// Returns the outcome of the check, not of the file writing. Without an overlay nothing is checked
// and S_OK is returned. The body is written even when the check fails, under the series and
// overlay numbers valid at the time of the call.
HRESULT QORPolyOverlayDebug::CaptureResult(QORPolyBodyOverlay* overlay, const QORPolyBody& body) {
  const HRESULT result = overlay ? CheckResultBody(*overlay, body) : S_OK;
  if (GetCaptureFolder()) QORPolyStreamPolyBody(_state->GetPrefix() + "_Result.poly", body);
  return result;
}

HRESULT QORPolyOverlayDebug::CheckResultBody(QORPolyBodyOverlay&, const QORPolyBody& body) {
  return PolyOverlay::CheckResult(body, _state->tolerance, &_state->sideLog);
}

void QORPolyOverlayDebug::TraceGetResult(OperatorKind kind, int resultKind) {
  PrintLine(&_state->sideLog, GetResultLine(kind, resultKind));
}

void QORPolyOverlayDebug::ReportFailure(int code) {
  // The general line is printed for any code; only the two known codes add a reason.
  PrintLine(NoLog, "OVERLAY DEBUG: *** FAILURE ***");
  if (code == eNoOverlay) PrintLine(NoLog, "No overlay.");
  if (code == eNotConformal) PrintLine(NoLog, "Overlay is not conformal.");
}
