/*
 * Turns the pieces of an arrangement into triangles that refer to a compact list of points.
 * MakeBoundary merges regions into parts, keeps the pieces that separate inside from outside, and
 * groups them into shells; TakeEverything keeps all pieces and knows no shells. Both end in
 * PlaceCorners, since until then corners hold the arrangement's point numbers.
 */
#include "PolyBoolean3DBoundary.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "PolyBoolean3DSimplifier.h"
#include "PolyDisjointSets.h"
#include "PolyWeldPoints.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

/// Walks from part 0 inwards: the shell by which a part is entered is its outer one.
void FindOuterShells(Boundary& boundary) {
  // Each shell is listed under both of its parts, so the walk can cross it either way.
  std::vector<std::vector<int>> shellsOf(boundary.parts.size());
  for (std::size_t shell = 0; shell < boundary.shells.size(); ++shell) {
    shellsOf[boundary.shells[shell].inside].push_back(static_cast<int>(shell));
    shellsOf[boundary.shells[shell].outside].push_back(static_cast<int>(shell));
  }
  std::vector<int> left{0};
  while (!left.empty()) {
    const int part = left.back();
    left.pop_back();
    for (int shell : shellsOf[part]) {
      const auto [inside, outside] = boundary.shells[shell];
      const int beyond = inside == part ? outside : inside;
      // An outer shell that is already set doubles as the mark of a visited part, so no part is
      // pushed twice. Part 0 is where the walk starts and keeps -1.
      if (beyond == 0 || boundary.parts[beyond].outerShell >= 0) continue;
      boundary.parts[beyond].outerShell = shell;
      left.push_back(beyond);
    }
  }
}

/// Puts positions in the place of the arrangement's points.
void PlaceCorners(Boundary& boundary, const QORPolyMeshArrangement& arrangement, double snap) {
  // Holds the new number of each arrangement point, or -1 while no triangle has used it; unused
  // points are never copied.
  std::vector<int> places(arrangement.GetNbPoints(), -1);
  for (Boundary::Triangle& triangle : boundary.triangles)
    for (int& corner : triangle.corners) {
      if (places[corner] < 0) {
        places[corner] = static_cast<int>(boundary.points.size());
        QORMathPoint position = arrangement.GetPosition(corner);
        // Coordinates closer to zero than snap become exactly 0. With snap 0.0 the comparison
        // never holds and positions stay as they are.
        for (int axis = 0; axis < 3; ++axis)
          if (std::fabs(position[axis]) < snap) position[axis] = 0.0;
        boundary.points.push_back(position);
        boundary.origins.push_back(corner);
      }
      corner = places[corner];
    }

  // The loop below relies on welded numbers being given in order of first appearance: for 0, 1, 0,
  // 2 it keeps the origins of points 0, 1 and 3. Origins move forward in place, which works
  // because nbPoints never overtakes i.
  const std::vector<int> welded = WeldPoints(boundary.points);
  int nbPoints = 0;
  for (std::size_t i = 0; i < welded.size(); ++i)
    if (welded[i] == nbPoints) boundary.origins[nbPoints++] = boundary.origins[i];
  boundary.origins.resize(nbPoints);
  // Snapping and welding can make corners coincide; a triangle that becomes 4, 4, 7 has no area
  // left and is dropped.
  std::erase_if(boundary.triangles, [&](Boundary::Triangle& triangle) {
    for (int& corner : triangle.corners) corner = welded[corner];
    const auto [a, b, c] = triangle.corners;
    return a == b || b == c || c == a;
  });
}

}  // namespace

Boundary TakeEverything(const QORPolyMeshArrangement& arrangement) {
  Boundary boundary;
  for (int piece = 0; piece < arrangement.GetNbPieces(); ++piece)
    boundary.triangles.push_back({arrangement.GetPiece(piece).corners, -1, piece, false});
  PlaceCorners(boundary, arrangement, 0.0);
  return boundary;
}

Boundary MakeBoundary(const QORPolyMeshArrangement& arrangement, const Regions& regions,
                      const std::vector<bool>& isInside, double snap) {
  Boundary boundary;
  // Regions with equal flags on both sides of a piece become one part, because that piece
  // separates nothing in the result.
  DisjointSets joined(regions.Size());
  for (int piece = 0; piece < arrangement.GetNbPieces(); ++piece) {
    const int front = regions.InFrontOf(piece), behind = regions.Behind(piece);
    if (front != behind && isInside[front] == isInside[behind]) joined.Unite(front, behind);
  }
  // Parts are numbered by the first region of each set, so Find must return the lowest member, or
  // parts[first] would be read before it is set. If region 2 is joined to 0, regions 0 to 3 get
  // parts 0, 1, 0, 2.
  std::vector<int> parts(regions.Size());
  for (int region = 0; region < regions.Size(); ++region) {
    const int first = joined.Find(region);
    if (first == region) {
      parts[region] = static_cast<int>(boundary.parts.size());
      boundary.parts.push_back({isInside[region], -1});
    } else {
      parts[region] = parts[first];
    }
  }

  // A shell is the pair of its inside and outside part, so separate surfaces between the same two
  // parts share one.
  std::map<std::pair<int, int>, int> shells;
  int lastFront = -1, lastBehind = -1, lastShell = -1;
  for (int piece = 0; piece < arrangement.GetNbPieces(); ++piece) {
    const int front = regions.InFrontOf(piece), behind = regions.Behind(piece);
    if (isInside[front] == isInside[behind]) continue;
    // Neighbouring pieces often repeat the same two regions; remembering the last pair saves the
    // map lookup.
    if (front != lastFront || behind != lastBehind) {
      const int inside = parts[isInside[front] ? front : behind],
                outside = parts[isInside[front] ? behind : front];
      const auto [found, isNew] = shells.try_emplace({inside, outside}, static_cast<int>(shells.size()));
      if (isNew) boundary.shells.push_back({inside, outside});
      lastFront = front, lastBehind = behind, lastShell = found->second;
    }
    Boundary::Triangle triangle{arrangement.GetPiece(piece).corners, lastShell, piece, isInside[front]};
    // If the inside lies in front, swapping two corners reverses the triangle so that its front
    // faces outside; isTurned records this.
    if (triangle.isTurned) std::swap(triangle.corners[1], triangle.corners[2]);
    boundary.triangles.push_back(triangle);
  }
  PlaceCorners(boundary, arrangement, snap);
  Simplify(boundary, arrangement);
  FindOuterShells(boundary);
  return boundary;
}

}  // namespace Poly::Boolean3D
