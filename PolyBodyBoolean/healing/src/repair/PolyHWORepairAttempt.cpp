/*
 * Runs one way of repairing a body and judges what comes out. HealAndCheck heals the operand with
 * the overlay engine and then puts the result through checks, which may refuse it or merely lower
 * the outcome. TryToRepair adds the debug line and makes sure that outcome and body agree.
 */
#include "PolyHWORepairAttempt.h"

#include <algorithm>

#include "PolyHWOEngineOptions.h"
#include "PolyHWOResultChecks.h"
#include "PolyHWOShape.h"
#include "PolyOverlayDebugLine.h"
#include "QORAssert.h"
#include "QORPolyBodyHealingWithOverlay.h"
#include "QORPolyBodyNaryObserverConcatenator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayDebug.h"
#include "QORProgressCallback.h"
#include "QORTolerance.h"

namespace Poly::HWO {

namespace {

// Reads as the second half of the line printed by TellOfRepair, after the description of the way.
const char* Describe(Outcome outcome) {
  switch (outcome) {
    case Outcome::Sound:
      return "it has made a sound body";
    case Outcome::CloseVertices:
      return "its body is sound but for vertices that are very close together";
    case Outcome::LacksSheet:
      return "its body lacks a sheet";
    case Outcome::LacksPart:
      return "its body may lack a part";
    case Outcome::OpenSheet:
      return "a sheet of its body may be a solid with a hole";
    case Outcome::Stopped:
      return "the caller has stopped it";
    case Outcome::Lost:
      return "refused, as it has lost a solid or made no body";
    case Outcome::Open:
      return "refused, as most of its body is open, or a gap has left a fin";
    case Outcome::TooCloseVertices:
      return "refused, as its body has vertices that are very close together";
    case Outcome::Unsound:
      return "refused, as its body is open, crosses itself or is not sound";
  }
  return "";
}

// A refusal returns an outcome without a body. The checks go from losses to sheets to soundness,
// and the first refusal ends the attempt.
Repaired HealAndCheck(const RepairWay& way, const RepairSource& source, QORProgressCallback* progress) {
  constexpr int Skin = 2;
  const auto& options = way.options;
  const bool isChecked = way.accept != RepairWay::Accept::All;
  const auto fail = [](HRESULT code) {
    return Repaired{code == E_ABORT ? Outcome::Stopped : Outcome::Lost, {}, code};
  };

  QORPolyBodyHealingWithOverlay healing(&options);
  healing.SetProgressCallback(progress);
  HRESULT code = healing.Run({&source.operand, 1});
  if (FAILED(code)) return fail(code);
  // A success code other than S_OK counts as a possible loss, and CheckLosses is then not asked.
  Outcome outcome = code == S_OK ? Outcome::Sound : Outcome::LacksPart;
  if (outcome == Outcome::Sound && isChecked)
    outcome = CheckLosses(*healing.GetOverlay(), options.DoKeepExternal(Skin), way.widestFin);
  if (outcome == Outcome::Lost) return {outcome};
  QORPolyBody* made = nullptr;
  // The observer of the origins hears of the body here, before the later checks, even if one of
  // them then refuses it.
  code = healing.GetResult(made, source.origins ? source.origins->LocalObserver() : nullptr);
  const auto body = zul::SharedPtr<QORPolyBody>::Attach(made);
  // Success without a body is turned into a failure and so ends as Lost.
  if (SUCCEEDED(code)) code = body ? TurnOutwards(*body) : E_FAIL;
  if (FAILED(code)) return fail(code);
  if (!isChecked) return {outcome, body};

  // A body that declares its volumes declares its sheets, too.
  if (options.DoBuildExternalHullVolumes() || options.DoAllSpacePartitionAsVolume()) {
    const Outcome sheets =
        CheckSheets(*body, std::max(GetResolution(options), options.GetOverlayingTolerance()));
    if (sheets == Outcome::Open) return {sheets};
    // Replaces a milder finding: LacksPart from above becomes OpenSheet.
    if (sheets == Outcome::OpenSheet) outcome = sheets;
  }
  const Outcome ready =
      CheckReady(*body, options.GetGMTolerance() ? *options.GetGMTolerance() : QORGetDefaultTolerance());
  if (ready == Outcome::Unsound) return {ready};
  // Close vertices are refused unless the way accepts them explicitly. Ways that accept everything
  // have returned before.
  if (ready == Outcome::CloseVertices && way.accept != RepairWay::Accept::CloseVertices)
    return {Outcome::TooCloseVertices};
  // An earlier finding takes precedence: LacksPart stays LacksPart even if the vertices are also
  // close together.
  return {outcome == Outcome::Sound ? ready : outcome, body};
}

}  // namespace

Repaired TryToRepair(const RepairWay& way, const RepairSource& source, QORProgressCallback* progress) {
  const Repaired repaired = HealAndCheck(way, source, progress);
  // Relies on the order of the enumerators: those before Stopped come with a body, Stopped and
  // those after it without. A new outcome must be placed accordingly.
  QOR_ASSERT((repaired.outcome < Outcome::Stopped) == (repaired.body.get() != nullptr));
  TellOfRepair(way.description, Describe(repaired.outcome));
  return repaired;
}

void TellOfRepair(std::string_view decision, std::string_view outcome) {
  // Prints at level 1 exactly, not above. With an outcome the line reads "Repair: decision:
  // outcome."; with an empty one the second colon is dropped.
  if (QORPolyBodyOverlayDebug::Level() == 1)
    PolyOverlay::PrintLine(nullptr, "Repair: ", decision, outcome.empty() ? "" : ": ", outcome, '.');
}

}  // namespace Poly::HWO
