/*
 * Runs the two operators that also report objects nearer than a clearance distance, one on top of
 * clashes, the other on top of clashes and contacts. Each run announces itself, turns the options
 * of the operator into builder settings, wraps them in a factory on the stack and hands that to
 * RunBuilders with the distance to search. The guesses of the memory hint use larger factors when
 * costly results are asked for.
 */
#include <algorithm>

#include "ClashBuilderFactories.h"
#include "QORPolyInterfClashClearanceOper.h"
#include "QORPolyInterfClashContactClearanceOper.h"

using namespace Poly::Interferences;

namespace {

// How many times the memory in use has to be free for the hints HIGH and LOW.
constexpr double ForHigh = 6, ForLow = 2.5, HeavyForHigh = 1.3 * ForHigh, HeavyForLow = 4 * ForLow;

template <class Oper>
BuilderSettings WithClearance(BuilderSettings settings, const Oper& oper) {
  // Full result mode overrides the options: even with partial results enabled the clearances are
  // whole, and meshes and closest points are computed unasked. Refined areas still follow their
  // own option.
  const bool isFull = oper.GetFullResultMode();
  settings.kind = BuilderSettings::WithClearance;
  // The contact settings may arrive with this switched on, so it is cleared for a run with
  // clearance.
  settings.clashAsContact = false;
  settings.clearanceDistance = oper.GetClearanceTolerance();
  settings.clearance = {.meshes = oper.IsComputingClearanceMeshes() || isFull,
                        .isWhole = !oper.IsPartialGeometricResultsEnabled() || isFull,
                        .refinedAreas = oper.IsComputingRefinedClearanceAreas(),
                        .closestPoints = oper.IsComputingMinDistance() || isFull};
  return settings;
}

template <class Oper>
bool HasHeavyClearance(const Oper& oper) {
  return oper.IsComputingIntersectionCurves() || oper.IsComputingIntersectionVolumes() ||
         oper.IsComputingClearanceMeshes() || oper.IsComputingRefinedClearanceAreas();
}

}  // namespace

HRESULT QORPolyInterfClashClearanceOper::Run() {
  TellRunBegin();
  const QORPolyClashClearanceInterfBuilderFactory factory(WithClearance(GetClashSettings(), *this));
  return RunBuilders(factory, nullptr, GetClearanceTolerance());
}

HRESULT QORPolyInterfClashClearanceOper::GuessBestMemoryConsumptionHint(MemoryConsumption& hint) {
  const bool isHeavy = HasHeavyClearance(*this);
  hint = GuessFromFreeMemory(isHeavy ? HeavyForHigh : ForHigh, isHeavy ? HeavyForLow : ForLow);
  return S_OK;
}

HRESULT QORPolyInterfClashContactClearanceOper::Run() {
  TellRunBegin();
  const QORPolyClashContactClearanceInterfBuilderFactory factory(WithClearance(GetContactSettings(), *this));
  // A chooser may let objects touch that are farther apart than the clearance.
  return RunBuilders(factory, GetContactAccuracyChooser(),
                     std::max(GetClearanceTolerance(), GetAdditionalContactTolerance()));
}

HRESULT QORPolyInterfClashContactClearanceOper::GuessBestMemoryConsumptionHint(MemoryConsumption& hint) {
  const bool isHeavy = IsHeavy() || HasHeavyClearance(*this);
  hint = GuessFromFreeMemory(isHeavy ? HeavyForHigh : ForHigh, isHeavy ? HeavyForLow : ForLow);
  return S_OK;
}
