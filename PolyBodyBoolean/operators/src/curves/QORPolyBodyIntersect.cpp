/*
 * Intersects two bodies and returns their contacts as a body of curves. Operands and options are
 * held between calls; Run computes the overlay from them and keeps its builder, and GetResult
 * later reads that builder. Before the curves are built, GetResult removes contacts of an operand
 * with itself and picks a rule by which segments vote on the direction of their curve. Options
 * must be set before Run, since the overlay is computed with those held at that time.
 */
#include "QORPolyBodyIntersect.h"

#include <bit>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayDebugContext.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementWalks.h"
#include "PolyOverlayHeldOperands.h"
#include "PolyOverlayIntersectionCurveBuilder.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayBuilder.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;
namespace Debug = Poly::Overlay::Debug;

namespace {

// Gives 1, 0 or -1. A zero direction, or one at right angles to the segment, gives 0 and so no
// preference.
int GetSignAlong(const QORPolyOverlaySegment* segment, const QORMathVector& direction) {
  const double along = (segment->end->GetPosition() - segment->begin->GetPosition()) * direction;
  return (along > 0) - (along < 0);
}

/// The normal of an operand at the beginning of a segment: that of its vertices where it has some, else the
/// sum of those of the triangles there.
QORMathVector GetNormal(const QORPolyOverlaySegment* segment, int operand) {
  // With no face at the support the sum stays zero, which makes the vote between faces 0.
  const QORPolyCosegment& side = GetSideOnOperand(segment, operand);
  QORPolyOverlayElement* const support = GetExplicitElement(side.support);
  const QORPolyOverlayFace* const face = support ? GetIncidentFaceCell(support->cell) : nullptr;
  QORMathVector sum;
  if (!face || InterpolateFaceLayerVector(side.GetBeginCopoint(), face, sum) == S_OK) return sum;
  // The failed interpolation may have left something in the sum, so it is cleared before triangle
  // normals are added.
  sum = {};
  IterateOnElementTriangles(support, [&](const Triangle& key, int) {
    QORMathVector normal;
    if (SUCCEEDED(ComputeFaceTriangleNormal(face->GetOverlay().GetFace(key.cellId), key.triangle, normal)))
      sum += normal;
    return S_OK;
  });
  return sum;
}

// Two faces meet along the cross product of their normals. For normals (0, 0, 1) and (1, 0, 0)
// that is (0, 1, 0), so a segment running towards greater y votes 1. Parallel normals give 0.
int VoteBetweenFaces(const QORPolyOverlaySegment* segment) {
  return GetSignAlong(segment, GetNormal(segment, 0) ^ GetNormal(segment, 1));
}

int VoteAlongWire(const QORPolyOverlaySegment* segment, int operand) {
  const QORPolyOverlayElement* const support = GetExplicitElement(GetSideOnOperand(segment, operand).support);
  const QORPolyOverlayBar* const bar = support ? support->AsBar() : nullptr;
  return bar ? GetSignAlong(segment, bar->end[1] - bar->end[0])
             : 0;  // the bar of an edge runs as its curve does
}

IntersectionCurveBuilder::Voter ChooseOrientationRule(const QORPolyBodyOverlay& overlay) {
  // Only the highest bit counts: flags of 6, binary 110, become 4. An operand with both wires and
  // faces is thus judged by its faces.
  const auto getKind = [&](int operand) { return std::bit_floor(overlay.GetOperand(operand)->dimensions); };
  if (std::min(getKind(0), getKind(1)) >= QORPolyOverlayOperand::FreeFaces) return VoteBetweenFaces;
  // Operand 1 is asked first, so it gives the direction when both are wires.
  for (const int operand : {1, 0})
    if (getKind(operand) == QORPolyOverlayOperand::FreeEdges)
      return [operand](const QORPolyOverlaySegment* segment) { return VoteAlongWire(segment, operand); };
  // An empty rule: with neither two operands of faces nor a wire, there is nothing to take a
  // direction from.
  return {};
}

// Points are gathered first and removed after, as removal would change the collection being
// walked. Explicit links stay, even when both sides belong to one operand.
void RemoveSelfContacts(QORPolyBodyOverlay& overlay) {
  std::vector<QORPolyOverlayPoint*> points;
  for (QORPolyOverlayPoint* point : overlay.Points())
    if (!point->IsExplicitLink() && point->GetSupport(0)->GetOperand() == point->GetSupport(1)->GetOperand())
      points.push_back(point);
  for (QORPolyOverlayPoint* point : points) overlay.RemovePoint(point);
  RemoveUselessElements(overlay);
}

}  // namespace

class QORPolyBodyIntersectImpl {
 public:
  PolyOverlay::HeldOperands operands;
  // Zero means not chosen yet; SetOptions then fills it from the options.
  double tolerance = 0;
  QORPolyBodyOverlayOptions options;
  // A run has a debug context of its own, which outlives its builder.
  std::unique_ptr<QORPolyOverlayDebug> debug;
  // Declared after the debug context it points to, and therefore destroyed before it.
  std::unique_ptr<QORPolyBodyOverlayBuilder> builder;  ///< null after a failure
};

// The delegated constructor has already filled in the default tolerance. It is overwritten here,
// and SetOptions runs again to carry the new value into the options.
QORPolyBodyIntersect::QORPolyBodyIntersect(double tolerance) : QORPolyBodyIntersect() {
  _implementation->tolerance = tolerance;
  SetOptions({});
}

QORPolyBodyIntersect::QORPolyBodyIntersect(const QORPolyBodyOverlayOptions* options)
    : _implementation(std::make_unique<QORPolyBodyIntersectImpl>()) {
  SetOptions(options ? *options : QORPolyBodyOverlayOptions());
}

QORPolyBodyIntersect::~QORPolyBodyIntersect() = default;

// A tolerance already held wins over that of the options: after construction with 0.01, options
// with 0.5 still leave 0.01. The iterative overlay is switched off whatever the options say.
void QORPolyBodyIntersect::SetOptions(const QORPolyBodyOverlayOptions& options) {
  QORPolyBodyIntersectImpl& self = *_implementation;
  self.options = options;
  self.options.SetDisableIterativeOverlay(true);
  if (self.tolerance == 0) self.tolerance = options.GetOverlayingTolerance();
  self.options.SetOverlayingTolerance(self.tolerance);
}

void QORPolyBodyIntersect::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                      int tag) {
  _implementation->operands.Add(body, transformation, tag);
}

void QORPolyBodyIntersect::AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation,
                                      int* tag) {
  _implementation->operands.Add(body, transformation, tag);
}

HRESULT QORPolyBodyIntersect::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                  const QORPolyBody& second,
                                  const QORMathTransformation* secondTransformation, bool complete) {
  return Run(first, firstTransformation, 0, second, secondTransformation, 1, complete);
}

// Adds to the operands already held, and the run that follows fails unless there are then exactly
// two.
HRESULT QORPolyBodyIntersect::Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                                  int firstTag, const QORPolyBody& second,
                                  const QORMathTransformation* secondTransformation, int secondTag,
                                  bool complete) {
  AddOperand(first, firstTransformation, firstTag);
  AddOperand(second, secondTransformation, secondTag);
  return Run(complete);
}

HRESULT QORPolyBodyIntersect::Run(bool complete) {
  QORPolyBodyIntersectImpl& self = *_implementation;
  if (self.operands.size() != 2) return E_FAIL;
  // The old builder goes first, because it still points to the debug context that the next line
  // replaces.
  self.builder.reset();
  self.debug = NewDebugContext(self.options);
  if (self.debug) self.debug->OpenCaptureSeries(QORPolyOverlayDebug::eIntersect);
  self.builder = std::make_unique<QORPolyBodyOverlayBuilder>(self.options, self.debug.get());
  const QORPolyBodyOperandInfo &a = self.operands[0], &b = self.operands[1];
  const HRESULT code =
      self.builder->Run(*a.body, a.transformation, a.tag, *b.body, b.transformation, b.tag, complete);
  // Without a builder GetResult returns S_FALSE, so a failed overlay is never read.
  if (FAILED(code)) self.builder.reset();
  return code;
}

// Writes result only when the curves were built; on S_FALSE or a failure it keeps the caller's
// value. The self contacts are removed from the stored overlay itself, so a later call starts from
// the reduced one.
HRESULT QORPolyBodyIntersect::GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer) {
  QORPolyBodyIntersectImpl& self = *_implementation;
  QORPolyOverlayDebug* const debug = self.debug.get();
  if (debug) debug->TraceGetResult(QORPolyOverlayDebug::eIntersect, 0);
  QORPolyBodyOverlay* const overlay = self.builder ? self.builder->GetOverlay().get() : nullptr;
  if (!overlay) return S_FALSE;

  if (debug) debug->BeginStage(Debug::eGeneral, Debug::eBuildBodyResult);
  RemoveSelfContacts(*overlay);
  IntersectionCurveBuilder curves(observer, 0, ChooseOrientationRule(*overlay));
  const HRESULT code = curves.Build(*overlay, self.builder->GetTransformation());
  zul::SharedPtr<QORPolyBody> body = curves.GetBody();
  if (debug) debug->EndStage(Debug::eGeneral, Debug::eBuildBodyResult, overlay, code);
  if (debug && body) debug->CaptureResult(overlay, *body);
  if (SUCCEEDED(code)) result = body.Detach();
  return code;
}
