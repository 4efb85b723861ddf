#include "QORPolyFaceOrbitEdgeIterator.h"

#include "PolyMap.h"
#include "QORIPolyMesh.h"
#include "QORPolyCellQueries.h"

namespace {

/// One way along an edge: its first and its last bar, by vertices of the mesh.
struct Way {
  int first[2], last[2];
};

/// The triangle that runs from a to b, or 0.
int FindTriangle(const QORIPolyMesh& mesh, int a, int b) {
  QORRawCollint triangles;
  mesh.GetTriangleNeighborsOfBar(a, b, triangles);
  for (const int triangle : triangles) {
    int corners[3];
    if (FAILED(mesh.GetTriangle(triangle, corners))) continue;
    for (int i = 0; i < 3; ++i)
      if (corners[i] == a && corners[(i + 1) % 3] == b) return triangle;
  }
  return 0;
}

/// The way on which a walk goes on, found through the triangles around the vertex where this one ends; -1
/// when there is none.
int FindNext(const QORIPolyMesh& mesh, const Way& way, const QORMapOfIntIntToInt& wayByFirstBar) {
  const int at = way.last[1], start = FindTriangle(mesh, way.last[0], at);
  int behind = way.last[0], triangle = start;
  while (triangle) {
    int a, b, c, onBar[2];
    if (FAILED(mesh.GetTriangle(triangle, a, b, c))) return -1;
    const int ahead = a + b + c - at - behind;
    if (const int* next = wayByFirstBar.Find({at, ahead})) return *next;
    if (FAILED(mesh.GetTriangleNeighborsOfBar(at, ahead, onBar[0], onBar[1]))) return -1;
    triangle = onBar[onBar[0] == triangle];
    behind = ahead;
    if (triangle == start) return -1;  // only where triangles are not turned alike
  }
  return -1;
}

}  // namespace

QORPolyFaceOrbitEdgeIterator::QORPolyFaceOrbitEdgeIterator(const QORPolyFace* face) {
  const QORIPolyMesh* const mesh = face ? face->GetMesh() : nullptr;
  if (!mesh) return;
  std::vector<Way> ways;
  std::vector<Step> steps;  // one for each way
  QORMapOfIntIntToInt wayByFirstBar;
  std::vector<int> vertices;
  for (QORPolyEdge* const edge : face->GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
      if (use.face != face || !line) continue;
      vertices.clear();
      for (const int row : QORPolyCurveVertexIterator(*line)) vertices.push_back(line->GetSurfaceVertex(row));
      if (line->IsClosed() && !vertices.empty()) vertices.push_back(vertices.front());
      if (vertices.size() < 2) continue;
      const int side = Poly::GetRelativeOrientation(*line);
      for (const int orientation : {1, -1}) {
        if (side != -orientation) {
          wayByFirstBar.Insert({vertices[0], vertices[1]}, static_cast<int>(ways.size()));
          ways.push_back({{vertices[0], vertices[1]}, {vertices.end()[-2], vertices.back()}});
          steps.push_back({.edge = edge, .curve = use.curve.get(), .orientation = orientation, .orbit = 0});
        }
        std::reverse(vertices.begin(), vertices.end());
      }
    }

  std::vector<int> next;
  std::vector<bool> isReached(ways.size());
  for (const Way& way : ways) {
    next.push_back(FindNext(*mesh, way, wayByFirstBar));
    if (next.back() >= 0) isReached[next.back()] = true;
  }
  // Walks that do not close have to begin at their beginning.
  int orbit = 0;
  for (const bool isClosed : {false, true})
    for (std::size_t start = 0; start < ways.size(); ++start) {
      if (steps[start].orbit || isReached[start] != isClosed) continue;
      ++orbit;
      for (int way = static_cast<int>(start); way >= 0 && !steps[way].orbit; way = next[way]) {
        steps[way].orbit = orbit;
        _steps.push_back(steps[way]);
      }
    }
}
