/*
 * Divides bodies into groups whose hulls can be built separately, in three ways: by dealing them
 * out in turn, by dealing them out in order of size, or by nearness. The second sorts and then
 * uses the first. The third takes the centre of each body's box, spreads starting centres far
 * apart, and moves bodies and centres towards each other for a few rounds. Groups can be empty in
 * each of the three ways.
 */
#include "QORPolyBodyBVHPPHullBuilderTool.h"

#include <algorithm>
#include <optional>

#include "PolyForEachRange.h"
#include "QORPolyBodyQueries.h"

using Tool = QORPolyBodyBVHPPHullBuilderTool;
using BodyList = Tool::BodyList;

namespace {

/// Returns the centre nearest to a point; of equally near ones the first.
size_t FindNearest(const std::vector<QORMathPoint>& centers, const QORMathPoint& point) {
  // Needs at least one centre, or the index would point at nothing. Squared distances give the
  // same order as distances and save the roots.
  return std::min_element(centers.begin(), centers.end(),
                          [&](const auto& a, const auto& b) {
                            return a.SquareDistanceTo(point) < b.SquareDistanceTo(point);
                          }) -
         centers.begin();
}

std::vector<size_t> AssignToClusters(const std::vector<QORMathPoint>& centers,
                                     const std::vector<QORMathPoint>& places) {
  constexpr size_t Grain = 1000;
  std::vector<size_t> clusters(places.size());
  // Each range writes only its own elements of clusters, so the threads need no lock.
  Poly::ForEachRange(places.size(), Grain, [&](size_t begin, size_t end, unsigned) {
    for (size_t i = begin; i < end; ++i) clusters[i] = FindNearest(centers, places[i]);
  });
  return clusters;
}

/// Returns the centres of the bodies' boxes where they stand; none for a body without triangles.
std::vector<std::optional<QORMathPoint>> FindPlaces(const BodyList& bodies) {
  std::vector<std::optional<QORMathPoint>> places(bodies.size());
  // With a grain of 1 a range is taken to hold a single body, which is why its end is ignored.
  Poly::ForEachRange(bodies.size(), 1, [&](size_t i, size_t, unsigned) {
    const auto& [body, placement] = bodies[i];
    // The box is measured in the body's own coordinates, and its centre is placed afterwards.
    if (QORMathBox box; Poly::GetNbFacets(*body) > 0 && SUCCEEDED(QORPolyGetBoundingBox(*body, nullptr, box)))
      places[i] = placement * box.GetBoxCenter();
  });
  return places;
}

/// Chooses the first place, and then each time the one that is farthest from all chosen so far.
std::vector<QORMathPoint> InitClusterCenters(const std::vector<QORMathPoint>& places, size_t count) {
  // There must be at least one place. For places 0, 1, 10 and 4 on a line and a count of 3, the
  // centres become 0, then 10, then 4, whose nearest centre is 4 away while that of 1 is only 1
  // away.
  std::vector<QORMathPoint> centers{places.front()};
  while (centers.size() < std::min(count, places.size())) {
    QORMathPoint farthest;
    double largest = 0;
    for (const QORMathPoint& place : places)
      if (const double square = centers[FindNearest(centers, place)].SquareDistanceTo(place);
          square > largest) {
        largest = square;
        farthest = place;
      }
    centers.push_back(farthest);
  }
  return centers;
}

}  // namespace

// Five bodies in two groups give bodies 0, 2, 4 and bodies 1, 3. A count below 1 is raised to 1,
// which also keeps the remainder defined.
std::vector<BodyList> Tool::GroupBodysSimple(const BodyList& bodies, int count) {
  std::vector<BodyList> groups(std::max(count, 1));
  for (size_t i = 0; i < bodies.size(); ++i) groups[i % groups.size()].push_back(bodies[i]);
  return groups;
}

std::vector<BodyList> Tool::GroupBodysByTriangles(const BodyList& bodies, int count) {
  std::vector<std::pair<int, size_t>> order;
  // The negative count puts the largest body first, and the index keeps equal ones in their given
  // order. Bodies of 10, 50, 30 and 20 triangles in two groups give 50 with 20 and 30 with 10.
  for (size_t i = 0; i < bodies.size(); ++i) order.emplace_back(-Poly::GetNbFacets(*bodies[i].first), i);
  std::sort(order.begin(), order.end());
  BodyList sorted;
  for (const auto& entry : order) sorted.push_back(bodies[entry.second]);
  return GroupBodysSimple(sorted, count);
}

// Three rounds of k-means on the centres of the bodies' boxes.
std::vector<BodyList> Tool::GroupBodys(const BodyList& bodies, int count) {
  constexpr int NbRounds = 3;
  std::vector<BodyList> groups(std::max(count, 1));
  BodyList kept;
  std::vector<QORMathPoint> places;
  const auto found = FindPlaces(bodies);
  // Bodies without a place are left out of the groups altogether. kept and places grow together,
  // so one index serves both.
  for (size_t i = 0; i < bodies.size(); ++i)
    if (found[i]) {
      kept.push_back(bodies[i]);
      places.push_back(*found[i]);
    }
  if (kept.empty()) return groups;

  std::vector<QORMathPoint> centers = InitClusterCenters(places, groups.size());
  // Starts at 1 because the assignment after the loop is the last round: the centres move twice,
  // and the bodies are assigned three times.
  for (int round = 1; round < NbRounds; ++round) {
    std::vector<QORMathVector> sums(centers.size());
    std::vector<int> sizes(centers.size());
    const std::vector<size_t> clusters = AssignToClusters(centers, places);
    for (size_t i = 0; i < places.size(); ++i) {
      sums[clusters[i]] += places[i].ToVector();
      ++sizes[clusters[i]];
    }
    // The lower limit of 1 avoids a division by zero for a centre to which no place was assigned.
    for (size_t i = 0; i < centers.size(); ++i) centers[i] = QORMathPoint() + sums[i] / std::max(sizes[i], 1);
  }
  const std::vector<size_t> clusters = AssignToClusters(centers, places);
  for (size_t i = 0; i < kept.size(); ++i) groups[clusters[i]].push_back(kept[i]);
  // Puts the groups with the most bodies first and empty ones last; groups of equal size keep
  // their order.
  std::stable_sort(groups.begin(), groups.end(),
                   [](const BodyList& a, const BodyList& b) { return a.size() > b.size(); });
  return groups;
}
