#include "QORPolyCellMerger.h"

#include <algorithm>

#include "PolyInterfaceEdge.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORTolerance.h"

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

/// Whether a border vertex of a mesh can go over to a neighbour on the border without a change of the shape.
bool CanMove(const QORIPolyMesh& mesh, int vertex, int to) {
  QORRawCollint triangles;
  mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
  QORMathPoint from, target;
  mesh.GetVertexPosition(vertex, from), mesh.GetVertexPosition(to, target);
  QORMathVector normal;
  for (const int triangle : triangles) {
    QORMathPoint a, b, c;
    mesh.GetTrianglePoints(triangle, a, b, c);
    normal += (b - a) ^ (c - a);
  }
  normal.Normalize();
  for (const int triangle : triangles) {
    int corners[3];
    QORMathPoint points[3];
    mesh.GetTriangle(triangle, corners);
    bool vanishes = false;
    for (int i = 0; i < 3; ++i) {
      mesh.GetVertexPosition(corners[i], points[i]);
      if (std::abs((points[i] - from) * normal) > QORGetDefaultTolerance().GetLengthEpsilon()) return false;
      vanishes |= corners[i] == to;
      if (corners[i] == vertex) points[i] = target;
    }
    if (!vanishes && !(((points[1] - points[0]) ^ (points[2] - points[0])) * normal > 0)) return false;
  }
  return true;
}

/// The neighbour in the chain to which its middle point can go on both faces, or the middle itself.
std::size_t FindTarget(const EdgeChain& chain) {
  const std::size_t middle = chain.middle;
  QORMathPoint before, at, after;
  const QORIPolyMesh& mesh = *chain.faces[0]->GetMesh();
  mesh.GetVertexPosition(chain.points[0][middle - 1], before);
  mesh.GetVertexPosition(chain.points[0][middle], at);
  mesh.GetVertexPosition(chain.points[0][middle + 1], after);
  const QORMathVector onwards = after - before;
  const double offset = ((at - before) ^ onwards.Normalized()).Norm();
  if (!((at - before) * (after - at) > 0) || offset > QORGetDefaultTolerance().GetLengthEpsilon())
    return middle;
  for (const std::size_t target : {middle + 1, middle - 1})
    if (CanMove(*chain.faces[0]->GetMesh(), chain.points[0][middle], chain.points[0][target]) &&
        CanMove(*chain.faces[1]->GetMesh(), chain.points[1][middle], chain.points[1][target]))
      return target;
  return middle;
}

}  // namespace

HRESULT Poly::MergeEdges(QORPolyBody& body, QORPolyVertex* vertex) {
  EdgeChain chain;
  if (!vertex || vertex->GetBody() != &body || !chain.Build(*vertex)) return S_FALSE;

  const std::size_t target = FindTarget(chain);
  if (target != chain.middle)
    for (QORPolyFace* const face : chain.faces)
      if (const HRESULT result = SubstituteWithEditableGeometry(body, *face); FAILED(result)) return result;

  // The cells go first: a mesh keeps the vertices that they lie on.
  for (QORPolyEdge* edge : chain.edges) body.DeleteEdge(edge);
  body.DeleteVertex(vertex);
  if (target != chain.middle)
    for (int k = 0; k < 2; ++k) {
      QORIPolyMesh& mesh = *chain.faces[k]->GetMesh();
      const int gone = chain.points[k][chain.middle];
      mesh.MergeVertices(chain.points[k][target], gone);
      mesh.RemoveVertex(gone);
      chain.points[k].erase(chain.points[k].begin() + chain.middle);
    }

  QORPolyEdge* merged = nullptr;
  HRESULT result = S_OK;
  for (int k = 0; k < 2; ++k) {
    const auto line = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(
        QORPolySurfaceVertexLine::New(chain.faces[k]->GetSurface()));
    for (const int point : chain.points[k]) line->AppendSurfaceVertex(point);
    if (merged)
      result = body.FaceAddEdge(chain.faces[k], merged, line.get(), chain.sides[k]);
    else
      merged = body.MakeFaceEdge(chain.faces[k], chain.ends[0], chain.ends[1], line.get());
  }
  return merged ? result : E_FAIL;
}

HRESULT Poly::MergeFaces(QORPolyBody& body, QORPolyEdge* edge) {
  InterfaceEdge sides(edge);
  return sides.hasTwoFaces ? MergeFaces(body, *sides.face1, sides.face2) : E_INVALIDARG;
}

HRESULT Poly::MergeFacesObsolete(QORPolyBody& body, QORPolyFace& face, QORPolyFace*& merged) {
  return merged ? MergeFaces(body, face, merged) : S_FALSE;
}
