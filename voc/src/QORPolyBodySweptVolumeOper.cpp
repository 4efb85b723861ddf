// A body that moves through given positions sweeps over a volume, which is covered step by step. In each step
// a triangle goes *ahead*, to its front, and closes the end of the step, or it stays *behind* and closes the
// start. A bar between the two kinds sweeps a quad, like the outline of a shape that is seen along the
// motion. That makes a closed shell, whichever way the triangles go. The shells of two steps share the body
// between them. Without it, what is left there are the *elbows*: triangles that go ahead before and not
// after, and, turned over, those that do the opposite. So the result may cross itself inside, but no gap
// leads in.
//
// A triangle that *turns* about a line through itself goes both ways. It stands at both ends of the step, and
// its bars sweep quads on all sides, which encloses what it passes on either side.
//
// The cost is the number of triangles times the number of positions.

#include "QORPolyBodySweptVolumeOper.h"

#include <algorithm>
#include <climits>

#include "PolyExceptionHR.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyComputeTriangleNormal.h"

using Poly::ThrowIfFailed;

// ---- settings ----

QORPolyBodySweptVolumeOper::QORPolyBodySweptVolumeOper(const QORTolerance* tolerance) {
  if (!tolerance) tolerance = &QORGetDefaultTolerance();
  // Tolerances for larger models have longer resolutions, but angles do not grow with a model.
  constexpr double MostParallel = 1e-3;
  _degeneracyTolerance = tolerance->GetLengthEpsilon();
  _angularTolerance = std::min(tolerance->GetResolution(), MostParallel);
  _version = 1;
}

void QORPolyBodySweptVolumeOper::ReleasePositions() { _placements = {}, _layers = {}; }

HRESULT QORPolyBodySweptVolumeOper::SetPositions(unsigned count, const QORMathTransformation* placements) {
  ReleasePositions();
  if (!placements || count == 0) return E_INVALIDARG;
  _placements.assign(placements, placements + count);
  return S_OK;
}

HRESULT QORPolyBodySweptVolumeOper::SetPositions(const PositionLayers& layers) {
  ReleasePositions();
  _layers = layers;
  return layers.empty() ? E_INVALIDARG : S_OK;
}

HRESULT QORPolyBodySweptVolumeOper::GetPositions(unsigned& count, QORMathTransformation*& placements) const {
  if (placements || _placements.empty()) return E_INVALIDARG;
  count = 0;
  placements = new QORMathTransformation[_placements.size()];
  std::copy(_placements.begin(), _placements.end(), placements);
  count = static_cast<unsigned>(_placements.size());
  return S_OK;
}

HRESULT QORPolyBodySweptVolumeOper::GetPositions(PositionLayers& layers) const {
  if (!layers.empty()) return E_INVALIDARG;
  if (_layers.empty()) return _placements.empty() ? E_FAIL : S_FALSE;
  layers = _layers;
  return S_OK;
}

HRESULT QORPolyBodySweptVolumeOper::GetEstimatedNumberOfTrianglesAndVertices(unsigned& nbTriangles,
                                                                             unsigned& nbVertices) const {
  if (!_mesh || _mesh->GetNbTriangles() == 0 || _mesh->GetNbVertices() == 0) return E_FAIL;
  const double triangles = _mesh->GetNbTriangles(), vertices = _mesh->GetNbVertices(), n = GetNbPositions();
  const auto truncate = [](double count) { return static_cast<unsigned>(std::min<double>(count, UINT_MAX)); };
  if (n <= 1) {
    nbTriangles = truncate(triangles), nbVertices = truncate(vertices);
    return S_OK;
  }
  // Every position between two others leaves a part of the mesh in the result, and every step a band along
  // the outline of the mesh, which grows with the root of its size. The factors are averages over sweeps.
  constexpr double VerticesPerTriangle = 1.4;
  const double perElbow = (_asSurfaces ? 0.27 : 0.645) * triangles;
  const double perStep = (_asSurfaces ? 70.0 : 12.5) * std::sqrt(vertices);
  nbTriangles = truncate(perElbow * (n - 2) + 2 * triangles + perStep * (n - 1));
  nbVertices = truncate(VerticesPerTriangle * nbTriangles);
  return S_OK;
}

// ---- the mesh at its positions ----

QORPolyBodySweptVolumeOper::Corners QORPolyBodySweptVolumeOper::GetTriangleVertices(int triangle) const {
  Corners corners;
  ThrowIfFailed(_mesh->GetTriangle(triangle, corners.data()));
  if (_flipped) std::swap(corners[1], corners[2]);
  return corners;
}

QORPolyBodySweptVolumeOper::Points QORPolyBodySweptVolumeOper::GetPoints(int position) const {
  Points points(_mesh->GetMaxVertexIndex() + 1);
  for (const int vertex : QORIPolySurfaceVertexIterator(*_mesh)) {
    QORMathPoint& point = points[vertex];
    if (_placements.empty()) {
      ThrowIfFailed(_layers[position] ? _layers[position]->Get(vertex, point) : E_FAIL);
    } else {
      ThrowIfFailed(_mesh->GetVertexPosition(vertex, point));
      point = _placements[position] * point;
    }
    if (!point.IsFinite()) Poly::ThrowExceptionHR(E_INVALIDARG);
  }
  return points;
}

QORMathVector QORPolyBodySweptVolumeOper::GetNormal(int triangle, const Points& points) const {
  const auto [a, b, c] = GetTriangleVertices(triangle);
  return QORPolyComputeTriangleNormal(points[a], points[b], points[c]);
}

QORPolyBodySweptVolumeOper::Way QORPolyBodySweptVolumeOper::GetWay(int triangle, const Points& from,
                                                                   const Points& to) const {
  const QORMathVector normals[] = {GetNormal(triangle, from), GetNormal(triangle, to)};
  double most = 0, least = 0;  // cosines between the motions of the corners and the normals
  for (const int corner : GetTriangleVertices(triangle)) {
    const QORMathVector motion = to[corner] - from[corner];
    if (motion.Norm() <= _degeneracyTolerance) continue;
    for (const QORMathVector& normal : normals) {
      const double cosine = motion.Normalized() * normal;
      most = std::max(most, cosine);
      least = std::min(least, cosine);
    }
  }
  if (most > _angularTolerance && least < -_angularTolerance) return Way::Turning;
  // All triangles of a face that slides in its plane go the same way, whatever rounding says of each.
  return most + least > QORGetDefaultTolerance().GetNumericEpsilon() ? Way::Ahead : Way::Behind;
}

std::vector<QORPolyBodySweptVolumeOper::Way> QORPolyBodySweptVolumeOper::GetWays(const Points& from,
                                                                                 const Points& to) const {
  std::vector<Way> ways(_mesh->GetMaxTriangleIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(*_mesh)) ways[triangle] = GetWay(triangle, from, to);
  return ways;
}

// ---- the run ----

HRESULT QORPolyBodySweptVolumeOper::Run() {
  return RunRecorded("QORPolySweptVolume", [this] {
    if (!_mesh || _mesh->GetNbTriangles() == 0 || GetNbPositions() == 0) return E_FAIL;
    return BuildResult(0, [this] { return Sweep(); });
  });
}

HRESULT QORPolyBodySweptVolumeOper::Sweep() {
  InitUseFlippedTriangles();
  _progressTotal = std::int64_t{_nbTriangles} * GetNbPositions();
  _nextReport = 0;
  const double end = 2.0 * static_cast<double>(_progressTotal);
  if (_callback) _callback->SetProgress(0, end);
  ComputeElbows();
  const HRESULT result = ComputeInterpolations();
  if (_callback) _callback->SetProgress(end, end);
  return result;
}

void QORPolyBodySweptVolumeOper::Report(std::int64_t done) {
  constexpr int ReportsPerStage = 50;
  if (!_callback || done <= _nextReport) return;
  _nextReport += _progressTotal / ReportsPerStage;
  if (!_callback->SetProgress(static_cast<double>(done), 2.0 * static_cast<double>(_progressTotal)))
    Poly::ThrowExceptionHR(E_ABORT);
}

// It counts how the triangles stand at the first position: a placement may be a mirror.
void QORPolyBodySweptVolumeOper::InitUseFlippedTriangles() {
  _flipped = false;
  _isSheet = true;
  if (_asSurfaces) return;
  const auto body = QORPolyBody::NewNative();
  if (!body->MakeFace(_mesh.get()) || QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body) != S_OK) return;
  _isSheet = false;
  const Points points = GetPoints(0);
  const QORMathPoint origin = points[GetTriangleVertices(*QORIPolyMeshTriangleIterator(*_mesh))[0]];
  double volume = 0;
  for (const int triangle : QORIPolyMeshTriangleIterator(*_mesh)) {
    const auto [a, b, c] = GetTriangleVertices(triangle);
    volume += (points[a] - origin) * ((points[b] - origin) ^ (points[c] - origin));
  }
  _flipped = volume < 0;
}

// ---- elbows ----

void QORPolyBodySweptVolumeOper::ComputeElbows() {
  const int count = GetNbPositions();
  std::int64_t done = 0;
  // A solid comes from behind at the start, and has nowhere to go at the end.
  std::vector<Way> before(_mesh->GetMaxTriangleIndex() + 1, Way::Ahead), after;
  Points here = GetPoints(0), next;
  for (int i = 0; i < count; ++i) {
    const bool isLast = i == count - 1;
    const bool isWhole = _isSheet && (i == 0 || isLast);
    if (!isLast) next = GetPoints(i + 1);
    if (isLast)
      after.assign(before.size(), Way::Behind);
    else
      after = GetWays(here, next);
    std::vector<int> vertices(here.size());  // of the result, for those of the operand at this position
    for (const int triangle : QORIPolyMeshTriangleIterator(*_mesh)) {
      const Way from = before[triangle], to = after[triangle];
      if (from != to || from == Way::Turning || isWhole) {
        Corners corners = GetTriangleVertices(triangle);
        if (i == 0 ? to == Way::Ahead : from == Way::Behind) std::swap(corners[1], corners[2]);
        for (int& corner : corners) {
          int& vertex = vertices[corner];
          if (!vertex) ThrowIfFailed(_builder.AddVertex(here[corner], vertex));
          corner = vertex;
        }
        ThrowIfFailed(AddTriangleToResult(corners[0], corners[1], corners[2], _builder));
      }
      Report(done++);
    }
    std::swap(before, after);
    std::swap(here, next);
  }
}

// ---- interpolations ----

std::vector<int> QORPolyBodySweptVolumeOper::GetFirstAtEachPlace() const {
  Points points = GetPoints(0);
  const std::vector<int> places = Poly::WeldPoints(points);
  std::vector<int> firstAt(points.size()), result(places.size());
  for (const int vertex : QORIPolySurfaceVertexIterator(*_mesh)) {
    int& first = firstAt[places[vertex]];
    if (first == 0 || _placements.empty()) first = vertex;  // layers may part them later
    result[vertex] = first;
  }
  return result;
}

std::vector<QORPolyBodySweptVolumeOper::Side> QORPolyBodySweptVolumeOper::GetSides() const {
  const std::vector<int> vertices = GetFirstAtEachPlace();
  std::vector<Side> sides;
  sides.reserve(3 * static_cast<std::size_t>(_nbTriangles));
  for (const int triangle : QORIPolyMeshTriangleIterator(*_mesh)) {
    const Corners corners = GetTriangleVertices(triangle);
    for (int s = 0; s < 3; ++s) {
      const int a = vertices[corners[s]], b = vertices[corners[(s + 1) % 3]];
      sides.push_back({std::minmax(a, b), triangle, a < b});
    }
  }
  std::sort(sides.begin(), sides.end());
  return sides;
}

void QORPolyBodySweptVolumeOper::AddQuad(const QORMathPoint& start, const QORMathPoint& end,
                                         const QORMathPoint& movedStart, const QORMathPoint& movedEnd) {
  int v[4];
  ThrowIfFailed(AddVerticesToResult(start, end, movedStart, movedEnd, v[0], v[1], v[2], v[3], _builder));
  // Where the part turns, the quad is not flat. Its outer diagonal encloses all that the bar passes.
  const bool isOuter = ((end - start) ^ (movedEnd - start)) * (movedStart - start) <= 0;
  ThrowIfFailed(AddTriangleToResult(v[0], v[1], isOuter ? v[3] : v[2], _builder));
  ThrowIfFailed(AddTriangleToResult(isOuter ? v[0] : v[1], v[3], v[2], _builder));
}

HRESULT QORPolyBodySweptVolumeOper::ComputeInterpolations() {
  const int count = GetNbPositions();
  if (count < 2) return S_FALSE;
  const std::vector<Side> sides = GetSides();
  Points from, to = GetPoints(0);
  for (int p = 0; p + 1 < count; ++p) {
    from = std::exchange(to, GetPoints(p + 1));
    const std::vector<Way> ways = GetWays(from, to);
    for (auto side = sides.begin(); side != sides.end();) {
      const auto first = side;
      const auto [a, b] = first->bar;
      int balance = 0;  // 0 where all triangles around the bar go the same way
      bool turns = false;
      for (; side != sides.end() && side->bar == first->bar; ++side) {
        const Way way = ways[side->triangle];
        balance += (way == Way::Ahead) == side->isForward ? 1 : -1;
        turns |= way == Way::Turning;
      }
      // Within a face that turns and stays flat, nothing has to be closed.
      const auto isFlat = [&](const Points& points) {
        return GetNormal(first[0].triangle, points).GetAngleTo(GetNormal(first[1].triangle, points)) <=
               _angularTolerance;
      };
      if (turns && side - first == 2 && ways[first[0].triangle] == ways[first[1].triangle])
        turns = !isFlat(from) || !isFlat(to);
      // Of two triangles that go different ways, each asks for the quad between them; at a border one does.
      const int nbQuads = std::max((std::abs(balance) + 1) / 2, turns ? 1 : 0);
      bool isForward = balance > 0;
      if (balance == 0 && turns) {
        const QORMathVector outwards =
            GetNormal(first->triangle, from) + GetNormal(std::prev(side)->triangle, from);
        isForward = ((from[b] - from[a]) ^ (to[b] - from[a])) * outwards >= 0;
      }
      for (int i = 0; i < nbQuads; ++i)
        if (isForward)
          AddQuad(from[a], from[b], to[a], to[b]);
        else
          AddQuad(from[b], from[a], to[b], to[a]);
      Report(_progressTotal + std::int64_t{p} * _nbTriangles + (side - sides.begin()) / 3);
    }
  }
  return S_OK;
}
