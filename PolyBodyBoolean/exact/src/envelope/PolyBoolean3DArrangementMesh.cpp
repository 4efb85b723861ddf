/*
 * Presents a base mesh and the pieces that replace its triangles as one mesh, to which threads can
 * add triangles together. Vertices and triangles are numbered from 1, base ones first and added
 * ones after them, so that 0 can mean none. An added vertex is stored as the key of its exact
 * point, and AddVertex gives equal points one number even if their keys differ. SetTriangle links
 * triangle corners into a list for each vertex, which ArrangementNeighbourhood reads to find the
 * facets there.
 */
#include "PolyBoolean3DArrangementMesh.h"

#include <algorithm>
#include <cfloat>
#include <climits>
#include <cmath>
#include <new>
#include <optional>

#include "PolyBoolean3DArrangementNeighbourhood.h"
#include "PolyExactPredicates.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementVertexPoint.h"

namespace Poly::Boolean3D {

using MeshArrangement::VertexPoint;

namespace {

double GetLargestCoordinate(const MeshArrangement::MeshAccess& mesh) {
  double largest = 0;
  for (const QORMathPoint& p : mesh.points)
    largest = std::max({largest, std::fabs(p.x), std::fabs(p.y), std::fabs(p.z)});
  return largest;
}

}  // namespace

ArrangementMesh::ArrangementMesh(const MeshAccess& base, ThreadMode mode)
    : _base(base),
      _nbBaseVertices(static_cast<int>(base.points.size())),
      _nbBaseTriangles(base.Size()),
      _replacements(LargeArray<Replacement>(_nbBaseTriangles + std::size_t{1}, mode)),
      _cells(GetLargestCoordinate(base)) {
  _fans.Grow(_nbBaseVertices + 1);
  _triangles.Grow(_nbBaseTriangles + 1);
  // The fans must be cleared before the second loop, which already links triangles into them. The
  // extra element is the unused number 0.
  ForEachIndex(_nbBaseVertices + std::size_t{1}, mode, [&](int vertex) { _fans[vertex] = {}; });
  ForEachIndex(_nbBaseTriangles, mode, [&](int i) {
    const auto [a, b, c] = _base.corners[i];
    SetTriangle(i + 1, {a + 1, b + 1, c + 1}, i + 1);
  });
}

HRESULT ArrangementMesh::GetTriangle(int triangle, int& a, int& b, int& c) const {
  a = b = c = 0;
  if (triangle < 1 || triangle > GetMaxTriangleIndex()) return E_FAIL;
  const std::array<int, 3>& corners = GetCorners(triangle);
  a = corners[0], b = corners[1], c = corners[2];
  return a != 0 ? S_OK : E_FAIL;
}

HRESULT ArrangementMesh::GetVertexPosition(int vertex, QORMathPoint& position) const {
  if (vertex < 1 || vertex > GetMaxVertexIndex()) return E_FAIL;
  position = VertexPoint(_base, GetVertexKey(vertex)).Get().GetApproximation();
  return S_OK;
}

zul::SharedPtr<QORIPolySurfaceVertexFacetNeighborhood> ArrangementMesh::GetVertexFacetNeighborhood() const {
  return zul::MakeShared<ArrangementNeighbourhood>(this);
}

HRESULT ArrangementMesh::RemoveTriangle(int triangle, bool) {
  if (!IsTriangle(triangle) || !IsBase(triangle)) return E_FAIL;
  // Only the corners are cleared. The links to the next corners must stay, since the lists of
  // three vertices still run through this triangle; GetFacets skips it by its zero corner.
  _triangles[triangle].corners = {};
  if (IsLive(triangle)) _replacements[triangle] = {1, 1};  // by nothing
  return S_OK;
}

int ArrangementMesh::AddVertex(const VertexKey& key, const QORMathBox& box) {
  if (key.kind == VertexKey::Input) return key.elements[0] + 1;
  VertexCells::Cells cells = _cells.GetCells(box);
  if (cells.count == 0) {
    // The nearest doubles are the same for all keys of a point.
    const QORMathPoint p = VertexPoint(_base, key).Get().GetApproximation();
    // One double further on each side makes a box that surely holds the exact point, whichever way
    // it was rounded.
    const auto neighbourOf = [&](double way) {
      return QORMathPoint(std::nextafter(p.x, way), std::nextafter(p.y, way), std::nextafter(p.z, way));
    };
    cells = _cells.GetCells(QORMathBox(neighbourOf(-DBL_MAX), neighbourOf(DBL_MAX)));
  }
  // Comparing keys is cheap and settles most repeats. It need not touch the smallest key, which
  // started as this same key and can only have become smaller.
  const auto isKnown = [&](int vertex) { return _keys[vertex - _nbBaseVertices - 1] == key; };
  // Where walls lie a rounding error apart, a cell has many vertices: the point keeps its coordinates.
  std::optional<VertexPoint> point;
  const auto isSame = [&](int vertex) {
    // A point in which many elements meet may have several keys.
    if (!point) point.emplace(_base, key);
    if (Exact::Compare(VertexPoint(_base, _keys[vertex - _nbBaseVertices - 1]), *point) != 0) return false;
    // Keeping the smallest key makes it independent of which thread came first, while `_keys`
    // holds the key that created the vertex.
    VertexKey& smallest = _smallestKeys[vertex - _nbBaseVertices - 1];
    smallest = std::min(smallest, key);
    return true;
  };
  const auto add = [&] {
    // Added vertices have their own arrays from 0: with 8 base vertices, the first added one is
    // vertex 9 and number 0.
    const int vertex = _fans.Grow(1), number = vertex - _nbBaseVertices - 1;
    _fans[vertex] = {};
    _keys.Reserve(number + 1);
    _keys[number] = key;
    _smallestKeys.Reserve(number + 1);
    _smallestKeys[number] = key;
    return vertex;
  };
  return _cells.FindOrAdd(cells, isKnown, isSame, add);
}

void ArrangementMesh::ReplaceTriangle(int triangle, std::span<const std::array<int, 3>> pieces) {
  const int count = static_cast<int>(pieces.size()), first = _triangles.Grow(count);
  // The highest corner number is 3 * (first + count - 1) + 2, which this limit keeps within an
  // int. The test comes before a piece is linked into a fan.
  if (first > INT_MAX / 3 - count) throw std::bad_alloc();  // corners have numbers, too
  for (int i = 0; i < count; ++i) SetTriangle(first + i, pieces[i], triangle);
  // The range is half open and is set once the pieces are complete. It is indexed by base
  // triangle, so a piece cannot be replaced in turn.
  _replacements[triangle] = {first, first + count};
}

void ArrangementMesh::SetTriangle(int number, const std::array<int, 3>& corners, int baseTriangle) {
  Triangle& triangle = _triangles[number];
  triangle = {corners, {}, baseTriangle, 0};
  for (int k = 0; k < 3; ++k) {
    // Several threads may add triangles at one vertex, so the corner is put at the head of the
    // list by compare and exchange, together with the new count. Corner 1 of triangle 5 has number
    // 16: a fan {7, 2} becomes {16, 3}, and the corner links on to 7. If another thread was
    // faster, `old` is reloaded and the link set again. The release order makes the triangle's
    // data visible before its number.
    const std::atomic_ref fan(_fans[corners[k]]);
    Fan old = fan.load(std::memory_order_relaxed);
    do triangle.nextCorners[k] = old.firstCorner;
    while (!fan.compare_exchange_weak(old, {3 * number + k, old.nbFacets + 1}, std::memory_order_release,
                                      std::memory_order_relaxed));
  }
}

HRESULT ArrangementNeighbourhood::GetFacets(int vertex, QORRawCollint& facets) const {
  if (vertex < 1 || vertex > _mesh->GetMaxVertexIndex()) return E_FAIL;
  thread_local std::vector<int> found;  // for its memory
  found.clear();
  _mesh->ForEachFacet(vertex, [&](int triangle, const std::array<int, 3>& corners) {
    if (corners[0] != 0) found.push_back(triangle);
  });
  // The order of a list depends on the timing of the threads; sorting makes the answer repeatable.
  std::sort(found.begin(), found.end());
  for (const int triangle : found) facets.Append(triangle);
  return S_OK;
}

}  // namespace Poly::Boolean3D
