// Remeshing by subdivision, as with MAPS (Lee, Sweldens and others). The decimator leaves a coarse *base*
// mesh and lays the whole input onto it, which gives the *map*. The base mesh is cut in four at each level,
// with flips and smoothing in between. After the last cut each vertex is looked up in the map, and goes to
// the same place in the same triangle of the input, on the true surface. There it is smoothed once more. Each
// level has four times as many triangles as the one before.
//
// A border bar of the base mesh stands for a *stretch* of the input's border, which may bend; its new
// vertices are spread along that. Triangles that have room for such a bend are *held*: neither flips nor
// smoothing may change them.

#include "QORPolyMeshRemeshOper.h"

#include <algorithm>
#include <cmath>

#include "PolyRemeshingBorder.h"
#include "PolyRemeshingFan.h"
#include "PolyRemeshingFlips.h"
#include "PolyRemeshingSurface.h"
#include "PolyRemeshingTriangleGrid.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshBorderLoops.h"
#include "QORPolyMeshDecimatorForRemeshingOper.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshNormalComputer.h"

using namespace Poly::Remeshing;

namespace {

/// Puts the inner vertices of a stretch of a mesh's border on a polyline, at equal steps of its length. Where
/// the polyline bends about half a step around such a place, the vertex goes to the sharpest bend there.
void SpreadAlong(const std::vector<QORMathPoint>& polyline, QORIPolyMesh& mesh,
                 const std::vector<int>& stretch) {
  constexpr double LeastBend =
      4 * LargestCut;  // cut by half a step on both sides, it loses a quarter of that
  const std::vector<double> lengths = GetArcLengths(polyline);
  const std::size_t nbSteps = stretch.size() - 1;
  const double step = lengths.back() / nbSteps;
  std::size_t end = 1, corner = 1;
  for (std::size_t i = 1; i < nbSteps; ++i) {
    const double wanted = step * i;
    while (end + 1 < lengths.size() && lengths[end] < wanted) ++end;
    const double length = lengths[end] - lengths[end - 1];
    if (!(length > 0)) continue;
    QORMathPoint place =
        polyline[end - 1] + (polyline[end] - polyline[end - 1]) * ((wanted - lengths[end - 1]) / length);

    double sharpest = 0;
    for (; corner + 1 < polyline.size() && (i + 1 == nbSteps || lengths[corner] < wanted + step / 2);
         ++corner) {
      const double bend =
          (polyline[corner] - polyline[corner - 1]).GetAngleTo(polyline[corner + 1] - polyline[corner]);
      const double weight = bend * (1 - std::abs(lengths[corner] - wanted) / step);
      if (bend < LeastBend || weight <= sharpest) continue;
      sharpest = weight;
      place = polyline[corner];
    }
    mesh.SetVertexPosition(stretch[i], place);
  }
}

/// Returns true if the polyline leaves the line between its ends by more than rounding explains.
bool IsBent(const std::vector<QORMathPoint>& polyline) {
  constexpr double Rounding = 1e-9;
  if (polyline.size() < 3) return false;
  const QORMathPoint &start = polyline.front(), &end = polyline.back();
  return std::ranges::any_of(polyline, [&](const QORMathPoint& point) {
    return point.DistanceTo(FootOnLine(point, start, end)) > Rounding * start.DistanceTo(end);
  });
}

/// Slides each vertex of a loop along its longer bar until it is equally far from both of its neighbours. One
/// stays where the loop would lose a corner.
void EqualizeBoundaryLoop(QORIPolyMesh& mesh, const QORRawCollint& loop) {
  const int size = loop.Size();
  for (int k = 1; k <= size; ++k) {
    const QORMathPoint here = PositionOf(mesh, loop[k]);
    QORMathPoint far = PositionOf(mesh, loop[k == 1 ? size : k - 1]),
                 near = PositionOf(mesh, loop[k % size + 1]);
    if (here.SquareDistanceTo(near) > here.SquareDistanceTo(far)) std::swap(far, near);
    const double share = 0.5 * far.SquareDistanceTo(near) / ((here - far) * (near - far));
    const QORMathPoint to = far + (here - far) * share;
    if (std::isfinite(share) &&
        here.DistanceTo(FootOnLine(here, to, near)) <= LargestCut * here.DistanceTo(far))
      mesh.SetVertexPosition(loop[k], to);
  }
}

/// Whether a triangle has turned too far from its former normal, or has a bar that is too short.
bool IsSpoilt(const Corners& corners, const QORMathVector& formerNormal) {
  constexpr double ShortestBar = 1e-3;
  for (int k = 0; k < 3; ++k)
    if (corners[k].SquareDistanceTo(corners[(k + 1) % 3]) < ShortestBar * ShortestBar) return true;
  return TurnsFrom(NormalOf(corners), formerNormal, std::cos(QORPIBY4));
}

}  // namespace

/// One run. The *map* is the input laid on the base mesh; with the input itself, which has the same
/// triangles, it leads from each point of the base mesh to a point of the surface.
class QORPolyMeshRemeshOper::Pipeline {
 public:
  Pipeline(const QORPolyMeshRemeshOper& oper, QORIPolyMesh& rebuilt, QORIPolyMesh& map,
           const QORIPolyMesh& input)
      : _oper(oper), _mesh(rebuilt), _map(map), _input(input), _baseBorder(rebuilt), _inputBorder(input) {}

  /// Takes the base mesh from the decimator.
  HRESULT Run() {
    HoldTrianglesAtBends();
    FlipUntilStable();
    Smooth();
    _map.Project(*_oper._mesh);
    if (_oper._level <= 0 || _oper._onlyDecimates) return S_OK;
    if (const HRESULT result = CheckGrowth(_mesh.GetNbTriangles(), _oper._level); FAILED(result))
      return result;

    _map.Project(_mesh);
    for (int level = 1; level <= _oper._level; ++level)
      if (const HRESULT result = Subdivide(/*isLast=*/level == _oper._level); FAILED(result)) return result;
    _isHeld.clear();
    Relax();
    return S_OK;
  }

 private:
  /// A border bar of the base mesh stands for a stretch of the input's border, and `FitBoundaries` moves the
  /// vertices that the bar gets onto the bends of that stretch. The decimator has left room for this in the
  /// triangles there, so until the last fit neither flips nor smoothing may change them: others would fold
  /// over.
  void HoldTrianglesAtBends() {
    std::vector<int> bends;
    const Border border(_mesh);
    for (const auto& [a, b] : _baseBorder.GetBars())
      if (IsBent(GetInputStretch(a, b, _map.GetMesh())))
        for (const int vertex : FindNewStretch(border, a, b)) bends.push_back(vertex);

    _isHeld.assign(_mesh.GetMaxVertexIndex() + 1, false);
    QORRawCollint around;
    for (const int vertex : bends) {
      _isHeld[vertex] = true;
      _mesh.GetVertexNeighborsOfVertex(vertex, around);
      for (const int neighbour : around) _isHeld[neighbour] = true;
    }
  }

  void FlipUntilStable() {
    if (!_oper._flips) return;
    Poly::Remeshing::FlipUntilStable(
        _mesh, FlipGain::Double, [&](int a, int b) { return !_isHeld.empty() && _isHeld[a] && _isHeld[b]; });
  }
  void Smooth(bool isWeighted = false) {
    if (!_oper._smooths) return;
    QORRawCollint held;
    for (std::size_t vertex = 0; vertex < _isHeld.size(); ++vertex)
      if (_isHeld[vertex]) held.Append(static_cast<int>(vertex));
    _oper.MoveVertices(&_mesh, held, isWeighted);
  }

  /// The stretch of the input's border for which the border bar ab of the base mesh stands, as it lies in
  /// `guide`.
  std::vector<QORMathPoint> GetInputStretch(int a, int b, const QORIPolyMesh& guide) const {
    std::vector<QORMathPoint> polyline;
    for (const int vertex : _inputBorder.FindStretch(a, b, [&](int v) { return !_mesh.IsVertex(v); }))
      if (guide.IsVertex(vertex)) polyline.push_back(PositionOf(guide, vertex));
    return polyline;
  }
  /// The vertices that the bar has become.
  std::vector<int> FindNewStretch(const Border& border, int a, int b) const {
    return border.FindStretch(a, b, [&](int vertex) { return vertex > _input.GetMaxVertexIndex(); });
  }

  /// The last level leaves the base mesh for the surface.
  HRESULT Subdivide(bool isLast) {
    if (const HRESULT result = SplitInFour(_mesh, _oper._boundaryMapping); FAILED(result)) return result;
    HoldTrianglesAtBends();
    FlipUntilStable();
    Smooth();
    _map.Project(_mesh);
    FitBoundaries(isLast ? _input : _map.GetMesh());
    _map.Project(_mesh, isLast ? &_input : nullptr);
    return S_OK;
  }

  /// Spreads the new vertices of each border bar of the base mesh along the stretch of the input that it
  /// stands for, as that lies in `guide`.
  void FitBoundaries(const QORIPolyMesh& guide) {
    if (_baseBorder.GetBars().empty()) return;
    const Border border(_mesh);
    for (const auto& [a, b] : _baseBorder.GetBars())
      if (const std::vector<QORMathPoint> polyline = GetInputStretch(a, b, guide); polyline.size() >= 2)
        SpreadAlong(polyline, _mesh, FindNewStretch(border, a, b));
  }

  void Relax() {
    constexpr int NbRounds = 15;
    const Surface surface(_input);
    Smooth();
    surface.Project(_mesh);
    if (!_oper._constraintVertices) {
      QORPolyMeshBorderLoops border(&_mesh);
      border.Run();
      for (const QORRawCollint& loop : border.GetLoops()) EqualizeBoundaryLoop(_mesh, loop);
    }
    for (int round = 0; round < NbRounds; ++round) {
      Smooth(/*isWeighted=*/true);
      FlipUntilStable();
    }
    surface.Project(_mesh);
  }

  const QORPolyMeshRemeshOper& _oper;
  QORIPolyMesh& _mesh;
  const Surface _map;
  const QORIPolyMesh& _input;
  const Border _baseBorder, _inputBorder;
  std::vector<bool> _isHeld;  ///< by vertex; empty once nothing is held
};

HRESULT QORPolyMeshRemeshOper::Run() {
  if (!referenceMesh || !_mesh) return S_FALSE;
  if (_level > MaxLevel) return E_INVALIDARG;
  const auto input = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(_mesh));

  QORPolyMeshDecimatorForRemeshingOper decimator(_mesh, referenceMesh);
  PassSharpnessTo(decimator);
  decimator.ActivateGetTheReferenceMesh(_getsReference);
  decimator.SetLevelOfSubdivisibility(_level);
  if (_constraintVertices) decimator.SetBoundaryConstraints(*_constraintVertices, *_constraintStatuses);
  if (const HRESULT result = decimator.Run(); result != S_OK) return result;

  const bool swaps = _getsReference && _onlyDecimates;
  const HRESULT result =
      Pipeline(*this, swaps ? *referenceMesh : *_mesh, swaps ? *_mesh : *referenceMesh, *input).Run();
  QORPolyMeshNormalComputer::ComputeVertexNormals(*_mesh);
  return result;
}

void QORPolyMeshRemeshOper::ProjectMeshOnMesh(QORIPolyMesh* moved, const QORIPolyMesh* target) const {
  if (moved && target) Surface(*target).Project(*moved);
}

void QORPolyMeshRemeshOper::SmoothTheMesh(QORIPolyMesh* mesh, const QORRawCollint& fixed) const {
  if (mesh) MoveVertices(mesh, fixed, /*isWeighted=*/false);
}

void QORPolyMeshRemeshOper::MoveVertices(QORIPolyMesh* mesh, const QORRawCollint& fixed,
                                         bool isWeighted) const {
  constexpr int NbPasses = 4;
  std::vector<bool> isFixed(mesh->GetMaxVertexIndex() + 1);
  for (const int vertex : fixed)
    if (mesh->IsVertex(vertex)) isFixed[vertex] = true;

  Fan fan;
  std::vector<QORMathVector> normals;
  const auto isSharp = [&] {
    // The larger the angle, the smaller its cosine: two arc cosines do for all triangles.
    double least = 1, greatest = -1;
    for (std::size_t k = 1; k < normals.size(); ++k) {
      const double cosine = std::clamp(normals[k - 1] * normals[k], -1.0, 1.0);
      least = std::min(least, cosine);
      greatest = std::max(greatest, cosine);
    }
    const double largest = std::acos(least), smallest = std::acos(greatest);
    return !(largest < _sharpness.GetLeast() && largest - smallest < _sharpness.spread);
  };
  const auto relax = [&](int vertex) {
    const QORRawCollint& triangles = fan.GetListedTriangles();
    normals.clear();
    QORMathVector normal, way;
    for (const int triangle : triangles)
      normal += normals.emplace_back(NormalOf(CornersOf(*mesh, triangle)).Normalized());
    if (_sharpness.isDetected && isSharp()) return;
    normal.Normalize();

    const QORMathPoint position = PositionOf(*mesh, vertex);
    double sum = 0;
    for (const int triangle : triangles) {
      const Corners corners = CornersOf(*mesh, triangle);
      const double weight = isWeighted ? NormalOf(corners).Norm() : 1;
      for (const QORMathPoint& corner : corners) way += (corner - position) * weight;
      sum += 2 * weight;  // the vertex itself is one of the corners
    }
    if (!(sum > 0)) return;
    way /= sum;
    mesh->SetVertexPosition(vertex, position + (way - normal * (way * normal)));
    for (int k = 1; k <= triangles.Size(); ++k)
      if (IsSpoilt(CornersOf(*mesh, triangles[k]), normals[k - 1])) {
        mesh->SetVertexPosition(vertex, position);
        return;
      }
  };
  for (int pass = 0; pass < NbPasses; ++pass)
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
      if (!isFixed[vertex] && fan.ReadClosed(*mesh, vertex)) relax(vertex);
}
