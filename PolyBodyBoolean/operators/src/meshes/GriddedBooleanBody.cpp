// "Points" are the vertices of the mesh that the boolean left; "vertices" are those of a new face's own mesh.
// A border bar is one whose triangles do not all belong to one face record.
#include <algorithm>
#include <map>

#include "GriddedBooleanRecords.h"
#include "PolyExceptionHR.h"
#include "PolyMap.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"
#include "TransformNormals.h"

namespace Poly::GriddedBoolean {

namespace {

using PointPair = std::pair<int, int>;

// Puts the smaller point first so that both directions of a bar have one key: 7, 3 and 3, 7 both
// give {3, 7}.
PointPair BarOf(int a, int b) { return {std::min(a, b), std::max(a, b)}; }

// Passes a pointer through and turns null into an E_FAIL exception, so that map lookups and newly
// made cells can be used in one expression.
template <class T>
T* Required(T* made) {
  if (!made) ThrowExceptionHR(E_FAIL);
  return made;
}

// A run of bars with the same faces around it. A closed copied edge repeats its first point at the
// end. The edge stays null until the first face is attached to it, which is how later code tells a
// new edge from a known one.
struct EdgeRecord {
  std::vector<int> points;
  std::vector<int> records;  ///< around it
  QORPolyEdge* edge = nullptr;
};

// Builds the result in three steps that share the tables of edges and vertices. Faces that are not
// modified are copied with their own edges, the remaining borders are traced into edge records,
// and the modified faces are then made from the result's triangles and attached to both kinds of
// edges.
class BodyBuilder {
 public:
  BodyBuilder(const Records& records, QORPolyBodyNaryObserver* observer)
      : _records(records), _observer(observer), _edgesOfFace(records.faces.size()) {}

  zul::SharedPtr<QORPolyBody> Run() {
    const int nbFaces = static_cast<int>(_records.faces.size());
    for (const FaceRecord& record : _records.faces)
      if (!record.isModified && !record.triangles.empty()) CopyFace(record);
    // Comes after all copies: the bars of copied edges are taken by then, and their end vertices
    // count as corners for the tracing.
    TraceBorders();
    for (int place = 0; place < nbFaces; ++place)
      if (_records.faces[place].isModified && !_records.faces[place].triangles.empty()) RebuildFace(place);
    return _body;
  }

 private:
  void CopyFace(const FaceRecord& record);
  void CopyEdge(const FaceRecord& record, QORPolyFace* face, QORPolyEdge* origin,
                const QORIPolySurfaceVertexLine& line, const QORMapOfIntToInt& vertices);
  void TraceBorders();
  bool IsCorner(int point) const;
  void TraceEdge(int start, int second);
  EdgeRecord& AddEdgeRecord(std::vector<int> points);
  void RebuildFace(int place);
  void AttachEdge(QORPolyFace* face, EdgeRecord& edge, const std::vector<int>& vertices, int side);
  QORPolyVertex* AttachVertex(QORPolyFace* face, int point, int vertex);
  QORPolyBodyOperandCell OriginOf(const FaceRecord& record, QORPolyCell* cell) const {
    return {_records.operands[record.operand].body, cell, record.operand, record.isTurned ? -1 : 1};
  }
  // Holds only if neither the first operand nor this one has a transformation and the last copied
  // face kept all its positions, so it has to be asked while that face is still the current one.
  bool ReportsAsUnedited(const FaceRecord& record) const {
    return _observer && !_records.operands[0].transformation &&
           !_records.operands[record.operand].transformation && _isOnGrid;
  }

  const Records& _records;
  QORPolyBodyNaryObserver* _observer;
  zul::SharedPtr<QORPolyBody> _body = QORPolyBody::NewNative(false);
  bool _isOnGrid = false;  ///< the grid has moved no vertex of the face that is being copied
  // Grows while faces are copied and borders traced. A reference into it lasts only until the next
  // record is added; rebuilding a face adds none.
  std::vector<EdgeRecord> _edges;
  std::vector<std::vector<int>> _edgesOfFace;  ///< by face record: places in `_edges`
  Map<PointPair, int> _edgeOfBar;
  // Gives each point one vertex of the body, however many faces and edges meet there.
  Map<int, QORPolyVertex*> _vertexOfPoint;
  std::map<int, std::vector<int>> _borderNeighbours;  ///< of the points on border bars of modified faces
};

zul::SharedPtr<QORPolyMeshImpl> NewMeshLike(const QORIPolyMesh& source) {
  const bool hasNormals = source.GetVertexNormalLayer().get() != nullptr;
  return zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(DoublePrecision, hasNormals));
}

// Takes the triangles and normals from the operand's own face mesh but the positions from the
// result's mesh, so that the copy fits its neighbours exactly.
void BodyBuilder::CopyFace(const FaceRecord& record) {
  const QORIPolyMesh& source = *record.face->GetMesh();
  const QORMathTransformation* placement = _records.GetPlacement(record.operand);
  const TransformNormals turnNormal(placement ? *placement : QORMathTransformation());
  // The operation and a mirroring placement each reverse the triangles, and together they cancel
  // out: a turned face of a mirrored operand gives true != true, so its corners stay in order.
  const bool swapsCorners = record.isTurned != (placement && placement->IsReflection());
  const auto mesh = NewMeshLike(source);
  const auto sourceNormals = source.GetVertexNormalLayer(), normals = mesh->GetVertexNormalLayer();
  QORMapOfIntToInt vertices;
  _isOnGrid = true;
  const auto copyVertex = [&](int old) {
    int vertex = 0;
    // Corners shared by several triangles are copied once; the map also serves the edges later on.
    if (vertices.Locate(old, vertex)) return vertex;
    QORMathPoint before, position;
    ThrowIfFailed(source.GetVertexPosition(old, before));
    ThrowIfFailed(_records.mesh->GetVertexPosition(record.vertices[old], position));
    // One moved vertex is enough to clear the flag for the whole face.
    _isOnGrid = _isOnGrid && position == before;
    ThrowIfFailed(mesh->AddVertex(position, vertex));
    if (QORMathVector normal; normals && SUCCEEDED(sourceNormals->Get(old, normal)))
      ThrowIfFailed(normals->Set(vertex, turnNormal(record.isTurned ? -normal : normal)));
    ThrowIfFailed(vertices.Insert(old, vertex));
    return vertex;
  };
  for (int triangle : QORIPolyMeshTriangleIterator(source)) {
    int corners[3];
    ThrowIfFailed(source.GetTriangle(triangle, corners));
    for (int& corner : corners) corner = copyVertex(corner);
    if (swapsCorners) std::swap(corners[0], corners[1]);
    ThrowIfFailed(mesh->AddTriangle(corners[0], corners[1], corners[2], triangle));
  }
  mesh->Freeze();

  QORPolyFace* face = Required(_body->MakeFace(mesh.get()));
  const QORPolyBodyOperandCell origin = OriginOf(record, record.face);
  if (_observer) {
    _observer->BeginFace();
    _observer->EndFace(face, {&origin, 1});
  }
  // Has to wait until all vertices are copied, because only then is it settled whether one of them
  // has moved.
  if (ReportsAsUnedited(record))
    _observer->UneditedSurface(face, record.face, origin.body, origin.tag, origin.orientation, vertices);
  // An edge may be used more than once by the same face, and each such use is copied by a call of
  // its own.
  for (QORPolyEdge* edge : record.face->GetEdges())
    for (const QORPolyEdge::Use& use : edge->GetUses())
      if (const auto* line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
          line && use.face == record.face)
        CopyEdge(record, face, edge, *line, vertices);
}

// Carries one use of an edge over to the copied face. The first face to arrive makes the edge; a
// neighbour finds it by its points and is attached to it.
void BodyBuilder::CopyEdge(const FaceRecord& record, QORPolyFace* face, QORPolyEdge* origin,
                           const QORIPolySurfaceVertexLine& line, const QORMapOfIntToInt& vertexOfOld) {
  // Two parallel lists: the points identify the edge across faces, while the vertices are valid in
  // the mesh of this face only.
  std::vector<int> points, vertices;
  for (const int curveVertex : QORPolyCurveVertexIterator(line)) {
    const int old = line.GetSurfaceVertex(curveVertex);
    points.push_back(record.vertices[old]);
    vertices.push_back(*Required(vertexOfOld.Find(old)));
  }
  if (points.size() < 2) ThrowExceptionHR(E_FAIL);
  // A closed line does not name its first vertex again, so 4, 9, 6 becomes 4, 9, 6, 4 and the
  // closing bar is registered too.
  if (line.IsClosed()) {
    points.push_back(points.front());
    vertices.push_back(vertices.front());
  }
  const int* known = _edgeOfBar.Find(BarOf(points[0], points[1]));
  EdgeRecord& edge = known ? _edges[*known] : AddEdgeRecord(points);
  // The lookup used the first bar only. A neighbour whose edge has another course or direction
  // would be attached along the wrong points, so it fails here.
  if (edge.points != points) ThrowExceptionHR(E_FAIL);
  // The edge is used once, yet both triangles at its first bar belong to one face: it runs through
  // the inside of the face and keeps the side of its single use.
  const bool liesInside = origin->GetUses().size() == 1 && edge.records[0] == edge.records[1];
  AttachEdge(face, edge, vertices, liesInside ? origin->GetUses()[0].side : 0);
  // An edge is announced once, by the face that made it.
  if (known || !_observer) return;

  const QORPolyBodyOperandCell from = OriginOf(record, origin);
  const QORPolyBodyOperandCell along{from.body, origin, from.tag};
  _observer->BeginEdge();
  _observer->EndEdge(edge.edge, {&along, 1});
  if (!ReportsAsUnedited(record)) return;
  if (origin->GetEndVertex())
    _observer->UneditedPoints(edge.edge->GetEndVertex(), origin->GetEndVertex(), from.body, from.tag);
  if (origin->GetStartVertex())
    _observer->UneditedPoints(edge.edge->GetStartVertex(), origin->GetStartVertex(), from.body, from.tag);
  _observer->UneditedCurves(edge.edge, origin, from.body, from.tag, 1);
}

// Registers all bars of the points under one new edge, so that tracing and neighbours find it from
// its bars.
EdgeRecord& BodyBuilder::AddEdgeRecord(std::vector<int> points) {
  const int place = static_cast<int>(_edges.size());
  for (std::size_t i = 1; i < points.size(); ++i)
    ThrowIfFailed(_edgeOfBar.Insert(BarOf(points[i - 1], points[i]), place));
  EdgeRecord& edge = _edges.emplace_back();
  // The first bar speaks for the whole edge, as a traced edge ends where the records change. The
  // points are read here, before they are moved away.
  edge.records = _records.GetRecordsOfBar(points[0], points[1]);
  edge.points = std::move(points);
  // The records are ascending, so a face on both sides comes twice in a row; with {5, 5} the check
  // of the last entry lists the edge once for face 5.
  for (const int record : edge.records)
    if (_edgesOfFace[record].empty() || _edgesOfFace[record].back() != place)
      _edgesOfFace[record].push_back(place);
  return edge;
}

/// An edge ends where the border branches, where the faces around it change, and at the end of a copied edge.
bool BodyBuilder::IsCorner(int point) const {
  const std::vector<int>& next = _borderNeighbours.at(point);
  // The size is tested first because the last comparison needs exactly two neighbours.
  return next.size() != 2 || _vertexOfPoint.Contains(point) ||
         _records.GetRecordsOfBar(point, next[0]) != _records.GetRecordsOfBar(point, next[1]);
}

/// Follows the border from a bar to the next corner. A loop gives an edge of one bar, and one for the rest.
void BodyBuilder::TraceEdge(int start, int second) {
  std::vector<int> points{start, second};
  // Coming back to the start ends the walk even where no corner does, so a loop cannot run
  // forever.
  while (points.back() != start && !IsCorner(points.back())) {
    const std::vector<int>& next = _borderNeighbours.at(points.back());
    // Goes on to the neighbour it did not come from: at a point with neighbours 5 and 12, reached
    // from 5, it takes 12.
    points.push_back(next[0] == points[points.size() - 2] ? next[1] : next[0]);
  }
  // For a loop 1, 2, 3, 1 this adds the edge {1, 2} and leaves {2, 3, 1} for the other, so that
  // each has two different ends.
  if (points.back() == start) {
    AddEdgeRecord({start, second});
    points.erase(points.begin());
  }
  AddEdgeRecord(std::move(points));
}

// Collects the border bars of the modified faces, then traces them. All neighbours must be known
// before the first trace, since a corner is recognised by their number.
void BodyBuilder::TraceBorders() {
  std::vector<PointPair> bars;  // each in the direction of the first face that has it
  Set<PointPair> seen;
  for (const FaceRecord& record : _records.faces) {
    if (!record.isModified) continue;
    for (const int triangle : record.triangles) {
      int corners[3];
      ThrowIfFailed(_records.mesh->GetTriangle(triangle, corners));
      for (int k = 0; k < 3; ++k) {
        const int a = corners[k], b = corners[(k + 1) % 3];
        const std::vector<int> around = _records.GetRecordsOfBar(a, b);
        // The records are ascending, so equal ends mean that one face has all triangles here: {2,
        // 2} is skipped, {2, 5} is a border. The set drops bars already met from another triangle.
        if (around.front() == around.back() || seen.Insert(BarOf(a, b)) != S_OK) continue;
        bars.emplace_back(a, b);
        _borderNeighbours[a].push_back(b);
        _borderNeighbours[b].push_back(a);
      }
    }
  }
  // Edges with a corner are traced first, from either end of a bar. A loop traced too early would
  // begin in the middle of an edge and cut it there.
  for (const auto& [a, b] : bars)
    if (!_edgeOfBar.Contains(BarOf(a, b)) && IsCorner(a)) TraceEdge(a, b);
  for (const auto& [a, b] : bars)
    if (!_edgeOfBar.Contains(BarOf(a, b)) && IsCorner(b)) TraceEdge(b, a);
  // What is left are loops without corners.
  for (const auto& [a, b] : bars)
    if (!_edgeOfBar.Contains(BarOf(a, b))) TraceEdge(a, b);
}

// Makes a modified face from its triangles in the result's mesh, then attaches it to its edges,
// both copied and traced. An edge point that is missing from the face's mesh is an error.
void BodyBuilder::RebuildFace(int place) {
  const FaceRecord& record = _records.faces[place];
  const auto mesh = NewMeshLike(*record.face->GetMesh());
  QORMapOfIntToInt vertexOfPoint;
  const auto copyPoint = [&](int point) {
    int vertex = 0;
    if (vertexOfPoint.Locate(point, vertex)) return vertex;
    QORMathPoint position;
    ThrowIfFailed(_records.mesh->GetVertexPosition(point, position));
    ThrowIfFailed(mesh->AddVertex(position, vertex));
    ThrowIfFailed(vertexOfPoint.Insert(point, vertex));
    return vertex;
  };
  for (int triangle : record.triangles) {
    int corners[3];
    ThrowIfFailed(_records.mesh->GetTriangle(triangle, corners));
    for (int& corner : corners) corner = copyPoint(corner);
    ThrowIfFailed(mesh->AddTriangle(corners[0], corners[1], corners[2], triangle));
  }
  // The old normals no longer fit the cut triangles, and the new ones have to be written before
  // the mesh is frozen.
  ThrowIfFailed(QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh));
  mesh->Freeze();

  QORPolyFace* face = Required(_body->MakeFace(mesh.get()));
  if (const QORPolyBodyOperandCell origin = OriginOf(record, record.face); _observer) {
    _observer->BeginFace();
    _observer->EndFace(face, {&origin, 1});
  }
  for (const int edgePlace : _edgesOfFace[place]) {
    EdgeRecord& edge = _edges[edgePlace];
    std::vector<int> vertices;
    for (const int point : edge.points) vertices.push_back(*Required(vertexOfPoint.Find(point)));
    // Read before the edge is attached, since attaching fills it in.
    const bool isNew = !edge.edge;
    constexpr int OnBothSides = 3;
    // A face that is listed twice around the edge has it on both sides, as with {3, 3} for face 3.
    AttachEdge(face, edge, vertices,
               std::count(edge.records.begin(), edge.records.end(), place) == 2 ? OnBothSides : 0);
    if (!isNew || !_observer) continue;
    const FaceRecord &one = _records.faces[edge.records.back()],
                     &other = _records.faces[edge.records.front()];
    QORPolyBodyOperandCell origins[2] = {OriginOf(one, one.face), OriginOf(other, other.face)};
    // The observer gets the origin in the lower operand first. Faces of the same operand give an
    // empty list, as their edge does not come from two operands meeting.
    if (one.operand > other.operand) std::swap(origins[0], origins[1]);
    _observer->BeginEdge();
    _observer->EndEdge(edge.edge, {origins, one.operand != other.operand ? 2u : 0u});
  }
}

// Describes the edge by the vertices of this face's mesh. Both end vertices are attached to the
// face before the edge, which the first caller makes and later ones only extend by a use.
void BodyBuilder::AttachEdge(QORPolyFace* face, EdgeRecord& edge, const std::vector<int>& vertices,
                             int side) {
  const auto line =
      zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetSurface()));
  for (const int vertex : vertices) ThrowIfFailed(line->AppendSurfaceVertex(vertex));
  QORPolyVertex* start = AttachVertex(face, edge.points.front(), vertices.front());
  QORPolyVertex* end = AttachVertex(face, edge.points.back(), vertices.back());
  if (edge.edge)
    ThrowIfFailed(_body->FaceAddEdge(face, edge.edge, line.get(), side));
  else
    edge.edge = Required(_body->MakeFaceEdge(face, start, end, line.get(), side));
}

// Returns the vertex for a point, made on first demand. Another face adds its own place to it, and
// so does the same face if it reaches the point through a different mesh vertex.
QORPolyVertex* BodyBuilder::AttachVertex(QORPolyFace* face, int point, int vertex) {
  const auto place =
      zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(face->GetSurface(), vertex));
  QORPolyVertex* made = nullptr;
  if (!_vertexOfPoint.Locate(point, made)) {
    made = Required(_body->MakeFaceVertex(face, place.get()));
    ThrowIfFailed(_vertexOfPoint.Insert(point, made));
    return made;
  }
  // Two edges of a face that end at the same mesh vertex must not add the same use twice.
  for (const QORPolyVertex::PointUse& use : made->GetPointUses())
    if (use.face == face && QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex() == vertex)
      return made;
  ThrowIfFailed(_body->FaceAddVertex(face, made, place.get()));
  return made;
}

}  // namespace

zul::SharedPtr<QORPolyBody> BuildBody(const Records& records, QORPolyBodyNaryObserver* observer) {
  return BodyBuilder(records, observer).Run();
}

}  // namespace Poly::GriddedBoolean
