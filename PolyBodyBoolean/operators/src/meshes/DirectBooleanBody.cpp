// Makes the body of a boolean that was computed on the triangles alone. What has come from one face of an
// operand and hangs together is a *record*, and becomes a face of the result. A record is *whole* if nothing
// has touched the face; then the face keeps its mesh.
//
// An edge of an operand stays if the same two faces meet along all of it as before, and one of them is whole.
// All others are traced anew, along the border bars: all but those where just two triangles of one record
// meet. A *point* is a vertex of the one mesh in which the boolean has left all triangles.
//
// Results of an overlay get their faces and edges from `QORPolyOverlayBodyBuilder` instead. A request may be
// answered by either, so a change of what becomes a face or an edge has to be made in both.

#include <algorithm>
#include <cmath>
#include <map>
#include <optional>
#include <set>

#include "DirectBooleanRecords.h"
#include "PolyExceptionHR.h"
#include "PolyMap.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayRelativeTransformation.h"
#include "PolyOverlayResultServices.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathBox.h"
#include "QORPolyBarycentricUtil.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolySurfaceVertexLine.h"

namespace Poly::DirectBoolean {

std::vector<int> MeetingTriangles::GetRecords(int a, int b) const {
  std::vector<int> around;
  ForEach(a, b, [&](int triangle) { around.push_back(_records.origins[triangle]); });
  std::sort(around.begin(), around.end());
  return around;
}

namespace {

using PointPair = std::pair<int, int>;

PointPair BarOf(int a, int b) { return {std::min(a, b), std::max(a, b)}; }

template <class T>
T* Required(T* made) {
  if (!made) ThrowExceptionHR(E_FAIL);
  return made;
}

struct EdgeRecord {
  std::vector<int> points;
  std::vector<int> records;  ///< around it
  QORPolyEdge* edge = nullptr;
  bool isKept = false;  ///< whole faces have it already
};

class BodyBuilder {
 public:
  BodyBuilder(Records& records, const MeetingTriangles& bars, QORPolyBodyNaryObserver* observer)
      : _records(records), _bars(bars), _observer(observer) {
    const auto hasVolumes = [](const auto& operand) { return operand->HasVolumeList(); };
    _body = QORPolyBody::NewNative(records.withVolumes || std::ranges::any_of(records.bodies, hasVolumes));
    if (records.replacesOverlay) std::ranges::fill(_body->GetAttributes()->dimensions, false);
    _body->GetAttributes()->dimensions[3] = true;
    for (const auto& operand : records.bodies)
      if (const auto* const attributes = operand->GetAttributes())
        _body->GetAttributes()->sag = std::max(_body->GetAttributes()->sag, attributes->sag);
  }

  zul::SharedPtr<QORPolyBody> Run() {
    if (_records.replacesOverlay) ListVertices();
    if (_records.replacesOverlay && (TellsTriangles() || HasNormals())) ListTriangles();
    if (_observer && _records.replacesOverlay) ListOrigins();
    FindMixedPoints();
    for (const int operand : _records.ListOperands()) ChooseEdges(operand);
    ForgetWholeFacesWithSeams();
    _made.resize(_records.faces.size());
    _edgesOfFace.resize(_records.faces.size());
    for (int place = 0; place < static_cast<int>(_records.faces.size()); ++place) MakeFace(place);
    _vertexOfPoint.resize(_records.mesh->GetMaxVertexIndex() + std::size_t{1});
    for (const int operand : _records.ListOperands())
      for (QORPolyEdge* edge : _keptEdges[operand]) KeepEdge(operand, *edge);
    TraceBorders();
    AttachEdges();
    MakeVolumes();
    Remember();
    return _body;
  }

 private:
  struct MadeFace {
    QORPolyFace* face = nullptr;
    std::vector<int> points;  ///< by vertex of its mesh, or 0
  };

  void FindMixedPoints();
  void ChooseEdges(int operand);
  bool IsInside(int a, int b) const;
  bool PassesAlone(int point, int previous, int next) const;
  bool Stays(int operand, const QORPolyEdge& edge, const std::vector<int>& points) const;
  const QORPolyEdge::Use* FindWholeUse(int operand, const QORPolyEdge& edge) const;
  std::vector<int> GetPoints(int operand, const QORPolyEdge::Use& use) const;
  void ForgetWholeFacesWithSeams();

  void MakeFace(int place);
  void KeepMesh(const FaceRecord& record, MadeFace& made);
  void MakeMesh(const FaceRecord& record, MadeFace& made);
  void KeepEdge(int operand, const QORPolyEdge& edge);
  void TraceBorders();
  bool IsCorner(int point) const;
  void TraceEdge(int start, int second);
  EdgeRecord& AddEdgeRecord(std::vector<int> points);
  void AttachEdges();
  void AttachEdge(QORPolyFace* face, EdgeRecord& edge, const std::vector<int>& vertices, int side);
  void TellEdge(const EdgeRecord& edge) const;
  void CarryNormals(const FaceRecord& record, const QORIPolyMesh& made) const;
  void ListVertices();
  void ListTriangles();
  void ListOrigins();
  void TellUneditedCurve(const EdgeRecord& edge, const QORPolyBodyOperandCell& origin) const;
  void TellTriangles(const FaceRecord& record, const QORIPolyMesh& made) const;
  void TellVertex(int point, QORPolyVertex* vertex) const;
  std::vector<QORPolyBodyOperandCell> GetOrigins(std::span<const int> records,
                                                 const QORMathPoint& position) const;
  void AppendOrigins(int operand, const std::set<int>& places, const QORMathPoint& position,
                     std::vector<QORPolyBodyOperandCell>& origins) const;
  QORMathPoint GetPosition(int point) const {
    QORMathPoint position;
    ThrowIfFailed(_records.mesh->GetVertexPosition(point, position));
    return position;
  }
  QORPolyVertex* VertexAt(int point);
  void MakeVolumes();
  void Remember();

  template <class Cell>
  QORPolyBodyOperandCell OriginOf(int operand, std::span<Cell* const> cells, const QORPolyCell& cell,
                                  int orientation = 1) const {
    const QORPolyBodyOperandInfo& info = _records.operands[operand];
    return {info.body, cells[cell.GetIndex() - 1], info.tag, orientation};
  }
  QORPolyBodyOperandCell OriginOf(const FaceRecord& record) const {
    return OriginOf(record.operand, _records.operands[record.operand].body->GetFaces(), *record.face,
                    record.isTurned ? -1 : 1);
  }
  bool TellsTriangles() const {
    return _observer && _records.replacesOverlay && _observer->RequestGeometryEvents();
  }
  bool HasNormals() const {
    return std::ranges::any_of(_records.faces, [](const FaceRecord& record) {
      return record.face->GetMesh() && record.face->GetMesh()->GetVertexNormalLayer();
    });
  }
  /// Returns true if material of the operand is left, and not just the place where it was.
  bool IsKept(int operand) const {
    return operand == 0 || _records.operation != QORPolyBoolean::eBooleanSubtraction;
  }
  /// Several may be the same body, but in place of an overlay they have different tags.
  int GetOperand(const QORPolyBodyOperandCell& origin) const {
    const auto found = std::ranges::find(_records.operands, origin.tag, &QORPolyBodyOperandInfo::tag);
    return static_cast<int>(found - _records.operands.begin());
  }
  /// An overlay stands in the frame of the first operand.
  bool ReportsAsUnedited(int operand) const {
    const QORMathTransformation *const first = _records.operands[0].transformation,
                                       *const own = _records.operands[operand].transformation;
    return _observer &&
           (_records.replacesOverlay ? !PolyOverlay::TransformationsDiffer(first, own) : !first && !own);
  }

  Records& _records;
  const MeetingTriangles& _bars;
  QORPolyBodyNaryObserver* _observer;
  zul::SharedPtr<QORPolyBody> _body;
  /// By point: whether it has triangles of several operands, or of a face that is not whole. Bars between
  /// other points have the triangles that they had in their operand.
  std::vector<bool> _isMixed;
  std::vector<std::vector<QORPolyEdge*>> _keptEdges{_records.operands.size()};
  std::vector<PointPair> _looseBars;  ///< of edges that do not stay, on whole faces
  std::vector<bool> _hasLooseBars;    ///< by record
  std::vector<MadeFace> _made;        ///< by record
  std::vector<EdgeRecord> _edges;
  std::vector<std::vector<int>> _edgesOfFace;  ///< by record: places in `_edges`
  Map<PointPair, int> _edgeOfBar;
  std::vector<QORPolyVertex*> _vertexOfPoint;
  std::map<int, std::vector<int>> _borderNeighbours;  ///< of the points on border bars that are traced

  /// In place of an overlay: the operands that have vertices at a place in the frame of the result, with
  /// these.
  std::map<std::array<double, 3>, std::map<int, QORPolyVertex*>> _verticesAt;

  /// What somebody may need to hear of an operand.
  struct Cells {
    std::vector<int> triangleInFace;                              ///< by triangle of its flat mesh
    std::map<PointPair, std::vector<QORPolyEdge*>> edgesBetween;  ///< by places of faces
    /// By place of a face, in the order of its edges. A drilled plate has thousands of them.
    std::vector<std::vector<QORMathBox>> edgeBoxes;
  };
  std::vector<Cells> _cells{_records.operands.size()};
  double _rounding = 0;  ///< of the operands' coordinates
};

// ---- what stays ----

void BodyBuilder::FindMixedPoints() {
  constexpr int Nobody = -1;
  std::vector<int> owners(_records.mesh->GetMaxVertexIndex() + std::size_t{1}, Nobody);
  _isMixed.resize(owners.size());
  for (std::size_t t = 0; t < _records.corners.size(); ++t) {
    const FaceRecord& record = _records.faces[_records.origins[t + 1]];
    for (const int point : _records.corners[t]) {
      if (!record.isWhole || (owners[point] != Nobody && owners[point] != record.operand))
        _isMixed[point] = true;
      owners[point] = record.operand;
    }
  }
}

/// Returns the first curve along a whole face, or null.
const QORPolyEdge::Use* BodyBuilder::FindWholeUse(int operand, const QORPolyEdge& edge) const {
  for (const QORPolyEdge::Use& use : edge.GetUses())
    if (use.face && QORIPolySurfaceVertexLine::Cast(use.curve.get()) &&
        _records.faces[_records.GetRecord(operand, *use.face)].isWhole)
      return &use;
  return nullptr;
}

/// A closed line ends with its first point.
std::vector<int> BodyBuilder::GetPoints(int operand, const QORPolyEdge::Use& use) const {
  const auto& line = *QORIPolySurfaceVertexLine::Cast(use.curve.get());
  const FaceRecord& record = _records.faces[_records.GetRecord(operand, *use.face)];
  std::vector<int> points;
  for (const int vertex : QORPolyCurveVertexIterator(line))
    points.push_back(_records.GetVertex(record, line.GetSurfaceVertex(vertex)));
  if (line.IsClosed()) points.push_back(points.front());
  return points;
}

/// Returns true if the bar lies inside a face, with nothing else along it.
bool BodyBuilder::IsInside(int a, int b) const {
  int nbAround = 0, record = -1;
  bool isSame = true;
  _bars.ForEach(a, b, [&](int triangle) {
    isSame = isSame && (nbAround++ == 0 || _records.origins[triangle] == record);
    record = _records.origins[triangle];
  });
  return isSame && nbAround == 2;
}

/// Returns true if no border ends on an edge at a point between its ends, or crosses it there.
bool BodyBuilder::PassesAlone(int point, int previous, int next) const {
  bool isAlone = true;
  _bars.ForEachAt(point, [&](int triangle) {
    for (const int other : _records.corners[triangle - 1])
      isAlone = isAlone && (other == point || other == previous || other == next || IsInside(point, other));
  });
  return isAlone;
}

bool BodyBuilder::Stays(int operand, const QORPolyEdge& edge, const std::vector<int>& points) const {
  const auto isOnWholeFace = [&](const QORPolyEdge::Use& use) {
    return use.face && _records.faces[_records.GetRecord(operand, *use.face)].isWhole;
  };
  if (points.front() == points.back()) return false;  // no edge of a result is a loop
  const bool isBetweenWholeFaces = std::ranges::all_of(edge.GetUses(), isOnWholeFace);
  std::vector<int> first;
  for (std::size_t i = 1; i < points.size(); ++i) {
    const int a = points[i - 1], b = points[i];
    if (i + 1 < points.size() && _isMixed[b] && !PassesAlone(b, a, points[i + 1])) return false;
    if (isBetweenWholeFaces && !(_isMixed[a] && _isMixed[b])) continue;
    const std::vector<int> around = _bars.GetRecords(a, b);
    if (first.empty()) first = around;
    if (around.size() != 2 || around != first) return false;
    if (_records.faces[around[0]].operand != _records.faces[around[1]].operand) return false;
  }
  return true;
}

void BodyBuilder::ChooseEdges(int operand) {
  _hasLooseBars.resize(_records.faces.size());
  for (QORPolyEdge* edge : _records.bodies[operand]->GetEdges()) {
    const QORPolyEdge::Use* const use = FindWholeUse(operand, *edge);
    if (!use) continue;
    const std::vector<int> points = GetPoints(operand, *use);
    if (points.size() < 2) ThrowExceptionHR(E_FAIL);
    if (Stays(operand, *edge, points)) {
      _keptEdges[operand].push_back(edge);
      continue;
    }
    for (std::size_t i = 1; i < points.size(); ++i) _looseBars.emplace_back(points[i - 1], points[i]);
    for (const QORPolyEdge::Use& other : edge->GetUses())
      if (other.face) _hasLooseBars[_records.GetRecord(operand, *other.face)] = true;
  }
}

/// A mesh that has two vertices at one point cannot tell on which of them a new edge runs.
void BodyBuilder::ForgetWholeFacesWithSeams() {
  std::vector<bool> isForgotten(_records.faces.size());
  for (std::size_t place = 0; place < _records.faces.size(); ++place) {
    FaceRecord& record = _records.faces[place];
    if (!record.isWhole || !_hasLooseBars[place]) continue;
    Set<int> points;
    for (const int vertex : QORIPolySurfaceVertexIterator(*record.face->GetMesh()))
      if (points.Insert(_records.GetVertex(record, vertex)) != S_OK) isForgotten[place] = true;
    record.isWhole = !isForgotten[place];
  }
  for (int triangle = 1; triangle < std::ssize(_records.origins); ++triangle)
    if (const int place = _records.origins[triangle]; isForgotten[place])
      _records.faces[place].triangles.push_back(triangle);
  // Their new meshes have no seams.
  std::erase_if(_looseBars, [&](const PointPair& bar) {
    return IsInside(bar.first, bar.second) && isForgotten[_bars.GetRecords(bar.first, bar.second).front()];
  });
}

// ---- faces ----

void BodyBuilder::MakeFace(int place) {
  const FaceRecord& record = _records.faces[place];
  MadeFace& made = _made[place];
  if (record.isWhole)
    KeepMesh(record, made);
  else if (!record.triangles.empty())
    MakeMesh(record, made);
  if (!made.face || !_observer) return;
  const QORPolyBodyOperandCell origin = OriginOf(record);
  _observer->BeginFace();
  if (TellsTriangles()) TellTriangles(record, *made.face->GetMesh());
  _observer->EndFace(made.face, {&origin, 1});
  if (!record.isWhole || !ReportsAsUnedited(record.operand)) return;
  QORMapOfIntToInt vertices;
  for (const int vertex : QORIPolySurfaceVertexIterator(*made.face->GetMesh()))
    ThrowIfFailed(vertices.Insert(vertex, vertex));
  _observer->UneditedSurface(made.face, origin.cell->CastToFace(), origin.body, origin.tag,
                             origin.orientation, vertices);
}

void BodyBuilder::KeepMesh(const FaceRecord& record, MadeFace& made) {
  zul::SharedPtr<QORIPolySurface> surface = record.face->GetSurface();
  if (record.isTurned) {
    const auto turned =
        zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(record.face->GetMesh(), true));
    turned->Freeze();
    surface = turned;
  }
  made.face = Required(_body->MakeFace(surface.get()));
  const std::vector<int>& flat = *_records.flat[record.operand]->faces[record.place].vertices;
  const std::vector<int>& points = _records.vertices[record.operand];
  made.points.resize(flat.size());
  for (std::size_t vertex = 1; vertex < flat.size(); ++vertex) made.points[vertex] = points[flat[vertex]];
}

void BodyBuilder::MakeMesh(const FaceRecord& record, MadeFace& made) {
  const bool hasNormals = record.face->GetMesh()->GetVertexNormalLayer().get() != nullptr;
  const auto mesh =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(DoublePrecision, hasNormals));
  std::vector<QORMathPoint> positions;
  QORPolyTriangleRows::Triangles triangles;
  Map<int, int> vertexOfPoint;
  made.points.push_back(0);
  for (const int triangle : record.triangles) {
    std::array<int, 3>& corners = triangles.emplace_back(_records.corners[triangle - 1]);
    for (int& corner : corners) {
      const int point = corner, next = static_cast<int>(made.points.size());
      if (vertexOfPoint.Insert(point, next) != S_OK) {
        corner = *vertexOfPoint.Find(point);
        continue;
      }
      corner = next;
      made.points.push_back(point);
      ThrowIfFailed(_records.mesh->GetVertexPosition(point, positions.emplace_back()));
    }
  }
  ThrowIfFailed(mesh->Fill(std::move(positions), std::move(triangles)));
  ThrowIfFailed(QORPolyMeshNormalComputer::ComputeVertexNormals(*mesh));
  if (hasNormals && _records.replacesOverlay) CarryNormals(record, *mesh);
  mesh->Freeze();
  made.face = Required(_body->MakeFace(mesh.get()));
}

/// Puts the normals of the operand in place of those computed, unless they look the other way.
void BodyBuilder::CarryNormals(const FaceRecord& record, const QORIPolyMesh& made) const {
  const QORIPolyMesh& placed = *record.face->GetMesh();
  const auto from = placed.GetVertexNormalLayer(), to = made.GetVertexNormalLayer();
  std::vector<bool> isDone(made.GetMaxVertexIndex() + std::size_t{1});
  for (std::size_t i = 0; i < record.triangles.size(); ++i) {
    int triangle = _cells[record.operand].triangleInFace[_records.sources[record.triangles[i]]];
    int vertices[3], corners[3];
    ThrowIfFailed(made.GetTriangle(static_cast<int>(i) + 1, vertices));
    for (const int vertex : vertices) {
      if (isDone[vertex]) continue;
      isDone[vertex] = true;
      QORMathPoint position, a, b, c;
      ThrowIfFailed(made.GetVertexPosition(vertex, position));
      triangle = PolyOverlay::WalkTowards(placed, triangle, position);
      ThrowIfFailed(placed.GetTriangle(triangle, corners));
      ThrowIfFailed(placed.GetTrianglePoints(triangle, a, b, c));
      const QORMathPoint weights = QORPolyBarycentricUtil::GetCoords(a, b, c, position);
      QORMathVector carried, computed;
      for (int k = 0; k < 3; ++k) {
        QORMathVector normal;
        ThrowIfFailed(from->Get(corners[k], normal));
        carried += normal * (record.isTurned ? -weights[k] : weights[k]);
      }
      ThrowIfFailed(to->Get(vertex, computed));
      if (carried * computed > 0) ThrowIfFailed(to->Set(vertex, carried.Normalized()));
    }
  }
}

// ---- edges ----

QORPolyVertex* BodyBuilder::VertexAt(int point) {
  QORPolyVertex*& vertex = _vertexOfPoint[point];
  if (vertex) return vertex;
  vertex = Required(_body->MakeVertex());
  if (_observer && _records.replacesOverlay) TellVertex(point, vertex);
  return vertex;
}

/// Whole faces get a copy of its curves at once, the others later.
void BodyBuilder::KeepEdge(int operand, const QORPolyEdge& edge) {
  const QORPolyEdge::Use* const whole = FindWholeUse(operand, edge);
  if (!whole) return;
  const std::vector<int> points = GetPoints(operand, *whole);
  QORPolyVertex *const start = VertexAt(points.front()), *const end = VertexAt(points.back());
  QORPolyEdge* made = nullptr;
  zul::SharedPtr<QORPolySurfaceVertexLine> sibling;
  bool isComplete = true;
  for (const QORPolyEdge::Use& use : edge.GetUses()) {
    const auto* const source = QORPolySurfaceVertexLine::Cast(use.curve.get());
    const int place = use.face && source ? _records.GetRecord(operand, *use.face) : -1;
    if (place < 0 || !_records.faces[place].isWhole) {
      isComplete = false;
      continue;
    }
    QORPolyFace* const face = _made[place].face;
    sibling = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(
        QORPolySurfaceVertexLine::New(*source, face->GetSurface(), sibling.get()));
    sibling->AddCopies(source->GetLayers());
    if (made)
      ThrowIfFailed(_body->FaceAddEdge(face, made, sibling.get(), use.side));
    else
      made = Required(_body->MakeFaceEdge(face, start, end, sibling.get(), use.side));
  }
  if (!isComplete) {
    EdgeRecord& record = AddEdgeRecord(points);
    record.edge = made;
    record.isKept = true;
  }
  if (!_observer) return;

  const auto& [body, ignored, tag] = _records.operands[operand];
  const QORPolyBodyOperandCell origin = OriginOf(operand, body->GetEdges(), edge);
  _observer->BeginEdge();
  _observer->EndEdge(made, {&origin, 1});
  if (!ReportsAsUnedited(operand)) return;
  QORPolyEdge* const from = origin.cell->CastToEdge();
  if (!_records.replacesOverlay) {  // otherwise the vertices have been told already
    if (from->GetEndVertex()) _observer->UneditedPoints(end, from->GetEndVertex(), body, tag);
    if (from->GetStartVertex()) _observer->UneditedPoints(start, from->GetStartVertex(), body, tag);
  }
  _observer->UneditedCurves(made, from, body, tag, 1);
}

EdgeRecord& BodyBuilder::AddEdgeRecord(std::vector<int> points) {
  const int place = static_cast<int>(_edges.size());
  for (std::size_t i = 1; i < points.size(); ++i)
    ThrowIfFailed(_edgeOfBar.Insert(BarOf(points[i - 1], points[i]), place));
  EdgeRecord& edge = _edges.emplace_back();
  edge.records = _bars.GetRecords(points[0], points[1]);
  edge.points = std::move(points);
  for (const int record : edge.records)
    if (_edgesOfFace[record].empty() || _edgesOfFace[record].back() != place)
      _edgesOfFace[record].push_back(place);
  return edge;
}

/// An edge ends where the border branches, where the faces around it change, at the end of a kept edge, and
/// where an overlay would keep a vertex.
bool BodyBuilder::IsCorner(int point) const {
  const std::vector<int>& next = _borderNeighbours.at(point);
  if (next.size() != 2 || _vertexOfPoint[point] ||
      _bars.GetRecords(point, next[0]) != _bars.GetRecords(point, next[1]))
    return true;
  const QORMathPoint position = GetPosition(point);
  return _verticesAt.contains({position.x, position.y, position.z});
}

/// Follows the border from a bar to the next corner. A loop gives an edge of one bar, and one for the rest.
void BodyBuilder::TraceEdge(int start, int second) {
  std::vector<int> points{start, second};
  while (points.back() != start && !IsCorner(points.back())) {
    const std::vector<int>& next = _borderNeighbours.at(points.back());
    points.push_back(next[0] == points[points.size() - 2] ? next[1] : next[0]);
  }
  if (points.back() == start) {
    AddEdgeRecord({start, second});
    points.erase(points.begin());
  }
  AddEdgeRecord(std::move(points));
}

void BodyBuilder::TraceBorders() {
  std::vector<PointPair> bars;  // each in the direction of the first face that has it
  Set<PointPair> seen;
  const auto add = [&](int a, int b) {
    if (_edgeOfBar.Contains(BarOf(a, b)) || seen.Insert(BarOf(a, b)) != S_OK) return;
    bars.emplace_back(a, b);
    _borderNeighbours[a].push_back(b);
    _borderNeighbours[b].push_back(a);
  };
  for (std::size_t place = 0; place < _records.faces.size(); ++place)
    for (const int triangle : _records.faces[place].triangles) {
      const std::array<int, 3>& corners = _records.corners[triangle - 1];
      for (int k = 0; k < 3; ++k) {
        const int a = corners[k], b = corners[(k + 1) % 3];
        if (!IsInside(a, b)) add(a, b);
      }
    }
  for (const auto& [a, b] : _looseBars) add(a, b);

  for (const auto& [a, b] : bars)
    if (!_edgeOfBar.Contains(BarOf(a, b)) && IsCorner(a)) TraceEdge(a, b);
  for (const auto& [a, b] : bars)
    if (!_edgeOfBar.Contains(BarOf(a, b)) && IsCorner(b)) TraceEdge(b, a);
  // What is left are loops without corners.
  for (const auto& [a, b] : bars)
    if (!_edgeOfBar.Contains(BarOf(a, b))) TraceEdge(a, b);
}

void BodyBuilder::AttachEdges() {
  std::vector<int> vertexOfPoint(_vertexOfPoint.size());
  for (std::size_t place = 0; place < _edgesOfFace.size(); ++place) {
    if (_edgesOfFace[place].empty()) continue;
    const MadeFace& made = _made[place];
    for (std::size_t vertex = 1; vertex < made.points.size(); ++vertex)
      vertexOfPoint[made.points[vertex]] = static_cast<int>(vertex);
    for (const int edgePlace : _edgesOfFace[place]) {
      EdgeRecord& edge = _edges[edgePlace];
      if (edge.isKept && _records.faces[place].isWhole) continue;
      std::vector<int> vertices;
      for (const int point : edge.points) vertices.push_back(vertexOfPoint[point]);
      constexpr int OnBothSides = 3;
      const bool isNew = !edge.edge;
      AttachEdge(made.face, edge, vertices,
                 std::ranges::count(edge.records, static_cast<int>(place)) == 2 ? OnBothSides : 0);
      if (isNew && _observer) TellEdge(edge);
    }
  }
}

void BodyBuilder::AttachEdge(QORPolyFace* face, EdgeRecord& edge, const std::vector<int>& vertices,
                             int side) {
  const auto line =
      zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face->GetSurface()));
  for (const int vertex : vertices) ThrowIfFailed(line->AppendSurfaceVertex(vertex));
  if (edge.edge)
    ThrowIfFailed(_body->FaceAddEdge(face, edge.edge, line.get(), side));
  else
    edge.edge = Required(_body->MakeFaceEdge(face, VertexAt(edge.points.front()),
                                             VertexAt(edge.points.back()), line.get(), side));
}

/// A new edge comes from the faces of the operands that meet there.
void BodyBuilder::TellEdge(const EdgeRecord& edge) const {
  if (_records.replacesOverlay) {
    const QORMathPoint start = GetPosition(edge.points[0]);
    const std::vector<QORPolyBodyOperandCell> cells =
        GetOrigins(edge.records, start + (GetPosition(edge.points[1]) - start) * 0.5);
    _observer->BeginEdge();
    _observer->EndEdge(edge.edge, cells);
    for (const QORPolyBodyOperandCell& origin : cells) TellUneditedCurve(edge, origin);
    return;
  }
  const FaceRecord &one = _records.faces[edge.records.back()], &other = _records.faces[edge.records.front()];
  QORPolyBodyOperandCell origins[2] = {OriginOf(one), OriginOf(other)};
  if (one.operand > other.operand) std::swap(origins[0], origins[1]);
  _observer->BeginEdge();
  _observer->EndEdge(edge.edge, {origins, one.operand != other.operand ? 2u : 0u});
}

// ---- what an observer hears in place of an overlay's report ----

void BodyBuilder::ListVertices() {
  for (const int operand : _records.ListOperands())
    for (QORPolyVertex* const vertex : _records.bodies[operand]->GetVertices())
      if (QORMathPoint p; SUCCEEDED(Poly::GetPosition(vertex, p)))
        _verticesAt[{p.x, p.y, p.z}][operand] = vertex;
}

QORMathBox GetBox(const QORPolyEdge& edge) {
  QORMathBox box;
  const QORIPolyCurve& curve = *Poly::GetCurve(&edge);
  for (const int row : QORPolyCurveVertexIterator(curve)) {
    QORMathPoint p;
    ThrowIfFailed(curve.GetVertexPosition(row, p));
    box.AddInside(p);
  }
  return box;
}

void BodyBuilder::ListOrigins() {
  QORMathBox box;
  for (const auto& body : _records.bodies) QORPolyGetBoundingBox(*body, nullptr, box);
  _rounding = PolyOverlay::GetBoxScale(box);
  for (const int operand : _records.ListOperands()) {
    const QORPolyBody& body = *_records.bodies[operand];
    Cells& cells = _cells[operand];
    for (QORPolyEdge* const edge : body.GetEdges())
      for (const QORPolyEdge::Use& one : edge->GetUses())
        for (const QORPolyEdge::Use& other : edge->GetUses())
          if (one.face && other.face && one.face->GetIndex() < other.face->GetIndex())
            cells.edgesBetween[{one.face->GetIndex() - 1, other.face->GetIndex() - 1}].push_back(edge);
    for (const QORPolyFace* const face : body.GetFaces()) {
      std::vector<QORMathBox>& boxes = cells.edgeBoxes.emplace_back();
      for (const QORPolyEdge* const edge : face->GetEdges()) boxes.push_back(GetBox(*edge));
    }
  }
}

void BodyBuilder::ListTriangles() {
  for (const int operand : _records.ListOperands()) {
    std::vector<std::vector<int>> triangles;  // by face
    for (const QORPolyFace* const face : _records.bodies[operand]->GetFaces()) {
      std::vector<int>& ofFace = triangles.emplace_back();
      if (!face->GetMesh()) continue;
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->GetMesh())) ofFace.push_back(triangle);
    }
    std::vector<int> nbSeen(triangles.size());
    for (const int place : _records.flat[operand]->origins)
      _cells[operand].triangleInFace.push_back(triangles[place][nbSeen[place]++]);
  }
}

/// Triangles may have moved away from those that they were cut from. Placed ones have the numbers of the
/// caller's.
void BodyBuilder::TellTriangles(const FaceRecord& record, const QORIPolyMesh& made) const {
  QORPolyFace* const origin = OriginOf(record).cell->CastToFace();
  const QORIPolyMesh& placed = *record.face->GetMesh();
  std::size_t next = 0;
  for (const int triangle : QORIPolyMeshTriangleIterator(made)) {
    int from = triangle;
    if (!record.isWhole) {
      QORMathPoint a, b, c;
      ThrowIfFailed(made.GetTrianglePoints(triangle, a, b, c));
      from = PolyOverlay::WalkTowards(
          placed, _cells[record.operand].triangleInFace[_records.sources[record.triangles[next++]]],
          a + ((b - a) + (c - a)) * (1.0 / 3));
    }
    _observer->AddTriangle(triangle, origin, from);
  }
}

/// Returns, by operand, its vertex at this place, or else what `AppendOrigins` finds.
std::vector<QORPolyBodyOperandCell> BodyBuilder::GetOrigins(std::span<const int> records,
                                                            const QORMathPoint& position) const {
  std::map<int, std::set<int>> placesOf;  // of the faces around it, by operand
  for (const int record : records)
    placesOf[_records.faces[record].operand].insert(_records.faces[record].place);
  std::map<int, QORPolyVertex*> vertices;
  if (const auto found = _verticesAt.find({position.x, position.y, position.z}); found != _verticesAt.end())
    vertices = found->second;
  for (const auto& [operand, vertex] : vertices) placesOf[operand];

  std::vector<QORPolyBodyOperandCell> origins;
  for (const auto& [operand, places] : placesOf)
    if (const auto vertex = vertices.find(operand); vertex != vertices.end())
      origins.push_back(OriginOf(operand, _records.operands[operand].body->GetVertices(), *vertex->second));
    else
      AppendOrigins(operand, places, position, origins);
  return origins;
}

/// Appends the edge that these faces share or that one of them has there, or else the faces.
void BodyBuilder::AppendOrigins(int operand, const std::set<int>& places, const QORMathPoint& position,
                                std::vector<QORPolyBodyOperandCell>& origins) const {
  const QORPolyBody& body = *_records.operands[operand].body;
  const Cells& cells = _cells[operand];
  const auto getDistance = [&](const QORPolyEdge* edge) {
    double least = HUGE_VAL;
    std::optional<QORMathPoint> last;
    const QORIPolyCurve& curve = *Poly::GetCurve(edge);
    for (const int row : QORPolyCurveVertexIterator(curve)) {
      QORMathPoint p;
      ThrowIfFailed(curve.GetVertexPosition(row, p));
      if (last)
        least = std::min(least, QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(position, {*last, p}));
      last = p;
    }
    return std::sqrt(least);
  };
  const auto shared = cells.edgesBetween.find({*places.begin(), *places.rbegin()});
  if (shared != cells.edgesBetween.end()) {
    QORPolyEdge* const edge = *std::ranges::min_element(shared->second, {}, getDistance);
    origins.push_back(OriginOf(operand, body.GetEdges(), *edge));
    return;
  }
  // The other face of an edge may have gone where it lay on the other operand.
  const std::span<QORPolyFace* const> placed = _records.bodies[operand]->GetFaces();
  for (const int place : places) {
    const std::span<QORPolyEdge* const> edges = placed[place]->GetEdges();
    for (std::size_t i = 0; i < edges.size(); ++i)
      if (cells.edgeBoxes[place][i].IsContaining(position, _rounding) && getDistance(edges[i]) <= _rounding) {
        origins.push_back(OriginOf(operand, body.GetEdges(), *edges[i]));
        return;
      }
  }
  for (const int place : places)
    origins.push_back(OriginOf(operand, body.GetFaces(), *body.GetFaces()[place]));
}

/// Does so if the edge has all points of its origin.
void BodyBuilder::TellUneditedCurve(const EdgeRecord& edge, const QORPolyBodyOperandCell& origin) const {
  QORPolyEdge* const from = origin.cell->CastToEdge();
  if (!from || !ReportsAsUnedited(GetOperand(origin)) ||
      Poly::GetCurve(from)->GetNbVertices() != std::ssize(edge.points))
    return;
  const auto isAt = [&](const QORPolyVertex* vertex, int point) {
    QORMathPoint position;
    return vertex && SUCCEEDED(Poly::GetPosition(vertex, position)) && position == GetPosition(point);
  };
  const auto runs = [&](int start, int end) {
    return isAt(from->GetStartVertex(), start) && isAt(from->GetEndVertex(), end);
  };
  const int first = edge.points.front(), last = edge.points.back();
  if (const int orientation = runs(first, last) ? 1 : runs(last, first) ? -1 : 0)
    _observer->UneditedCurves(edge.edge, from, origin.body, origin.tag, orientation);
}

void BodyBuilder::TellVertex(int point, QORPolyVertex* vertex) const {
  std::vector<int> records;
  _bars.ForEachAt(point, [&](int triangle) { records.push_back(_records.origins[triangle]); });
  const std::vector<QORPolyBodyOperandCell> origins = GetOrigins(records, GetPosition(point));
  _observer->BeginVertex({});
  _observer->EndVertex(vertex, origins);
  for (const QORPolyBodyOperandCell& origin : origins)
    if (origin.cell->GetDimension() == 0 && ReportsAsUnedited(GetOperand(origin)))
      _observer->UneditedPoints(vertex, origin.cell->CastToVertex(), origin.body, origin.tag);
}

// ---- volumes ----

/// Each piece of material is a volume. It comes from the volumes behind the faces that it keeps.
void BodyBuilder::MakeVolumes() {
  if (!_body->HasVolumeList()) return;
  struct MadeVolume {
    QORPolyVolume* volume = nullptr;
    std::set<std::pair<int, int>> origins;  ///< operand, and place of the volume in its body
  };
  std::vector<MadeVolume> volumes(_records.parts.size());
  for (std::size_t place = 0; place < _made.size(); ++place) {
    const FaceRecord& record = _records.faces[place];
    if (!_made[place].face) continue;
    const int part = _records.shells[record.shell].inside;
    auto& [volume, origins] = volumes[part];
    if (!volume) volume = Required(_body->MakeVolume());
    ThrowIfFailed(
        _body->VolumeAddFace(volume, _made[place].face, 1,
                             _records.parts[part].outerShell == record.shell ? OuterOrbit : InnerOrbit));
    if (IsKept(record.operand))
      for (const QORPolyFace::VolumeUse& use : record.face->GetVolumeUses())
        if (use.orientation == 1) origins.emplace(record.operand, use.volume->GetIndex() - 1);
  }
  // A single volume may contain a part, or all may lie in a single part, without a face there.
  const bool isUnion = _records.operation == QORPolyBoolean::eBooleanUnion;
  const auto nbMade = std::ranges::count_if(volumes, [](const MadeVolume& made) { return made.volume; });
  for (const int operand : _records.ListOperands()) {
    const int nbVolumes = _records.bodies[operand]->GetNbVolumes();
    const bool isInAll = isUnion ? nbMade == 1 : nbVolumes == 1 && IsKept(operand);
    for (int place = 0; isInAll && place < nbVolumes; ++place)
      for (MadeVolume& made : volumes) made.origins.emplace(operand, place);
  }
  for (const auto& [volume, origins] : volumes) {
    if (!volume || !_observer) continue;
    std::vector<QORPolyBodyOperandCell> cells;
    for (const auto& [operand, place] : origins) {
      const QORPolyBodyOperandInfo& info = _records.operands[operand];
      cells.push_back({info.body, info.body->GetVolumes()[place], info.tag});
    }
    _observer->BeginVolume();
    _observer->EndVolume(volume, cells);
  }
}

void BodyBuilder::Remember() {
  const auto flat = zul::MakeShared<FlatBody>();
  flat->faces.resize(_body->GetNbFaces());
  std::vector<int> placeOfRecord(_made.size());
  for (std::size_t i = 0; i < _made.size(); ++i) {
    if (!_made[i].face) continue;
    placeOfRecord[i] = _made[i].face->GetIndex() - 1;
    flat->faces[placeOfRecord[i]] = {_made[i].face->GetSurface(),
                                     std::make_shared<std::vector<int>>(std::move(_made[i].points))};
  }
  flat->origins.resize(_records.corners.size());
  for (std::size_t i = 0; i < flat->origins.size(); ++i)
    flat->origins[i] = placeOfRecord[_records.origins[i + 1]];
  _records.mesh->Freeze();
  flat->mesh = _records.mesh;
  _body->GetLayers().Add(flat.get());
}

}  // namespace

zul::SharedPtr<QORPolyBody> BuildBody(Records& records, const MeetingTriangles& bars,
                                      QORPolyBodyNaryObserver* observer) {
  return BodyBuilder(records, bars, observer).Run();
}

}  // namespace Poly::DirectBoolean
