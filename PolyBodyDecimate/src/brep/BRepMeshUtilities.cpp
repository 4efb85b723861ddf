// Tools for cleaning and inspecting a body before its conversion, which a run does not need.

#include <algorithm>
#include <array>
#include <iterator>
#include <map>
#include <set>
#include <vector>

#include "PolySet.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBarGraph.h"
#include "QORPolyBodyBarGraphBuilder.h"
#include "QORPolyBodyToBRep.h"
#include "QORPolyStreamPolyBody.h"
#include "QORPolySubMesh.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

// The result stays null when the face has no layer that ties surface vertices to cells.
QORPolyCell* GetCellUnder(const QORPolyFace& face, int vertex) {
  QORPolyCell* cell = nullptr;
  if (int number; const auto places = face.GetSurfaceVertexCellLayer()) places->GetCell(vertex, cell, number);
  return cell;
}

}  // namespace

// Triangles are compared by their sorted corner numbers, so (1,2,3), (2,3,1) and the reversed
// (3,2,1) count as the same, and the first met is kept. Equal positions under different numbers
// are not noticed, nor are repeats in another face.
HRESULT QORPolyBodyToBRep::RemoveDuplicatedTrianglesFromPolyBody(QORPolyBody& body) {
  for (const QORPolyFace* const face : body.GetFaces()) {
    QORIPolyMesh* const mesh = face->GetMesh();
    if (!mesh) continue;
    std::set<std::array<int, 3>> met;
    for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
      std::array<int, 3> corners;
      mesh->GetTriangle(triangle, corners.data());
      std::sort(corners.begin(), corners.end());
      if (!met.insert(corners).second && FAILED(mesh->RemoveTriangle(triangle))) return E_FAIL;
    }
  }
  return S_OK;
}

HRESULT QORPolyBodyToBRep::MergeSuperimposedMicroVerticesFromPolyBody(QORPolyBody& body) {
  for (const QORPolyFace* const face : body.GetFaces()) {
    QORIPolyMesh* const mesh = face->GetMesh();
    if (!mesh) continue;
    std::map<std::array<double, 3>, int> firsts;
    for (const int vertex : QORIPolySurfaceVertexIterator(*mesh)) {
      // Vertices on an edge or a vertex of the body are left alone, neither merged nor taken as
      // the target for others.
      if (const QORPolyCell* const cell = GetCellUnder(*face, vertex); cell && cell->GetDimension() < 2)
        continue;
      QORMathPoint p;
      mesh->GetVertexPosition(vertex, p);
      // Positions have to agree exactly, without a tolerance. The first vertex met at a place
      // stays in the map, and later ones are merged into it.
      const int first = firsts.try_emplace({p.x, p.y, p.z}, vertex).first->second;
      if (first != vertex && FAILED(mesh->MergeVertices(first, vertex))) return E_FAIL;
    }
  }
  return S_OK;
}

void QORPolyBodyToBRep::SplitEdgesOnInternalPolyVertices(QORPolyBody& body) {
  // Works on a copy of the list, because edges are deleted and made in the loop.
  for (QORPolyEdge* edge : std::vector(body.GetEdges().begin(), body.GetEdges().end())) {
    // Only edges used by a single face, with a curve that runs along its surface vertices, are
    // split.
    const auto* const line = edge->GetUses().size() == 1
                                 ? QORIPolySurfaceVertexLine::Cast(edge->GetUses()[0].curve.get())
                                 : nullptr;
    QORPolyFace* const face = line ? edge->GetUses()[0].face : nullptr;
    if (!face) continue;
    struct Piece {
      std::vector<int> surfaceVertices;
      QORPolyVertex *start, *end;
    };
    std::vector<Piece> pieces{{{}, edge->GetStartVertex(), edge->GetEndVertex()}};
    for (const int row : QORPolyCurveVertexIterator(*line)) {
      const int surfaceVertex = line->GetSurfaceVertex(row);
      pieces.back().surfaceVertices.push_back(surfaceVertex);
      QORPolyCell* const cell = GetCellUnder(*face, surfaceVertex);
      // The two ends of the line already bound the edge, so only a vertex of the body between them
      // starts a new piece.
      if (row == line->GetFirstVertex() || row == line->GetLastVertex() || !cell || !cell->CastToVertex())
        continue;
      pieces.back().end = cell->CastToVertex();
      pieces.push_back({{surfaceVertex}, cell->CastToVertex(), edge->GetEndVertex()});
    }
    if (pieces.size() == 1) continue;
    if (line->IsClosed()) {  // without a vertex at its start, where no piece may end
      // The first piece continues the last one across the start, so pieces A, B, C become B and
      // C+A. With a single splitting vertex one piece is left, which starts and ends there.
      std::ranges::copy(pieces.front().surfaceVertices, std::back_inserter(pieces.back().surfaceVertices));
      pieces.back().end = pieces.front().end;
      pieces.erase(pieces.begin());
    }
    // The pieces hold copies of the vertex numbers, so the line is no longer needed once its edge
    // is gone.
    body.DeleteEdge(edge);
    for (const Piece& piece : pieces) {
      const auto part =
          zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetSurface()));
      for (const int vertex : piece.surfaceVertices) part->AppendSurfaceVertex(vertex);
      body.MakeFaceEdge(face, piece.start, piece.end, part.get());
    }
  }
}

// Returns -1 when the body has no bars. A length of 0 is a valid result and tells that the two
// ends of a bar coincide.
double QORPolyBodyToBRep::GetMinLengthBarInBody(const QORPolyBody& body) {
  QORPolyBodyBarGraph graph(body.GetNbFaces(), 1);
  QORPolyBodyBarGraphBuilder().Run(body, nullptr, nullptr, graph);
  double least = -1;
  for (const int bar : QORPolyBarGraphBarIterator(graph)) {
    const double length = (graph.GetPosition(graph.Node1(bar)) - graph.GetPosition(graph.Node0(bar))).Norm();
    if (least < 0 || length < least) least = length;
  }
  return least;
}

// Writes the triangle and its surroundings to a file. A ring adds all triangles that share at
// least a corner with those so far; 0 rings give the triangle alone. Nothing is written when a
// triangle cannot be read.
void QORPolyBodyToBRep::StreamTriangleVicinity(const QORUnicodeString& fileName, QORIPolyMesh& mesh,
                                               const int& triangle, const int& nbRings) {
  QORSetOfInt triangles;
  triangles.Insert(triangle);
  QORRawCollint around;
  unsigned next = 0;
  for (int ring = 0; ring < nbRings && next < triangles.Size(); ++ring)
    for (const unsigned end = triangles.Size(); next < end; ++next) {
      int corners[3];
      if (FAILED(mesh.GetTriangle(triangles[next], corners))) return;
      for (const int corner : corners) {
        mesh.GetTriangleNeighborsOfVertex(corner, around);
        for (const int neighbour : around) triangles.Insert(neighbour);
      }
    }
  const auto part = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(&mesh));
  for (const int member : triangles) part->AddParentTriangle(member);
  const auto body = QORPolyBody::New();
  body->MakeFace(part.get());
  QORPolyStreamPolyBody(fileName.ToString(), *body);
}
