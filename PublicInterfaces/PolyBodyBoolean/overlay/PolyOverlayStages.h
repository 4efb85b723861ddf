#pragma once

#include <string>

#include "QORExport.h"

/// The stages of the overlay engine, as they are named to whoever watches a run.
namespace Poly::Overlay::Debug {

/// The families of stages. Each has an enumeration of its own below.
enum OperationType : int {
  eGeneral = 1,
  eOverlay = 2,
  ePropagate = 3,
  eContact = 4,
  eHWO = 5,  ///< healing with overlay
  eIterative = 6,
  eNarySplitter = 7
};

enum GeneralStage : unsigned {
  eSubstituteContact,
  eTriangulate,
  ePostProcessContacts,
  eBuildBodyResult,
  eEnd
};

enum OverlayStage : unsigned {
  eBVH,
  eIntersect,
  ePatchDetection,
  eOverlayingVertices,
  eOverlayingEdges,
  eOverlayingFaces,
  eFindEdgeEdgeContacts,
  eApplyRules = 8
};

enum PropagateStage : unsigned { eWindingNumbers = 1 };

enum ContactStage : unsigned { eRefineContacts };

/// The stages of healing are known by their numbers only.
enum HWOStage : unsigned {};

enum IterativeStage : unsigned {
  eFirstPassElementInRange,
  eFirstPassContactDetection,
  eFirstPassContactProcess,
  eFirstPassMergeTips,
  eConvergenceContactDetection,
  eConvergenceContactProcess,
  eConvergenceMergeTips,
  eFinalDecimation
};

enum NarySplitterStage : unsigned { eSplitterSplitContacts, eDesactivation, eKeptConformity };

/// Returns the name of a stage: "Unknown" in the families whose stages have no names, and the empty string
/// when there is no such family or stage.
QOR_EXPORT std::string GetName(OperationType family, unsigned stage);

}  // namespace Poly::Overlay::Debug
