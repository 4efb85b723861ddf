#pragma once

#include "ExactPredicates.h"
#include "Soup.h"

/// What a surface is like, counted or summed over its triangles alone.
namespace test {

/// Every directed edge is matched by as many in the other direction. Points count by their numbers: give a
/// `Welded` soup to count by exact position.
bool IsClosed(const Soup& soup);
/// Closed, and no directed edge stands twice: the surface of a clean solid.
bool IsManifold(const Soup& soup);
/// Above 0 for solids.
double Volume(const Soup& soup);
double Area(const Soup& soup);
/// Corners in use - edges + triangles: 2 for each shell like a ball, 0 for each like a ring.
int EulerNumber(const Soup& soup);
/// Parts that hang together by edges.
int NbShells(const Soup& soup);
/// How often the surface goes around the point: 1 inside a solid, 0 outside, halves on the surface.
double WindingNumber(const Soup& soup, const QORMathPoint& p);

inline Triangle GetTriangle(const Soup& soup, std::size_t t) {
  return {soup.Corner(t, 0), soup.Corner(t, 1), soup.Corner(t, 2)};
}
/// Pairs of triangles (first soup, second soup) that meet, in increasing order: all pairs are tried.
std::vector<std::pair<int, int>> MeetingPairs(const Soup& a, const Soup& b);
/// Least distance between the surfaces; pairs are only left out when their boxes prove them farther.
double Distance(const Soup& a, const Soup& b);

}  // namespace test
