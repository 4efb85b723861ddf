/*
 * Numbers the behaviour changes of the overlay operators, so that a configuration's level decides
 * which of them act. A threshold acts at its own value and at every higher level, so the changes
 * add up as the level rises. The join windows at the end are different: they are ranges with an
 * upper end as well. Operators without a configuration are at level 0 and reach none of these
 * values. Callers may hold a level as a plain number, so changing a value here changes what that
 * number gives them.
 */
#pragma once

#include <cstdint>

// The levels of a `QORSoftwareConfiguration` from which on the operators of the overlay behave in a newer
// way. They are spaced so that a correction of an older state can be given a level between two of them.

inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_ActivateIterativeOverlay = 200;
// A level between two steps keeps everything up to the lower one: 215 reaches 200 and 210, but not
// 220.
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_NonManifoldInputEdge = 210;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_TolerantNoTriInternalConstruction = 220;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_LateLevelSix = 230;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_Decimation = 240;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_OverlayingPrecisePtTri = 250;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_NormalFix = 260;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_FaceFiliation = 270;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_Transitivity2Tol = 280;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_EdgeVertexDecimFiliation = 290;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_LineBuilderHR = 300;
// Begins directly after the first join window, whose last level is 309.
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_NewJoin_ContactSnap = 310;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_JoinSnap_Extremities = 320;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_QMCollapse_IsAcceptable = 330;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_IterativeTolConvergence = 340;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_IterativePermanentMigration = 350;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_NonManifoldInEdge = 360;
// Takes a place in the gap between 360 and 370: a configuration at 360 stays without it, one at
// 370 has it.
inline constexpr std::int16_t QORZULVersionLevel_Velpoid_ActivatePolyVolumeMode = 365;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_SplitVolumeKeepRemove = 370;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_PermanentCCOrder = 380;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_SplitWithCellsToDivide = 390;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_NoNMGrowth = 400;
// Begins directly after the second join window, so level 409 is in that window but does not reach
// this change.
inline constexpr std::int16_t QORZULVersionLevel_BuilderWithoutConformalOverlay = 410;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_EdgeLoopCutStabilization = 420;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_IteratifImplicitGeo = 430;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_TolerantEAOptimisation = 440;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_BarGraphClusterNoParent = 450;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_EdgeMergeRemoveBar = 460;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_NaryCombineAAO = 470;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_ReorientUnedited = 480;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_HWOOnePassProcess = 490;
// Levels 310 to 404 and 410 to 499 lie in neither join window and below this threshold.
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_JoinRunAllAtOnce = 500;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_Join_BorderEdgeReinject = 510;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_JoinRemoveElementPoint = 520;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_JoinNewBuilderWithMult = 530;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_PostHealing = 540;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_HWO_NewVertexEdgeBuild = 550;
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_HWO_BasicMakeOverlayAddPatch = 560;
// The highest threshold here. A default configuration has level INT16_MAX and reaches it, and
// would reach a higher one added later without any change by the caller.
inline constexpr std::int16_t QORZULVersionLevel_PolyOverlay_HWOBasicMultiThread = 570;

// Two closed ranges of earlier levels in which the join already runs on all its operands at once.
inline constexpr std::int16_t QORZULVersionLevel_JoinWindowOneBegin = 305;
// Still inside the window, so a test needs both ends: 305 and 309 belong to it, 304 and 310 do
// not.
inline constexpr std::int16_t QORZULVersionLevel_JoinWindowOneEnd = 309;
inline constexpr std::int16_t QORZULVersionLevel_JoinWindowTwoBegin = 405;
// Must stay below 410, or the window would overlap the next threshold.
inline constexpr std::int16_t QORZULVersionLevel_JoinWindowTwoEnd = 409;
