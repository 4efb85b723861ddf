#include "PolyBoolean3DBoundary.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "PolyDisjointSets.h"
#include "PolyWeldPoints.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

/// Walks from part 0 inwards: the shell by which a part is entered is its outer one.
void FindOuterShells(Boundary& boundary) {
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
      if (beyond == 0 || boundary.parts[beyond].outerShell >= 0) continue;
      boundary.parts[beyond].outerShell = shell;
      left.push_back(beyond);
    }
  }
}

}  // namespace

Boundary MakeBoundary(const QORPolyMeshArrangement& arrangement, const Regions& regions,
                      const std::vector<bool>& isInside, double snap) {
  Boundary boundary;
  DisjointSets joined(regions.Size());
  for (int piece = 0; piece < arrangement.GetNbPieces(); ++piece) {
    const int front = regions.InFrontOf(piece), behind = regions.Behind(piece);
    if (front != behind && isInside[front] == isInside[behind]) joined.Unite(front, behind);
  }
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

  std::map<std::pair<int, int>, int> shells;
  int lastFront = -1, lastBehind = -1, lastShell = -1;
  std::vector<int> points(arrangement.GetNbPoints(), -1);
  for (int piece = 0; piece < arrangement.GetNbPieces(); ++piece) {
    const int front = regions.InFrontOf(piece), behind = regions.Behind(piece);
    if (isInside[front] == isInside[behind]) continue;
    if (front != lastFront || behind != lastBehind) {
      const int inside = parts[isInside[front] ? front : behind], outside = parts[isInside[front] ? behind : front];
      const auto [found, isNew] = shells.try_emplace({inside, outside}, static_cast<int>(shells.size()));
      if (isNew) boundary.shells.push_back({inside, outside});
      lastFront = front, lastBehind = behind, lastShell = found->second;
    }
    Boundary::Triangle triangle{arrangement.GetPiece(piece).corners, lastShell, piece};
    if (isInside[front]) std::swap(triangle.corners[1], triangle.corners[2]);
    for (int& corner : triangle.corners) {
      if (points[corner] < 0) {
        points[corner] = static_cast<int>(boundary.points.size());
        QORMathPoint position = arrangement.GetPosition(corner);
        for (int axis = 0; axis < 3; ++axis)
          if (std::fabs(position[axis]) < snap) position[axis] = 0.0;
        boundary.points.push_back(position);
      }
      corner = points[corner];
    }
    boundary.triangles.push_back(triangle);
  }

  const std::vector<int> welded = WeldPoints(boundary.points);
  std::erase_if(boundary.triangles, [&](Boundary::Triangle& triangle) {
    for (int& corner : triangle.corners) corner = welded[corner];
    const auto [a, b, c] = triangle.corners;
    return a == b || b == c || c == a;
  });
  FindOuterShells(boundary);
  return boundary;
}

}  // namespace Poly::Boolean3D
