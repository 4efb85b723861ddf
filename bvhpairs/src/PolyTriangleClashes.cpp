/*
 * Tests the triangles of two positioned leaves against each other, but only the pairs that _pairs
 * yields from their boxes. The corners and boxes come from the two attributes, which must be
 * positioned beforehand.
 */
#include "PolyTriangleClashes.h"

#include "QORPolyTriangleClashSegment.h"

using namespace Poly::Clashes;

bool PolyTriangleClashes::Find(const QORPolyBVHTreeNodePositionedBoxesAttribute& first,
                               const QORPolyBVHTreeNodePositionedBoxesAttribute& second,
                               std::vector<Segment>* segments) {
  QORMathBox aroundFirst, aroundSecond;
  const QORMathBox *const a = first.GetBoxes(aroundFirst), *const b = second.GetBoxes(aroundSecond);
  _pairs.Init(aroundFirst, a, first.GetNbTriangles(), aroundSecond, b, second.GetNbTriangles(), 0.0);
  bool clash = false;
  for (; !_pairs.IsDone(); _pairs.Next()) {
    int i, j;
    _pairs.GetCurrentPair(i, j);
    // Not reset here, so the count runs on over several calls.
    ++_nbTrianglePairs;
    const QORPolyTriangleClashSegment found(first.GetTrianglesBuffer()[i].data(),
                                            second.GetTrianglesBuffer()[j].data(), _intersector);
    clash |= found.IsIntersecting();
    // Without a list for segments, the first clash settles the answer.
    if (clash && !segments) return true;
    if (const QORMathPoint* ends = found.GetSegment()) segments->push_back({ends[0], ends[1]});
  }
  return clash;
}
