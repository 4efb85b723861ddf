/*
 * Receives the errors and warnings that an overlay reports and writes them by name to the side
 * log. It keeps only a pointer to that log, so the stream has to outlive it but may be opened and
 * closed in between.
 */
#include "QORPolyOverlayDebugDiagnosis.h"

#include "PolyOverlayDebugLine.h"

namespace {

// The codes arrive as plain numbers, and one without a case here is logged as "Unknown" rather
// than dropped. An added error code needs its own case to appear by name.
const char* GetErrorName(unsigned code) {
  using enum QORPolyBodyOverlayDiagnosis::Error;
  switch (code) {
    case eOperand:
      return "eOperand";
    case eOperandNotWatertight:
      return "eOperandNotWatertight";
    case eDetectionContacts_Rules:
      return "eDetectionContacts_Rules";
    case eDetectionContacts_Sides:
      return "eDetectionContacts_Sides";
    case eDetectionContacts_Shells:
      return "eDetectionContacts_Shells";
    case eTriangulation:
      return "eTriangulation";
    case eResultConstruction:
      return "eResultConstruction";
    case eResultNonManifoldEdge:
      return "eResultNonManifoldEdge";
    case eResultFullEdge:
      return "eResultFullEdge";
    case eResultValidity:
      return "eResultValidity";
    default:
      return "Unknown";
  }
}

}  // namespace

void QORPolyOverlayDebugDiagnosis::ReportError(unsigned code) {
  PolyOverlay::PrintLine(_sideLog, "----- Logging Error: ", GetErrorName(code));
}

void QORPolyOverlayDebugDiagnosis::ReportWarning(unsigned code) {
  const char* const name = code == wOperand ? "wOperand" : code == wResultEmpty ? "wResultEmpty" : "Unknown";
  PolyOverlay::PrintLine(_sideLog, "----- Logging Warning: ", name);
}
