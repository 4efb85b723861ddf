/*
 * Finds new points where one operand crosses itself so slightly that the coarse coordinates of its
 * file can account for it. MayHaveFolds ends most runs early, and otherwise Crossings measures the
 * elements that meet in each new point near the given triangles. Points joined by edges of these
 * triangles then form groups, and a group keeps its steps if it has a fold and no deep crossing of
 * one operand. The result goes by boundary point with 0 for no fold, or is empty if there are none
 * at all.
 */
#include "PolyBoolean3DFileFolds.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <span>

#include "PolyBoolean3DBoundary.h"
#include "PolyBoolean3DFileCoordinates.h"
#include "PolyDisjointSets.h"
#include "PolyIndexLoops.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

using MeshArrangement::MeshAccess;
using MeshArrangement::VertexKey;

/// An edge or a triangle of the input.
struct Element {
  // Leaves out the unused third corner of an edge. The span points into the element, which has to
  // outlive it.
  std::span<const QORMathPoint> GetCorners() const { return {corners.data(), count}; }

  int owners;
  std::size_t count;
  std::array<QORMathPoint, 3> corners;
};

/// Returns how far one of two elements that meet has to move to leave the other. That is least along a normal
/// or along a direction that stands on an edge of each.
double DepthOf(const Element& a, const Element& b) {
  double depth = HUGE_VAL;
  const auto tryDirection = [&](const QORMathVector& direction) {
    const double length = direction.Norm();
    // Parallel sides have no common normal, and dividing by their length of 0 would spoil the
    // minimum.
    if (length == 0) return;
    const auto extentOf = [&](const Element& element) {
      double low = HUGE_VAL, high = -HUGE_VAL;
      for (const QORMathPoint& corner : element.GetCorners()) {
        const double height = (corner - a.corners[0]) * direction / length;
        low = std::min(low, height);
        high = std::max(high, height);
      }
      return std::pair(low, high);
    };
    const auto [lowOfA, highOfA] = extentOf(a);
    const auto [lowOfB, highOfB] = extentOf(b);
    // If a spans 0 to 5 and b spans 4.9 to 7, a leaves b by moving 0.1 one way or 7 the other way,
    // so 0.1 counts.
    depth = std::min({depth, highOfA - lowOfB, highOfB - lowOfA});
  };
  const auto sideOf = [](const Element& element, std::size_t k) {
    return element.corners[(k + 1) % element.count] - element.corners[k];
  };
  for (const Element* element : {&a, &b})
    if (element->count == 3) tryDirection(sideOf(*element, 0) ^ sideOf(*element, 1));
  // An edge yields its one line twice, in opposite directions. That swaps the two distances above
  // and leaves the minimum as it is.
  for (std::size_t i = 0; i < a.count; ++i)
    for (std::size_t j = 0; j < b.count; ++j) tryDirection(sideOf(a, i) ^ sideOf(b, j));
  return depth;
}

/// What makes a new point of the arrangement.
struct Crossing {
  double step = 0;  ///< the largest of the coordinates in question; 0 if one of them has none
  bool isDeep = false;
};

class Crossings {
 public:
  Crossings(const QORPolyMeshArrangement& arrangement, const std::array<FileCoordinates, 2>& files,
            ThreadMode mode)
      : _arrangement(arrangement), _files(files), _owners(arrangement.GetNbPoints()) {
    ForEachIndex(arrangement.GetNbPieces(), mode, [&](int i) {
      const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(i);
      // Pieces that share a corner may be handled by different threads, so the bits are added
      // atomically. Their order does not matter.
      for (int corner : piece.corners)
        std::atomic_ref(_owners[corner]).fetch_or(OwnersOf(piece.multiplicity), std::memory_order_relaxed);
    });
  }

  /// Returns true if one operand alone goes through a point.
  bool IsOfOneOperand(int point) const { return _owners[point] == First || _owners[point] == Second; }

  // Takes new points only, since GetElements reads any key that is not of its first two kinds as
  // three triangles.
  Crossing Describe(int point) const {
    const std::vector<Element> elements = GetElements(point);
    Crossing crossing;
    for (const Element& element : elements)
      for (const QORMathPoint& corner : element.GetCorners()) {
        const double step = _files[element.owners == Second].GetStep(corner);
        // One corner of unknown precision leaves the whole crossing undecided, which callers see
        // by the step of 0.
        if (step == 0) return {};
        crossing.step = std::max(crossing.step, step);
      }
    const auto isShallow = [&](const Element& a, const Element& b) {
      return DepthOf(a, b) <= FileCoordinates::MostSteps * crossing.step;
    };
    // The tolerance needs the largest step, so this comes after the loop over all corners. With
    // three elements a single shallow pair is enough to make the crossing shallow.
    crossing.isDeep = !isShallow(elements[0], elements[1]) &&
                      (elements.size() < 3 ||
                       (!isShallow(elements[0], elements[2]) && !isShallow(elements[1], elements[2])));
    return crossing;
  }

 private:
  Element Edge(int a, int b) const {
    const std::vector<QORMathPoint>& points = _arrangement.GetTriangles().points;
    // An edge belongs to the operands that both of its ends have in common: ends of First and of
    // both operands give First.
    return {_owners[a] & _owners[b], 2, {points[a], points[b], {}}};
  }
  Element Triangle(int t) const {
    const MeshAccess& mesh = _arrangement.GetTriangles();
    return {OwnersOf(mesh.multiplicities[t]), 3, {mesh.Corner(t, 0), mesh.Corner(t, 1), mesh.Corner(t, 2)}};
  }
  /// Lists the two or three elements that meet in a new point.
  std::vector<Element> GetElements(int point) const {
    const auto& [kind, e] = _arrangement.GetKey(point);
    switch (kind) {
      case VertexKey::TwoEdges:
        return {Edge(e[0], e[1]), Edge(e[2], e[3])};
      case VertexKey::EdgeAndTriangle:
        return {Edge(e[0], e[1]), Triangle(e[2])};
      default:
        return {Triangle(e[0]), Triangle(e[1]), Triangle(e[2])};
    }
  }

  const QORPolyMeshArrangement& _arrangement;
  const std::array<FileCoordinates, 2>& _files;
  std::vector<int> _owners;  ///< by point of the arrangement
};

/// Returns true if some new point lies among triangles of one operand only. Most runs have none.
bool MayHaveFolds(const Boundary& boundary, const std::vector<int>& near,
                  const QORPolyMeshArrangement& arrangement) {
  std::vector<char> owners(boundary.points.size());
  for (int t : near) {
    const Boundary::Triangle& triangle = boundary.triangles[t];
    const int ofPiece = OwnersOf(arrangement.GetPiece(triangle.piece).multiplicity);
    for (int corner : triangle.corners) owners[corner] |= static_cast<char>(ofPiece);
  }
  for (std::size_t i = 0; i < owners.size(); ++i)
    if ((owners[i] == First || owners[i] == Second) && !arrangement.IsInputPoint(boundary.origins[i]))
      return true;
  return false;
}

}  // namespace

std::vector<double> FindFileFolds(const Boundary& boundary, const std::vector<int>& near,
                                  const QORPolyMeshArrangement& arrangement,
                                  const std::array<FileCoordinates, 2>& files, ThreadMode mode) {
  if (!MayHaveFolds(boundary, near, arrangement)) return {};
  const Crossings crossings(arrangement, files, mode);
  std::vector<char> isNear(boundary.points.size());
  for (int t : near)
    for (int corner : boundary.triangles[t].corners) isNear[corner] = true;

  // What both operands make has been through no file yet. It only goes with a fold that it touches.
  enum Role : char { None, Fold, OwnShape, Follower };
  std::vector<Role> roles(boundary.points.size());
  std::vector<double> steps(boundary.points.size());
  ForEachIndex(roles.size(), GeometryGrain, mode, [&](int i) {
    const int origin = boundary.origins[i];
    if (!isNear[i] || arrangement.IsInputPoint(origin)) return;
    const Crossing crossing = crossings.Describe(origin);
    // Such a point keeps the role None and therefore connects no groups.
    if (crossing.step == 0) return;
    if (crossings.IsOfOneOperand(origin))
      roles[i] = crossing.isDeep ? OwnShape : Fold;
    else if (!crossing.isDeep)
      roles[i] = Follower;
    // A deep crossing of both operands gets a step here although its role is None. It stays alone
    // in its group, has no fold there, and is set back to 0 by the last loop.
    steps[i] = crossing.step;
  });
  if (std::ranges::find(roles, Fold) == roles.end()) return {};

  DisjointSets joined(static_cast<int>(roles.size()));
  for (int t : near) {
    const auto [a, b, c] = boundary.triangles[t].corners;
    for (const auto& [from, to] : {std::pair(a, b), {b, c}, {c, a}})
      if (roles[from] != None && roles[to] != None) joined.Unite(from, to);
  }
  std::vector<char> hasFold(roles.size()), hasOwnShape(roles.size());
  // The flags are gathered at the representative of each group, so all edges must have been united
  // before.
  for (std::size_t i = 0; i < roles.size(); ++i) {
    const int group = joined.Find(static_cast<int>(i));
    hasFold[group] |= roles[i] == Fold;
    hasOwnShape[group] |= roles[i] == OwnShape;
  }
  // If a fold, a follower and an own shape hang together, all three lose their steps. A fold with
  // followers alone keeps them.
  for (std::size_t i = 0; i < roles.size(); ++i)
    if (const int group = joined.Find(static_cast<int>(i)); !hasFold[group] || hasOwnShape[group])
      steps[i] = 0;
  return steps;
}

}  // namespace Poly::Boolean3D
