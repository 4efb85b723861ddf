#include "QORPolyCellMerger.h"

#include <algorithm>

#include "PolyInterfaceEdge.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORZULOutput.h"

namespace {

/// Two edges that meet at a vertex, as one chain of points that each of the two faces has as well.
struct EdgeChain {
  QORPolyEdge* edges[2];
  QORPolyVertex* ends[2];
  QORPolyFace* faces[2];
  int sides[2];
  std::vector<int> points[2];  ///< surface vertices, on each face
  std::size_t middle = 0;      ///< where the common vertex stands

  /// False when the surroundings of the vertex are not that simple.
  bool Build(QORPolyVertex& vertex) {
    const auto around = vertex.GetEdges();
    if (around.size() != 2 || around[0] == around[1] || vertex.GetPointUses().size() != 2) return false;
    for (int i = 0; i < 2; ++i) {
      edges[i] = around[i];
      ends[i] = edges[i]->GetStartVertex() == &vertex ? edges[i]->GetEndVertex() : edges[i]->GetStartVertex();
      if (!Poly::InterfaceEdge(edges[i]).hasTwoFaces) return false;
    }
    // All that the edits need is asked beforehand, so that none of them fails halfway.
    const auto onVertex = vertex.GetPointUses();
    const Poly::InterfaceEdge between(edges[0]);
    if (std::minmax(onVertex[0].face, onVertex[1].face) != std::minmax(between.face1, between.face2))
      return false;
    for (int k = 0; k < 2; ++k) {
      const QORPolyEdge::Use& use = edges[0]->GetUses()[k];
      faces[k] = use.face, sides[k] = use.side;
      if (!Append(use, vertex, true, points[k])) return false;
      middle = points[k].size() - 1;
      // The line that goes on from there on the same surface vertex.
      const auto uses = edges[1]->GetUses();
      std::vector<int> rest[2];
      for (int other = 0; other < 2; ++other)
        if (uses[other].face != use.face || !Append(uses[other], vertex, false, rest[other]))
          rest[other].clear();
      const int next = !rest[0].empty() && rest[0][0] == points[k].back() ? 0 : 1;
      if (rest[next].empty() || rest[next][0] != points[k].back()) return false;
      points[k].insert(points[k].end(), rest[next].begin() + 1, rest[next].end());
    }
    return points[0].size() == points[1].size();
  }

 private:
  /// The use's surface vertices, towards the vertex or away from it.
  static bool Append(const QORPolyEdge::Use& use, const QORPolyVertex& vertex, bool towards,
                     std::vector<int>& list) {
    const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
    if (!line || !use.face || !use.face->GetMesh()) return false;
    for (const int row : QORPolyCurveVertexIterator(*line)) list.push_back(line->GetSurfaceVertex(row));
    const bool starts = IsAt(use, list.front(), vertex);
    if (starts == towards) std::reverse(list.begin(), list.end());
    return list.size() >= 2 && IsAt(use, towards ? list.back() : list.front(), vertex);
  }
  static bool IsAt(const QORPolyEdge::Use& use, int surfaceVertex, const QORPolyVertex& vertex) {
    QORPolyCell* cell;
    int number;
    return SUCCEEDED(use.face->GetSurfaceVertexCellLayer()->GetCell(surfaceVertex, cell, number)) &&
           cell == &vertex;
  }
};

/// Whether a border vertex of a mesh can go over to a neighbour on the border, so that no triangle turns over
/// and the border goes on to its other neighbour.
bool CanMove(const QORIPolyMesh& mesh, int vertex, int to) {
  QORRawCollint triangles;
  mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
  QORMathPoint target;
  mesh.GetVertexPosition(to, target);
  int apex = 0;  // of the triangle that vanishes
  std::vector<int> others;
  for (const int triangle : triangles) {
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    if (std::ranges::count(corners, to)) {
      apex = corners[0] + corners[1] + corners[2] - vertex - to;
      continue;
    }
    std::rotate(corners, std::find(corners, corners + 3, vertex), corners + 3);
    QORMathPoint p[3];
    for (int i = 0; i < 3; ++i) mesh.GetVertexPosition(corners[i], p[i]);
    if (!(((p[1] - p[0]) ^ (p[2] - p[0])) * ((p[1] - target) ^ (p[2] - target)) > 0)) return false;
    others.insert(others.end(), corners + 1, corners + 3);
  }

  int first, second;
  if (others.empty()) return SUCCEEDED(mesh.GetTriangleNeighborsOfBar(to, apex, first, second)) && second;
  return std::ranges::none_of(others, [&](int other) {  // a bar that is there already would come twice
    return other != apex && SUCCEEDED(mesh.GetTriangleNeighborsOfBar(to, other, first, second)) && first;
  });
}

/// The neighbour in the chain to which its middle point can go on both faces, or the middle itself.
std::size_t FindTarget(const EdgeChain& chain) {
  const std::size_t middle = chain.middle;
  QORMathPoint before, at, after;
  const QORIPolyMesh& mesh = *chain.faces[0]->GetMesh();
  mesh.GetVertexPosition(chain.points[0][middle - 1], before);
  mesh.GetVertexPosition(chain.points[0][middle], at);
  mesh.GetVertexPosition(chain.points[0][middle + 1], after);
  const QORMathVector in = (at - before).Normalized(), out = (after - at).Normalized();
  if (!(in * out > 0 && (in ^ out).Norm() < 0.01)) return middle;
  for (const std::size_t target : {middle + 1, middle - 1})
    if (CanMove(*chain.faces[0]->GetMesh(), chain.points[0][middle], chain.points[0][target]) &&
        CanMove(*chain.faces[1]->GetMesh(), chain.points[1][middle], chain.points[1][target]))
      return target;
  return middle;
}

/// Takes the middle point of the chain out of both meshes, which are editable and have no cell on it.
HRESULT Straighten(EdgeChain& chain, std::size_t target) {
  for (int k = 0; k < 2; ++k) {
    QORIPolyMesh& mesh = *chain.faces[k]->GetMesh();
    const int gone = chain.points[k][chain.middle];
    if (const HRESULT result = mesh.MergeVertices(chain.points[k][target], gone); FAILED(result))
      return result;
    mesh.RemoveVertex(gone);
    chain.points[k].erase(chain.points[k].begin() + chain.middle);
  }
  return S_OK;
}

/// Remembers the first edit that fails, and warns of it.
struct Edits {
  HRESULT result = S_OK;

  bool Do(HRESULT code, const char* call, int line = __builtin_LINE()) {
    if (FAILED(code))
      QORZULOutput::GetOut() << "WARNING: failure of " << call
                             << " in Poly::MergeEdges at QORPolyCellMerger:" << line << std::endl;
    result = FirstFailure(result, code);
    return SUCCEEDED(code);
  }
};

HRESULT RemoveCells(QORPolyBody& body, EdgeChain& chain, QORPolyVertex* vertex) {
  const auto [face1, face2] = chain.faces;
  auto& [edgeA, edgeB] = chain.edges;
  Edits edits;
  const bool isDone = edits.Do(body.FaceRemoveEdge(face1, edgeA, nullptr),
                               "iPolyBody.FaceRemoveEdge(*face1, *edgeA, *edgeAData.curve1)") &&
                      edits.Do(body.FaceRemoveEdge(face1, edgeB, nullptr),
                               "iPolyBody.FaceRemoveEdge(*face1, *edgeB, *edgeBData.curve1)") &&
                      edits.Do(body.FaceRemoveVertex(face1, vertex, nullptr),
                               "iPolyBody.FaceRemoveVertex(*face1, *iSplittingVertex, *point1)") &&
                      edits.Do(body.DeleteFaceEdge(face2, edgeA, nullptr),
                               "iPolyBody.DeleteFaceEdge(*face2, edgeA, *edgeAData.curve2)") &&
                      edits.Do(body.DeleteFaceEdge(face2, edgeB, nullptr),
                               "iPolyBody.DeleteFaceEdge(*face2, edgeB, *edgeBData.curve2)") &&
                      edits.Do(body.DeleteFaceVertex(face2, vertex, nullptr),
                               "iPolyBody.DeleteFaceVertex(*face2, iSplittingVertex, *point2)");
  return isDone ? S_OK : edits.result;
}

HRESULT MakeEdge(QORPolyBody& body, const EdgeChain& chain) {
  zul::SharedPtr<QORPolySurfaceVertexLine> lines[2];
  for (int k = 0; k < 2; ++k) {
    lines[k] = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(
        QORPolySurfaceVertexLine::New(chain.faces[k]->GetSurface()));
    for (const int point : chain.points[k]) lines[k]->AppendSurfaceVertex(point);
  }
  QORPolyEdge* const edge =
      body.MakeFaceEdge(chain.faces[0], chain.ends[0], chain.ends[1], lines[0].get(), chain.sides[0]);
  if (!edge) return E_FAIL;
  Edits edits;
  edits.Do(body.FaceAddEdge(chain.faces[1], edge, lines[1].get(), chain.sides[1]),
           "iPolyBody.FaceAddEdge(*face2, *edge, *curve2)");
  return edits.result;
}

}  // namespace

HRESULT Poly::MergeEdges(QORPolyBody& body, QORPolyVertex* vertex) {
  EdgeChain chain;
  if (!vertex || vertex->GetBody() != &body || !chain.Build(*vertex)) return S_FALSE;
  const std::size_t target = FindTarget(chain);
  const bool isStraight = target != chain.middle;
  if (isStraight)
    for (QORPolyFace* const face : chain.faces)
      if (const HRESULT result = SubstituteWithEditableGeometry(body, *face); FAILED(result)) return result;

  // The cells go first: a mesh keeps the vertices that they lie on.
  HRESULT result = RemoveCells(body, chain, vertex);
  if (SUCCEEDED(result) && isStraight) result = Straighten(chain, target);
  return SUCCEEDED(result) ? MakeEdge(body, chain) : result;
}

HRESULT Poly::MergeFaces(QORPolyBody& body, QORPolyEdge* edge) {
  InterfaceEdge sides(edge);
  return sides.hasTwoFaces ? MergeFaces(body, *sides.face1, sides.face2) : E_INVALIDARG;
}

HRESULT Poly::MergeFacesObsolete(QORPolyBody& body, QORPolyFace& face, QORPolyFace*& merged) {
  return merged ? MergeFaces(body, face, merged, /*mayLieApart=*/true) : S_FALSE;
}
