/*
 * Gives points of a body a running sum of quadrics and carries that sum along while vertices
 * merge. The constructor starts the observers, then sums up the triangles of the editable faces.
 * Both observers act before a merge takes place: they turn mesh vertices into points with Locate
 * and add the vanishing point's record to the survivor's. Records are found through an index kept
 * per cell, where 0 means none, and Read fills in a missing one from the triangles as they are at
 * that moment.
 */
#include "QORPolyBodyQuadricEngine.h"

#include <algorithm>

#include "PolyTriangleQuadric.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyCellQueries.h"
#include "QORPolyEdgeVertexFacetNeighborhoodIterator.h"
#include "QORPolyVertexFacetNeighborhoodIterator.h"

using Engine = QORPolyBodyQuadricEngine;

namespace {

template <std::size_t N>
void AddTo(std::array<double, N>& sum, const std::array<double, N>& added) {
  for (std::size_t i = 0; i < N; ++i) sum[i] += added[i];
}

// The order of the ends does not matter: 3, 7 and 7, 3 both give 7 * 2^32 + 3, so the triangles on
// both sides of a bar have the same key for it.
std::uint64_t KeyOfBar(int a, int b) {
  return static_cast<std::uint64_t>(std::max(a, b)) << 32 | static_cast<std::uint64_t>(std::min(a, b));
}

}  // namespace

/// Follows the vertices that go inside a face.
class Engine::SurfaceObserver final : public QORIPolyMeshObserver {
 public:
  SurfaceObserver(Engine& engine, const QORPolyFace& face)
      : _engine(engine), _mesh(face.GetMesh()), _places(face.GetSurfaceVertexCellLayer()) {
    _mesh->RegisterObserver(this);
  }
  ~SurfaceObserver() override { _mesh->UnregisterObserver(this); }

  HRESULT PrepareToMergeVertices(int kept, int removed) override {
    ++_engine._version;
    // Only the removed vertex must lie inside the face; the kept one may be on an edge or a body
    // vertex. A removed vertex on an edge is left to CurveObserver.
    if (const QORPolyFace* const face = FindFaceAround(removed))
      _engine.Merge(Locate(*face, kept), Locate(*face, removed));
    return S_OK;
  }
  HRESULT PrepareToRemoveVertex(int vertex) override {
    if (const QORPolyFace* const face = FindFaceAround(vertex)) _engine.Remove(Locate(*face, vertex));
    return S_OK;
  }
  HRESULT ReactToSetVertexPosition(int, const QORMathPoint&) override {
    ++_engine._version;
    return S_OK;
  }

 private:
  /// The face, if it still exists and the vertex lies inside it.
  const QORPolyFace* FindFaceAround(int vertex) const {
    QORPolyCell* cell;
    int number;
    return SUCCEEDED(_places->GetCell(vertex, cell, number)) ? cell->CastToFace() : nullptr;
  }

  Engine& _engine;
  zul::SharedPtr<QORIPolyMesh> _mesh;
  zul::SharedPtr<QORIPolySurfaceVertexCellLayer> _places;
};

/// Follows the vertices that go inside an edge, on one of its lines.
class Engine::CurveObserver final : public QORIPolyCurveObserver {
 public:
  CurveObserver(Engine& engine, const QORPolyFace& face, QORIPolySurfaceVertexLine& line)
      : _engine(engine), _faceTag(face.GetTag()), _line(&line) {
    line.RegisterObserver(this);
  }
  ~CurveObserver() override { _line->UnregisterObserver(this); }

  HRESULT PrepareToMergeVertices(QORIPolyCurve&, int kept, int removed) override {
    // Looked up again by its tag, as the face may have left the body since the observer was made.
    QORPolyCell* const face = _engine._body->FindCell(2, _faceTag);
    if (!face) return S_OK;
    const Point going = Locate(*face->CastToFace(), _line->GetSurfaceVertex(removed));
    if (!going.cell || !going.cell->CastToEdge()) return S_OK;
    _engine.Merge(Locate(*face->CastToFace(), _line->GetSurfaceVertex(kept)), going);
    // SurfaceObserver passes over vertices on an edge, so the record has to be dropped here, once
    // its sum has been handed on.
    _engine.Remove(going);
    return S_OK;
  }

 private:
  Engine& _engine;
  unsigned _faceTag;
  zul::SharedPtr<QORIPolySurfaceVertexLine> _line;
};

Engine::QORPolyBodyQuadricEngine(QORPolyBody& body)
    : _body(&body), _hasNormals(std::ranges::all_of(body.GetFaces(), [](const QORPolyFace* face) {
        return face->GetMesh() && face->GetMesh()->GetVertexNormalLayer();
      })) {
  // One line per edge is enough: the faces around an edge share its records, and a second observer
  // could add the same sum again.
  for (const QORPolyEdge* const edge : body.GetEdges())
    if (const QORPolyFace* const face = Poly::GetAdjacentFace(edge))
      if (auto* const line = QORIPolySurfaceVertexLine::Cast(Poly::GetCurve(edge, face)))
        _curveObservers.push_back(zul::MakeShared<CurveObserver>(*this, *face, *line));

  for (const QORPolyFace* const face : body.GetFaces()) {
    if (!Poly::IsFullyEditable(face->GetSurface())) continue;
    _surfaceObservers.push_back(zul::MakeShared<SurfaceObserver>(*this, *face));
    const QORIPolyMesh& mesh = *face->GetMesh();
    const auto normals = mesh.GetVertexNormalLayer();
    for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
      Quadric quadrics[3];
      if (!Compute(mesh, normals.get(), triangle, quadrics)) continue;
      int corners[3];
      mesh.GetTriangle(triangle, corners);
      for (int i = 0; i < 3; ++i) {
        // The reference stays valid through NewRecord, which lengthens the record vectors but not
        // _indices.
        int& index = IndexOf(Locate(*face, corners[i]));
        if (!index) index = NewRecord();
        AddToRecord(index, quadrics[i]);
      }
    }
  }
}

Engine::~QORPolyBodyQuadricEngine() = default;

Engine::Point Engine::Locate(const QORPolyFace& face, int vertex) {
  Point point;
  face.GetSurfaceVertexCellLayer()->GetCell(vertex, point.cell, point.number);
  // Each face around a body vertex must lead to the same record, so the number is fixed.
  if (point.cell && point.cell->CastToVertex()) point.number = 0;
  return point;
}

int& Engine::IndexOf(const Point& point) {
  std::vector<int>& indices = _indices[point.cell];
  // New places hold 0, so they have no record yet. Growth may move the vector, which ends
  // references from earlier calls for the same cell.
  if (point.number >= static_cast<int>(indices.size())) indices.resize(point.number + 1);
  return indices[point.number];
}

int Engine::NewRecord() {
  _positions.emplace_back();
  if (_hasNormals) _normalParts.resize(_positions.size());
  // The size after growth is one more than the slot, which keeps 0 free.
  return static_cast<int>(_positions.size());
}

Engine::Quadric Engine::GetRecord(int index) const {
  if (!_hasNormals) return {_positions[index - 1]};
  return {_positions[index - 1], _normalParts[index - 1][0], _normalParts[index - 1][1]};
}

void Engine::AddToRecord(int index, const Quadric& quadric) {
  AddTo(_positions[index - 1], quadric.position);
  if (!_hasNormals) return;
  AddTo(_normalParts[index - 1][0], quadric.data);
  AddTo(_normalParts[index - 1][1], quadric.cross);
}

bool Engine::Compute(const QORIPolyMesh& mesh, const QORIPolySurfaceVertexNormalLayer* normals, int triangle,
                     Quadric quadrics[3]) const {
  int v[3], order[3], neighbors[3];
  QORMathPoint points[3];
  mesh.GetTriangle(triangle, v);
  mesh.GetTrianglePoints(triangle, points[0], points[1], points[2]);
  const std::uint64_t keys[] = {KeyOfBar(v[0], v[1]), KeyOfBar(v[1], v[2]), KeyOfBar(v[2], v[0])};
  if (!Poly::OrderTriangleVertices(points, keys, order)) return false;
  const QORMathPoint corners[] = {points[order[0]], points[order[1]], points[order[2]]};
  Quadric& quadric = quadrics[0];
  Poly::ComputeTriangleQuadric(corners, quadric.position.data());
  if (_hasNormals && normals) {
    QORMathVector values[3];
    for (int i = 0; i < 3; ++i) normals->Get(v[order[i]], values[i]);
    Poly::ComputeTriangleQuadric(corners, values, quadric.data.data(), quadric.cross.data());
  }
  quadrics[1] = quadrics[2] = quadric;

  // The planes of a flat sheet would let its border move anywhere within them, so a triangle that stands
  // upright on each side of the border counts as well.
  mesh.GetTriangleNeighborsOfTriangle(triangle, neighbors);
  const QORMathVector normal = (points[1] - points[0]) ^ (points[2] - points[0]);
  for (int i = 0; i < 3; ++i) {
    // A 0 at place i means that the side from corner i to the next one is a border. For i = 2 it
    // runs from corner 2 to corner 0, and corner 1 gets nothing from it.
    if (neighbors[i]) continue;
    const int next = (i + 1) % 3;
    // The normal is not scaled to length 1 but is twice the triangle's area long. With legs 3 and
    // 4 its length is 12, so the upright triangle on the leg of 4 has an area of 24.
    const QORMathPoint upright[] = {points[i], points[next], points[i] + normal};
    for (const int corner : {i, next})
      Poly::ComputeTriangleQuadric(upright, quadrics[corner].position.data());
  }
  return true;
}

void Engine::AddTrianglesAround(const QORPolyFace& face, int vertex, int index) {
  const QORIPolyMesh* const mesh = face.GetMesh();
  if (!mesh) return;
  const auto normals = mesh->GetVertexNormalLayer();
  QORRawCollint triangles;
  mesh->GetTriangleNeighborsOfVertex(vertex, triangles);
  for (const int triangle : triangles) {
    int corners[3];
    mesh->GetTriangle(triangle, corners);
    // Border planes differ from corner to corner, so only the quadric at this vertex's own place
    // is added.
    if (Quadric quadrics[3]; Compute(*mesh, normals.get(), triangle, quadrics))
      AddToRecord(index, quadrics[std::ranges::find(corners, vertex) - corners]);
  }
}

int Engine::Read(const Point& point) {
  // The reference is held to the end, so nothing below may call IndexOf.
  int& index = IndexOf(point);
  if (index) return index;
  index = NewRecord();
  if (!point.cell) return index;
  if (const QORPolyFace* const face = point.cell->CastToFace())
    AddTrianglesAround(*face, point.number, index);
  // A point on an edge or a body vertex appears in the mesh of each face around it, and all their
  // triangles add to the one record.
  for (QORPolyEdgeVertexFacetNeighborhoodIterator around(point.cell->CastToEdge(), point.number);
       !around.End(); ++around)
    AddTrianglesAround(*around.GetFace(), around.GetSurfaceVertex(), index);
  for (QORPolyVertexFacetNeighborhoodIterator around(point.cell->CastToVertex()); !around.End(); ++around)
    AddTrianglesAround(*around.GetFace(), around.GetSurfaceVertex(), index);
  return index;
}

Engine::Quadric Engine::Get(const QORPolyFace& face, int vertex) {
  return GetRecord(Read(Locate(face, vertex)));
}

void Engine::Merge(const Point& kept, const Point& removed) {
  // Held as a copy, since Read may make a record for the survivor and so move the vectors. The
  // removed point's index is left for Remove to clear.
  const Quadric added = GetRecord(Read(removed));
  AddToRecord(Read(kept), added);
}
