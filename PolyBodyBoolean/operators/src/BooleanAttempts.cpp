#include "BooleanAttempts.h"

#include <algorithm>

#include "QORPolyBodyOverlayDiagnosis.h"
#include "QORSoftwareConfiguration.h"

namespace PolyOverlay {

namespace {

using Options = QORPolyBodyBooleanOptions;
using Way = BooleanAttempt::Way;

/// So often an attempt is repeated that has lost a wall. One may bring out a wall that another had kept.
constexpr int MostRepeats = 4;

/// The ways with a tolerance, in the order in which they follow each other.
constexpr Way TolerantWays[] = {Way::InOneRun, Way::InPasses, Way::JoiningCorners};

std::optional<Way> GetNextTolerantWay(Way last) {
  const auto next = std::ranges::find(TolerantWays, last) + 1;
  return next == std::end(TolerantWays) ? std::nullopt : std::optional(*next);
}

/// Returns true if the result may have cells that do not bound a solid, such as inner walls.
bool KeepsMoreThanSolids(const Options& asked) {
  constexpr int dimensions[] = {0, 1, 2, 3};
  return std::ranges::any_of(dimensions, [&](int dimension) {
    return asked.DoKeepDividing(dimension) || asked.DoKeepExternal(dimension) ||
           asked.DoKeepFull(dimension, 2) || asked.DoKeepFull(dimension, 3);
  });
}

/// Only an overlay knows cells that do not bound a solid, makes meshes that the caller can edit, and can
/// leave all vertices of a cut where they are.
bool NeedsOverlay(const Options& asked) {
  return asked.GetGMTolerance() || asked.DoBuildEditableResult() || asked.GetDebugOverlay() ||
         asked.DoBuildTopoConsistentFiliation() || asked.DoDisableDecimation() || KeepsMoreThanSolids(asked);
}

std::optional<Way> GetNextExactWay(std::span<const AttemptReport> made) {
  const AttemptReport &first = made.front(), &last = made.back();
  if (!last.attempt.isBeforeExactPoints) return {};
  if (last.refusal == Refusal::Cells || last.refusal == Refusal::Origins) return Way::BetweenOperands;
  // An operand that contradicts itself has to be cut along itself, too.
  if (last.attempt.way != Way::WithinRounding && last.refusal != Refusal::Numbers) return Way::WithinRounding;
  const bool hasPlainSolids = first.attempt.way == Way::WithoutOverlay && first.refusal != Refusal::Cells;
  return hasPlainSolids ? Way::WithoutOverlay : Way::OnExactPoints;
}

/// Where needless vertices have gone, faces that miss each other by rounding only can look as if an operand
/// contradicted itself. Only the same attempt with all vertices tells.
bool NeedsAllVertices(const AttemptReport& last) {
  const Options& options = last.attempt.options;
  return last.attempt.way == Way::BetweenOperands && last.refusal == Refusal::Numbers &&
         !options.DoDisableDecimation() && options.IsOverlayChangeActive(OverlayLevel::Decimation8);
}

Options GetOptions(const Options& asked, Way way, double rounding) {
  Options options = asked;
  options.SetDisableIterativeOverlay(way == Way::InOneRun);
  // At the levels that cut in one run there are no passes whose behaviour a caller could want back. So those
  // that help out where one run is not enough work as at the latest level.
  if (asked.DoTolerant() && !asked.DoIterativeConstruction() && way != Way::InOneRun)
    options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
  if (way == Way::WithinRounding) {
    // Faces that lie on each other but for rounding cross along many lines that mean nothing. On exact points
    // they would leave fins behind, which multiply in each later boolean.
    options.SetDoTolerant(true);
    options.SetOverlayingTolerance(rounding);
    // Only tolerant booleans care about thin triangles, and the caller has not asked for one.
    options.SetActivateRegularization(false);
    options.SetActivateIterativeRemoveThinTriangles(false);
  }
  return options;
}

}  // namespace

const char* Describe(Way way) {
  constexpr const char* texts[] = {"on exact points, between the operands",
                                   "in one run",
                                   "in passes",
                                   "in passes, joining only corners",
                                   "in passes, within rounding",
                                   "on exact points, without an overlay",
                                   "on exact points"};
  return texts[way];
}

const char* Describe(Refusal refusal) {
  constexpr const char* texts[] = {
      "nothing is wrong",
      "the caller has stopped it",
      "refused, as an operand cannot be taken",
      "refused, as an operand is open, and so is no solid",
      "refused, as an operand has more than the faces of closed solids",
      "refused, as it does not know all cells from which those of the result come",
      "refused, as its first cut has failed",
      "refused, as its passes come to no end",
      "refused, as it has lost a wall that is thicker than the tolerance",
      "refused, as an operand has lost or gained too much volume",
      "refused, as an operand is open, turned or overlaps itself",
      "refused, as its result is all slivers, crosses itself, or is no sound body"};
  return texts[static_cast<int>(refusal)];
}

unsigned GetError(Refusal refusal) {
  using Diagnosis = QORPolyBodyOverlayDiagnosis;
  constexpr unsigned errors[] = {0,
                                 0,
                                 Diagnosis::eOperand,
                                 Diagnosis::eOperandNotWatertight,
                                 0,
                                 0,
                                 Diagnosis::eTriangulation,
                                 Diagnosis::eTriangulation,
                                 Diagnosis::eResultValidity,
                                 Diagnosis::eResultValidity,
                                 Diagnosis::eOperandNotWatertight,
                                 Diagnosis::eResultConstruction};
  return errors[static_cast<int>(refusal)];
}

std::optional<BooleanAttempt> PlanAttempt(const Options& asked, std::span<const AttemptReport> made) {
  const bool isTolerant = asked.DoTolerant();
  const bool isExact = !isTolerant && !asked.DoGriddedArithmetic();
  // The rules by which a cut in one run is read know nothing but the surfaces of solids.
  const bool needsPasses = asked.DoIterativeConstruction() || KeepsMoreThanSolids(asked);
  std::optional<Way> way = isExact       ? NeedsOverlay(asked) ? Way::BetweenOperands : Way::WithoutOverlay
                           : needsPasses ? Way::InPasses
                                         : Way::InOneRun;
  BooleanAttempt next;
  double rounding = 0;
  bool needsAllVertices = false;
  const auto nbRepeats = std::ranges::count(made, Refusal::Wall, &AttemptReport::refusal);
  if (!made.empty()) {
    const AttemptReport& last = made.back();
    if (last.refusal == Refusal::Stopped || last.refusal == Refusal::Operands ||
        last.refusal == Refusal::Sheet)
      return {};
    if (isTolerant ? !asked.DoFiltering() : asked.DoGriddedArithmetic()) return {};
    needsAllVertices = NeedsAllVertices(last);
    const bool isRepeated = needsAllVertices || (last.refusal == Refusal::Wall && nbRepeats <= MostRepeats);
    way = isRepeated   ? last.attempt.way
          : isTolerant ? GetNextTolerantWay(last.attempt.way)
                       : GetNextExactWay(made);
    if (!way) return {};
    next.sparedWalls = last.attempt.sparedWalls;
    for (const Triangle& wall : last.lostWalls) next.sparedWalls.Insert(wall);
    next.hasThinOperand = last.attempt.hasThinOperand || last.hasCrushedSolid;
    rounding = made.front().rounding;
  }
  next.way = *way;
  next.options = GetOptions(asked, *way, rounding);
  // The last attempt has to cope with operands that nobody can simplify safely.
  if (needsAllVertices || next.way == Way::OnExactPoints) next.options.SetDisableDecimation(true);
  next.isBeforeExactPoints =
      isExact && way != Way::OnExactPoints && (way != Way::WithoutOverlay || made.empty());
  next.refusesCrossings = next.IsOnExactPoints();
  next.wallThickness = isTolerant ? asked.GetOverlayingTolerance() : 0;
  next.looksForLostWallsEarly = isTolerant && nbRepeats < MostRepeats;
  return next;
}

BooleanAttempt PlanWithinRounding(const Options& asked, double rounding) {
  BooleanAttempt attempt;
  attempt.way = Way::WithinRounding;
  attempt.options = GetOptions(asked, attempt.way, rounding);
  attempt.isBeforeExactPoints = true;
  return attempt;
}

}  // namespace PolyOverlay
