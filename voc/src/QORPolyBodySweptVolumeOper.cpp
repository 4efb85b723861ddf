// A body that moves through given positions sweeps over a volume. Its border consists of two kinds of pieces.
// *Elbows* are triangles of the body at one of its positions, kept where they do not dive into what is swept
// before or after. *Silhouettes* are quads that a bar sweeps between two positions; they arise where one of
// the bar's two triangles faces the motion and the other one does not, like the outline of a shape that is
// seen along the motion. Free borders of the mesh sweep quads everywhere.
//
// The pieces are decided one by one and not cut along each other. So the result encloses the swept volume,
// but may cross itself inside. A normal times a motion tells which way a triangle faces. The cost is the
// number of triangles times the number of positions.

#include "QORPolyBodySweptVolumeOper.h"

#include <algorithm>
#include <climits>

#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyBVHTreeSet.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodyRayCastingIntersection.h"
#include "QORPolyBodyRayCastingOper.h"
#include "QORPolyComputeTriangleNormal.h"

using Poly::ThrowIfFailed;

struct QORPolyBodySweptVolumeOper::Step {
  /// Start and end of the side at the first position, then at the second.
  std::array<QORMathPoint, 4> points;
  std::array<QORMathVector, 2> motions;  ///< of its start and its end
  std::array<QORMathVector, 2> normals;  ///< of the triangle at both positions
};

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

QORMathPoint QORPolyBodySweptVolumeOper::GetPosition(int vertex, int position) const {
  QORMathPoint point;
  if (_placements.empty()) {
    ThrowIfFailed(_layers[position] ? _layers[position]->Get(vertex, point) : E_FAIL);
  } else {
    ThrowIfFailed(_mesh->GetVertexPosition(vertex, point));
    point = _placements[position] * point;
  }
  if (!point.IsFinite()) Poly::ThrowExceptionHR(E_INVALIDARG);
  return point;
}

std::array<QORMathPoint, 3> QORPolyBodySweptVolumeOper::GetTrianglePosition(const Corners& corners,
                                                                            int position) const {
  return {GetPosition(corners[0], position), GetPosition(corners[1], position),
          GetPosition(corners[2], position)};
}

QORMathVector QORPolyBodySweptVolumeOper::GetTriangleNormal(const Corners& corners, int position) const {
  return GetTrianglePositionAndNormal(corners, position).normal;
}

QORPolyBodySweptVolumeOper::Placed QORPolyBodySweptVolumeOper::GetTrianglePositionAndNormal(
    const Corners& corners, int position) const {
  const auto points = GetTrianglePosition(corners, position);
  return {points, QORPolyComputeTriangleNormal(points[0], points[1], points[2])};
}

bool QORPolyBodySweptVolumeOper::GetTriangleNeighborOfBar(int triangle, int a, int b, int& neighbor) {
  ThrowIfFailed(_mesh->GetTriangleNeighborsOfBar(a, b, _neighbors));
  for (const int other : _neighbors)
    if ((neighbor = other) != triangle) return true;
  return false;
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

// A ray from outside meets a closed mesh against its normal.
void QORPolyBodySweptVolumeOper::InitUseFlippedTriangles() {
  _flipped = false;
  if (_asSurfaces) return;
  const auto body = QORPolyBody::NewNative();
  QORMathPoint a, b, c;
  QORMathBox box;
  if (!body->MakeFace(_mesh.get()) || QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*body) != S_OK ||
      FAILED(_mesh->GetTrianglePoints(*QORIPolyMeshTriangleIterator(*_mesh), a, b, c)) ||
      FAILED(QORPolyGetBoundingBox(*body, nullptr, box)))
    return;
  const QORMathPoint centroid = a + ((b - a) + (c - a)) / 3;
  const QORMathVector direction = -box.GetDiagonal().Normalized();
  // What lies within the resolution of the ray's origin would not be hit.
  const double distance = box.GetDiagonal().Norm() + 2 * QORGetDefaultTolerance().GetResolution();
  QORPolyBodyBVHTreeSet scene;
  QORPolyBodyRayCastingIntersection hits;
  if (FAILED(scene.AddPolyBody(1, *body)) ||
      FAILED(QORPolyBodyRayCastingOper(scene).CastRay(centroid - direction * distance, direction, hits)))
    return;
  // Hits within the resolution of each other do not come by their distance.
  double nearest = std::numeric_limits<double>::infinity();
  for (hits.Begin(); !hits.End(); ++hits)
    if (const double along = (hits.GetIntersectionPoint() - centroid) * direction; along < nearest) {
      nearest = along;
      _flipped = direction * hits.GetIntersectionNormal() > 0;
    }
}

// ---- elbows ----

bool QORPolyBodySweptVolumeOper::IsElbow(const Placed* before, const Placed& here,
                                         const Placed* after) const {
  if (!before && !after) return true;
  if (_asSurfaces && (!before || !after)) return true;
  if (here.normal == QORMathVector()) return false;

  // A bit for each corner that does not go to the front of the triangle on its way to the other position.
  constexpr unsigned All = 7;
  const auto cornersBehind = [&](const Placed* other) {
    if (!other) return All;
    unsigned behind = 0;
    for (int j = 0; j < 3; ++j) {
      const QORMathVector motion = other->points[j] - here.points[j];
      if (motion * here.normal < _angularTolerance * motion.Norm()) behind |= 1u << j;
    }
    return behind;
  };
  const unsigned behindBefore = cornersBehind(before), behindAfter = cornersBehind(after);
  if ((behindBefore & behindAfter) || (_asSurfaces && (behindBefore | behindAfter) != All)) return true;

  // Whether a corner has the other position on another side when it is seen from there.
  const auto changesSide = [&](const Placed* other, unsigned behind) {
    for (int j = 0; other && j < 3; ++j) {
      const QORMathVector motion = other->points[j] - here.points[j];
      const double along = motion * other->normal;
      const double limit = -_angularTolerance * other->normal.Norm() * motion.Norm();
      if ((behind != All && along <= limit) || (_asSurfaces && behind != 0 && along >= limit)) return true;
    }
    return false;
  };
  return changesSide(before, behindBefore) || changesSide(after, behindAfter);
}

void QORPolyBodySweptVolumeOper::ComputeElbows() {
  const int count = GetNbPositions();
  std::int64_t done = 0;
  std::vector<int> vertices;  // of the result, for those of the operand at this position
  for (int i = 0; i < count; ++i) {
    vertices.assign(_mesh->GetMaxVertexIndex() + 1, 0);
    for (const int triangle : QORIPolyMeshTriangleIterator(*_mesh)) {
      const Corners corners = GetTriangleVertices(triangle);
      const Placed here = GetTrianglePositionAndNormal(corners, i);
      Placed before, after;
      if (i > 0) before = GetTrianglePositionAndNormal(corners, i - 1);
      if (i < count - 1) after = GetTrianglePositionAndNormal(corners, i + 1);
      if (IsElbow(i > 0 ? &before : nullptr, here, i < count - 1 ? &after : nullptr)) {
        for (int j = 0; j < 3; ++j)
          if (!vertices[corners[j]]) ThrowIfFailed(_builder.AddVertex(here.points[j], vertices[corners[j]]));
        ThrowIfFailed(
            AddTriangleToResult(vertices[corners[0]], vertices[corners[1]], vertices[corners[2]], _builder));
      }
      Report(done++);
    }
  }
}

// ---- interpolations ----

void QORPolyBodySweptVolumeOper::AddBorderQuad(const Step& step) {
  const auto& [a, b, c, d] = step.points;
  int vertices[4];
  ThrowIfFailed(
      AddVerticesToResult(a, b, c, d, vertices[0], vertices[1], vertices[2], vertices[3], _builder));
  const auto normalOf = [&](const Corners& c) {
    return QORPolyComputeTriangleNormal(step.points[c[0]], step.points[c[1]], step.points[c[2]]);
  };
  const Corners first = step.normals[0] * step.motions[0] >= 0 ? Corners{0, 1, 2} : Corners{0, 2, 1};
  Corners second = step.normals[0] * step.motions[1] >= 0 ? Corners{3, 2, 1} : Corners{3, 1, 2};
  if (normalOf(first) * normalOf(second) < 0) std::swap(second[1], second[2]);
  for (const Corners& c : {first, second})
    ThrowIfFailed(AddTriangleToResult(vertices[c[0]], vertices[c[1]], vertices[c[2]], _builder));
}

bool QORPolyBodySweptVolumeOper::IsSilhouette(const Step& step, const std::array<QORMathVector, 2>& neighbor,
                                              bool retreating) const {
  // 1: the triangle faces the motion, -1: it faces away, 0: it glides.
  const auto sideOf = [this](const QORMathVector& normal, const QORMathVector& motion) {
    const double along = normal * motion, limit = _angularTolerance * normal.Norm() * motion.Norm();
    return along > limit ? 1 : along < -limit ? -1 : 0;
  };
  // Whether the two triangles turn from front to back within the step, or the other way.
  bool begins = false, ends = false;
  for (int position = 0; position < 2; ++position)
    for (const QORMathVector& motion : step.motions) {
      const int own = sideOf(step.normals[position], motion), other = sideOf(neighbor[position], motion);
      if (retreating ? own * other < 0 : own * other <= 0) return true;
      if (position == 0)
        begins |= retreating ? own > 0 && other > 0 : own <= 0 && other <= 0;
      else
        ends |= retreating ? own < 0 && other < 0 : own >= 0 && other >= 0;
    }
  return begins && ends;
}

void QORPolyBodySweptVolumeOper::AddSilhouetteQuad(const Step& step,
                                                   const std::array<QORMathVector, 2>& neighbor) {
  bool reversed = false, retreating = false;
  if (step.normals[0].Norm() > _degeneracyTolerance && neighbor[0].Norm() > _degeneracyTolerance) {
    const QORMathVector outwards = step.normals[0] + neighbor[0];
    if (outwards.Norm() <= _angularTolerance) {  // a fold
      reversed = step.normals[0] * step.motions[0] < 0;
    } else {
      reversed = (outwards ^ (step.points[1] - step.points[0])) * step.motions[0] <= 0;
      retreating = outwards * step.motions[0] < _degeneracyTolerance &&
                   outwards * step.motions[1] < _degeneracyTolerance;
    }
  }
  if (!IsSilhouette(step, neighbor, retreating)) return;
  // Inside an inner bend no side is the outer one. There the quad turns so that it closes the surface.
  const double along = step.normals[0] * step.motions[0], neighborAlong = neighbor[0] * step.motions[0];
  if (along * neighborAlong < 0) reversed = along < 0;
  const auto& [start, end, movedStart, movedEnd] = step.points;
  int v[4];
  ThrowIfFailed(AddVerticesToResult(start, end, movedStart, movedEnd, v[0], v[1], v[2], v[3], _builder));
  for (Corners c : {Corners{v[0], v[1], v[3]}, Corners{v[0], v[3], v[2]}}) {
    if (reversed) std::swap(c[1], c[2]);
    ThrowIfFailed(AddTriangleToResult(c[0], c[1], c[2], _builder));
  }
}

HRESULT QORPolyBodySweptVolumeOper::ComputeInterpolations() {
  const int count = GetNbPositions();
  if (count < 2) return S_FALSE;
  std::int64_t done = _progressTotal;
  for (const int triangle : QORIPolyMeshTriangleIterator(*_mesh)) {
    const Corners corners = GetTriangleVertices(triangle);
    // Triangles come in ascending number, and a bar belongs to the first of its two.
    struct Side {
      bool isBorder = false, isOwn = false;
      Corners neighbor{};
      std::array<QORMathVector, 2> normals;  // of the neighbour
    } sides[3];
    for (int s = 0; s < 3; ++s) {
      Side& side = sides[s];
      int neighbor = 0;
      side.isBorder = !GetTriangleNeighborOfBar(triangle, corners[s], corners[(s + 1) % 3], neighbor);
      side.isOwn = neighbor > triangle;
      if (!side.isOwn) continue;
      side.neighbor = GetTriangleVertices(neighbor);
      side.normals[1] = GetTriangleNormal(side.neighbor, 0);
    }
    Placed to = GetTrianglePositionAndNormal(corners, 0);
    for (int p = 0; p + 1 < count; ++p) {
      const Placed from = std::exchange(to, GetTrianglePositionAndNormal(corners, p + 1));
      for (int a = 0; a < 3; ++a) {
        const int b = (a + 1) % 3;
        const Step step{{from.points[a], from.points[b], to.points[a], to.points[b]},
                        {to.points[a] - from.points[a], to.points[b] - from.points[b]},
                        {from.normal, to.normal}};
        Side& side = sides[a];
        if (side.isBorder) AddBorderQuad(step);
        if (!side.isOwn) continue;
        side.normals = {side.normals[1], GetTriangleNormal(side.neighbor, p + 1)};
        AddSilhouetteQuad(step, side.normals);
      }
      Report(done + p);
    }
    done += count;
  }
  return S_OK;
}
