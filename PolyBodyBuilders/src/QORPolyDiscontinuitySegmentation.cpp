/*
 * Divides a mesh into connected faces that are bounded by its discontinuities. Vertices at equal
 * positions are first welded, except at discontinuities; the connected parts that remain become
 * faces, which are opened at the vertices they share and then sewn together again. Only then are
 * bars made from the triangles and their faces, so each step builds on the vertices that the one
 * before it left.
 */
#include "QORPolyDiscontinuitySegmentation.h"

#include <algorithm>
#include <cmath>

#include "PolyBarTriangles.h"
#include "PolyDecoMeshEdits.h"
#include "PolyDisjointSets.h"
#include "PolyIdenticalVertices.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyDecoMeshBarsUnZipper.h"
#include "QORPolyDecoMeshBarsZipper.h"

using namespace Poly::Builders;

namespace {

/// A layer of zeros tells as little as none.
template <class Value>
bool HasValues(const QORIPolyMesh& mesh, const QORIPolyVertexLayer<Value>* layer) {
  Value value;
  if (layer)
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
      if (SUCCEEDED(layer->Get(vertex, value)) && value != Value{}) return true;
  return false;
}

/// By triangle, of any length. A needle has that of the triangle across its longest side, or none.
std::vector<QORMathVector> ComputeNormals(const QORIPolyMesh& mesh, const Poly::BarTriangles& table) {
  constexpr double LeastWidth = 1e-6;  // by length
  std::vector<QORMathVector> normals(mesh.GetMaxTriangleIndex() + 1);
  QORMapOfIntToInt needles;  // with their longest sides
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    QORMathPoint a, b, c;
    mesh.GetTrianglePoints(triangle, a, b, c);
    const double squares[3] = {a.SquareDistanceTo(b), b.SquareDistanceTo(c), c.SquareDistanceTo(a)};
    const double* const longest = std::ranges::max_element(squares);
    // The norm is the longest side times the height above it, so this compares height with length.
    // For a side of 10 the limit is 0.0001: a height of 0.001 gives 0.01 and passes, one of
    // 0.000001 gives 0.00001 and makes a needle.
    if (const QORMathVector normal = (b - a) ^ (c - a); normal.Norm() > LeastWidth * *longest)
      normals[triangle] = normal;
    else
      needles.Insert(triangle, static_cast<int>(longest - squares));
  }
  const auto borrow = [&](const Poly::BarTriangles::Side& side, const Poly::BarTriangles::Side& across) {
    const int* const longest = needles.Find(side.triangle);
    // Neighbours with the same orientation run along their common side in opposite directions; if
    // both run the same way, the borrowed normal is reversed. A needle gets nothing from another
    // needle.
    if (longest && *longest == side.corner && !needles.Contains(across.triangle))
      normals[side.triangle] = normals[across.triangle] * (side.isForward == across.isForward ? -1 : 1);
  };
  if (!needles.IsEmpty())
    table.ForEachPair([&](const auto& a, const auto& b) { borrow(a, b), borrow(b, a); });
  return normals;
}

/// Triangles that only share the points of a side go over to common vertices, unless the surface turns
/// sharply there.
HRESULT MergeSmoothVertices(QORPolyDecoMeshBars& decorated, std::span<const int> points) {
  const QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  // Sides are matched by points, but the vertices themselves are what gets united.
  const Poly::TriangleList vertices = Poly::ReadCorners(mesh), corners = Poly::ReadCorners(mesh, points);
  const Poly::BarTriangles table(corners, mesh.GetMaxVertexIndex());
  const std::vector<QORMathVector> normals = ComputeNormals(mesh, table);
  Poly::DisjointSets groups(mesh.GetMaxVertexIndex() + 1);
  table.ForEachPair([&](const auto& a, const auto& b) {
    const bool isSameWay = a.isForward == b.isForward;  // one of them is turned over
    const QORMathVector &normal = normals[a.triangle], &other = normals[b.triangle];
    // The product is compared without dividing by lengths, so a needle left with a zero normal
    // compares 0 with 0 and is joined.
    if (normal * other * (isSameWay ? -1 : 1) < Poly::CosSharp * normal.Norm() * other.Norm()) return;
    const auto &ofA = vertices[a.triangle], &ofB = vertices[b.triangle];
    // If a runs from P to Q and b from Q to P, the corner of b is Q, and P is one further on.
    groups.Unite(ofA[a.corner], ofB[(b.corner + !isSameWay) % 3]);
    groups.Unite(ofA[(a.corner + 1) % 3], ofB[(b.corner + isSameWay) % 3]);
  });
  return decorated.MergeVertices(groups.FindAll());
}

/// Afterwards vertices are doubled at discontinuities only.
HRESULT Weld(QORPolyDecoMeshBars& decorated) {
  const QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  const std::vector<int> points = PolyIdenticalVertices(mesh).FindPoints();
  if (const HRESULT result = Poly::RemoveDegenerateTriangles(decorated, points); FAILED(result))
    return result;
  if (points == Poly::GetIdentityMap(mesh)) return S_OK;
  if (HasValues(mesh, decorated.GetNormalLayer()) || HasValues(mesh, decorated.GetTexCoordLayer()))
    return QORPolyBodyBuilderCommun(&decorated).MergeIdenticalVertices();
  return MergeSmoothVertices(decorated, points);
}

HRESULT Sew(QORPolyDecoMeshBars& decorated, float tolerance) {
  QORPolyDecoMeshBarsZipperTopo topology(&decorated);
  QORPolyDecoMeshBarsZipper zipper(&decorated, &topology);
  // Faces need vertices of their own first; the zipper then joins those within the tolerance, or
  // only those at one position when it is zero.
  HRESULT result = QORPolyDecoMeshBarsUnZipper(&decorated).Open();
  if (SUCCEEDED(result))
    result = tolerance > 0 ? zipper.CreateLinksForHoleVertices(tolerance)
                           : zipper.CreateLinksForHoleVerticesSamePos();
  return FAILED(result) ? result : zipper.Close();
}

}  // namespace

HRESULT QORPolyDiscontinuitySegmentation::Run(QORIPolyMesh* mesh,
                                              zul::SharedPtr<QORPolyDecoMeshBars>& decorated,
                                              float tolerance) const {
  const auto made = zul::MakeShared<QORPolyDecoMeshBars>();
  HRESULT result = made->Init(mesh);
  // The caller gets the decorated mesh even if a later step fails.
  decorated = made;
  if (FAILED(result) || mesh->GetNbVertices() == 0) return E_FAIL;
  if (!(tolerance >= 0) || std::isinf(tolerance)) return E_INVALIDARG;
  // Counted before welding, which may remove degenerate triangles; S_FALSE tells the caller that
  // some are gone.
  const int nbTriangles = mesh->GetNbTriangles();

  QORPolyBodyBuilderCommun common(made.get());
  result = Weld(*made);
  if (SUCCEEDED(result)) result = common.FlagConnectedFaces();
  if (SUCCEEDED(result)) result = Sew(*made, tolerance);
  if (FAILED(result)) return result;
  common.FillPolyBarsFromTriangleSupport();
  common.RemoveRedondantBars();
  common.OrientAllBars();
  common.FlagBarsUniform();
  return mesh->GetNbTriangles() < nbTriangles ? S_FALSE : S_OK;
}
