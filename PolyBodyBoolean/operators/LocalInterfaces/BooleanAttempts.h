#pragma once

#include <optional>
#include <span>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "QORPolyBodyBooleanOptions.h"
#include "QORResult.h"

namespace PolyOverlay {

/// One way to cut two bodies along each other. Whoever wants another way makes another value.
struct BooleanAttempt {
  enum Way {
    BetweenOperands,  ///< on exact points; along themselves only operands that meet themselves
    InOneRun,         ///< finds all contacts first, and cuts once
    InPasses,         ///< cuts in doubles, and looks again until nothing is left
    JoiningCorners,   ///< in passes; faces that are near each other join only at corners
    WithinRounding,   ///< in passes, taking for equal what differs by rounding only
    WithoutOverlay,   ///< the exact boolean of the triangles; for plain solids and requests
    OnExactPoints     ///< as `BetweenOperands`, but each operand is always cut along itself, too
  };

  Way way = InPasses;
  QORPolyBodyBooleanOptions options;  ///< for all stages; tolerance and grid are those of this way
  /// An attempt follows that copes with anything. So this one fails as soon as its passes do not seem to end,
  /// or if its result would be all slivers or films, and leaves operands with overlapping shells to that
  /// other one, which alone cuts an operand along itself.
  bool isBeforeExactPoints = false;
  /// Fails if rounding its exact points would make the result cross itself.
  bool refusesCrossings = false;
  /// Walls of the operands that are thicker may not vanish. This is the caller's tolerance, or 0 without one.
  double wallThickness = 0;
  /// Looks for lost walls as soon as the first pass has ended, since the attempt can still be repeated.
  bool looksForLostWallsEarly = false;
  /// Walls that attempts before this one have lost. They are cut only where the other operand truly crosses
  /// them.
  KeySet<Triangle> sparedWalls;
  /// An attempt before this one has found an operand as thin as the tolerance, so that a subtraction may
  /// leave nothing but slivers.
  bool hasThinOperand = false;
  /// For a combine, which takes any number of operands and always gives volumes. Only without an overlay.
  bool isCombine = false;
  /// The second operand may be a sheet that parts the first one: what lies behind it is the intersection, and
  /// what it looks at is the subtraction. Only without an overlay.
  bool isSplit = false;

  bool IsOnExactPoints() const { return way == BetweenOperands || way == OnExactPoints; }
};

/// Why an attempt was not good enough.
enum class Refusal {
  None,
  Stopped,   ///< by the progress callback
  Operands,  ///< one of them cannot be taken at all
  Sheet,     ///< an operand encloses nothing, where the operation needs an inside
  Cells,     ///< an operand has more than the faces of closed solids, which only an overlay knows
  Origins,   ///< an observer would not hear all of them
  FirstCut,  ///< this, or what comes before it, has failed
  Passes,    ///< these do not come to an end
  Wall,      ///< a wall is lost that is thicker than the caller's tolerance
  Volume,    ///< an operand has lost or gained too much of it
  Numbers,   ///< the operands contradict themselves: one is open, turned, or overlaps itself
  Result     ///< is all slivers, or no sound body
};
/// For the debug output.
const char* Describe(Refusal refusal);
/// Returns what a QORPolyBodyOverlayDiagnosis is told, or 0 where the caller knows it himself.
unsigned GetError(Refusal refusal);
const char* Describe(BooleanAttempt::Way way);

/// What has become of an attempt.
struct AttemptReport {
  BooleanAttempt attempt;
  Refusal refusal = Refusal::None;
  KeySet<Triangle> lostWalls;    ///< for which it was refused
  bool hasCrushedSolid = false;  ///< by losing these walls, an operand has lost most of its volume
  double rounding = 0;           ///< of the operands' coordinates, as far as it is to be expected
};

/// Returns the attempt that follows these, or nothing. Looks at no body.
std::optional<BooleanAttempt> PlanAttempt(const QORPolyBodyBooleanOptions& asked,
                                          std::span<const AttemptReport> made);
/// Returns the attempt of that way alone, for a boolean without a tolerance.
BooleanAttempt PlanWithinRounding(const QORPolyBodyBooleanOptions& asked, double rounding);

}  // namespace PolyOverlay
