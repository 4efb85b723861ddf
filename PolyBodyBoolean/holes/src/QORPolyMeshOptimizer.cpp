// Discrete fairing after Kobbelt. The *umbrella* of a vertex is the fan of triangles around it, and its
// Laplacian the weighted mean of the ways to its neighbours. A pass of the first order moves each vertex by
// its Laplacian, which makes the patch a membrane. A pass of the second order moves it against the Laplacian
// of the Laplacians, which makes it a thin plate that goes on smoothly from the surface around the hole. That
// step would be too long, so it is divided by `mu`, which follows from the numbers of neighbours.
//
// The time of a pass is linear in the triangles. A change spreads by one or two rings of triangles in a pass,
// so large patches need many.

#include "QORPolyMeshOptimizer.h"

#include <algorithm>

#include "QORIPolyHoleBoundary.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORIPolySurfaceVertexFacetNeighborhood.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORProgressCallback.h"
#include "QORTolerance.h"

namespace {

/// A weighted mean of differences.
class WeightedMean {
 public:
  void Add(double weight, const QORMathVector& difference) {
    _sum += difference * weight;
    _weight += weight;
  }
  /// Weights that do not add up to more than 0 say nothing about where to go.
  QORMathVector Get() const { return _weight > 0.0 ? _sum / _weight : QORMathVector(); }

 private:
  QORMathVector _sum;
  double _weight = 0.0;
};

/// A weight that would be infinite is left out.
double Quotient(double dividend, double divisor) { return divisor > 0.0 ? dividend / divisor : 0.0; }

}  // namespace

/// The mesh during one run. Its triangles do not change, so the umbrella of each vertex is read once.
class QORPolyMeshOptimizer::Patch {
 public:
  Patch(const QORPolyMeshOptimizer& settings, QORIPolyMesh& mesh) : _settings(settings), _mesh(mesh) {
    if (settings._tolerance) _smallestLength = settings._tolerance->GetLengthEpsilon();
  }

  HRESULT Read(const QORIPolySurfaceVertexFacetNeighborhood& neighborhood);
  /// Makes up to `limit` passes of order 1 or 2.
  HRESULT Fairing(int order, int limit, QORProgressCallback& progress);

 private:
  struct Umbrella {
    QORMathPoint position;
    QORMathVector laplacian;                 ///< of the first order, at the start of the present pass
    std::vector<std::pair<int, int>> pairs;  ///< the two other corners of each triangle around the vertex
    std::vector<QORIPolyHoleBoundary::PointPair> outerPairs;  ///< the same for the surrounding surface
    double mu = 1.0;  ///< how strongly the vertex's own position enters its Laplacian of the second order
  };

  HRESULT AddAdjTriangles(int vertex, const QORRawCollint& triangles);
  void AddAdjTrianglesFromBoundary(int vertex);
  HRESULT ComputeMu(const QORIPolySurfaceVertexFacetNeighborhood& neighborhood);
  /// Returns how much the neighbours a and b of p count.
  std::pair<double, double> GetWeights(const QORMathPoint& p, const QORMathPoint& a,
                                       const QORMathPoint& b) const {
    // Inline for the most common kind, which is asked for each triangle in each pass.
    return _settings._laplacianType == Uniform ? std::pair(1.0, 1.0) : ComputeWeights(p, a, b);
  }
  std::pair<double, double> ComputeWeights(const QORMathPoint& p, const QORMathPoint& a,
                                           const QORMathPoint& b) const;
  QORMathVector ComputeFirstOrderLaplacian(const Umbrella& umbrella) const;
  QORMathVector ComputeSecondOrderLaplacian(const Umbrella& umbrella) const;
  /// Returns S_FALSE when no vertex has moved.
  HRESULT MakePass(int order);

  const QORPolyMeshOptimizer& _settings;
  QORIPolyMesh& _mesh;
  double _smallestLength = 0.0;
  std::vector<Umbrella> _umbrellas;  ///< by vertex number
  std::vector<int> _freeVertices;
};

HRESULT QORPolyMeshOptimizer::Patch::Read(const QORIPolySurfaceVertexFacetNeighborhood& neighborhood) {
  _umbrellas.resize(_mesh.GetMaxVertexIndex() + 1);
  QORRawCollint triangles;
  for (const int vertex : QORIPolySurfaceVertexIterator(_mesh)) {
    HRESULT result = _mesh.GetVertexPosition(vertex, _umbrellas[vertex].position);
    if (SUCCEEDED(result)) result = _mesh.GetTriangleNeighborsOfVertex(vertex, triangles);
    if (SUCCEEDED(result)) result = AddAdjTriangles(vertex, triangles);
    if (FAILED(result)) return result;
    AddAdjTrianglesFromBoundary(vertex);
    if (!neighborhood.IsBoundaryVertex(vertex) && neighborhood.IsVertexManifold(vertex))
      _freeVertices.push_back(vertex);
  }
  return ComputeMu(neighborhood);
}

HRESULT QORPolyMeshOptimizer::Patch::AddAdjTriangles(int vertex, const QORRawCollint& triangles) {
  _umbrellas[vertex].pairs.reserve(triangles.Size());
  for (const int triangle : triangles) {
    int corners[3];
    if (const HRESULT result = _mesh.GetTriangle(triangle, corners); FAILED(result)) return result;
    const int at = corners[0] == vertex ? 0 : corners[1] == vertex ? 1 : 2;
    _umbrellas[vertex].pairs.emplace_back(corners[(at + 1) % 3], corners[(at + 2) % 3]);
  }
  return S_OK;
}

void QORPolyMeshOptimizer::Patch::AddAdjTrianglesFromBoundary(int vertex) {
  const auto found = _settings._boundaryNodes.find(vertex);
  if (found == _settings._boundaryNodes.end()) return;
  const auto [boundary, node] = found->second;
  _settings._boundaries[boundary]->GetAdjTriangles(node, _umbrellas[vertex].outerPairs);
}

HRESULT QORPolyMeshOptimizer::Patch::ComputeMu(const QORIPolySurfaceVertexFacetNeighborhood& neighborhood) {
  std::vector<double> sums(_umbrellas.size());
  std::vector<int> valences(_umbrellas.size());
  QORRawCollint neighbors;
  for (const int vertex : QORIPolySurfaceVertexIterator(_mesh)) {
    neighbors.RemoveAll();
    if (const HRESULT result = neighborhood.GetVertexNeighborsOfVertex(vertex, neighbors); FAILED(result))
      return result;
    valences[vertex] = neighbors.Size();
    for (const int neighbor : neighbors) sums[neighbor] += 1.0 / neighbors.Size();
  }
  for (const int vertex : _freeVertices)
    _umbrellas[vertex].mu = 1.0 + Quotient(sums[vertex], valences[vertex]);
  return S_OK;
}

std::pair<double, double> QORPolyMeshOptimizer::Patch::ComputeWeights(const QORMathPoint& p,
                                                                      const QORMathPoint& a,
                                                                      const QORMathPoint& b) const {
  if (_settings._laplacianType == InverseDistance)
    return {Quotient(1.0, std::max(_smallestLength, p.DistanceTo(a))),
            Quotient(1.0, std::max(_smallestLength, p.DistanceTo(b)))};
  if (_settings._laplacianType == Cotangent) {
    const double twiceArea = std::max(_smallestLength * _smallestLength, ((a - b) ^ (p - b)).Norm());
    return {Quotient((a - b) * (p - b), twiceArea), Quotient((b - a) * (p - a), twiceArea)};
  }
  return {1.0, 1.0};
}

QORMathVector QORPolyMeshOptimizer::Patch::ComputeFirstOrderLaplacian(const Umbrella& umbrella) const {
  WeightedMean mean;
  const auto add = [&](const QORMathPoint& a, const QORMathPoint& b) {
    const auto [weightA, weightB] = GetWeights(umbrella.position, a, b);
    mean.Add(weightA, a - umbrella.position);
    mean.Add(weightB, b - umbrella.position);
  };
  for (const auto& [a, b] : umbrella.pairs) add(_umbrellas[a].position, _umbrellas[b].position);
  for (const auto& [a, b] : umbrella.outerPairs) add(a, b);
  return mean.Get();
}

QORMathVector QORPolyMeshOptimizer::Patch::ComputeSecondOrderLaplacian(const Umbrella& umbrella) const {
  WeightedMean mean;
  for (const auto& [first, second] : umbrella.pairs) {
    const Umbrella &a = _umbrellas[first], &b = _umbrellas[second];
    const auto [weightA, weightB] = GetWeights(umbrella.position, a.position, b.position);
    mean.Add(weightA, a.laplacian - umbrella.laplacian);
    mean.Add(weightB, b.laplacian - umbrella.laplacian);
  }
  return -mean.Get() / umbrella.mu;
}

HRESULT QORPolyMeshOptimizer::Patch::MakePass(int order) {
  constexpr double GradientShare = 0.9, LaplacianShare = 0.1;
  for (Umbrella& umbrella : _umbrellas) umbrella.laplacian = ComputeFirstOrderLaplacian(umbrella);

  bool hasMoved = false;
  for (const int vertex : _freeVertices) {
    Umbrella& umbrella = _umbrellas[vertex];
    QORMathVector move = order == 1 ? umbrella.laplacian : ComputeSecondOrderLaplacian(umbrella);
    if (_settings._gradient && *_settings._gradient) {
      const QORMathVector gradient = (*_settings._gradient)(umbrella.position);
      if (gradient.Norm() > _settings._epsChange) move = gradient * GradientShare + move * LaplacianShare;
    }
    if (!(move.Norm() > _settings._epsChange)) continue;
    umbrella.position += move;
    if (const HRESULT result = _mesh.SetVertexPosition(vertex, umbrella.position); FAILED(result))
      return result;
    hasMoved = true;
  }
  return hasMoved ? S_OK : S_FALSE;
}

HRESULT QORPolyMeshOptimizer::Patch::Fairing(int order, int limit, QORProgressCallback& progress) {
  HRESULT result = S_OK;
  for (int pass = 0; pass < limit && result == S_OK; ++pass) {
    result = MakePass(order);
    if (FAILED(result)) return result;
    if (_settings._observer) _settings._observer->ReactToStep();
    if (!progress.SetProgress(100.0 * pass / limit, 100.0)) return E_ABORT;
  }
  return progress.SetProgress(100.0, 100.0) ? S_OK : E_ABORT;
}

HRESULT QORPolyMeshOptimizer::AddBoundaryInformation(const QORIPolyHoleBoundary& boundary) {
  if (boundary.GetNbNodes() < 1) return E_INVALIDARG;
  const int number = static_cast<int>(_boundaries.size());
  _boundaries.push_back(&boundary);
  for (int node = 0; node < boundary.GetNbNodes(); ++node)
    _boundaryNodes[boundary.GetMeshIndex(node)] = {number, node};
  return S_OK;
}

HRESULT QORPolyMeshOptimizer::Run(QORIPolyMesh& mesh) {
  const auto neighborhood = mesh.GetVertexFacetNeighborhood();
  if (!neighborhood) return E_INVALIDARG;
  if (_observer) _observer->BeginMeshOptimizer(mesh);

  Patch patch(*this, mesh);
  QORProgressCallback firstOrder(_progress, 10.0, 20.0), secondOrder(_progress, 20.0, 100.0);
  HRESULT result = _nbMaxIteFirst > 0 || _nbMaxIteSecond > 0 ? patch.Read(*neighborhood) : S_OK;
  if (SUCCEEDED(result)) result = patch.Fairing(1, _nbMaxIteFirst, firstOrder);
  if (SUCCEEDED(result)) result = patch.Fairing(2, _nbMaxIteSecond, secondOrder);
  if (SUCCEEDED(result)) result = QORPolyMeshNormalComputer::ComputeVertexNormals(mesh, false);

  if (_observer) _observer->EndMeshOptimizer();
  return FAILED(result) ? result : S_OK;
}
