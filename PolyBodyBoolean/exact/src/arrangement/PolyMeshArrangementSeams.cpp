/*
 * Finds edges between overlapping triangles that can be ignored because they lie inside a flat
 * face, and the points where other triangles meet them. The constructor collects all triangles
 * with an overlap, joins them to faces across common edges, and settles for which pairs of faces
 * the usual order of ownership is reversed. An edge inside a face becomes a seam if the contacts
 * on both of its sides allow it. Knots come last, since they depend on the seams of both triangles
 * of a contact.
 */
#include "PolyMeshArrangementSeams.h"

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyIndexGraph.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementContactGraph.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementVertexPoint.h"
#include "PolySortUnique.h"
#include "PolyWeld.h"

namespace Poly::MeshArrangement {

namespace {

/// Whether edge k of one triangle and edge l of another, with the same ends, lie inside one flat face.
bool AreOneFace(const MeshAccess& mesh, int t, int k, int u, int l) {
  // Different first corners on the same two ends mean that the edges run in opposite directions.
  // As the ends are common, the one corner of u that is not on the edge decides whether u lies in
  // the plane of t.
  return mesh.corners[t][k] != mesh.corners[u][l] && mesh.multiplicities[t] == mesh.multiplicities[u] &&
         mesh.GetSide(t, u, (l + 2) % 3) == 0;
}

}  // namespace

Seams::Seams(const MeshAccess& mesh, const ContactGraph& contacts, ThreadMode mode) {
  std::vector<int> overlapped;
  for (int i = 0; i < contacts.Size(); ++i)
    if (contacts[i].IsOverlap()) overlapped.insert(overlapped.end(), {contacts[i].first, contacts[i].second});
  if (overlapped.empty()) return;
  SortUnique(overlapped);
  FindSeams(mesh, contacts, overlapped, mode);
  // The triangles are sorted and their edges are taken in order, which gives the knots the
  // ascending edge numbers that the binary search in GetKnots needs.
  _knots = Gather<Knot>(overlapped.size(), GeometryGrain, mode, [&](int i, std::vector<Knot>& knots) {
    for (int k = 0; k < 3; ++k)
      if (IsSeam(overlapped[i], k)) FindKnots(mesh, contacts, overlapped[i], k, knots);
  });
}

void Seams::FindSeams(const MeshAccess& mesh, const ContactGraph& contacts, const std::vector<int>& triangles,
                      ThreadMode mode) {
  std::vector<std::uint64_t> lines(3 * triangles.size());
  // Entry i stands for edge i % 3 of the triangle at place i / 3 in the list, which is not its
  // number in the mesh: i = 7 is edge 1 of triangles[2].
  ForEachIndex(lines.size(), mode, [&](int i) { lines[i] = mesh.GetEdge(triangles[i / 3], i % 3).ToWord(); });
  const auto hashOf = [](std::uint64_t line) { return line * 0x9E3779B97F4A7C15u >> 32; };
  const std::vector<int> lineOf = Weld(lines, hashOf, mode);
  const auto onLine = IndexGraph::Build(static_cast<int>(lineOf.size()), static_cast<int>(lines.size()),
                                        [&](int i, const auto& name) { name(lineOf[i]); });

  DisjointSets faces(static_cast<int>(triangles.size()));
  std::vector<char> isInFace(lines.size());
  ForEachIndex(lines.size(), GeometryGrain, mode, [&](int line) {
    // A line with one edge is a border, and with three or more it is not clear which two would
    // continue each other, so neither joins faces.
    const std::span<const int> edges = onLine[line];
    if (edges.size() != 2 ||
        !AreOneFace(mesh, triangles[edges[0] / 3], edges[0] % 3, triangles[edges[1] / 3], edges[1] % 3))
      return;
    isInFace[line] = true;
    faces.Unite(edges[0] / 3, edges[1] / 3);
  });
  // Only the entry of the place that represents a face gets its size, the others stay 0.
  _faceSizes.resize(triangles.size());
  for (int i = 0; i < faces.Size(); ++i) ++_faceSizes[faces.Find(i)];
  // Faces are numbered by places in the list, but looked up by triangle of the mesh. A triangle
  // without overlap keeps 0, which says nothing about it, so make sure of an overlap before using
  // the entry.
  _faces.resize(mesh.corners.size());
  ForEachIndex(triangles.size(), mode, [&](int i) { _faces[triangles[i]] = faces.Find(i); });
  FindExceptions(contacts, triangles, mode);

  _isSeam.resize(3 * mesh.corners.size());
  ForEachIndex(lines.size(), GeometryGrain, mode, [&](int line) {
    if (!isInFace[line]) return;
    const std::span<const int> edges = onLine[line];
    const int t = triangles[edges[0] / 3], k = edges[0] % 3, u = triangles[edges[1] / 3], l = edges[1] % 3;
    // Both triangles must agree, as each knows only its own contacts. Both copies of the edge get
    // the same answer.
    _isSeam[3 * t + k] = _isSeam[3 * u + l] = HidesEdge(contacts, t, k, u) && HidesEdge(contacts, u, l, t);
  });
}

void Seams::FindExceptions(const ContactGraph& contacts, const std::vector<int>& triangles, ThreadMode mode) {
  // Each triangle names its face and, once, each other face that it overlaps.
  using FacePair = std::pair<int, int>;
  std::vector<FacePair> pairs =
      Gather<FacePair>(triangles.size(), mode, [&](int i, std::vector<FacePair>& found) {
        const int face = _faces[triangles[i]];
        // The vector may already hold pairs of other triangles, so only what this one adds is
        // sorted and made unique. That way a pair is later counted once per triangle.
        const std::ptrdiff_t first = std::ssize(found);
        for (const int number : contacts.GetContacts(triangles[i])) {
          const int other = _faces[contacts[number].GetOther(triangles[i])];
          if (contacts[number].IsOverlap() && other != face) found.push_back({face, other});
        }
        std::sort(found.begin() + first, found.end());
        found.erase(std::unique(found.begin() + first, found.end()), found.end());
      });
  const auto hashOf = [](const FacePair& pair) {
    return (std::uint64_t(pair.first) << 32 | std::uint64_t(pair.second)) * 0x9E3779B97F4A7C15u >> 32;
  };
  const std::vector<int> pairOf = Weld(pairs, hashOf, mode);
  std::vector<std::pair<FacePair, int>> counts(pairs.size());
  for (std::size_t i = 0; i < pairs.size(); ++i) counts[i].first = pairs[i];
  // The count of (face, other) is the number of triangles of face that overlap other, which
  // usually differs from the count of the reversed pair.
  for (const int pair : pairOf) ++counts[pair].second;
  std::sort(counts.begin(), counts.end());

  const auto find = [&](int face, int other) {
    return std::ranges::lower_bound(counts, FacePair(face, other), {}, &std::pair<FacePair, int>::first);
  };
  const auto overlap = [&](int face, int other) {
    // For a missing pair the search yields the next greater one or the end, hence both checks.
    const auto found = find(face, other);
    return found != counts.end() && found->first == FacePair(face, other);
  };
  // The partners of a face are adjacent in the sorted counts. The shorter list is walked and each
  // entry looked up for the other face. No face is paired with itself, so the two faces cannot
  // count as their own common partner.
  const auto haveCommonPartner = [&](int face, int other) {
    auto first = find(face, 0), last = find(face + 1, 0);
    const auto firstOfOther = find(other, 0), lastOfOther = find(other + 1, 0);
    if (last - first > lastOfOther - firstOfOther)
      first = firstOfOther, last = lastOfOther, std::swap(face, other);
    return std::any_of(first, last, [&](const auto& entry) { return overlap(other, entry.first.second); });
  };
  for (const auto& [pair, count] : counts) {
    const auto& [face, other] = pair;
    if (face > other) continue;
    // The face with fewer triangles in the overlap owns it, and a tie goes to the lower number.
    // With 5 triangles of face 2 and 3 of face 7, face 2 does not own; if IsBefore says it does,
    // the pair is an exception. A third face over both forbids that, since a reversed pair could
    // close a circle in which A owns B, B owns C and C owns A. The reversed pair must exist, as an
    // overlap is expected among the contacts of both triangles.
    const bool ownsOther = count <= find(other, face)->second;
    // The counts are sorted and face is the smaller number, so the exceptions end up in the order
    // that IsException searches.
    if (ownsOther != IsBefore(face, other) && !haveCommonPartner(face, other)) _exceptions.push_back(pair);
  }
}

bool Seams::IsException(int face, int other) const {
  return std::ranges::binary_search(_exceptions, std::pair(std::min(face, other), std::max(face, other)));
}

bool Seams::HidesEdge(const ContactGraph& contacts, int triangle, int k, int neighbour) const {
  // Nothing ends along the edge, and whoever overlaps one of the two owns as much of the other.
  return std::ranges::none_of(contacts.GetContacts(triangle), [&](int number) {
    const Contact& contact = contacts[number];
    const int other = contact.GetOther(triangle);
    // An overlap with the neighbour itself means that the two are folded onto each other, and then
    // the edge has to stay.
    if (contact.IsOverlap()) return other == neighbour || Owns(other, triangle) != Owns(other, neighbour);
    return contact.count == 2 && contact.GetCommonEdge(contact.GetSide(triangle), 0, 1) == k;
  });
}

void Seams::FindKnots(const MeshAccess& mesh, const ContactGraph& contacts, int triangle, int k,
                      std::vector<Knot>& knots) const {
  std::vector<VertexKey> keys;
  for (int number : contacts.GetContacts(triangle)) {
    const Contact& contact = contacts[number];
    // The mask must hold edge k alone: for k = 2 it has to be 4, while 6 would include edge 1 as
    // well.
    for (int i = 0; i < contact.count; ++i)
      if (contact.points[i].GetEdges(contact.GetSide(triangle)) == 1 << k && !IsIdle(contact, i))
        keys.push_back(contact.MakePointKey(mesh, i));
  }
  SortUnique(keys);
  for (const VertexKey& key : keys) {
    if (key.kind == VertexKey::Input) continue;
    const auto [x, y, z] = VertexPoint(mesh, key).Get().GetIntervalCoordinates();
    // The bounds of the intervals make a box that encloses the exact point in spite of rounding.
    knots.push_back(
        {3 * triangle + k, key, QORMathBox({x.lower, y.lower, z.lower}, {x.upper, y.upper, z.upper})});
  }
}

// A point of an overlap is idle only where a seam of one triangle crosses a seam of the other. If
// either edge is no seam, the point remains a knot.
bool Seams::IsIdle(const Contact& contact, int i) const {
  const auto isOnSeam = [&](int triangle, int side) {
    const QORPolyIntersectionPoint& point = contact.points[i];
    return point.GetKind(side) == QORPolyIntersectionPoint::Edge && IsSeam(triangle, point.GetNumber(side));
  };
  return contact.IsOverlap() && isOnSeam(contact.first, 0) && isOnSeam(contact.second, 1);
}

auto Seams::GetKnots(int triangle, int k) const -> std::span<const Knot> {
  const int edge = 3 * triangle + k;
  return {std::ranges::lower_bound(_knots, edge, {}, &Knot::edge),
          std::ranges::upper_bound(_knots, edge, {}, &Knot::edge)};
}

}  // namespace Poly::MeshArrangement
