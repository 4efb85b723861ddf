/*
 * Measures soups: how their triangles hang together, how large they are, and how two of them lie
 * to each other. The first kind sorts all triangle sides so that equal edges form runs, and judges
 * each run. It compares point numbers and not positions, so triangles that only touch in space
 * have to be welded before. The others sum over the triangles or try all pairs of them.
 */
#include "Measures.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "QORMathBox.h"
#include "QORMathConstants.h"

namespace test {
namespace {

// A side with its ends in ascending order, so that neighbours find each other; `forward` keeps the
// direction in which the triangle runs. Triangle {5, 2, 7} gives 2-5 backward, 2-7 forward and 5-7
// backward.
struct Edge {
  int low, high, triangle;
  bool forward;

  bool IsSame(const Edge& other) const { return low == other.low && high == other.high; }
};

/// All sides of all triangles, those of the same edge next to each other.
std::vector<Edge> SortedEdges(const Soup& soup) {
  std::vector<Edge> edges;
  edges.reserve(3 * soup.triangles.size());
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    for (int i = 0; i < 3; ++i) {
      const int a = soup.triangles[t][i], b = soup.triangles[t][(i + 1) % 3];
      edges.push_back({std::min(a, b), std::max(a, b), static_cast<int>(t), a < b});
    }
  std::sort(edges.begin(), edges.end(),
            [](const Edge& a, const Edge& b) { return a.low != b.low ? a.low < b.low : a.high < b.high; });
  return edges;
}

/// Calls f(first, last) for each edge.
template <class F>
void ForEachEdge(const std::vector<Edge>& edges, F f) {
  for (std::size_t i = 0, j = 0; i < edges.size(); i = j) {
    while (j < edges.size() && edges[j].IsSame(edges[i])) ++j;
    f(edges.begin() + i, edges.begin() + j);
  }
}

QORMathBox BoxOf(const Triangle& t) { return {t[0], t[1], t[2]}; }

}  // namespace

bool IsClosed(const Soup& soup) {
  bool closed = true;
  ForEachEdge(SortedEdges(soup), [&](auto first, auto last) {
    // As many sides run forward as backward. Four triangles on one edge may pass (2 * 2 == 4), a
    // single one cannot.
    closed &= 2 * std::count_if(first, last, [](const Edge& e) { return e.forward; }) == last - first;
  });
  return closed;
}

bool IsManifold(const Soup& soup) {
  bool manifold = true;
  ForEachEdge(SortedEdges(soup), [&](auto first, auto last) {
    // The length is tested first, since a border edge has no second side to read.
    manifold &= last - first == 2 && first->forward != (first + 1)->forward;
  });
  return manifold;
}

// Adds up signed tetrahedra from one origin, each six times too large. The sum is positive when
// the triangles turn counter-clockwise seen from outside, and the choice of origin matters only
// for soups that are not closed.
double Volume(const Soup& soup) {
  if (soup.points.empty()) return 0.0;
  const QORMathPoint origin = soup.points[0];  // near the body, so that little is cancelled
  double volume = 0;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    volume += ((soup.Corner(t, 0) - origin) ^ (soup.Corner(t, 1) - origin)) * (soup.Corner(t, 2) - origin);
  return volume / 6.0;
}

double Area(const Soup& soup) {
  double area = 0;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t)
    area += ((soup.Corner(t, 1) - soup.Corner(t, 0)) ^ (soup.Corner(t, 2) - soup.Corner(t, 0))).Norm();
  return area / 2.0;
}

// Vertices - edges + triangles, without points that no triangle uses. A cube with two triangles a
// side gives 8 - 18 + 12 = 2.
int EulerNumber(const Soup& soup) {
  std::vector<char> used(soup.points.size(), 0);
  for (const auto& t : soup.triangles)
    for (const int corner : t) used[corner] = 1;
  int edges = 0;
  ForEachEdge(SortedEdges(soup), [&](auto, auto) { ++edges; });
  return static_cast<int>(std::count(used.begin(), used.end(), 1)) - edges +
         static_cast<int>(soup.triangles.size());
}

// Starts with one shell for each triangle and takes one away whenever an edge joins two groups.
// Touching at a single point does not join.
int NbShells(const Soup& soup) {
  std::vector<int> parent(soup.triangles.size());
  std::iota(parent.begin(), parent.end(), 0);
  const auto root = [&](int t) {
    while (parent[t] != t) t = parent[t] = parent[parent[t]];
    return t;
  };
  int shells = static_cast<int>(parent.size());
  ForEachEdge(SortedEdges(soup), [&](auto first, auto last) {
    for (auto next = first + 1; next < last; ++next)
      if (const int a = root(first->triangle), b = root(next->triangle); a != b) parent[b] = a, --shells;
  });
  return shells;
}

double WindingNumber(const Soup& soup, const QORMathPoint& p) {
  double angle = 0;
  for (std::size_t t = 0; t < soup.triangles.size(); ++t) {
    const QORMathVector a = soup.Corner(t, 0) - p, b = soup.Corner(t, 1) - p, c = soup.Corner(t, 2) - p;
    const double la = a.Norm(), lb = b.Norm(), lc = c.Norm();
    // The arctangent gives half the solid angle, and its two arguments keep angles beyond a half
    // sphere right. Seen from the origin, the unit points on the three axes give 2 * atan2(1, 1) =
    // pi / 2, an eighth of the full 4 pi.
    angle += 2.0 * std::atan2((a ^ b) * c, la * lb * lc + (a * b) * lc + (b * c) * la + (c * a) * lb);
  }
  return angle / (4.0 * QORPI);
}

std::vector<std::pair<int, int>> MeetingPairs(const Soup& a, const Soup& b) {
  std::vector<std::pair<int, int>> pairs;
  for (std::size_t i = 0; i < a.triangles.size(); ++i)
    for (std::size_t j = 0; j < b.triangles.size(); ++j)
      if (DoMeet(GetTriangle(a, i), GetTriangle(b, j))) pairs.emplace_back(i, j);
  return pairs;
}

double Distance(const Soup& a, const Soup& b) {
  // Stays infinite when either soup is empty.
  double least = std::numeric_limits<double>::infinity();
  for (std::size_t i = 0; i < a.triangles.size(); ++i)
    for (std::size_t j = 0; j < b.triangles.size(); ++j) {
      const Triangle s = GetTriangle(a, i), t = GetTriangle(b, j);
      // Boxes are never farther apart than their triangles, so a pair whose boxes exceed the least
      // distance so far can skip the costly exact test.
      if (BoxOf(s).SquareDistanceTo(BoxOf(t)) <= least) least = std::min(least, SquareDistance(s, t));
    }
  return std::sqrt(least);
}

}  // namespace test
