/*
 * Sorts the triangle pairs delivered by the descent into clashes, contacts and clearances, and
 * collects them in groups. ProcessInputs sets how far apart bounding volumes may be and still be
 * descended into, so it must cover the largest distance that DoProcessTriangles accepts. Groups
 * gather the closest approach, the flags and the segments of their pairs.
 */
#include "RegionBuilders.h"

#include <algorithm>

#include "QORPolyInterfBVHDescent.h"

using namespace Poly::Interferences;

Answer QORPolyClashInterfBuilderV2::ProcessInputs(Tree&, Tree&) {
  _descent->SetBVTolerance(_scaledEpsilon);
  _descent->SetTriangleBoxTolerance(_scaledEpsilon);
  return Answer::Enter;
}

Answer QORPolyClashInterfBuilderV2::DoProcessTriangles(Triangle& first, Triangle& second) {
  std::optional<Segment> segment;
  if (!GetTriangleIntersectionSegment({first, second}, segment)) return Answer::Continue;
  Group& group = AddPairToGroups(first, second, QORIPolyInterference::Clash);
  group.flags.bits = OffsetFlags::All;
  // Triangles can meet without yielding a segment, so the optional is tested apart from the
  // returned answer.
  if (_settings.curves && segment) group.segments.push_back(*segment);
  return Answer::Continue;
}

Answer QORPolyClashClearanceInterfBuilderV2::ProcessInputs(Tree&, Tree&) {
  _descent->SetBVTolerance(std::max(_settings.clearanceDistance, _scaledEpsilon));
  return Answer::Enter;
}

Answer QORPolyClashClearanceInterfBuilderV2::DoProcessTriangles(Triangle& first, Triangle& second) {
  const TrianglePair pair(first, second);
  const std::optional<Approach> approach = FastTriangleContact(pair, GetSquareReach());
  if (!approach) return Answer::Continue;
  Group& group = AddPairToGroups(first, second, QORIPolyInterference::Clearance);
  group.Offer(*approach);
  // Squares are compared to save a root: with an epsilon of 0.1, a pair 2 apart gives 4 >= 0.01
  // and stays a plain clearance.
  if (approach->square >= _scaledEpsilon * _scaledEpsilon) return Answer::Continue;

  group.flags.bits = OffsetFlags::All;
  std::optional<Segment> segment;
  const bool meets = GetTriangleIntersectionSegment(pair, segment);
  if (_settings.curves && segment) group.segments.push_back(*segment);
  if (_settings.fullResult && meets) {
    if (!group.clashing) group.clashing.emplace();
    group.clashing->Add(first, second);
  }
  return Answer::Continue;
}

Answer QORPolyClashContactInterfBuilderV2::ProcessInputs(Tree&, Tree&) {
  _descent->SetBVTolerance(std::max(_settings.clearanceDistance, GetContactMargin()));
  return Answer::Enter;
}

Answer QORPolyClashContactInterfBuilderV2::DoProcessTriangles(Triangle& first, Triangle& second) {
  if (const std::optional<Approach> approach = FastTriangleContact({first, second}, _squareContact))
    AddContact(first, second, *approach);
  return Answer::Continue;
}

Answer QORPolyClashContactClearanceInterfBuilderV2::DoProcessTriangles(Triangle& first, Triangle& second) {
  const std::optional<Approach> approach = FastTriangleContact({first, second}, GetSquareReach());
  if (!approach) return Answer::Continue;
  if (approach->square <= _squareContact) {
    AddContact(first, second, *approach);
    // A contact overrules a clearance of the same pair, whichever is found first: here an earlier
    // clearance group is discarded, and further down a clearance looks for an existing contact.
    // Asking first avoids adding the pair to a clearance group merely to discard it.
    if (IsPairInGroups(first, second, QORIPolyInterference::Clearance))
      AddPairToGroups(first, second, QORIPolyInterference::Clearance).isDiscarded = true;
    return Answer::Continue;
  }
  Group& group = AddPairToGroups(first, second, QORIPolyInterference::Clearance);
  group.Offer(*approach);
  if (!group.isDiscarded) group.isDiscarded = IsPairInGroups(first, second, QORIPolyInterference::Contact);
  return Answer::Continue;
}
