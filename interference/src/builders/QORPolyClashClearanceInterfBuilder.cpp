/*
 * Examines a couple of trees in up to two passes. The first is delegated to the builder in _first,
 * and only if that leaves no list of interferences does a second pass look for places within the
 * clearance distance. _isFirstPass chooses the branch in the Process methods; EndFirstPass clears
 * it and answers Enter to start the second pass, and EndClearancePass sets it again for the next
 * couple. The second pass settles what it can on whole trees, then on whole surfaces, and goes
 * down to triangles for the rest.
 */
#include "QORPolyClashClearanceInterfBuilder.h"

#include "QORPolyBVBVOperations.h"
#include "QORPolyFastMinimalDistance.h"
#include "QORPolyInterfBVHDescent.h"
#include "QORPolyMathGeoDistanceUtil.h"

using namespace Poly::Interferences;

namespace {

/// Returns an upper bound for the distance between any points of the two. It is that of their nodes, since an
/// analytic surface may have no end, but its node ends with the face.
double GetMaximumDistance(QORPolyInterferenceDecoratedSurface& first,
                          QORPolyInterferenceDecoratedSurface& second) {
  return QORPolyBVBVOperations::GetMaximumDistance(
      first.GetNode().GetBoundingVolume(), second.GetNode().GetBoundingVolume(), 0.0,
      &first.GetTreeTransformation(), &second.GetTreeTransformation());
}

}  // namespace

QORPolyClashClearanceInterfBuilder::QORPolyClashClearanceInterfBuilder(
    const Settings& settings, const QORTolerance& tolerance, std::unique_ptr<QORIPolyInterfBuilder> firstPass)
    : QORIPolyInterfBuilder(settings, tolerance),
      _first(std::move(firstPass)),
      _squareClearance(settings.clearanceDistance * settings.clearanceDistance),
      _near(settings.clearance, tolerance) {
  // EndFirstPass takes over the records and warnings of the inner builder and reports them through
  // this one, so the inner one must not announce them itself.
  _first->KeepQuiet();
  _near.SetDistance(settings.clearanceDistance);
}

void QORPolyClashClearanceInterfBuilder::SetInterferenceCallBacks(QORPolyInterferenceObservable* callbacks) {
  QORIPolyInterfBuilder::SetInterferenceCallBacks(callbacks);
  _first->SetInterferenceCallBacks(callbacks);
}

// Both passes steer the same descent, so the inner builder has to know it as well.
void QORPolyClashClearanceInterfBuilder::SetDescentToUpdate(QORPolyInterfBVHDescent* descent) {
  QORIPolyInterfBuilder::SetDescentToUpdate(descent);
  _first->SetDescentToUpdate(descent);
}

Answer QORPolyClashClearanceInterfBuilder::ProcessInputs(Tree& first, Tree& second) {
  if (_isFirstPass) return _first->ProcessDecoratedTrees(first, second);
  _isFound = _isMeasured = false;
  _closest.reset();
  _near.Reset();
  // The tolerances left by the first pass are replaced by the clearance distance. With narrower
  // ones the descent would drop pairs that are apart but still within the clearance.
  _descent->SetBVTolerance(_settings.clearanceDistance);
  _descent->SetTriangleBoxTolerance(_settings.clearanceDistance);
  return Answer::Enter;
}

Answer QORPolyClashClearanceInterfBuilder::ProcessPolyBodies(Body& first, Body& second) {
  if (_isFirstPass) {
    const Answer answer = _first->ProcessDecoratedPolyBodies(first, second);
    // A failure of the inner builder has to become one of this builder, because callers ask this
    // one.
    return FAILED(_first->GetFailure()) ? Fail(_first->GetFailure()) : answer;
  }
  RaiseAccuracies();
  // The pairs within a wide clearance are many, and the kernel needs only a few of them. It knows no filters.
  const bool areWholeTrees = &first.GetCorrespondingNode() == _trees[0]->GetTreeRoot() &&
                             &second.GetCorrespondingNode() == _trees[1]->GetTreeRoot();
  if (!_settings.clearance.closestPoints || HasCoupleFilters() || !areWholeTrees || HasAnalyticFaces())
    return Answer::Enter;
  if (const HRESULT result = MeasureTrees(); FAILED(result)) return Fail(result);
  const bool needsTriangles = _settings.clearance.meshes || _settings.clearance.refinedAreas;
  _isFound = _closest && !needsTriangles;
  // Triangles are visited after the measurement only if something lies within the clearance and
  // meshes or areas are wanted from it. Otherwise the measured points, or their absence, are the
  // whole answer.
  return _closest && needsTriangles ? Answer::Enter : Answer::SkipTriangles;
}

HRESULT QORPolyClashClearanceInterfBuilder::MeasureTrees() {
  // The kernel works in the frame of one object, where a distance that equals the clearance may round
  // upwards.
  const double ceiling = _settings.clearanceDistance + _scaledEpsilon;
  QORPolyFastMinimalDistance measure(_tolerance);
  HRESULT result = measure.SetFirstOperand(&_trees[0]->GetActualTree(), &_trees[0]->GetCurrentPosition());
  result = FirstFailure(
      result, measure.SetSecondOperand(&_trees[1]->GetActualTree(), &_trees[1]->GetCurrentPosition()));
  measure.ForceInitCeilingMeasure(ceiling);
  if (SUCCEEDED(result)) result = measure.Run();
  if (FAILED(result)) return result;
  // Set even if nothing turns out to be near: it tells that the measurement took place, not that
  // it found points.
  _isMeasured = true;
  double distance;
  Segment points;
  // The ceiling was loosened by the epsilon, so the result is held against the exact clearance
  // again. With a clearance of 5 and an epsilon of 0.001, a distance of 5.0004 may come back and
  // is dropped here.
  if (measure.GetResult(distance, points[0], points[1]) == S_OK && distance <= _settings.clearanceDistance)
    _closest = {distance * distance, points};
  return S_OK;
}

Answer QORPolyClashClearanceInterfBuilder::ProcessSurfaces(Surface& first, Surface& second) {
  if (_isFirstPass) return _first->ProcessSurfaces(first, second);
  if (HasCoupleFilters()) return Answer::Enter;
  Mesh *const a = first.CastAsDecoMesh(), *const b = second.CastAsDecoMesh();
  if (!a || !b) {
    // There are no triangles that could be measured or kept.
    if (GetMaximumDistance(first, second) > _settings.clearanceDistance) return Answer::Enter;
    _isFound = true;
    return GetState();
  }
  // If even the farthest points of the boxes are within the clearance, so is each pair of
  // triangles, and none needs measuring. With a clearance of 10, boxes at most 8 apart give 64
  // against 100 and are taken whole. While closer points are sought, the triangles must be visited
  // anyway.
  if (WantsCloserPoints() ||
      QORPolyMathGeoDistanceUtil::SqDistanceMax_BoxBox(QORMathBox(a->GetBoundingBoxf()),
                                                       QORMathBox(b->GetBoundingBoxf())) > _squareClearance)
    return Answer::Enter;
  _isFound = true;
  _near.AddWhole(*a, *b);
  return GetState();
}

Answer QORPolyClashClearanceInterfBuilder::DoProcessTriangles(Triangle& first, Triangle& second) {
  if (_isFirstPass) return _first->DoProcessTriangles(first, second);
  const bool isWanted = !_isFound || _near.Wants(first, second);
  if (!isWanted && !WantsCloserPoints()) return GetState();

  // A pair that is wanted for itself may use the full clearance, but one that can only improve the
  // closest points must beat the best so far. With a clearance of 5 and a best distance of 2, the
  // limit is 4 instead of 25.
  const double threshold = isWanted || !_closest ? _squareClearance : _closest->square;
  const std::optional<Approach> approach = FastTriangleContact({first, second}, threshold);
  if (!approach) return Answer::Continue;
  _isFound = true;
  _near.Add(first, second);
  if (WantsCloserPoints() && (!_closest || approach->square < _closest->square)) _closest = approach;
  return GetState();
}

Answer QORPolyClashClearanceInterfBuilder::EndFirstPass() {
  _first->EndProcessInputs();
  if (const zul::SharedPtr<QORPolyInterfWarningList> warnings = _first->GetWarnings())
    for (auto warning = warnings->GetIterator(); !warning.End(); ++warning) AddWarning(**warning);
  if (const zul::SharedPtr<QORPolyInterferenceList> found = _first->GetInterferences()) {
    Answer answer = Answer::Continue;
    // The list gives up its records as raw pointers, and each gets an owner at once. The answer to
    // the last one is returned.
    for (QORIPolyInterference* const record : found->RemoveAllInterferences())
      answer = AddInterference(std::unique_ptr<QORIPolyInterference>(record));
    return answer;
  }
  // A clearance no larger than the rounding margin leaves no room for a second pass.
  if (_settings.clearanceDistance <= _scaledEpsilon) return Answer::Continue;
  _isFirstPass = false;
  return Answer::Enter;
}

Answer QORPolyClashClearanceInterfBuilder::EndClearancePass() {
  // Must come before the early return, or the next couple would start in the second pass.
  _isFirstPass = true;
  if (!_isFound) return Answer::Continue;
  auto record = NewRecord<QORPolyClearanceInterf>();
  _near.Fill(*record);
  if (_closest) record->SetMinDistancePoints(_closest->points[0], _closest->points[1]);
  SetPositions(*record);
  if (_settings.fullResult) SetFullResult(*record, _near.GetTriangles());
  return AddInterference(std::move(record));
}
