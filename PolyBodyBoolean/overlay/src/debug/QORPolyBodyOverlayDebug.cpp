/*
 * Provides the debug level, taken from the environment, and the readable names of the overlay
 * stages, looked up by family and stage number.
 */
#include "QORPolyBodyOverlayDebug.h"

#include <cstdlib>
#include <initializer_list>

/// Unlike other variables this one is read anew each time, so that a program can watch some of its runs.
int QORPolyBodyOverlayDebug::Level() {
  const char* const text = std::getenv("DebugQORPolyBodyOverlay");
  // An unset variable and text that does not start with a number both give level 0.
  return text ? std::atoi(text) : 0;
}

std::string Poly::Overlay::Debug::GetName(OperationType family, unsigned stage) {
  const auto among = [stage](std::initializer_list<const char*> names) {
    // The position in the list is the stage number, so the lists must follow the order of the
    // enumerations. A number past the end gives an empty name, as does the gap at stage 7 of
    // eOverlay.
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
