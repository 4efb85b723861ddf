/*
 * Refines the triangles of a body, cutting each side into 2^level segments, and lets a computer
 * place the new points. The body is checked, made editable and put under a checkpoint before
 * anything is cut. Each face then cuts its edge bars, its remaining bars and last its triangles,
 * while one Progress carries the state of the computer and the new edge points from face to face.
 * When all faces are done, the edge points are brought together and the geometry is returned to
 * its former kind.
 */
#include "QORPolyBodyLoopSubdivisionImpl.h"

#include <algorithm>
#include <deque>
#include <utility>
#include <vector>

#include "PolyRemeshingTriangleGrid.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMeshCheckpoint.h"
#include "QORPolySurfaceVertexLine.h"

using namespace Poly::Remeshing;

namespace {

/// The bars of a curve, as pairs of its vertices.
std::vector<std::pair<int, int>> ListBars(const QORIPolyCurve& curve) {
  // For vertices 1, 2, 3 this gives (1, 2) and (2, 3), and on a closed curve also (3, 1). The list
  // is complete before it is used, so callers may insert vertices into the curve while they go
  // through it.
  std::vector<std::pair<int, int>> bars;
  for (const int vertex : QORPolyCurveVertexIterator(curve)) {
    const int next = curve.GetNextVertex(vertex);
    if (next != 0 || curve.IsClosed()) bars.emplace_back(vertex, next != 0 ? next : curve.GetFirstVertex());
  }
  return bars;
}

/// Faces are refined one after the other, and fit together again only when all are: so all is checked first.
HRESULT CheckBody(const QORPolyBody& body) {
  for (const QORPolyFace* const face : body.GetFaces())
    if (!face->GetMesh()) return E_FAIL;
  QORRawCollint triangles;
  for (const QORPolyEdge* const edge : body.GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses()) {
      // A use without a face has no mesh to be cut, so its curve may be of another kind.
      if (!use.face) continue;
      const QORPolySurfaceVertexLine* const line = QORPolySurfaceVertexLine::Cast(use.curve.get());
      if (!line) return E_FAIL;
      for (const auto& [a, b] : ListBars(*line)) {
        use.face->GetMesh()->GetTriangleNeighborsOfBar(line->GetSurfaceVertex(a), line->GetSurfaceVertex(b),
                                                       triangles);
        // A bar of an edge needs exactly one triangle beside it in this face. None means that the
        // curve does not follow the mesh, two that the edge runs through the inside of the face.
        if (triangles.Size() != 1) return S_FALSE;
      }
    }
  return S_OK;
}

/// Takes back what has been refined, unless that is kept. The way back asks for no memory.
class BodyCheckpoint {
 public:
  explicit BodyCheckpoint(const QORPolyBody& body) {
    for (const QORPolyEdge* const edge : body.GetEdges())
      for (const QORPolyEdge::Use& use : edge->GetUses())
        if (QORPolySurfaceVertexLine* const line = QORPolySurfaceVertexLine::Cast(use.curve.get())) {
          // The way back tells new vertices from old by number alone: those above the highest
          // number seen here are removed.
          int highest = 0;
          for (const int vertex : QORPolyCurveVertexIterator(*line)) highest = std::max(highest, vertex);
          _lines.emplace_back(line, highest);
        }
    for (const QORPolyFace* const face : body.GetFaces())
      _meshes.emplace_back(*face->GetMesh(), /*mayBeRenumbered=*/false);
  }
  ~BodyCheckpoint() {
    // Run calls Keep on every path that returns after the checkpoint is made, so this undoing is
    // for an exception that leaves Run halfway.
    if (_isKept) return;
    for (const auto& [line, highest] : _lines)
      for (int vertex = line->GetFirstVertex(), next; vertex != 0; vertex = next) {
        // The next vertex is read first, because the current one may be gone afterwards.
        next = line->GetNextVertex(vertex);
        if (vertex > highest) line->RemoveVertex(vertex);
      }
  }
  BodyCheckpoint(const BodyCheckpoint&) = delete;
  BodyCheckpoint& operator=(const BodyCheckpoint&) = delete;

  void Keep() {
    _isKept = true;
    for (QORPolyMeshCheckpoint& mesh : _meshes) mesh.Keep();
  }

 private:
  bool _isKept = false;
  std::vector<std::pair<QORPolySurfaceVertexLine*, int>> _lines;  ///< each with its highest number
  std::deque<QORPolyMeshCheckpoint> _meshes;
};

/// What the faces of one run have in common.
struct Progress {
  /// Turns to plain interpolation at the first answer that is not S_OK.
  template <class Compute>
  void Ask(const Compute& compute) {
    // The call that fails is repeated with the plain computer, so its point still gets data. If
    // the third call answers S_FALSE, the third and all later ones are plain, in the other faces
    // too, and S_FALSE stays in the result.
    if (result == S_OK) result = compute(computer);
    if (result != S_OK) compute(plain);
  }

  QORPolyBodyLoopSubdivisionImpl::Computer& computer;
  QORPolyBodyLoopSubdivisionImpl::Computer plain = {};
  HRESULT result = S_OK;
  std::vector<std::pair<QORPolyEdge*, int>> edgeVertices = {};  ///< the new ones
};

}  // namespace

class QORPolyBodyLoopSubdivisionImpl::FaceSubdivider {
 public:
  // The grid keeps a callback that holds this object's address, so the object must stay where it
  // was built.
  FaceSubdivider(QORPolyFace& face, int nbSegments, Progress& progress)
      : _face(face),
        _mesh(*face.GetMesh()),
        _progress(progress),
        _positions(_mesh.GetVertexPositionLayer()),
        _normals(_mesh.GetVertexNormalLayer()),
        _uvs(_mesh.GetVertexUVLayer()),
        _texture(_mesh.GetVertexTextureCoordLayer()),
        _grid(_mesh, nbSegments, [this](int a, int b, double t) { return MakeInnerVertex(a, b, t); }) {}

  HRESULT Run() {
    // Listed before the first cut, as cutting adds triangles that must not be refined again.
    const std::vector<int> triangles = ListTriangles(_mesh);
    for (QORPolyEdge* const edge : _face.GetEdges())
      for (const QORPolyEdge::Use& use : edge->GetUses())
        if (use.face == &_face)
          CutEdge(*edge, *QORPolySurfaceVertexLine::Cast(use.curve.get()), &use == edge->GetUses().data());
    // The bars of the edges have been cut by now. They had to come first, because only CutEdge
    // also enters the new points in the curves.
    for (const int triangle : triangles) _grid.CutBars(triangle);
    HRESULT result = S_OK;
    for (const int triangle : triangles)
      result = FirstFailure(result, _grid.CutTriangle(triangle, TriangleGrid::AlongFirstSide));
    return result;
  }

 private:
  /// It starts out on the straight way, where it stays if the computer does not place it.
  int AddVertex(int a, int b, double t) {
    const QORMathPoint start = PositionOf(_mesh, a);
    int vertex = 0;
    _mesh.AddVertex(start + (PositionOf(_mesh, b) - start) * t, vertex);
    return vertex;
  }

  /// Passes the same arguments to each operation of the computer, with the layer of its kind.
  template <class... Place>
  void ComputeData(Place... place) {
    // The number of arguments picks the overload: four place values for a point inside the face,
    // eight, with the edge, for a point on an edge.
    _progress.Ask(
        [&](Computer& computer) { return computer.ComputePosition(place..., &_face, *_positions); });
    if (_normals)
      _progress.Ask([&](Computer& computer) { return computer.ComputeNormal(place..., &_face, *_normals); });
    if (_uvs) _progress.Ask([&](Computer& computer) { return computer.ComputeUV(place..., &_face, *_uvs); });
    if (_texture)
      _progress.Ask([&](Computer& computer) { return computer.ComputeTexture(place..., &_face, *_texture); });
  }

  int MakeInnerVertex(int a, int b, double t) {
    const int vertex = AddVertex(a, b, t);
    ComputeData(a, vertex, b, t);
    return vertex;
  }

  void CutEdge(QORPolyEdge& edge, QORPolySurfaceVertexLine& line, bool isFirstUse) {
    for (const std::pair<int, int>& bar : ListBars(line))
      _grid.CutBar(
          line.GetSurfaceVertex(bar.first), line.GetSurfaceVertex(bar.second), [&](int a, int b, double t) {
            const int vertex = AddVertex(a, b, t);
            // Each point goes directly before the end of its bar, so the points of a bar must
            // arrive in order from its start. The closing bar (3, 1) of a closed curve passes 0
            // instead, as a place before vertex 1 would be at the wrong end.
            const int onCurve =
                line.InsertSurfaceVertex(vertex, bar.second == line.GetFirstVertex() ? 0 : bar.second);
            ComputeData(bar.first, onCurve, bar.second, a, vertex, b, t, &edge);
            // One entry per point is enough, though each face at the edge makes its own vertex for
            // it.
            if (isFirstUse) _progress.edgeVertices.emplace_back(&edge, onCurve);
            return vertex;
          });
  }

  QORPolyFace& _face;
  QORIPolyMesh& _mesh;
  Progress& _progress;
  zul::SharedPtr<QORIPolySurfaceVertexPositionLayer> _positions;
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> _normals;  ///< this and the next two may be null
  zul::SharedPtr<QORIPolySurfaceVertexUVLayer> _uvs;
  zul::SharedPtr<QORIPolySurfaceVertexTextureCoordLayer> _texture;
  TriangleGrid _grid;
};

// A negative level becomes 1, while 0 stays and leaves one segment per side. Without a computer a
// default one is made.
QORPolyBodyLoopSubdivisionImpl::QORPolyBodyLoopSubdivisionImpl(int level, Computer* computer)
    : _level(level < 0 ? 1 : level),
      _computer(computer ? zul::SharedPtr<Computer>(computer) : zul::MakeShared<Computer>()) {}

HRESULT QORPolyBodyLoopSubdivisionImpl::Run(QORPolyBody& body) {
  // Both checks come before the first change, so a body that is turned down here is left as it
  // was.
  if (const HRESULT result = CheckGrowth(Poly::GetNbFacets(body), _level); FAILED(result)) return result;
  if (const HRESULT result = CheckBody(body); result != S_OK) return result;
  Poly::SubstitutedFaces wereFrozen;
  HRESULT result = Poly::SubstituteWithEditableGeometry(body, &wereFrozen);
  if (FAILED(result)) return result;

  BodyCheckpoint checkpoint(body);
  Progress progress{*_computer};
  for (QORPolyFace* const face : body.GetFaces()) {
    // Remembered from before the face, so that a computer which gives up inside it still gets the
    // End that belongs to its Begin.
    const bool isAsked = progress.result == S_OK;
    if (isAsked) _computer->BeginFaceSubdivision(face);
    // The remaining faces are refined even after a failure, since neighbours fit only if both
    // sides of an edge are cut.
    result = FirstFailure(result, FaceSubdivider(*face, 1 << _level, progress).Run());
    if (isAsked) _computer->EndFaceSubdivision(face);
  }
  // A computer may have put one point of an edge in two places; that of the first face holds.
  for (const auto& [edge, vertex] : progress.edgeVertices)
    if (QORMathPoint position; SUCCEEDED(Poly::GetCurve(edge)->GetVertexPosition(vertex, position)))
      result = FirstFailure(result, Poly::MovePoint(edge, vertex, position));
  checkpoint.Keep();
  result = FirstFailure(result, Poly::SubstituteWithNonEditableGeometry(body, wereFrozen));
  // A failure of the geometry goes before the answer of the computer. A result other than S_OK can
  // thus come with a body that is fully refined.
  return FAILED(result) ? result : progress.result;
}
