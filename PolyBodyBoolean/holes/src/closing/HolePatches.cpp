/*
 * Computes patches for holes in an open mesh as lists of vertex triples, without changing the
 * mesh. A flat rim is projected along an axis and cut there as a polygon; a rim that is not flat,
 * or the wall between two rims, goes to a search for the least bend. Borders are sets of directed
 * sides, in which neighbours cancel each other, and merging patches relies on that. An empty patch
 * means that there is no solution.
 */
#include "HolePatches.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <set>
#include <tuple>

#include "BendSearch.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyPolygonWNBuilder2D.h"
#include "QORPolyTriangulateOper2D.h"

namespace Poly::Holes {

namespace {

/// Sides of triangles, each from vertex to vertex as it lies in its triangle.
using Sides = std::set<std::pair<int, int>>;

/// Returns the sides that no other triangle of the patch answers.
Sides GetBorder(const Patch& patch) {
  Sides border;
  for (const Triangle& triangle : patch)
    for (int k = 0; k < 3; ++k) {
      const int from = triangle[k], to = triangle[(k + 1) % 3];
      // Triangles that face alike run through a shared side in opposite directions, so the pair
      // cancels. (1,2,3) and (1,3,4) leave 1-2, 2-3, 3-4 and 4-1, since 1-3 removes 3-1.
      if (!border.erase({to, from})) border.emplace(from, to);
    }
  return border;
}

/// Cuts what the sides enclose in a plane into triangles. Returns none if they cross each other.
Patch CutFace(const OpenSurface& surface, const Sides& sides, const QORMathVector& normal) {
  struct Inside : QORPolyPolygonWNBuilder2D::WindingRule {
    bool Keep(int winding) const override { return winding > 0; }
  };
  // Seen along an axis, straight sides stay straight.
  int axis = 0;
  for (const int other : {1, 2})
    if (std::abs(normal[other]) > std::abs(normal[axis])) axis = other;
  // Swapping u and v with the sign of the normal keeps a loop that is counterclockwise around it
  // counterclockwise in the plane, as the winding rule needs. A normal along +z gives u = 0, v =
  // 1; along -z it gives u = 1, v = 0.
  const int u = (axis + (normal[axis] < 0 ? 2 : 1)) % 3, v = 3 - axis - u;

  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyPolygon2D polygon;
  QORPolyPolygonWNBuilder2D builder(arithmetic, polygon);
  std::map<int, QORPolyVertex2D*> corners;
  for (const auto& [from, to] : sides) {
    for (const int vertex : {from, to}) {
      const auto [corner, isNew] = corners.try_emplace(vertex);
      if (!isNew) continue;
      const QORMathPoint position = surface.At(vertex);
      if (FAILED(builder.AddVertex({position[u], position[v]}, corner->second))) return {};
      Poly::SetAttribute(corner->second, vertex);
    }
    QORPolyBar2D* bar = nullptr;
    if (FAILED(builder.AddBar(corners[from], corners[to], 1, bar))) return {};
  }
  if (FAILED(builder.Run(Inside())) || QORPolyTriangulateOper2D(arithmetic).Run(polygon) != S_OK) return {};

  Patch patch;
  std::array<QORPolyVertex2D*, 3> at;
  for (QORPolyFaceIter2D face(polygon, true); !face.End(); ++face)
    if (QORPolyPolygonTools2D::GetTriangularFace(*face, at))
      std::ranges::transform(at, patch.emplace_back().begin(), [](const QORPolyVertex2D* corner) {
        return static_cast<int>(Poly::GetAttribute(corner));
      });
  // The border must come out exactly as given. This turns down sides that were split or lost on
  // the way, and a clockwise loop, of which the winding rule keeps nothing.
  return GetBorder(patch) == sides ? patch : Patch();
}

/// Finds the patch that bends least on a loop. `accepts` tells which chords it may use, by the places of
/// their ends in the loop.
template <class Filter>
Patch SpanLoop(const OpenSurface& surface, const std::vector<int>& loop,
               const std::vector<QORMathVector>& beyond, const Filter& accepts) {
  constexpr std::size_t MostVertices = 400;  // The search takes a second for so many.
  if (loop.size() > MostVertices) return {};
  std::vector<BendSearch::Node> nodes;
  for (std::size_t i = 0; i < loop.size(); ++i)
    nodes.push_back({surface.At(loop[i]), beyond[i], surface.GetFaceToLeave(loop[i])});
  // The ends of a bridge occur twice in the loop, and a chord between equal vertices has no
  // length. A chord gets two triangles from the patch, so a bar that already has one would end up
  // with three.
  Patch patch = BendSearch(std::move(nodes), [&](int i, int j) {
                  return accepts(i, j) && loop[i] != loop[j] &&
                         CountTrianglesAtBar(surface.GetMesh(), loop[i], loop[j]) == 0;
                }).Run();
  for (Triangle& triangle : patch)
    for (int& corner : triangle) corner = loop[corner];
  return patch;
}

}  // namespace

Patch SpanRim(const OpenSurface& surface, const HoleRim& rim) {
  // A patch here would only be a second layer on the back of the face, as around the outer border
  // of a flat sheet.
  if (rim.isBackOfFace) return {};
  if (!rim.isFlat) return SpanLoop(surface, rim.vertices, rim.beyond, [](int, int) { return true; });
  Sides sides;
  for (std::size_t i = 0; i < rim.vertices.size(); ++i)
    sides.emplace(rim.vertices[i], rim.vertices[(i + 1) % rim.vertices.size()]);
  return CutFace(surface, sides, rim.normal);
}

Patch SpanWall(const OpenSurface& surface, const HoleRim& rim, const HoleRim& end) {
  // One loop runs around both rims, over the shortest bridge between them and back.
  std::tuple<double, int, int> bridge(std::numeric_limits<double>::max(), 0, 0);
  for (int i = 0; i < std::ssize(rim.vertices); ++i)
    for (int j = 0; j < std::ssize(end.vertices); ++j)
      bridge = std::min(
          bridge, std::tuple(surface.At(rim.vertices[i]).DistanceTo(surface.At(end.vertices[j])), i, j));
  std::vector<int> loop;
  std::vector<QORMathVector> beyond;
  const auto runAround = [&](const HoleRim& part, int first) {
    for (std::size_t i = 0; i < part.vertices.size(); ++i) {
      const std::size_t place = (first + i) % part.vertices.size();
      loop.push_back(part.vertices[place]);
      beyond.push_back(part.beyond[place]);
    }
    // The first vertex comes again, so that the loop can leave over the bridge from where it
    // began. The side after it is the bridge, which has no face beyond, hence the empty normal.
    // Rims of 4 and 3 vertices give 5 + 4 = 9 places, of which 0 to 4 are near.
    loop.push_back(part.vertices[first]);
    beyond.emplace_back();
  };
  runAround(rim, std::get<1>(bridge));
  const int nbNear = static_cast<int>(loop.size());
  runAround(end, std::get<2>(bridge));
  // Each triangle reaches from one rim to the other.
  return SpanLoop(surface, loop, beyond,
                  [&](int first, int last) { return first < nbNear && last >= nbNear; });
}

bool MergePatches(const OpenSurface& surface, const Patch& inner, Patch& outer, double length) {
  Patch rest = inner;
  bool isMerged = false;
  for (std::size_t i = 0; i < rest.size(); ++i) {
    const QORMathPoint origin = surface.At(rest[i][0]);
    const QORMathVector normal = surface.GetNormal(rest[i]);
    Patch face;  // what both patches have in the plane of this triangle
    // Works on a copy and returns what is not in the face, so both patches are still whole if the
    // cut fails.
    const auto takeFace = [&](Patch patch, const QORMathVector& facing) {
      const auto taken = std::partition(patch.begin(), patch.end(), [&](const Triangle& triangle) {
        return surface.GetNormal(triangle) * facing < Continuing ||
               !std::ranges::all_of(
                   triangle, [&](int vertex) { return surface.IsInPlane(vertex, origin, normal, length); });
      });
      face.insert(face.end(), taken, patch.end());
      patch.erase(taken, patch.end());
      return patch;
    };
    const Patch outerRest = takeFace(outer, -1 * normal);
    if (face.empty()) continue;
    // The outer triangles face against the normal and the inner ones along it, so their borders
    // run in opposite directions. Seen from the outer side, the inner border cuts a hole, and
    // sides that both have cancel each other.
    const Patch innerRest = takeFace(rest, normal), cut = CutFace(surface, GetBorder(face), -1 * normal);
    if (cut.empty()) continue;
    outer = outerRest;
    outer.insert(outer.end(), cut.begin(), cut.end());
    rest = innerRest;
    isMerged = true;
    // The list is a new one, so the loop starts over: the increment wraps the largest std::size_t
    // to 0. Each merge takes triangles out of `rest`, so this comes to an end.
    i = -1;
  }
  if (isMerged) outer.insert(outer.end(), rest.begin(), rest.end());
  return isMerged;
}

bool IsTold(const OpenSurface& surface, const Patch& patch) {
  std::map<std::pair<int, int>, QORMathVector> normals;  // by the side that would answer
  std::map<int, bool> leavesFace;                        // by the vertex
  for (const Triangle& triangle : patch) {
    const QORMathVector normal = surface.GetNormal(triangle);
    for (int k = 0; k < 3; ++k) {
      // Stored under the reversed side, which is how a neighbour runs through it: (1,2,3) puts its
      // normal under 2-1.
      normals[{triangle[(k + 1) % 3], triangle[k]}] = normal;
      // Where nothing is asked of a vertex, the face is a zero vector and the product 0, which
      // counts as leaving. One triangle that bends away is enough for a vertex.
      leavesFace[triangle[k]] |= normal * surface.GetFaceToLeave(triangle[k]) <= InOnePlane;
    }
  }
  const auto isContinued = [&](const Triangle& triangle) {
    for (int k = 0; k < 3; ++k) {
      const int from = triangle[k], to = triangle[(k + 1) % 3];
      const auto other = normals.find({from, to});
      const QORMathVector beyond = other == normals.end() ? surface.GetNormalAtBar(from, to) : other->second;
      if (beyond * surface.GetNormal(triangle) > Continuing) return true;
    }
    return patch.size() == 1;  // it may be a face of its own
  };
  return !patch.empty() && std::ranges::all_of(patch, isContinued) &&
         std::ranges::all_of(leavesFace, [](const auto& vertex) { return vertex.second; });
}

}  // namespace Poly::Holes
