/*
 * Writes the bodies of selected overlay stages to files. The DoBuild queries decide whether a
 * stage is wanted, by its kind and by a range of counter values, and the Overlay methods then
 * write the bodies they are given. The queries also store the stage name and counter that Write
 * puts into the file names, so a query must come before the bodies it is about.
 */
#include "QORPolyBodyOverlayDebugStreamer.h"

#include <cstdio>

#include "QORPolyStreamPolyBody.h"

using namespace Poly::Overlay::Debug;

void QORPolyBodyOverlayDebugStreamer::SetRange(unsigned first, unsigned last) {
  _first = first;
  _last = last;
}

bool QORPolyBodyOverlayDebugStreamer::DebugStage(OperationType family, unsigned stage) {
  _stageName = Poly::Overlay::Debug::GetName(family, stage);
  constexpr unsigned nbContactStages = 4;
  switch (family) {
    case eGeneral:
      return stage == eTriangulate || stage == ePostProcessContacts || stage == eEnd;
    case eOverlay:
      return stage == eIntersect || stage == eOverlayingEdges || stage == eOverlayingFaces;
    case eContact:
      return stage < nbContactStages;
    default:
      return false;
  }
}

bool QORPolyBodyOverlayDebugStreamer::IsWanted(OperationType family, unsigned stage) {
  // DebugStage comes first because it also records the stage name, which must happen even when the
  // counter is out of range. Both ends of the range are included.
  return DebugStage(family, stage) && _first <= _counter && _counter <= _last;
}

bool QORPolyBodyOverlayDebugStreamer::DoBuildOperandBodies(OperationType family, unsigned stage) {
  // Only this query advances the counter, so it has to be asked once per stage and before the
  // segment and patch queries, which share its number.
  ++_counter;
  return IsWanted(family, stage);
}

bool QORPolyBodyOverlayDebugStreamer::DoBuildSegmentBodies(OperationType family, unsigned stage) {
  return IsWanted(family, stage);
}

bool QORPolyBodyOverlayDebugStreamer::DoBuildPatchBodies(OperationType family, unsigned stage) {
  return IsWanted(family, stage);
}

void QORPolyBodyOverlayDebugStreamer::OverlayOperandBody(unsigned operand, QORPolyBody& body) {
  if (_streamOperands) Write("", operand, body);
}

void QORPolyBodyOverlayDebugStreamer::OverlaySegmentBody(unsigned operand, QORPolyBody& body) {
  if (_streamSegments) Write("_Segment", operand, body);
}

void QORPolyBodyOverlayDebugStreamer::OverlayPatchBody(unsigned operand, QORPolyBody& body) {
  if (_streamPatches) Write("_Patch", operand, body);
}

void QORPolyBodyOverlayDebugStreamer::Write(const char* kind, unsigned operand,
                                            const QORPolyBody& body) const {
  char number[16];
  // The counter is already advanced here, so the first stage counted from 0 is written as 00.
  std::snprintf(number, sizeof number, "%02d", static_cast<int>(_counter) - 1);
  const std::string stem = _baseName.ToString() + "_" + number + _stageName.ToString();
  QORPolyStreamPolyBody(stem + kind + (operand == 0 ? "_Op0.poly" : "_Op1.poly"), body);
}
