/*
 * Helpers that read a mesh or curve into arrays indexed by vertex or triangle number, and derive
 * from them orders, borders, faces and connected pieces. Numbers start at 1, so the arrays have
 * one slot more than the highest number and slot 0 stands for nothing. Mesh numbers may have gaps:
 * triangles that cannot be read are skipped, and their slots keep the initial value.
 */
#include "PolyMeshArrays.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <numeric>
#include <tuple>

#include "PolyBarTriangles.h"
#include "PolyDisjointSets.h"
#include "PolyForEachRange.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshCopier.h"

namespace Poly {

// Sorts by the first corner through counting, then each group by the other two. Triangles whose
// first corner is 0 are left out, so the result may be shorter than `corners`.
std::vector<int> SortTriangles(const TriangleList& corners, int maxVertex) {
  // Counts go two slots up, so that after summing, slot v + 1 holds where the group of v begins.
  // Filling moves it to the group's end, which leaves the begin in slot v. First corners 2, 1, 2
  // give 0 0 0 1 3 after summing and 0 0 1 3 3 after filling: group 2 takes places 1 and 2.
  std::vector<int> start(maxVertex + 3);
  for (const auto& triangle : corners) start[triangle[0] + 2] += triangle[0] != 0;
  std::partial_sum(start.begin(), start.end(), start.begin());
  std::vector<int> order(start.back());
  for (int t = 0; t < std::ssize(corners); ++t)
    if (corners[t][0]) order[start[corners[t][0] + 1]++] = t;
  ForEachRange(maxVertex + 1, 1 << 15, [&](std::size_t begin, std::size_t end, unsigned) {
    for (std::size_t first = begin; first < end; ++first)
      std::sort(order.begin() + start[first], order.begin() + start[first + 1], [&](int a, int b) {
        // The triangle number comes last so that equal triangles keep a definite order, which
        // std::sort alone does not promise.
        return std::tie(corners[a][1], corners[a][2], a) < std::tie(corners[b][1], corners[b][2], b);
      });
  });
  return order;
}

std::vector<int> GetIdentityMap(const QORIPolyMesh& mesh) {
  std::vector<int> vertices(mesh.GetMaxVertexIndex() + 1);
  std::iota(vertices.begin(), vertices.end(), 0);
  return vertices;
}

QORMathBox GetBoxOfVertices(const QORIPolyMesh& mesh) {
  QORMathBox box;
  for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) box.AddInside(PositionOf(mesh, vertex));
  return box;
}

std::vector<QORMathPoint> ReadPoints(const QORIPolyCurve& curve) {
  std::vector<QORMathPoint> points;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    if (FAILED(curve.GetVertexPosition(vertex, points.emplace_back()))) points.back().x = NAN;
  if (curve.IsClosed() && !points.empty()) points.push_back(QORMathPoint(points.front()));
  return points;
}

std::vector<bool> FindBorderVertices(const QORIPolyMesh& mesh, const QORPolySupportLayer* faces) {
  // Each side leaves 64 scrambled bits at both ends, which a second one on the same bar wipes out again. That
  // different bars wipe out each other is as likely as guessing them.
  const auto scramble = [](int vertex, int face) {
    // Vertex and face fill separate halves, and the steps below can be undone, so different pairs
    // never get the same bits.
    std::uint64_t bits = std::uint64_t(face) << 32 | std::uint32_t(vertex);
    bits = (bits ^ bits >> 30) * 0xbf58476d1ce4e5b9u;
    bits = (bits ^ bits >> 27) * 0x94d049bb133111ebu;
    return bits ^ bits >> 31;
  };
  std::vector<std::uint64_t> marks(mesh.GetMaxVertexIndex() + 1);
  for (int triangle = 1, last = mesh.GetMaxTriangleIndex(), a, b, c; triangle <= last; ++triangle) {
    if (FAILED(mesh.GetTriangle(triangle, a, b, c))) continue;
    const int face = faces ? faces->Get(triangle) : 0;
    const std::uint64_t ofA = scramble(a, face), ofB = scramble(b, face), ofC = scramble(c, face);
    // Each corner gets the bits of the other two, one for each side that meets there. With
    // `faces`, a bar between two faces gets different bits from its two sides and thus stays
    // marked; without, only bars with an odd number of triangles do.
    marks[a] ^= ofB ^ ofC, marks[b] ^= ofC ^ ofA, marks[c] ^= ofA ^ ofB;
  }
  return {marks.begin(), marks.end()};
}

QORRawCollint FindHoleVertices(const QORIPolyMesh& mesh) {
  const std::vector<bool> isHoleVertex = FindBorderVertices(mesh, nullptr);
  QORRawCollint vertices;
  for (int vertex = 1; vertex < static_cast<int>(isHoleVertex.size()); ++vertex)
    if (isHoleVertex[vertex]) vertices.Append(vertex);
  return vertices;
}

std::vector<int> FindVertexFaces(const QORPolyDecoMeshBars& decorated) {
  const QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  const QORPolySupportLayer& faces = *decorated.GetFacetSupportLayer();
  std::vector<int> found(mesh.GetMaxVertexIndex() + 1, NoTriangle);
  for (int triangle = 1, last = mesh.GetMaxTriangleIndex(), corners[3]; triangle <= last; ++triangle) {
    if (FAILED(mesh.GetTriangle(triangle, corners))) continue;
    const int face = faces.Get(triangle);
    for (const int vertex : corners)
      found[vertex] = found[vertex] == NoTriangle || found[vertex] == face ? face : SeveralFaces;
  }
  return found;
}

// Joins triangles across each side where both have the same face and no bar of the decorated mesh
// runs. Triangles on both sides of such a bar still end up in one piece if a way leads around its
// end.
std::vector<int> FindPieces(const QORPolyDecoMeshBars& decorated) {
  const QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  const QORPolySupportLayer& faces = *decorated.GetFacetSupportLayer();
  const QORPolyBars& bars = *decorated.GetPolyBars();
  const TriangleList corners = ReadCorners(mesh);
  Poly::DisjointSets pieces(static_cast<int>(corners.size()));
  Poly::BarTriangles(corners, mesh.GetMaxVertexIndex()).ForEachPair([&](const auto& a, const auto& b) {
    if (faces.Get(a.triangle) != faces.Get(b.triangle)) return;
    const std::array<int, 3>& ends = corners[a.triangle];
    if (!bars.GetMaxBarIndex() || !bars.FindBar(ends[a.corner], ends[(a.corner + 1) % 3]))
      pieces.Unite(a.triangle, b.triangle);
  });
  return pieces.FindAll();
}

// The copy gets the same optional vertex layers as the source before anything is copied. The
// result is null when copying fails.
zul::SharedPtr<QORPolyMeshImpl> CopyMesh(const QORIPolyMesh& mesh,
                                         const QORMathTransformation* transformation) {
  const auto copy = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(
      Poly::DoublePrecision, mesh.GetVertexNormalLayer() != nullptr, mesh.GetVertexUVLayer() != nullptr));
  if (mesh.GetVertexTextureCoordLayer()) copy->AddVertexTextureCoordLayer();
  copy->Reserve(mesh.GetNbVertices(), mesh.GetNbTriangles());
  return SUCCEEDED(QORPolyMeshCopier::Copy(mesh, transformation, *copy)) ? copy : nullptr;
}

}  // namespace Poly
