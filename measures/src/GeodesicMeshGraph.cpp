/*
 * Joins the faces' meshes into one surface of numbered sides. Build keeps the triangles with three
 * different corners, then finds the sides, the neighbours and the connected pieces in this order,
 * as each step reads the lists of the one before. The queries at the end lead between the graph's
 * numbers and those of a single face's mesh.
 */
#include "GeodesicMeshGraph.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "QORIPolyMeshTriangleIterator.h"

using namespace Poly::Bodies;

HRESULT GeodesicMeshGraph::Build(const QORPolyBody& body) {
  if (const HRESULT result = _joined.Build(body); FAILED(result)) return result;
  _positions = std::move(_joined.points);

  _corners.reserve(3 * _joined.triangles.size());
  _meshTriangles.reserve(_joined.triangles.size());
  auto joined = _joined.triangles.begin();
  for (QORPolyFace* const face : body.GetFaces()) {
    const int first = GetNbTriangles();
    for (const int number : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      // The joined triangles follow the order of these two loops, so the iterator must move on
      // before a triangle is skipped, or all later corners would go with wrong numbers.
      const auto& corners = (joined++)->corners;
      // Such a triangle has no inside, and a side from a vertex to itself would make the vertex
      // its own neighbour.
      if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) continue;
      _corners.insert(_corners.end(), corners.begin(), corners.end());
      _meshTriangles.push_back(number);
    }
    if (first == GetNbTriangles()) continue;
    _faces.push_back(face);
    _firstTriangleOfFace.push_back(first);
  }
  std::vector<JoinedMesh::Triangle>().swap(_joined.triangles);
  if (_corners.empty()) return E_FAIL;
  FindSides();
  FindNeighbours();
  FindPieces();
  return S_OK;
}

void GeodesicMeshGraph::FindSides() {
  _firstSide.assign(_positions.size() + 1, 0);
  for (const int corner : _corners) ++_firstSide[corner];
  std::partial_sum(_firstSide.begin(), _firstSide.end(), _firstSide.begin());
  _sides.resize(_corners.size());
  // The sums are where each vertex's sides stop; filling backwards turns them into starts and
  // keeps the sides ascending. With corners 1 2 3 and 1 3 4 the sum for vertex 1 is 2: side 3 goes
  // to slot 1, then side 0 to slot 0.
  for (int side = static_cast<int>(_corners.size()) - 1; side >= 0; --side)
    _sides[--_firstSide[_corners[side]]] = side;
  _firstSide.erase(_firstSide.begin());
  _firstSide.push_back(static_cast<int>(_sides.size()));

  // Where two solids share a wall, some triangles come twice. One of them is enough: there would be ways back
  // and forth between the two without end.
  std::vector<bool> isRepeated(GetNbTriangles());
  std::vector<std::array<int, 3>> here;  // the two higher corners of each triangle, and its number
  int nbKept = 0;
  for (int vertex = 1; vertex <= GetNbVertices(); ++vertex) {
    const std::span<const int> sides = GetSidesFrom(vertex);
    here.clear();
    // A triangle is noted at its lowest corner only. Vertices go upwards, so it is marked before
    // its other corners filter their lists.
    for (const int side : sides)
      if (const auto [low, high] = std::minmax({To(side), Apex(side)}); vertex < low)
        here.push_back({low, high, side / 3});
    // The number sorts last, so the lowest of equal triangles stays, whichever way they turn.
    std::sort(here.begin(), here.end());
    for (std::size_t i = 1; i < here.size(); ++i)
      if (std::equal(here[i].begin(), here[i].begin() + 2, here[i - 1].begin()))
        isRepeated[here[i][2]] = true;
    // The lists are packed in place: writing never overtakes reading, and the next vertex still
    // finds its old start.
    _firstSide[vertex - 1] = nbKept;
    for (const int side : sides)
      if (!isRepeated[side / 3]) _sides[nbKept++] = side;
  }
  _firstSide.back() = nbKept;
  _sides.resize(nbKept);
}

void GeodesicMeshGraph::FindNeighbours() {
  _around.resize(_corners.size());
  std::iota(_around.begin(), _around.end(), 0);
  std::vector<int> sideTo(_positions.size() + 1, -1);  // the first one between the current vertex and another
  for (int vertex = 1; vertex <= GetNbVertices(); ++vertex) {
    const int first = static_cast<int>(_neighbours.size());
    _firstNeighbour.push_back(first);
    for (const int from : GetSidesFrom(vertex))
      for (const int side : {from, Previous(from)}) {
        const int other = side == from ? To(side) : From(side);
        if (int& known = sideTo[other]; known < 0) {
          known = side;
          _neighbours.push_back(other);
        } else if (vertex < other) {
          // Swapping links joins two rings, but would split a single one, so each bar is handled
          // from its lower end only. For sides a, b, c the first swap gives a-b-a, the second
          // a-c-b-a.
          std::swap(_around[known], _around[side]);
        }
      }
    std::for_each(_neighbours.begin() + first, _neighbours.end(), [&](int other) { sideTo[other] = -1; });
  }
  _firstNeighbour.push_back(static_cast<int>(_neighbours.size()));
}

void GeodesicMeshGraph::FindPieces() {
  _pieces.assign(_positions.size(), 0);
  std::vector<int> open;
  for (int first = 1; first <= GetNbVertices(); ++first) {
    if (_pieces[first - 1]) continue;
    _pieces[first - 1] = first;
    for (open = {first}; !open.empty();) {
      const int vertex = open.back();
      open.pop_back();
      // Vertices are marked when they are put on the stack, so none gets there twice. A marked
      // neighbour already has this same number.
      for (const int neighbour : GetNeighbours(vertex))
        if (!std::exchange(_pieces[neighbour - 1], first)) open.push_back(neighbour);
    }
  }
}

int GeodesicMeshGraph::GraphVertexOf(const QORPolyFace& face, int meshVertex) const {
  const QORRawCollint& vertices = _joined.GetPoints(face);
  const int vertex = meshVertex >= 1 && meshVertex <= vertices.Size() ? vertices[meshVertex] : 0;
  return std::max(vertex, 0);
}

bool GeodesicMeshGraph::IsOnSide(const GeodesicPathPoint& point, int side) const {
  return std::all_of(point.vertices.begin(), point.vertices.end(),
                     [&](int vertex) { return vertex == 0 || Touches(side, vertex); });
}
bool GeodesicMeshGraph::IsOnTriangle(const GeodesicPathPoint& point, int triangle) const {
  const auto corners = _corners.begin() + 3 * triangle;
  return std::all_of(point.vertices.begin(), point.vertices.end(), [&](int vertex) {
    return vertex == 0 || std::find(corners, corners + 3, vertex) != corners + 3;
  });
}

QORPolyFace* GeodesicMeshGraph::GetFace(int triangle) const {
  // The face is the last one that starts at or before the triangle: with starts 0, 4, 9, triangle
  // 4 gives the second face.
  const auto next = std::upper_bound(_firstTriangleOfFace.begin(), _firstTriangleOfFace.end(), triangle);
  return _faces[next - _firstTriangleOfFace.begin() - 1];
}

int GeodesicMeshGraph::MeshVertexOf(int triangle, int vertex) const {
  const QORPolyFace& face = *GetFace(triangle);
  int corners[3] = {0, 0, 0};
  face.GetMesh()->GetTriangle(_meshTriangles[triangle], corners);
  // The vertex must be a corner of the triangle: when the first two do not match, the third is
  // taken unchecked.
  return *std::find_if(corners, corners + 2,
                       [&](int corner) { return GraphVertexOf(face, corner) == vertex; });
}

QORPolyMeshPointDef GeodesicMeshGraph::GetMeshPoint(const GeodesicPathPoint& point, int triangle) const {
  QORPolyMeshPointDef result;
  result.triangle = _meshTriangles[triangle];
  for (int i = 0; i < 3 && point.vertices[i]; ++i) {
    result.vertices[i] = MeshVertexOf(triangle, point.vertices[i]);
    result.weights[i] = point.weights[i];
  }
  return result;
}
