#include "QORPolyBodyOverlayDebug.h"

#include <initializer_list>

#include "QORGetEnv.h"

int QORPolyBodyOverlayDebug::Level() { return QORGetEnvInteger("DebugQORPolyBodyOverlay"); }

std::string Poly::Overlay::Debug::GetName(OperationType family, unsigned stage) {
  const auto among = [stage](std::initializer_list<const char*> names) {
    return stage < names.size() ? names.begin()[stage] : "";
  };
  switch (family) {
    case eGeneral:
      return among({"SubsistuteContact", "Triangulate", "PostProcessContacts", "BuildBodyResult", "End"});
    case eOverlay:
      return among({"BVH", "Intersect", "PatchDetection", "OverlayingVertices", "OverlayingEdges",
                    "OverlayingFaces", "FindEdgeEdgeContacts", "", "ApplyRules"});
    case ePropagate:
    case eContact:
    case eHWO:
      return "Unknown";
    case eIterative:
      return among({"FirstPassElementInRange", "FirstPassContactDetection", "FirstPassContactProcess",
                    "FirstPassMergeTips", "ConvergenceContactDetection", "ConvergenceContactProcess",
                    "ConvergenceMergeTips", "FinalDecimation"});
    case eNarySplitter:
      return among({"SplitterSplitContacts", "Desactivation", "KeptConformity"});
  }
  return "";
}
