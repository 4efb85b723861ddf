#pragma once

#include <cstdint>

#include "QORExport.h"

class QORSoftwareConfiguration;

/// Turns a software configuration into the sets of behaviour changes that are active, one set for each family
/// of operators. The enumerators are the numbers of the bits. A null configuration has level 0. Some changes
/// are driven by environment switches, which are read once in a process. Changes that no source asks for are
/// in effect at every level.
namespace PolyOverlay {

enum class OverlayLevel {
  IntegratedIterativeBoolean = 0,
  WithRules = 1,
  NonManifoldInputEdge = 2,
  ActivateIterativeOverlay = 3,
  TolerantNoTriInternalConstruction = 4,
  LateLevelSix = 5,
  Decimation = 6,  ///< this one and the next three come at the same level
  Decimation7 = 7,
  Decimation8 = 8,
  Decimation9 = 9,
  UseDeltaMeshInit = 10,
  OverlayingPrecisePtTri = 11,
  NormalFix = 12,
  FaceFiliation = 13,
  Transitivity2Tol = 14,
  EdgeVertexDecimFiliation = 15,
  UseBodyWithVolumeForSolid = 16,
  LineBuilderHR = 17,
  NewJoin_ContactSnap = 18,
  JoinSnap_Extremities = 19,
  QMCollapse_IsAcceptable = 20,
  IterativeTolConvergence = 21,
  IterativePermanentMigration = 22,
  NonManifoldInEdge = 23,
  SplitVolumeKeepRemove = 24,
  PermanentCCOrder = 25,
  SplitWithCellsToDivide = 26,
  RegulThinTriangles = 27,
  NoNMGrowth = 28,
  BuilderWithoutConformalOverlay = 29,
  EdgeLoopCutStabilization = 30,
  IteratifImplicitGeo = 31,
  TolerantEAOptimisation = 32,
  BarGraphClusterNoParent = 33,
  RegulTriPerfo = 34,
  EdgeMergeRemoveBar = 35,
  NaryCombineAllAtOnce = 36,
  ReorientUnedited = 37,
  HWOOnePassProcess = 38
};

enum class JoinLevel {
  JoinRunAllAtOnce = 0,
  Join_BorderEdgeReinject = 1,
  JoinRemoveElementPoint = 2,
  JoinNewBuilderWithMult = 3,
  PostHealing = 4
};

enum class NaryCombineLevel { NaryCombineAllAtOnce = 0 };

enum class SplitterLevel { SplitWithCellsToDivide = 0 };

/// The changes of healing with the overlay.
enum class HWOLevel {
  LessInflateFan = 0,
  AgressiveMerge = 1,
  NoFreeBorder = 2,
  HWO_NewVertexEdgeBuild = 3,
  HWO_BasicMakeOverlayAddPatch = 4,
  HWOBasicMultiThread = 5,
  NMInflateImplicit = 6,
  HWOOnePassProcess = 7
};

QOR_EXPORT std::uint64_t GetOverlayLevel(const QORSoftwareConfiguration* configuration);
QOR_EXPORT std::uint32_t GetJoinLevel(const QORSoftwareConfiguration* configuration);
QOR_EXPORT std::uint32_t GetNaryCombineLevel(const QORSoftwareConfiguration* configuration);
QOR_EXPORT std::uint32_t GetSplitterLevel(const QORSoftwareConfiguration* configuration);
QOR_EXPORT std::uint32_t GetHWOLevel(const QORSoftwareConfiguration* configuration);

/// Returns true if at this level the n-ary combine overlays all its operands at once.
QOR_EXPORT bool IsNaryCombineRunAllAtOnce(std::int16_t level);

}  // namespace PolyOverlay
