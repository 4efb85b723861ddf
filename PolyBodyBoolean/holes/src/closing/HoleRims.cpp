/*
 * Measures an open mesh and finds the rims of its holes. When a surface is built, its connected
 * pieces are sorted into sheets and others, and counts over all vertices decide whether it looks
 * like a scan and whether vertices in the midst of a face are an exception. These results steer
 * later questions about single vertices. The rims come from sides with just one triangle, which
 * are chained into loops and then measured for flatness, direction and the faces beyond them.
 */
#include "HoleRims.h"

#include <algorithm>
#include <cmath>

#include "PolyBarTriangles.h"
#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace Poly::Holes {

double GetAngle(const QORMathVector& a, const QORMathVector& b) {
  // Rounding can push the product of two unit vectors just past 1, where acos would give NaN.
  return std::acos(std::clamp(a * b, -1.0, 1.0));
}

int CountTrianglesAtBar(const QORIPolyMesh& mesh, int a, int b) {
  QORRawCollint triangles;
  mesh.GetTriangleNeighborsOfBar(a, b, triangles);
  return static_cast<int>(triangles.Size());
}

std::multimap<int, int> FindFreeSides(const QORIPolyMesh& mesh) {
  std::multimap<int, int> sides;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    Triangle corners;
    mesh.GetTriangle(triangle, corners.data());
    // A side with one triangle is stored from its end to its start, which is the direction a
    // triangle that fills the hole needs. Several sides may start at one vertex where rims touch,
    // hence the multimap.
    for (int k = 0; k < 3; ++k)
      if (const int from = corners[k], to = corners[(k + 1) % 3]; CountTrianglesAtBar(mesh, from, to) == 1)
        sides.emplace(to, from);
  }
  return sides;
}

OpenSurface::OpenSurface(const QORIPolyMesh& mesh)
    : _mesh(mesh), _pieces(mesh.GetMaxVertexIndex() + 1), _isSheet(_pieces.Size(), true) {
  const TriangleList triangles = ReadCorners(mesh);
  FindSheets(triangles);
  const std::multimap<int, int> freeSides = FindFreeSides(mesh);
  int nbVertices = 0, nbAtFaces = 0, nbInFaces = 0;
  for (int vertex = 1; vertex <= mesh.GetMaxVertexIndex(); ++vertex) {
    const std::vector<QORMathVector> normals = GetNormalsAround(vertex);
    bool isAtFace = false;
    for (std::size_t i = 0; i < normals.size() && !isAtFace; ++i)
      for (std::size_t j = 0; j < i; ++j) isAtFace = isAtFace || normals[i] * normals[j] > InOnePlane;
    nbVertices += !normals.empty();
    nbAtFaces += isAtFace;
    // GetFaceToLeave depends on _hasVerticesOnEdges and returns nothing once that is false, so the
    // count has to be complete before the flag is set below.
    nbInFaces += !freeSides.contains(vertex) && GetFaceToLeave(vertex) != QORMathVector();
  }
  constexpr int ByChance = 100;  // Exporters leave one vertex of so many in the midst of a face.
  _isScan = 2 * nbAtFaces < nbVertices;
  // Of 1000 vertices, 9 in the midst of faces still pass as chance, since 900 < 1000, but 10 do
  // not.
  _hasVerticesOnEdges = ByChance * nbInFaces < nbVertices;

  BarTriangles(triangles, mesh.GetMaxVertexIndex()).ForEachPair([&](const auto& a, const auto& b) {
    _sharpestBend =
        std::max(_sharpestBend, GetAngle(GetNormal(triangles[a.triangle]), GetNormal(triangles[b.triangle])));
  });
}

void OpenSurface::FindSheets(const TriangleList& triangles) {
  for (const auto& [a, b, c] : triangles) {
    _pieces.Unite(a, b);
    _pieces.Unite(a, c);
  }
  const auto getAreaVector = [&](const Triangle& triangle) {
    return (At(triangle[1]) - At(triangle[0])) ^ (At(triangle[2]) - At(triangle[0]));
  };
  std::vector<QORMathVector> sums(_pieces.Size());
  for (const Triangle& triangle : triangles) sums[_pieces.Find(triangle[0])] += getAreaVector(triangle);
  for (const Triangle& triangle : triangles) {
    const int piece = _pieces.Find(triangle[0]);
    const QORMathVector vector = getAreaVector(triangle);
    // In a sheet, every triangle faces the same way as the sum of the area vectors of its piece.
    // Around a closed solid these vectors cancel, and some triangle faces against whatever
    // rounding leaves. Triangles without area say nothing and are passed over. The sums must be
    // complete before this test.
    if (vector * sums[piece] <= 0 && vector != QORMathVector()) _isSheet[piece] = false;
  }
  // Outside of all that encloses something, they are what is left of a solid.
  QORMathBox others;
  // The box is finished before the next loop clears more flags, so the order of the triangles does
  // not matter.
  for (const Triangle& triangle : triangles)
    for (const int vertex : triangle)
      if (!IsInSheet(vertex)) others.AddInside(At(vertex));
  for (const Triangle& triangle : triangles)
    for (const int vertex : triangle)
      if (!others.IsContaining(At(vertex), Flatness * others.GetDiagonal().Norm()))
        _isSheet[_pieces.Find(vertex)] = false;
}

QORMathPoint OpenSurface::At(int vertex) const {
  QORMathPoint position;
  _mesh.GetVertexPosition(vertex, position);
  return position;
}

QORMathVector OpenSurface::GetNormal(const Triangle& triangle) const {
  const QORMathPoint origin = At(triangle[0]);
  return ((At(triangle[1]) - origin) ^ (At(triangle[2]) - origin)).Normalized();
}

QORMathVector OpenSurface::GetNormalAtBar(int a, int b) const {
  QORRawCollint triangles;
  _mesh.GetTriangleNeighborsOfBar(a, b, triangles);
  if (triangles.Size() == 0) return {};
  Triangle corners;
  _mesh.GetTriangle(*triangles.begin(), corners.data());
  return GetNormal(corners);
}

std::vector<QORMathVector> OpenSurface::GetNormalsAround(int vertex) const {
  QORRawCollint triangles;
  _mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
  std::vector<QORMathVector> normals;
  for (const int triangle : triangles) {
    Triangle corners;
    _mesh.GetTriangle(triangle, corners.data());
    normals.push_back(GetNormal(corners));
  }
  return normals;
}

QORMathVector OpenSurface::GetFaceToLeave(int vertex) const {
  if (!_hasVerticesOnEdges) return {};
  const std::vector<QORMathVector> normals = GetNormalsAround(vertex);
  const bool isFlat = std::ranges::all_of(
      normals, [&](const QORMathVector& normal) { return normal * normals[0] > InOnePlane; });
  // A vertex without triangles counts as flat, because all_of holds for an empty list, and so
  // needs the second test.
  return isFlat && !normals.empty() ? normals[0] : QORMathVector();
}

bool OpenSurface::IsInPlane(int vertex, const QORMathPoint& origin, const QORMathVector& normal,
                            double length) const {
  return std::abs((At(vertex) - origin) * normal) <= Flatness * length;
}

HoleRim::HoleRim(const OpenSurface& surface, std::vector<int> loop) : vertices(std::move(loop)) {
  const QORMathPoint origin = surface.At(vertices[0]);
  for (std::size_t i = 0; i < vertices.size(); ++i) {
    const int next = vertices[(i + 1) % vertices.size()];
    const QORMathPoint here = surface.At(vertices[i]), there = surface.At(next);
    box.AddInside(here);
    length += here.DistanceTo(there);
    // The products add up to twice the area vector of the loop, and this holds for concave rims
    // too, where some of them count negative. The unit square gives 0 + 1 + 1 + 0 = 2 along its
    // normal. Flatness can only be tested after the loop, since it needs both the normal and the
    // whole length.
    normal += (here - origin) ^ (there - origin);
    beyond.push_back(surface.GetNormalAtBar(vertices[i], next));
  }
  normal.Normalize();
  isFlat = std::ranges::all_of(vertices,
                               [&](int vertex) { return surface.IsInPlane(vertex, origin, normal, length); });
  isBackOfFace = isFlat && std::ranges::all_of(beyond, [&](const QORMathVector& face) {
                   return face * normal < -Continuing;
                 });
}

std::vector<HoleRim> FindHoleRims(const OpenSurface& surface) {
  std::multimap<int, int> sides = FindFreeSides(surface.GetMesh());
  std::vector<HoleRim> rims;
  // Follows the sides, and cuts off a loop wherever the way meets itself.
  for (std::vector<int> way; !sides.empty();) {
    if (way.empty()) way.push_back(sides.begin()->first);
    // Taking the side out of the map means that each is walked once, so the loop ends even where
    // rims share vertices.
    const auto side = sides.extract(way.back());
    if (!side) {  // no loop goes on from here
      way.clear();
      continue;
    }
    const auto start = std::ranges::find(way, side.mapped());
    // When the way 1, 2, 3, 4 comes to 2 again, the rim is 2, 3, 4. The way shrinks to 1, and with
    // 2 put back it goes on from there.
    if (start != way.end()) rims.emplace_back(surface, std::vector<int>(start, way.end()));
    way.erase(start, way.end());
    way.push_back(side.mapped());
  }
  return rims;
}

}  // namespace Poly::Holes
