/*
 * Keeps pairs of triangles that lie near each other on the mesh, and accepts an edit only if it
 * leaves fewer of them. Triangles are keyed by their sorted points, so a pair does not depend on
 * triangle numbers or corner order. Pairs are stored from both sides but counted once.
 */
#include "ClosePairs.h"

#include "CheckedEditorImpl.h"

namespace Poly::CheckedEditor {

ClosePairs::TriangleKey ClosePairs::GetKey(Triangle triangle) const {
  Triple points;
  _editor.GetTrianglePoints(triangle, points);
  return Sorted(points);
}

// Gathers the points within three steps and stores them in sorted order, which AreClose needs for
// its binary search. Later calls return the stored list without asking the mesh again.
const std::vector<Point>& ClosePairs::GetRings(Point point) {
  constexpr int NbRings = 3;
  const auto [entry, isNew] = _rings.try_emplace(point);
  if (!isNew) return entry->second;
  std::set<Point> reached{point};
  std::vector<Point> front{point};
  for (int ring = 1; ring <= NbRings; ++ring)
    for (const Point from : std::exchange(front, {}))
      for (const Point neighbor : _editor.GetPointNeighbors(from))
        if (reached.insert(neighbor).second) front.push_back(neighbor);
  reached.erase(point);
  entry->second.assign(reached.begin(), reached.end());
  return entry->second;
}

bool ClosePairs::AreClose(Triangle a, Triangle b) {
  Triple ofA, ofB;
  if (FAILED(_editor.GetTrianglePoints(a, ofA)) || FAILED(_editor.GetTrianglePoints(b, ofB))) return false;
  for (const Point point : ofA) {
    const std::vector<Point>& rings = GetRings(point);
    for (const Point other : ofB)
      if (std::binary_search(rings.begin(), rings.end(), other)) return true;
  }
  return false;
}

bool ClosePairs::Add(Triangle a, Triangle b) {
  const TriangleKey first = GetKey(a), second = GetKey(b);
  if (!_partners[first].insert(second).second) return false;
  _partners[second].insert(first);
  ++_count;
  return true;
}

void ClosePairs::Forget(const TriangleKey& key) {
  const auto entry = _partners.extract(key);
  if (!entry) return;
  for (const TriangleKey& partner : entry.mapped()) _partners[partner].erase(key);
  _count -= static_cast<int>(entry.mapped().size());
}

bool ClosePairs::JudgeEdit(std::span<const TriangleRecord> removed, std::span<const TriangleRecord> added) {
  std::set<TriangleKey> gone;
  std::size_t nbResolved = 0;
  for (const TriangleRecord& record : removed) {
    const auto found = _partners.find(Sorted(record.points));
    if (found == _partners.end() || !gone.insert(found->first).second) continue;
    // A pair removed as a whole counts once: the first triangle finds its partner not yet gone and
    // adds 1, the second finds the first gone and adds 0.
    for (const TriangleKey& partner : found->second) nbResolved += gone.contains(partner) ? 0 : 1;
  }
  if (nbResolved == 0) return false;

  std::set<Triangle> seen;
  std::vector<std::pair<Triangle, Triangle>> made;
  for (const TriangleRecord& record : added) {
    seen.insert(record.triangle);
    for (const Triangle other : _editor.GetSpatialIndex().GetClashingTriangles(record.triangle))
      if (!seen.contains(other) && AreClose(record.triangle, other))
        made.emplace_back(record.triangle, other);
  }
  // Three resolved pairs allow at most two new ones. Up to here the stored pairs are unchanged, so
  // a refusal needs no undoing.
  if (made.size() >= nbResolved) return false;

  for (const TriangleKey& key : gone) Forget(key);
  for (const auto& [a, b] : made) Add(a, b);
  return true;
}

}  // namespace Poly::CheckedEditor
