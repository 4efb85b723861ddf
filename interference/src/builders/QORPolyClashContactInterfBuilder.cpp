/*
 * Tells clash from contact in a single descent. A pair of triangles within the tolerance first
 * counts as a contact and adds to the flags of its bodies; once all flags are set, the couple is a
 * clash and the remaining pairs serve just the intersection curves. EndProcessInputs reports a
 * clash if there is one and falls back to the contact otherwise.
 */
#include "QORPolyClashContactInterfBuilder.h"

#include "QORPolyInterfBVHDescent.h"

using namespace Poly::Interferences;

Answer QORPolyClashContactInterfBuilder::ProcessInputs(Tree&, Tree&) {
  BeginCouple();
  _isContactFound = false;
  _closest.reset();
  _near.Reset();
  _descent->SetBVTolerance(GetContactMargin());
  return Answer::Enter;
}

Answer QORPolyClashContactInterfBuilder::ProcessPolyBodies(Body&, Body&) {
  // Each pair of bodies starts with empty flags, so that signs from different bodies don't add up
  // to a clash. A clash already found stays found.
  _flags = {};
  const double sum = RaiseAccuracies();
  // The epsilon keeps the tolerance above zero for bodies without an accuracy. With a sum of 0.3
  // and an epsilon of 0.4 the square is 0.25, and the boxes get a tolerance of 0.5.
  _squareTolerance = sum * sum + _scaledEpsilon * _scaledEpsilon;
  _descent->SetTriangleBoxTolerance(_isClashFound ? _scaledEpsilon : std::sqrt(_squareTolerance));
  _near.SetDistance(sum);
  return Answer::Enter;
}

void QORPolyClashContactInterfBuilder::RecordSegment(const Triangle& first, const Triangle& second,
                                                     const TrianglePair& pair) {
  std::optional<Segment> segment;
  if (!_settings.curves || (!_settings.areCurvesWhole && !_segments.empty()) ||
      !GetTriangleIntersectionSegment(pair, segment))
    return;
  if (_settings.fullResult) {
    _interfering[0].Insert(&first);
    _interfering[1].Insert(&second);
  }
  // A pair that meets without a segment is left out of whole curves. If one segment is enough, its
  // closest points stand in.
  if (segment || !_settings.areCurvesWhole) _segments.push_back(segment ? *segment : GetClosestPoints(pair));
}

Answer QORPolyClashContactInterfBuilder::DoProcessTriangles(Triangle& first, Triangle& second) {
  const TrianglePair pair(first, second);
  if (_isClashFound) {
    RecordSegment(first, second, pair);
    return Answer::Continue;
  }

  // Once a contact is known, a pair is only measured when something depends on its distance.
  const bool isNew = _settings.detectsInclusion && !_tester.IsCoupleRecorded(first, second);
  // Stays empty for a pair that was not measured, which is then not added to _near either.
  std::optional<double> square;
  if (!_isContactFound || WantsCloserPoints() || isNew || _near.Wants(first, second)) {
    const std::optional<Approach> approach = FastTriangleContact(pair, _squareTolerance);
    if (!approach) return Answer::Continue;
    square = approach->square;
    if (WantsCloserPoints() && (!_closest || approach->square < _closest->square)) _closest = approach;
  }
  _isContactFound = true;
  if (_asksOnlyWhether) return Answer::Stop;
  RecordSegment(first, second, pair);

  if (!_settings.clashAsContact) IsOffsetTrianglePairClashing(first, second, square, _flags);
  if (_flags.AreAllSet()) {
    _isClashFound = true;
    _tester.MarkIntersection();
    // From now on only real intersections matter, so pairs that are merely near can be dismissed
    // by their boxes.
    _descent->SetTriangleBoxTolerance(_scaledEpsilon);
    return IsSettled() ? Answer::Settled : Answer::Continue;
  }
  if (isNew) _tester.RecordCouple(first, second);
  if (square) _near.Add(first, second);
  return Answer::Continue;
}

Answer QORPolyClashContactInterfBuilder::EndProcessInputs() {
  if (std::unique_ptr<QORPolyClashInterf> clash = MakeClash()) {
    ComputeDepthPenetration(*clash, true);
    return AddInterference(std::move(clash));
  }
  if (!_isContactFound) return Answer::Continue;
  auto contact = NewRecord<QORPolyContactInterf>();
  _near.Fill(*contact);
  if (_settings.fullResult) SetFullResult(*contact, _near.GetTriangles());
  if (_closest) contact->SetTwoPointsInContact(_closest->points[0], _closest->points[1]);
  return AddInterference(std::move(contact));
}
