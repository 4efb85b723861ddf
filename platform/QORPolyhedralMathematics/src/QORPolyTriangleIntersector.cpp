#include "QORPolyTriangleIntersector.h"

#include <algorithm>
#include <utility>

#include "IntersectionWeights.h"
#include "TriangleElements.h"

// Letters: a and b are the corners of the first and the second triangle, A and B their planes, all directions
// are those of the corner order. "Sides" are the signs of one triangle's corners against the plane or an edge
// of the other: +1 on the normal's side, or inside. An element of a triangle is written as the set of edges
// that hold it, one bit each: corner k lies on edges k and k - 1.

using namespace TriangleElements;

namespace {

/// One end of the section that a triangle has with the other's plane.
struct SectionEnd {
  int element;
  /// Corners of an edge that holds the end and leaves the plane, from its lower to its higher side.
  int below, above;
};

/// The section itself. It enters the triangle where the corners climb from the lower to the higher side.
struct Section {
  SectionEnd entry, exit;
  int support;  // the edge that holds all of it, or none
};

constexpr SectionEnd EndAtCorner(int k, const int sides[3]) {
  const int other = sides[Next(k)] != 0 ? Next(k) : Previous(k);
  return sides[other] > 0 ? SectionEnd{CornerBits(k), k, other} : SectionEnd{CornerBits(k), other, k};
}

/// Sides neither all 0 nor all on one side.
constexpr Section MakeSection(const int sides[3]) {
  Section section{};
  int onPlane[3]{}, count = 0;
  for (int k = 0; k < 3; ++k) {
    if (sides[k] == 0) onPlane[count++] = k;
    if (sides[k] < 0 && sides[Next(k)] > 0) section.entry = {1 << k, k, Next(k)};
    if (sides[k] > 0 && sides[Next(k)] < 0) section.exit = {1 << k, Next(k), k};
  }
  for (int i = 0; i < count; ++i) {
    const int k = onPlane[i];
    if (sides[Previous(k)] < 0 || sides[Next(k)] > 0) section.entry = EndAtCorner(k, sides);
    if (sides[Previous(k)] > 0 || sides[Next(k)] < 0) section.exit = EndAtCorner(k, sides);
  }
  section.support = section.entry.element & section.exit.element;
  return section;
}

struct SectionTable {
  Section sections[27]{};
  constexpr SectionTable() {
    for (int i = 0; i < 27; ++i) {
      const int sides[3] = {i % 3 - 1, i / 3 % 3 - 1, i / 9 - 1};
      const bool meets = std::min({sides[0], sides[1], sides[2]}) <= 0 &&
                         std::max({sides[0], sides[1], sides[2]}) >= 0 && i != 13;
      if (meets) sections[i] = MakeSection(sides);
    }
  }
};
constexpr SectionTable Sections;

const Section& SectionOf(const int sides[3]) {
  return Sections.sections[sides[0] + 1 + 3 * (sides[1] + 1) + 9 * (sides[2] + 1)];
}

bool AreApart(const int sides[3]) { return sides[0] != 0 && sides[0] == sides[1] && sides[0] == sides[2]; }
bool AreZero(const int sides[3]) { return (sides[0] | sides[1] | sides[2]) == 0; }

}  // namespace

int QORPolyTriangleIntersector::Intersect(const QORMathPoint first[3], const QORMathPoint second[3]) {
  return Intersect(first[0], first[1], first[2], second[0], second[1], second[2]);
}

int QORPolyTriangleIntersector::Intersect(const QORMathPoint& a0, const QORMathPoint& a1,
                                          const QORMathPoint& a2, const QORMathPoint& b0,
                                          const QORMathPoint& b1, const QORMathPoint& b2) {
  return Run({&a0, &a1, &a2}, {&b0, &b1, &b2});
}

int QORPolyTriangleIntersector::Intersect(const QORMathPoint& common, const QORMathPoint& a1,
                                          const QORMathPoint& a2, const QORMathPoint& b1,
                                          const QORMathPoint& b2) {
  return Run({&common, &a1, &a2}, {&common, &b1, &b2});
}

int QORPolyTriangleIntersector::Intersect(const QORMathPoint& common0, const QORMathPoint& common1,
                                          const QORMathPoint& a, const QORMathPoint& b) {
  return Run({&common0, &common1, &a}, {&common0, &common1, &b});
}

void QORPolyTriangleIntersector::SidesOfPlane(Corners plane, Corners triangle, int sides[3]) const {
  for (int k = 0; k < 3; ++k) {
    const QORMathPoint& p = *triangle[k];
    const bool isCommon = p == *plane[0] || p == *plane[1] || p == *plane[2];
    sides[k] = isCommon ? 0 : _arithmetic.Orientation3D(*plane[0], *plane[1], *plane[2], p);
  }
}

int QORPolyTriangleIntersector::Run(Corners a, Corners b) {
  const int result = FindCodes(a, b);
  if (_computesWeights)
    for (int i = 0; i < _count; ++i) ComputeIntersectionWeights(_arithmetic, a, b, _points[i], _weights[i]);
  return result;
}

int QORPolyTriangleIntersector::FindCodes(Corners a, Corners b) {
  _count = 0;
  _relativeOrientation = 0;
  int sidesOfB[3], sidesOfA[3];
  SidesOfPlane(b, a, sidesOfB);
  if (AreApart(sidesOfB)) return Nothing;
  if (AreZero(sidesOfB)) return RunInOnePlane(a, b);
  SidesOfPlane(a, b, sidesOfA);
  if (AreApart(sidesOfA)) return Nothing;
  if (AreZero(sidesOfA)) return Degenerate;

  // Along (normal of A) x (normal of B), a is entered at its section's entry, b at its exit.
  const Section &inA = SectionOf(sidesOfB), &inB = SectionOf(sidesOfA);
  const SectionEnd &lowA = inA.entry, &highA = inA.exit, &lowB = inB.exit, &highB = inB.entry;
  const auto signOfWay = [&](const SectionEnd& fromA, const SectionEnd& toB) {
    return _arithmetic.Orientation3D(*a[fromA.below], *a[fromA.above], *b[toB.below], *b[toB.above]);
  };
  const auto addOnlyPoint = [&](const SectionEnd& onA, const SectionEnd& onB) {
    Add(onA.element, onB.element);
    return OnePoint;
  };

  const int gapAfterA = signOfWay(highA, lowB);
  if (gapAfterA >= 0) return gapAfterA > 0 ? Nothing : addOnlyPoint(highA, lowB);
  const int gapAfterB = -signOfWay(lowA, highB);
  if (gapAfterB >= 0) return gapAfterB > 0 ? Nothing : addOnlyPoint(lowA, highB);

  const int lows = signOfWay(lowA, lowB), highs = signOfWay(highA, highB);
  Add(lows <= 0 ? lowA.element : inA.support, lows >= 0 ? lowB.element : inB.support);
  Add(highs >= 0 ? highA.element : inA.support, highs <= 0 ? highB.element : inB.support);
  if (_points[0] == _points[1]) _count = 1;  // a section that is a point, within the other
  return _count;
}

int QORPolyTriangleIntersector::RunInOnePlane(Corners a, Corners b) {
  const TurnsInPlane turns(_arithmetic, a);
  const int turnOfA = turns.OfTriangle();
  if (turnOfA == 0) return Degenerate;
  const int turnOfB = turns.Turn(*b[0], *b[1], *b[2]);
  if (turnOfB == 0) {  // b is flat and has no plane that could hold a
    int sidesOfA[3];
    SidesOfPlane(a, b, sidesOfA);
    return AreApart(sidesOfA) ? Nothing : Degenerate;
  }

  _relativeOrientation = turnOfA * turnOfB;
  if (_ignoresOnePlane) return Nothing;

  EdgeSides aInB[3], bInA[3];  // one for each corner
  const auto isBeyondAnEdge = [&](Corners corners, Corners edges, int turnOfEdges, EdgeSides inside[3]) {
    for (int e = 0; e < 3; ++e) {
      int corner[3];
      for (int k = 0; k < 3; ++k)
        corner[k] = inside[k].side[e] = turnOfEdges * turns.Turn(*edges[e], *edges[Next(e)], *corners[k]);
      if (corner[0] < 0 && corner[1] < 0 && corner[2] < 0) return true;
    }
    return false;
  };
  if (isBeyondAnEdge(a, b, turnOfB, aInB) || isBeyondAnEdge(b, a, turnOfA, bInA)) return Nothing;

  // The corners of the common part: those of one triangle within the other, and crossings of edges.
  for (int k = 0; k < 3; ++k)
    if (aInB[k].IsWithin()) Add(CornerBits(k), aInB[k].Element());
  for (int k = 0; k < 3; ++k)
    if (bInA[k].IsWithin() && !IsCorner(bInA[k].Element())) Add(bInA[k].Element(), CornerBits(k));
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      if (aInB[i].side[j] * aInB[Next(i)].side[j] < 0 && bInA[j].side[i] * bInA[Next(j)].side[i] < 0)
        Add(1 << i, 1 << j);
  if (_count < 3) return _count;

  // Neighbours along the border of the overlap are those that have an edge in common.
  for (int k = 1; k < _count - 1; ++k) {
    int next = k;
    while (next < _count - 1 && (_points[next].code & _points[k - 1].code) == 0) ++next;
    std::swap(_points[k], _points[next]);
  }
  return Overlap;
}
