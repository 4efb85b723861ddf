/*
 * Translates the level of a software configuration into bit masks that tell which changes in
 * behaviour are active for overlay, join, n-ary combine, splitter and HWO. The value of an
 * enumerator is its bit position, and a bit is typically set once the level reaches the threshold
 * of that change. Environment switches are merged in by OR, so they can add a change but cannot
 * take away one that the level brings. They are read on first use and kept in static variables, so
 * changing the environment later in the process has no effect.
 */
#include "PolyOverlayLevels.h"

#include <utility>

#include "QORGetEnv.h"
#include "QORSoftwareConfiguration.h"
#include "QORZULOverlayLevels.h"

namespace PolyOverlay {

namespace {

// The number decides, not the mere presence of the variable: "0" is off, while "1" and "-1" are
// on.
bool IsOn(const char* environmentSwitch) { return QORGetEnvInteger(environmentSwitch) != 0; }

// A change with value 3 gives 8 when it is on, and 0 when it is off, so that terms can be joined
// by OR without branches. The value must lie between 0 and 63.
template <class Change>
std::uint64_t Bit(Change change, bool on = true) {
  // Widened before the shift: a plain bool would be promoted to int, which has no room for the
  // higher positions.
  return std::uint64_t{on} << static_cast<int>(change);
}

/// The changes that the environment switches on, whatever the level.
std::uint64_t ReadOverlaySwitches() {
  using enum OverlayLevel;
  // The rules are the one change here that is on by default. Leaving the variable unset or setting
  // it to 1 keeps them, and setting it to 0 turns them off.
  constexpr char Rules[] = "QORPolyBodyOverlayWithRules";
  // Some of these, such as NoNMGrowth and EdgeMergeRemoveBar, also have a threshold in
  // GetOverlayLevel, and the switch merely brings them in at lower levels. Others, such as
  // UseDeltaMeshInit and RegulThinTriangles, have no threshold there and depend on the environment
  // alone.
  return Bit(IntegratedIterativeBoolean, IsOn("ActivateIntegratedIterativeBoolean")) |
         Bit(WithRules, !QORGetEnv(Rules) || IsOn(Rules)) | Bit(UseDeltaMeshInit, IsOn("UseDeltaMeshInit")) |
         Bit(UseBodyWithVolumeForSolid, IsOn("UseBodyWithVolumeForSolid")) |
         Bit(RegulThinTriangles, IsOn("RegulThinTriangles")) | Bit(NoNMGrowth, IsOn("NoNMGrowth")) |
         Bit(BuilderWithoutConformalOverlay, IsOn("BuilderWithoutConformalOverlay")) |
         Bit(RegulTriPerfo, IsOn("RegulTriPerfo")) | Bit(EdgeMergeRemoveBar, IsOn("EdgeMergeRemoveBar"));
}

}  // namespace

// GetOverlayLevel and GetNaryCombineLevel both ask here, so their masks agree on this change for
// the same level. The switch forces it at any level.
bool IsNaryCombineRunAllAtOnce(std::int16_t level) {
  static const bool isForced = IsOn("NaryCombineRunAllAtOnce");
  return isForced || level >= QORZULVersionLevel_PolyOverlay_NaryCombineAAO;
}

// Starts from the switches, adds the n-ary change, and then goes through the table of thresholds.
std::uint64_t GetOverlayLevel(const QORSoftwareConfiguration* configuration) {
  using enum OverlayLevel;
  // Each row is tested by itself, so their order does not matter and rows may share a threshold:
  // the four Decimation changes come on together, as do IntegratedIterativeBoolean and
  // ActivateIterativeOverlay. A new change that depends on the level alone needs just one more
  // row.
  static constexpr std::pair<OverlayLevel, std::int16_t> FirstLevels[] = {
      {IntegratedIterativeBoolean, QORZULVersionLevel_PolyOverlay_ActivateIterativeOverlay},
      {NonManifoldInputEdge, QORZULVersionLevel_PolyOverlay_NonManifoldInputEdge},
      {ActivateIterativeOverlay, QORZULVersionLevel_PolyOverlay_ActivateIterativeOverlay},
      {TolerantNoTriInternalConstruction, QORZULVersionLevel_PolyOverlay_TolerantNoTriInternalConstruction},
      {LateLevelSix, QORZULVersionLevel_PolyOverlay_LateLevelSix},
      {Decimation, QORZULVersionLevel_PolyOverlay_Decimation},
      {Decimation7, QORZULVersionLevel_PolyOverlay_Decimation},
      {Decimation8, QORZULVersionLevel_PolyOverlay_Decimation},
      {Decimation9, QORZULVersionLevel_PolyOverlay_Decimation},
      {OverlayingPrecisePtTri, QORZULVersionLevel_PolyOverlay_OverlayingPrecisePtTri},
      {NormalFix, QORZULVersionLevel_PolyOverlay_NormalFix},
      {FaceFiliation, QORZULVersionLevel_PolyOverlay_FaceFiliation},
      {Transitivity2Tol, QORZULVersionLevel_PolyOverlay_Transitivity2Tol},
      {EdgeVertexDecimFiliation, QORZULVersionLevel_PolyOverlay_EdgeVertexDecimFiliation},
      {LineBuilderHR, QORZULVersionLevel_PolyOverlay_LineBuilderHR},
      {NewJoin_ContactSnap, QORZULVersionLevel_PolyOverlay_NewJoin_ContactSnap},
      {JoinSnap_Extremities, QORZULVersionLevel_PolyOverlay_JoinSnap_Extremities},
      {QMCollapse_IsAcceptable, QORZULVersionLevel_PolyOverlay_QMCollapse_IsAcceptable},
      {IterativeTolConvergence, QORZULVersionLevel_PolyOverlay_IterativeTolConvergence},
      {IterativePermanentMigration, QORZULVersionLevel_PolyOverlay_IterativePermanentMigration},
      {NonManifoldInEdge, QORZULVersionLevel_PolyOverlay_NonManifoldInEdge},
      {SplitVolumeKeepRemove, QORZULVersionLevel_PolyOverlay_SplitVolumeKeepRemove},
      {PermanentCCOrder, QORZULVersionLevel_PolyOverlay_PermanentCCOrder},
      {SplitWithCellsToDivide, QORZULVersionLevel_PolyOverlay_SplitWithCellsToDivide},
      {NoNMGrowth, QORZULVersionLevel_PolyOverlay_NoNMGrowth},
      {BuilderWithoutConformalOverlay, QORZULVersionLevel_BuilderWithoutConformalOverlay},
      {EdgeLoopCutStabilization, QORZULVersionLevel_PolyOverlay_EdgeLoopCutStabilization},
      {IteratifImplicitGeo, QORZULVersionLevel_PolyOverlay_IteratifImplicitGeo},
      {TolerantEAOptimisation, QORZULVersionLevel_PolyOverlay_TolerantEAOptimisation},
      {BarGraphClusterNoParent, QORZULVersionLevel_PolyOverlay_BarGraphClusterNoParent},
      {EdgeMergeRemoveBar, QORZULVersionLevel_PolyOverlay_EdgeMergeRemoveBar},
      {ReorientUnedited, QORZULVersionLevel_PolyOverlay_ReorientUnedited},
      {HWOOnePassProcess, QORZULVersionLevel_PolyOverlay_HWOOnePassProcess},
  };
  static const std::uint64_t switched = ReadOverlaySwitches();
  const std::int16_t level = GetZULLevel(configuration, "GetOverlayLevel");
  // This change is not in the table because its switch can force it whatever the level.
  std::uint64_t changes = switched | Bit(NaryCombineAllAtOnce, IsNaryCombineRunAllAtOnce(level));
  // A level equal to the threshold already counts. Below it the term is 0 and the mask stays as it
  // was.
  for (const auto& [change, first] : FirstLevels) changes |= Bit(change, level >= first);
  return changes;
}

// Running all at once has three sources: the switch, the two windows of levels, and a threshold
// from which it stays on. Post-healing has a switch and a threshold, and the other changes a
// threshold only.
std::uint32_t GetJoinLevel(const QORSoftwareConfiguration* configuration) {
  using enum JoinLevel;
  static const std::uint64_t switched =
      Bit(JoinRunAllAtOnce, IsOn("UseAllAtOnceJoin")) | Bit(PostHealing, IsOn("UseJoinPostHealing"));
  const std::int16_t level = GetZULLevel(configuration, "GetJoinLevel");
  // Both ends of a window belong to it. A level outside the two windows gets the change only from
  // the threshold or the switch.
  const bool isInWindow =
      (level >= QORZULVersionLevel_JoinWindowOneBegin && level <= QORZULVersionLevel_JoinWindowOneEnd) ||
      (level >= QORZULVersionLevel_JoinWindowTwoBegin && level <= QORZULVersionLevel_JoinWindowTwoEnd);
  // The mask is cut to 32 bits, so the values of JoinLevel must stay below 32 or their bits would
  // be lost.
  return static_cast<std::uint32_t>(
      switched |
      Bit(JoinRunAllAtOnce, isInWindow || level >= QORZULVersionLevel_PolyOverlay_JoinRunAllAtOnce) |
      Bit(Join_BorderEdgeReinject, level >= QORZULVersionLevel_PolyOverlay_Join_BorderEdgeReinject) |
      Bit(JoinRemoveElementPoint, level >= QORZULVersionLevel_PolyOverlay_JoinRemoveElementPoint) |
      Bit(JoinNewBuilderWithMult, level >= QORZULVersionLevel_PolyOverlay_JoinNewBuilderWithMult) |
      Bit(PostHealing, level >= QORZULVersionLevel_PolyOverlay_PostHealing));
}

std::uint32_t GetNaryCombineLevel(const QORSoftwareConfiguration* configuration) {
  const std::int16_t level = GetZULLevel(configuration, "GetNaryCombineLevel");
  // The bit position comes from NaryCombineLevel, not from OverlayLevel, so this mask must not be
  // tested with enumerators of the other.
  return static_cast<std::uint32_t>(
      Bit(NaryCombineLevel::NaryCombineAllAtOnce, IsNaryCombineRunAllAtOnce(level)));
}

std::uint32_t GetSplitterLevel(const QORSoftwareConfiguration* configuration) {
  const std::int16_t level = GetZULLevel(configuration, "GetSplitterLevel");
  // GetOverlayLevel uses the same threshold for its change of this name, so both come on at the
  // same level.
  return static_cast<std::uint32_t>(Bit(SplitterLevel::SplitWithCellsToDivide,
                                        level >= QORZULVersionLevel_PolyOverlay_SplitWithCellsToDivide));
}

// The result is never 0, since the bit for fans is always set. AgressiveMerge, NoFreeBorder and
// NMInflateImplicit come from the environment alone, and the remaining changes from the level.
std::uint32_t GetHWOLevel(const QORSoftwareConfiguration* configuration) {
  using enum HWOLevel;
  // Fans are always inflated less: the switch "HWOLessInflateFan" changes nothing.
  static const std::uint64_t switched = Bit(LessInflateFan) | Bit(AgressiveMerge, IsOn("HWOAgressiveMerge")) |
                                        Bit(NoFreeBorder, IsOn("HWONoFreeBorder")) |
                                        Bit(NMInflateImplicit, IsOn("HWONMInflateImplicit"));
  const std::int16_t level = GetZULLevel(configuration, "GetHWOLevel");
  return static_cast<std::uint32_t>(
      switched | Bit(HWO_NewVertexEdgeBuild, level >= QORZULVersionLevel_PolyOverlay_HWO_NewVertexEdgeBuild) |
      Bit(HWO_BasicMakeOverlayAddPatch,
          level >= QORZULVersionLevel_PolyOverlay_HWO_BasicMakeOverlayAddPatch) |
      Bit(HWOBasicMultiThread, level >= QORZULVersionLevel_PolyOverlay_HWOBasicMultiThread) |
      Bit(HWOOnePassProcess, level >= QORZULVersionLevel_PolyOverlay_HWOOnePassProcess));
}

}  // namespace PolyOverlay
