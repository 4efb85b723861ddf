// Closes the gap between the two copies of each free edge with a strip of triangles.

#include "PolyExceptionHR.h"
#include "PolyIsBorder.h"
#include "QORPolyBodyOffsetThicknessImpl.h"
#include "QORPolyCellQueries.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshNormalComputer.h"

using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

zul::SharedPtr<QORPolySurfaceVertexLine> MakeLine(QORIPolySurface* surface, std::span<const int> vertices) {
  const auto line = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(surface));
  for (const int vertex : vertices) ThrowIfFailed(line->AppendSurfaceVertex(vertex));
  return line;
}

/// The only triangle on the bar that starts at this vertex of the line; 0 when there is not exactly one.
int GetTriangleOnBar(const QORIPolySurfaceVertexLine& line, int vertex) {
  int first = 0, second = 0;
  const HRESULT result = line.GetSurface()->CastToTriMesh()->GetTriangleNeighborsOfBar(
      line.GetSurfaceVertex(vertex), line.GetSurfaceVertex(line.GetNextVertex(vertex)), first, second);
  return SUCCEEDED(result) && !second ? first : 0;
}

}  // namespace

// Runs after the displacement, since the strips are built on the moved positions. An edge that is
// free in the first sheet has to be free in its copy too, or the run ends with E_FAIL.
void QORPolyBodyOffsetThicknessImpl::BuildBorderFaces() {
  // Cap edges are appended to the body while the strips are built, so this count has to be taken
  // first to tell them from the edges of the sheets.
  const int nbSheetEdges = _moving->GetNbEdges();
  for (const Pair<QORPolyEdge>& edges : _edgePairs) {
    Pair<QORPolyFace> faces;
    Pair<QORIPolyCurve> curves;
    if (!Poly::IsBorder(edges[0], &faces[0], &curves[0])) continue;
    if (!Poly::IsBorder(edges[1], &faces[1], &curves[1])) ThrowExceptionHR(E_FAIL);
    BuildBorderFace(edges, faces, curves);
  }
  // Smoothing waits for the last strip, because a cap edge gets its second use only when the
  // neighbouring free edge has been handled.
  for (const QORPolyEdge* const cap : _moving->GetEdges().subspan(nbSheetEdges)) SmoothCapEdgeNormals(*cap);
}

// Returns 1 if the triangle on the first bar runs along the line, -1 if it runs against it. With
// corners 7, 4, 9 and a line from 9 to 7, start is 2, and the corner after it, at (2 + 1) % 3 = 0,
// is 7, which gives 1.
int QORPolyBodyOffsetThicknessImpl::GetBorderOrientation(const QORIPolySurfaceVertexLine& line) {
  const int first = line.GetFirstVertex();
  int corners[3];
  if (FAILED(line.GetSurface()->CastToTriMesh()->GetTriangle(GetTriangleOnBar(line, first), corners)))
    return 0;
  const auto start = std::find(corners, corners + 3, line.GetSurfaceVertex(first)) - corners;
  return corners[(start + 1) % 3] == line.GetSurfaceVertex(line.GetNextVertex(first)) ? 1 : -1;
}

void QORPolyBodyOffsetThicknessImpl::BuildBorderFace(const Pair<QORPolyEdge>& edges,
                                                     const Pair<QORPolyFace>& faces,
                                                     const Pair<QORIPolyCurve>& curves) {
  const Pair<QORPolyVertex> starts{edges[0]->GetStartVertex(), edges[1]->GetStartVertex()};
  const Pair<QORPolyVertex> ends{edges[0]->GetEndVertex(), edges[1]->GetEndVertex()};
  const QORIPolySurfaceVertexLine& line = GetLine(curves[0]);
  if (!starts[0] || !ends[0] || line.IsClosed()) ThrowExceptionHR(E_FAIL);
  BorderFace border{
      nullptr, _workCells.at(edges[0])->CastToEdge(), &GetWorkFace(faces[0]), GetBorderOrientation(line), {}};
  if (border.orientation == 0) return;

  const auto mesh =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, true));
  std::array<std::vector<int>, 2> sides;
  std::array<std::vector<QORMathPoint>, 2> points;
  // The line of the first sheet supplies the vertex numbers for both, which works because the
  // sheets are copies of one work face. Entry i of either side is the same place on the edge.
  for (const int vertex : QORPolyCurveVertexIterator(line))
    for (int sheet = 0; sheet < 2; ++sheet) {
      points[sheet].push_back(GetPosition(*faces[sheet], line.GetSurfaceVertex(vertex)));
      ThrowIfFailed(mesh->AddVertex(points[sheet].back(), sides[sheet].emplace_back()));
    }

  const QORPolyExactArithmetic exact(QORPolyExactArithmetic::Floating);
  const auto addTriangle = [&](int a, int b, int c) {
    int triangle;
    // For orientation 1 the first sheet runs from a to c, so the strip has to run from c to a, and
    // from b to d at the turned second sheet. The swap does the same for a line that runs against
    // its triangles.
    if (border.orientation < 0) std::swap(b, c);
    ThrowIfFailed(mesh->AddTriangle(a, b, c, triangle));
  };
  QORPolyCurveVertexIterator vertex(line), workVertex(*Poly::GetCurve(border.workEdge));
  for (std::size_t i = 0; i + 1 < sides[0].size(); ++i, ++vertex, ++workVertex) {
    const int a = sides[0][i], b = sides[1][i], c = sides[0][i + 1], d = sides[1][i + 1];
    // The quad may be twisted, and the sign decides between the diagonals from a to d and from b
    // to c. Multiplied by the orientation, it picks the same diagonal whichever way the line runs.
    // A flat quad gives 0 and is cut from b to c.
    const bool isCutFromFirstSheet =
        border.orientation *
            exact.Orientation3D(points[0][i], points[1][i], points[0][i + 1], points[1][i + 1]) >
        0;
    if (isCutFromFirstSheet)
      addTriangle(a, b, d), addTriangle(a, d, c);
    else
      addTriangle(a, b, c), addTriangle(c, b, d);
    border.quads.push_back({*workVertex, GetTriangleOnBar(line, *vertex), isCutFromFirstSheet});
    if (_observer && !border.quads.back().triangle) ThrowExceptionHR(E_FAIL);
  }
  ThrowIfFailed(QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh));

  border.face = _moving->MakeFace(mesh.get());
  AddCapEdge(starts, *border.face, {sides[0].front(), sides[1].front()});
  AddCapEdge(ends, *border.face, {sides[0].back(), sides[1].back()});
  for (int sheet = 0; sheet < 2; ++sheet)
    ThrowIfFailed(_moving->FaceAddEdge(border.face, edges[sheet], MakeLine(mesh.get(), sides[sheet]).get()));
  _borderFaces.push_back(std::move(border));
}

// The vertex of the first sheet is the key of a cap. The first strip to arrive there makes the
// edge, and later ones join it as further uses, which ties neighbouring strips together.
void QORPolyBodyOffsetThicknessImpl::AddCapEdge(const Pair<QORPolyVertex>& vertices, QORPolyFace& face,
                                                const std::array<int, 2>& ends) {
  const auto line = MakeLine(face.GetSurface(), ends);
  // A reference into the map, so that the edge assigned below is found by the next strip.
  QORPolyEdge*& cap = _capEdges[vertices[0]];
  if (cap)
    ThrowIfFailed(_moving->FaceAddEdge(&face, cap, line.get()));
  else if (!(cap = _moving->MakeFaceEdge(&face, vertices[0], vertices[1], line.get())))
    ThrowExceptionHR(E_FAIL);
}

void QORPolyBodyOffsetThicknessImpl::SmoothCapEdgeNormals(const QORPolyEdge& edge) {
  constexpr double SmoothAngle = 0.0087;  // half a degree
  const auto uses = edge.GetUses();
  if (uses.size() < 2) return;
  // Each line of a cap goes from the first sheet to the second, so the same line vertex is the
  // same place in all uses.
  for (const int vertex : QORPolyCurveVertexIterator(*uses[0].curve)) {
    QORMathVector normals[2];
    for (int i = 0; i < 2; ++i)
      uses[i].face->GetMesh()->GetVertexNormalLayer()->Get(
          GetLine(uses[i].curve.get()).GetSurfaceVertex(vertex), normals[i]);
    if (normals[0].GetAngleTo(normals[1]) >= SmoothAngle) continue;
    for (const QORPolyEdge::Use& use : uses)
      use.face->GetMesh()->GetVertexNormalLayer()->Set(GetLine(use.curve.get()).GetSurfaceVertex(vertex),
                                                       normals[0]);
  }
}
