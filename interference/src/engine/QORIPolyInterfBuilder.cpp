/*
 * Holds what builders of interference records have in common: the state of the current pair of
 * trees and bodies, the lists of records and warnings, the search for inclusion, tests on pairs of
 * triangles, and the depth of penetration. ProcessDecoratedTrees comes first, since it sets the
 * trees and the epsilon; ProcessDecoratedPolyBodies then sets the bodies and accuracies that the
 * triangle tests and the positions of records read. A failure is kept in _failure, while the
 * answer is a mere Stop. Nodes and inclusions are noted pair by pair and judged together at the
 * end.
 */
#include "QORIPolyInterfBuilder.h"

#include <algorithm>

#include "QORIPolyInterfInputCoupleFilter.h"
#include "QORPolyBodyBVHTreeBuilder.h"
#include "QORPolyInterfDepthPenetrationOperator.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMathGeoUtil.h"
#include "QORPolyTriangleClashSegment.h"
#include "TriangleMaps.h"

using namespace Poly::Interferences;
using Clash = QORPolyClashInterf;

namespace {

/// For each corner the way that takes it out of its body by one unit. A triangle with a corner that has no
/// way in common with its neighbours goes alone, and stays parallel to itself.
std::array<QORMathVector, 3> GetWaysOut(const QORPolyInterfDecoratedTriangle& triangle) {
  std::array<QORMathVector, 3> ways;
  for (int k = 0; k < 3; ++k) triangle.mesh->GetVertexInterfNormal(triangle.vertices[k], ways[k]);
  if (std::ranges::count(ways, QORMathVector()))
    for (int k = 0; k < 3; ++k) ways[k] = triangle.mesh->GetWayOut(triangle, k);
  return ways;
}

/// Moves the corners of a triangle along their ways. Returns false if the triangle disappears, because sides
/// turn round.
///
/// Where only one does, the triangle runs along a pin that is thinner than the way. Such a pin does not
/// disappear: the triangle goes all the way, but gets no narrower than `leastWidth`.
bool Move(std::array<QORMathPoint, 3>& corners, const std::array<QORMathVector, 3>& ways, double offset,
          double leastWidth) {
  double share = 1;  // of the ways' parts along `across`
  QORMathVector across;
  for (int k = 0; k < 3; ++k) {
    const int next = (k + 1) % 3;
    const QORMathVector side = corners[next] - corners[k];
    // This is the length of the side times the amount by which its ends approach, so beyond the
    // squared length the side has turned round. With a side of 2 and ends that each go 3 inwards
    // it is 2 * 6 = 12, more than 4.
    const double closing = side * (ways[k] - ways[next]) * offset;
    if (closing <= side * side) continue;
    // A share below 1 marks that a side has turned already; the second one ends the attempt before
    // any corner has moved.
    if (share < 1) return false;
    // The side shall keep `leastWidth`. In the example with a width of 0.3 the share is (4 - 0.6)
    // / 12, about 0.283, so each end goes 0.85 and 2 - 1.7 = 0.3 is left. A side that is already
    // narrower gives 0 and keeps its width.
    share = std::max(0.0, side * side - leastWidth * side.Norm()) / closing;
    across = side.Normalized();
  }
  // Only the part of a way along `across` is cut by the share; the rest is gone in full. With a
  // share of 1 nothing is cut.
  for (int k = 0; k < 3; ++k) corners[k] += (ways[k] - across * (ways[k] * across) * (1 - share)) * offset;
  return true;
}

}  // namespace

QORIPolyInterfBuilder::QORIPolyInterfBuilder(const Settings& settings, const QORTolerance& tolerance)
    : _settings(settings), _tolerance(tolerance), _tester(settings.inclusion) {}

QORIPolyInterfBuilder::~QORIPolyInterfBuilder() = default;

// The filters are read here once, so those added to the operator later count only after another
// call. Without an operator the list stays empty.
void QORIPolyInterfBuilder::SetInterferenceCallBacks(QORPolyInterferenceObservable* callbacks) {
  _callbacks = callbacks;
  _filters.clear();
  const QORPolyInterferenceOper* const oper = callbacks ? callbacks->CastToInterferenceOper() : nullptr;
  if (!oper) return;
  QORRawCollPV filters;
  oper->GetInputCoupleFilterList(filters);
  for (void* const filter : filters)
    _filters.push_back(static_cast<QORIPolyInterfInputCoupleFilter*>(filter));
}

// ---- pairs of trees and bodies ----

Answer QORIPolyInterfBuilder::ProcessDecoratedTrees(Tree& first, Tree& second) {
  if (!first.GetTreeRoot() || !second.GetTreeRoot()) return Fail(E_FAIL);
  _trees[0] = &first;
  _trees[1] = &second;
  // What was noted for the previous pair is dropped, as is a stop it ended with. The lists of
  // records and warnings are left as they are.
  _hasStopped = _isInclusionFound = false;
  _failure = S_OK;
  double scale = 0.0;
  for (int side = 0; side < 2; ++side) {
    // The larger tree sets the epsilon for both: radii of 50 and 200 with a factor of 1e-6 give
    // 200 * 1e-6 = 0.0002.
    scale = std::max(scale, _trees[side]->GetRadius());
    _bodies[side] = nullptr;
    _isNotInside[side] = false;
    _metNodes[side].RemoveAll();
    _overlappingNodes[side].RemoveAll();
  }
  _scaledEpsilon = scale * _tolerance.GetRelativeFactor();
  return ProcessInputs(first, second);
}

Answer QORIPolyInterfBuilder::ProcessDecoratedPolyBodies(Body& first, Body& second) {
  _bodies[0] = &first;
  _bodies[1] = &second;
  _accuracies[0] = first.GetAccuracy();
  _accuracies[1] = second.GetAccuracy();
  if (_settings.detectsInclusion) _tester.SetBodies(first, second);
  return ProcessPolyBodies(first, second);
}

// Returns the sum of the accuracies, none of which is then below the epsilon: 0.0005 and 0.01 with
// an epsilon of 0.001 give 0.001 + 0.01 = 0.011.
double QORIPolyInterfBuilder::RaiseAccuracies() {
  for (double& accuracy : _accuracies) accuracy = std::max(accuracy, _scaledEpsilon);
  return _accuracies[0] + _accuracies[1];
}

double QORIPolyInterfBuilder::GetContactMargin() const {
  // Each accuracy may have been raised to the epsilon, and the contact distance exceeds their sum by another.
  constexpr double NbEpsilons = 3;
  return _trees[0]->GetAdditionalContactTolerance() + _trees[1]->GetAdditionalContactTolerance() +
         NbEpsilons * _scaledEpsilon;
}

bool QORIPolyInterfBuilder::IsFilteredByCoupleFilters(Triangle& first, Triangle& second) const {
  for (QORIPolyInterfInputCoupleFilter* const filter : _filters)
    if (filter->Filter(first, second)) return true;
  return false;
}

// ---- results ----

Answer QORIPolyInterfBuilder::AddInterference(std::unique_ptr<QORIPolyInterference> record) {
  if (_hasStopped) return Answer::Stop;
  QORIPolyInterference* const added = record.get();
  if (!_interferences) _interferences = zul::MakeShared<QORPolyInterferenceList>();
  _interferences->AddInterference(std::move(record));
  if (_callbacks && !_isQuiet) _callbacks->NotifyObservers(added);
  // Once set, this turns away further records until ProcessDecoratedTrees clears it. The record
  // that caused it is still in the list.
  _hasStopped = _settings.stopsAtFirstInterference ||
                (_settings.stopsAtFirstClash && added->GetInterferenceType() == QORIPolyInterference::Clash);
  return _hasStopped ? Answer::Stop : Answer::Continue;
}

void QORIPolyInterfBuilder::AddWarning(const QORPolyInterferenceWarning& warning) {
  if (!_warnings) _warnings = zul::MakeShared<QORPolyInterfWarningList>();
  if (_warnings->AddWarning(warning) && _callbacks && !_isQuiet) _callbacks->NotifyObservers(&warning);
}

Answer QORIPolyInterfBuilder::Fail(HRESULT code) {
  // Stop alone may also mean that enough was found; what tells a failure from that is _failure.
  _failure = FirstFailure(_failure, code);
  return Answer::Stop;
}

void QORIPolyInterfBuilder::SetPositions(QORPolyInterferenceImpl& record) const {
  record.SetFirstPosition(&_bodies[0]->GetPosition());
  record.SetSecondPosition(&_bodies[1]->GetPosition());
}

void QORIPolyInterfBuilder::SetFullResult(QORPolyInterferenceImpl& record,
                                          const Poly::Set<const Triangle*> (&triangles)[2]) const {
  record.SetFirstInterferingTriangles(MakeTriangleMap(triangles[0]));
  record.SetSecondInterferingTriangles(MakeTriangleMap(triangles[1]));
  SetPositions(record);
}

// ---- inclusion ----

void QORIPolyInterfBuilder::RegisterNode(const QORBVHNodeConst& node, int side) {
  // A node is noted when the descent reaches it and crossed out when it overlaps something of the
  // other side, after which it is not noted again. What remains in _metNodes at the end came near
  // nothing.
  if (_settings.inclusion.isComplete && !_overlappingNodes[side].Contains(&node))
    _metNodes[side].Insert(&node);
}

void QORIPolyInterfBuilder::RegisterOverlappingNode(const QORBVHNodeConst& node, int side) {
  if (!_settings.inclusion.isComplete) return;
  _metNodes[side].Remove(&node);
  _overlappingNodes[side].Insert(&node);
}

Clash::InclusionStatus QORIPolyInterfBuilder::IsInclusion() {
  if (!_settings.detectsInclusion) return Clash::NoInclusion;
  QORPolyInterfInclusionTester::Inclusion inclusion;
  const HRESULT result = _tester.ComputeInclusion(inclusion);
  _tester.Clear();
  // Warnings go out even if the computation failed, but the two statuses of full inclusion need
  // its success.
  if (inclusion.asContainer[0] || inclusion.asContainer[1])
    AddWarning(inclusion.asContainer[0], inclusion.asContainer[1]);
  if (SUCCEEDED(result) && inclusion.isInside[0]) return Clash::FirstInSecond;
  if (SUCCEEDED(result) && inclusion.isInside[1]) return Clash::SecondInFirst;
  return inclusion.isPartial ? Clash::PartialInclusion : Clash::NoInclusion;
}

// Where complete inclusion is asked for, one pair of bodies cannot decide. Its status is only
// noted, and the caller hears NoInclusion. If one pair gives FirstInSecond and the next
// NoInclusion, _isNotInside becomes {false, true} and then {true, true}, so neither side as a
// whole is inside.
Clash::InclusionStatus QORIPolyInterfBuilder::NoteInclusion() {
  const Clash::InclusionStatus status = IsInclusion();
  if (!_settings.inclusion.isComplete) return status;
  _isNotInside[0] |= status != Clash::FirstInSecond;
  _isNotInside[1] |= status != Clash::SecondInFirst;
  _isInclusionFound |= status != Clash::NoInclusion;
  return Clash::NoInclusion;
}

// Judges the notes of all pairs at the end. A side is inside if no pair spoke against it and none
// of its nodes stayed clear of the other side; otherwise a found inclusion is partial, unless
// there is a clash.
Clash::InclusionStatus QORIPolyInterfBuilder::GetCompleteInclusion(bool isClashFound) const {
  if (!_isInclusionFound) return Clash::NoInclusion;
  // A node that came near nothing of the other side is outside.
  if (!_isNotInside[0] && _metNodes[0].IsEmpty()) return Clash::FirstInSecond;
  if (!_isNotInside[1] && _metNodes[1].IsEmpty()) return Clash::SecondInFirst;
  return isClashFound ? Clash::NoInclusion : Clash::PartialInclusion;
}

// ---- pairs of triangles ----

bool QORIPolyInterfBuilder::GetTriangleIntersectionSegment(const TrianglePair& pair,
                                                           std::optional<Segment>& segment) {
  const QORPolyTriangleClashSegment found(pair.corners[0].data(), pair.corners[1].data(), _intersector);
  segment.reset();
  if (const QORMathPoint* const ends = found.GetSegment()) segment = Segment{ends[0], ends[1]};
  return found.IsIntersecting();
}

std::optional<QORIPolyInterfBuilder::Approach> QORIPolyInterfBuilder::FastTriangleContact(
    const TrianglePair& pair, double squareThreshold) {
  Approach approach{};
  if (!QORPolyMathGeoUtil::FastTriangleToTriangleContact(pair.corners[0].data(), pair.corners[1].data(),
                                                         squareThreshold, approach.square, approach.points[0],
                                                         approach.points[1]))
    return {};
  return approach;
}

QORIPolyInterfBuilder::Segment QORIPolyInterfBuilder::GetClosestPoints(const TrianglePair& pair) {
  QORPolyMathGeoDistanceUtil::Points at;
  QORPolyMathGeoDistanceUtil::SqDistanceMin_TriangleTriangle(pair.corners[0].data(), pair.corners[1].data(),
                                                             &at);
  return {at.first, at.second};
}

// Wants a cut strictly longer than `length`. With -1 a segment of length 0 counts as well, so a
// touch in one point can be enough.
bool QORIPolyInterfBuilder::IsTrianglePairClashing(const TrianglePair& pair, double length) {
  const auto &a = pair.corners[0], &b = pair.corners[1];
  if (!QORMathBox(a[0], a[1], a[2]).IsIntersecting(QORMathBox(b[0], b[1], b[2]))) return false;
  std::optional<Segment> segment;
  GetTriangleIntersectionSegment(pair, segment);
  return segment && (*segment)[0].DistanceTo((*segment)[1]) > length;
}

void QORIPolyInterfBuilder::IsOffsetTrianglePairClashing(Triangle& first, Triangle& second,
                                                         std::optional<double> square, OffsetFlags& flags) {
  // A missing square is taken as 0 by value_or but does not equal 0.0, so it leads to the exact
  // test. A square of exactly 0 sets Meet without it.
  const TrianglePair pair(first, second);
  // The distance is rounded, so the exact test has the last word on a pair that is that close.
  if (!(flags.bits & OffsetFlags::Meet) && square.value_or(0.0) <= _scaledEpsilon * _scaledEpsilon &&
      (square == 0.0 || IsTrianglePairClashing(pair, -1.0)))
    flags.bits |= OffsetFlags::Meet;
  if ((flags.bits | OffsetFlags::Meet) == OffsetFlags::All) return;

  const std::array<QORMathVector, 3> waysOut[2] = {GetWaysOut(first), GetWaysOut(second)};
  const double leastCut = _tolerance.GetResolution();
  // A cut across one side of a pin runs over two triangles, and must be longer than that in one of them.
  const double leastWidth = 3 * leastCut;
  // Works on a copy, so each trial starts from the real corners. A triangle that disappears on the
  // way cuts nothing.
  const auto clashesAfter = [&](double offsetOfFirst, double offsetOfSecond) {
    TrianglePair moved = pair;
    return Move(moved.corners[0], waysOut[0], offsetOfFirst, leastWidth) &&
           Move(moved.corners[1], waysOut[1], offsetOfSecond, leastWidth) &&
           IsTrianglePairClashing(moved, leastCut);
  };
  const bool isSurfacic[2] = {_bodies[0]->IsSurfacic(), _bodies[1]->IsSurfacic()};
  // Ways lead out, so negative offsets shrink. Two solids with accuracies of 0.01 and 0.02 have to
  // cut still after going 0.01 and 0.02 inwards, and this one trial decides about every bit but
  // Meet.
  if (!isSurfacic[0] && !isSurfacic[1]) {
    if (clashesAfter(-_accuracies[0], -_accuracies[1])) flags.bits |= OffsetFlags::All & ~OffsetFlags::Meet;
    return;
  }
  // A skin has no inside: it has to cross whichever way it gives way.
  const double sum = _accuracies[0] + _accuracies[1];
  // A trial that does not apply to this pair sets its bit at once, so that the bit is not missing
  // in the end. If only the first body is a skin, bit 16 comes free, while bits 2, 4 and 8 need a
  // cut.
  const auto test = [&](unsigned bit, bool isNeeded, double offsetOfFirst, double offsetOfSecond) {
    if (!(flags.bits & bit) && (!isNeeded || clashesAfter(offsetOfFirst, offsetOfSecond))) flags.bits |= bit;
  };
  test(2, true, -sum, 0.0);
  test(4, true, 0.0, -sum);
  test(8, isSurfacic[0], sum, 0.0);
  test(16, isSurfacic[1], 0.0, sum);
}

// ---- penetration ----

HRESULT QORIPolyInterfBuilder::ComputeDepthPenetration(Clash& record, bool contact) {
  if (!_settings.penetration) return S_OK;
  // The patches are built from the triangle maps, so without both maps the whole trees are used
  // even for regions.
  const bool isRegion = _settings.granularity == QORIPolyInterference::OnePerRegion &&
                        _settings.penetrationGranularity == QORIPolyInterference::OnePerRegion &&
                        record.GetFirstInterferingTriangles() && record.GetSecondInterferingTriangles();
  return isRegion ? ComputeRegionPenetration(record, contact)
                  : RunPenetration(record, *_trees[0], *_trees[1], contact);
}

HRESULT QORIPolyInterfBuilder::RunPenetration(Clash& record, Tree& first, Tree& second, bool contact) {
  QORPolyInterfDepthPenetrationOperator oper(_settings.detectsInclusion, _settings.inclusion);
  oper.SetOperands(record, first, second, contact, _settings.penetrationDirection, _tolerance);
  const HRESULT result = oper.Run();
  if (const zul::SharedPtr<QORPolyInterfWarningList> warnings = oper.GetWarnings())
    for (auto warning = warnings->GetIterator(); !warning.End(); ++warning) AddWarning(**warning);
  return result;
}

// Measures on the two patches of triangles instead of the whole objects. If the record asks for
// it, a search on the whole objects first gives the reference direction. Then the patches get
// bodies and trees of their own, and the reference sets the sense of what is found on them.
HRESULT QORIPolyInterfBuilder::ComputeRegionPenetration(Clash& record, bool contact) {
  double depth;
  QORMathVector direction, center;
  if (record.IsAskingForReferenceDirection()) {
    // Only the sense matters, so a coarse search on the whole objects will do.
    constexpr double CoarseAccuracy = 1.0;
    Clash whole(GetFirstInputId(), GetSecondInputId(), CoarseAccuracy, CoarseAccuracy);
    for (auto segment = record.GetSegmentIterator(); !segment.End(); ++segment) {
      QORMathPoint start, end;
      segment.GetSegment(start, end);
      whole.AddIntersectionSegment(start, end);
    }
    if (const HRESULT result = RunPenetration(whole, *_trees[0], *_trees[1], contact); FAILED(result))
      return result;
    whole.GetPenetrationData(depth, &direction[0], &center[0]);
    record.SetReferencePenetration(direction, whole.GetDepthPenetrationDirection());
  }

  const zul::SharedPtr<QORPolyBody> patches[2] = {
      BuildBodyFromTriangleMap(*record.GetFirstInterferingTriangles(), record.GetFirstRemainingTriangles()),
      BuildBodyFromTriangleMap(*record.GetSecondInterferingTriangles(),
                               record.GetSecondRemainingTriangles())};
  const QORPolyBodyBVHTreeBuilder builder(0.0, Poly::CallingThread);
  // Declared before the decorated trees that are built on them, so they are destroyed after these.
  const zul::SharedPtr<QORBVHTree> trees[2] = {builder.Run(patches[0].get()), builder.Run(patches[1].get())};
  if (!trees[0] || !trees[1]) return E_FAIL;
  Tree first(*trees[0], GetFirstInputId(), _trees[0]->GetAccuracyChooser(), _tolerance,
             record.GetFirstPosition());
  Tree second(*trees[1], GetSecondInputId(), _trees[1]->GetAccuracyChooser(), _tolerance,
              record.GetSecondPosition());
  if (const HRESULT result = RunPenetration(record, first, second, contact); FAILED(result)) return result;

  // A patch comes free on either side; the whole objects say which one leads out.
  record.GetPenetrationData(depth, &direction[0], &center[0]);
  // A direction of (0, 0, 1) against a reference of (0, 0, -1) gives -1 and is turned round; the
  // depth stays as it is. A product of 0 changes nothing.
  if (direction * record.GetReferencePenetrationVector() < 0) direction = -direction;
  record.SetPenetrationData(depth, direction.data(), center.data(),
                            record.GetReferencePenetrationDirection());
  return S_OK;
}
