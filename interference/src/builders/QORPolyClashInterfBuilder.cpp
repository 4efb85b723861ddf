/*
 * Finds the places where the triangles of two bodies really intersect. If no one needs the single
 * pairs, ProcessPolyBodies has the bodies searched in one go and skips the triangles; otherwise
 * they come one pair at a time to DoProcessTriangles. Both ways leave their findings in NoteClash
 * and _segments, so EndProcessInputs builds the record without knowing which was taken.
 */
#include "QORPolyClashInterfBuilder.h"

#include "PolyFaceClashes.h"
#include "QORPolyInterfBVHDescent.h"

using namespace Poly::Interferences;
using Poly::Clashes::PolyFaceClashes;
using Poly::Clashes::PolyPlacedBody;

Answer QORPolyClashInterfBuilder::ProcessInputs(Tree&, Tree&) {
  BeginCouple();
  _descent->SetBVTolerance(_scaledEpsilon);
  _descent->SetTriangleBoxTolerance(_scaledEpsilon);
  return Answer::Enter;
}

Answer QORPolyClashInterfBuilder::ProcessPolyBodies(Body& first, Body& second) {
  const PolyPlacedBody a{first.GetCorrespondingNode(), first.GetTreeTransformation()};
  const PolyPlacedBody b{second.GetCorrespondingNode(), second.GetTreeTransformation()};
  // Filters, observers, full results and a request for a single segment depend on individual
  // pairs, which the search of whole bodies does not pass on here.
  const bool needsPairs = HasCoupleFilters() || HasTriangleObservers() || _settings.fullResult ||
                          (_settings.curves && !_settings.areCurvesWhole) || HasAnalyticFaces();
  if (needsPairs || a.GetCellDimension() != 2 || b.GetCellDimension() != 2) return Answer::Enter;

  std::vector<PolyFaceClashes> parts;
  // Without curves it is enough to know that there is a clash, so the search need not deliver all
  // segments.
  const HRESULT result =
      PolyFaceClashes::Find(a, b, _settings.curves ? PolyFaceClashes::AllSegments : PolyFaceClashes::AnyClash,
                            Poly::CallingThread, parts);
  if (FAILED(result)) return Fail(result);
  for (const PolyFaceClashes& part : parts) {
    if (!part.couples.empty()) NoteClash();
    _segments.insert(_segments.end(), part.segments.begin(), part.segments.end());
    _descent->CountTests(part.nbVolumeTests);
  }
  return Answer::SkipTriangles;
}

Answer QORPolyClashInterfBuilder::DoProcessTriangles(Triangle& first, Triangle& second) {
  const TrianglePair pair(first, second);
  std::optional<Segment> segment;
  if (!GetTriangleIntersectionSegment(pair, segment)) return Answer::Continue;
  NoteClash();

  // Triangles can meet without a segment. Such a pair adds nothing to whole curves, but otherwise
  // its closest points are used, so that the clash has a place.
  if (_settings.curves && (segment || !_settings.areCurvesWhole))
    _segments.push_back(segment ? *segment : GetClosestPoints(pair));
  if (_settings.fullResult) {
    _interfering[0].Insert(&first);
    _interfering[1].Insert(&second);
  }
  if (HasTriangleObservers())
    _callbacks->NotifyObservers(first, second, (segment ? *segment : GetClosestPoints(pair)).data());
  return IsSettled() ? Answer::Settled : Answer::Continue;
}

Answer QORPolyClashInterfBuilder::EndProcessInputs() {
  std::unique_ptr<QORPolyClashInterf> record = MakeClash();
  if (!record) return Answer::Continue;
  ComputeDepthPenetration(*record, false);
  return AddInterference(std::move(record));
}
