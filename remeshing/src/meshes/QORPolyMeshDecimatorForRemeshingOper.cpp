#include "QORPolyMeshDecimatorForRemeshingOper.h"

#include <algorithm>
#include <functional>

#include "PolyDisjointSets.h"
#include "PolyRemeshingVertexRemover.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshBorderLoops.h"

using namespace Poly::Remeshing;

namespace {

/// How many times as long as usual the sides of a new triangle may be. Where a vertex of an even mesh goes,
/// some get sqrt(3) times as long, so with less than that such a mesh would stay as it is. With much more,
/// smooth regions would get far larger triangles than those that hold details.
constexpr double LargestGrowth = 1.75;

/// Chooses which vertices are tried, and in which order.
class Decimation {
 public:
  Decimation(QORIPolyMesh& base, VertexRemover& remover, const std::vector<bool>& isLocked)
      : _base(base),
        _remover(remover),
        _isLocked(isLocked),
        _pieces(static_cast<int>(isLocked.size())),
        _states(isLocked.size()) {
    for (const int triangle : QORIPolyMeshTriangleIterator(base)) {
      const auto [a, b, c] = VerticesOf(base, triangle);
      _pieces.Unite(a, b);
      _pieces.Unite(b, c);
    }
  }

  /// Takes the vertices of the worst triangles first for as long as that helps, then those with the most
  /// triangles.
  void Run() {
    std::size_t nbLeft = 0;
    for (Order order = ByQuality;;) {
      if (RunPass(order)) continue;
      if (order == ByValence) return;
      if (std::exchange(nbLeft, _candidates.size()) == _candidates.size()) order = ByValence;
    }
  }

 private:
  enum Order { ByQuality, ByValence };
  /// A pass has two rounds. In each, a vertex that is due makes its neighbours wait, so that no two removals
  /// of a round share a triangle.
  enum State : char { Waiting, DueInFirstRound, DueInSecondRound };
  struct Candidate {
    double priority;  ///< the lowest first
    int vertex;
  };

  /// Returns whether it removed any vertex.
  bool RunPass(Order order) {
    const std::vector<double> usualSides = GetUsualSides();
    _candidates.clear();
    for (const int vertex : QORIPolySurfaceVertexIterator(_base)) {
      if (_isLocked[vertex]) continue;
      _candidates.push_back({GetPriority(vertex, order), vertex});
      _states[vertex] = DueInFirstRound;
    }
    std::stable_sort(_candidates.begin(), _candidates.end(),
                     [](const Candidate& a, const Candidate& b) { return a.priority < b.priority; });

    bool hasRemoved = false;
    for (const State due : {DueInFirstRound, DueInSecondRound}) {
      for (const Candidate& candidate : _candidates) {
        if (_states[candidate.vertex] != due) continue;
        _base.GetVertexNeighborsOfVertex(candidate.vertex, _around);
        for (const int neighbour : _around) _states[neighbour] = Waiting;
      }
      for (const Candidate& candidate : _candidates) {
        if (_states[candidate.vertex] != due) {
          _states[candidate.vertex] = DueInSecondRound;
          continue;
        }
        _remover.SetLongestSide(LargestGrowth * usualSides[_pieces.Find(candidate.vertex)]);
        hasRemoved |= _remover.ReTriangulationUnderVertex(candidate.vertex);
      }
    }
    return hasRemoved;
  }

  /// Returns the harmonic mean of the triangles' longest sides in each piece that hangs together, by its
  /// number. Fine triangles count most in it: those that the shape needs are the ones that the others have to
  /// match. But a few specks must not decide for all, so none counts as less than a tenth of the plain mean.
  std::vector<double> GetUsualSides() const {
    constexpr double Speck = 0.1;
    std::vector<double> counts(_pieces.Size()), sums(_pieces.Size()), inverseSums(_pieces.Size());
    const auto forEachSide = [&](const auto& act) {
      for (const int triangle : QORIPolyMeshTriangleIterator(_base))
        act(_pieces.Find(VerticesOf(_base, triangle)[0]), LongestSide(CornersOf(_base, triangle)));
    };
    forEachSide([&](int piece, double side) {
      ++counts[piece];
      sums[piece] += side;
    });
    forEachSide([&](int piece, double side) {
      inverseSums[piece] += 1 / std::max(side, Speck * sums[piece] / counts[piece]);
    });
    std::ranges::transform(counts, inverseSums, counts.begin(), std::divides());
    return counts;
  }

  double GetPriority(int vertex, Order order) {
    _base.GetTriangleNeighborsOfVertex(vertex, _around);
    if (order == ByValence) return 1.0 / (_around.Size() + 1);
    double worst = 1;
    for (const int triangle : _around) worst = std::min(worst, ShapeQuality(CornersOf(_base, triangle)));
    return worst;
  }

  QORIPolyMesh& _base;
  VertexRemover& _remover;
  const std::vector<bool>& _isLocked;
  Poly::DisjointSets _pieces;  ///< of vertices
  std::vector<State> _states;  ///< by vertex
  std::vector<Candidate> _candidates;
  QORRawCollint _around;
};

/// Subdivision puts few vertices on the stretch that a new bar on the border stands for, and would cut the
/// corners between them. So the vertices at which the border turns by that angle stay.
void LockCorners(const QORIPolyMesh& mesh, double leastAngle, std::vector<bool>& isLocked) {
  QORPolyMeshBorderLoops border(&mesh);
  border.Run();
  for (const QORRawCollint& loop : border.GetLoops())
    for (int k = 1, before = loop[loop.Size()]; k <= loop.Size(); before = loop[k++]) {
      const QORMathPoint here = PositionOf(mesh, loop[k]);
      const QORMathVector back = here - PositionOf(mesh, before),
                          ahead = PositionOf(mesh, loop[k % loop.Size() + 1]) - here;
      if (back.GetAngleTo(ahead) >= leastAngle) isLocked[loop[k]] = true;
    }
}

}  // namespace

HRESULT QORPolyMeshDecimatorForRemeshingOper::Run() {
  if (!AreEditableTwins(_mesh, _mapMesh)) return S_FALSE;
  const int nbConstraints = _constraintVertices ? _constraintVertices->Size() : 0;
  if (_constraintStatuses && _constraintStatuses->Size() != nbConstraints) return S_FALSE;
  QORIPolyMesh& base = _swapsMeshes ? *_mapMesh : *_mesh;
  QORIPolyMesh& mapMesh = _swapsMeshes ? *_mesh : *_mapMesh;

  std::vector<bool> isLocked(base.GetMaxVertexIndex() + 1);
  for (int k = 1; k <= nbConstraints; ++k)
    if ((*_constraintStatuses)[k] == Locked && base.IsVertex((*_constraintVertices)[k]))
      isLocked[(*_constraintVertices)[k]] = true;
  if (_sharpness.isDetected) LockCorners(base, _sharpness.GetLeast(), isLocked);

  MapMesh map(mapMesh, isLocked);
  VertexRemover remover(base, map, _level, _sharpness.GetLeast());
  Decimation(base, remover, isLocked).Run();

  for (int k = 1; k <= nbConstraints; ++k) {
    const int vertex = (*_constraintVertices)[k];
    if (mapMesh.IsVertex(vertex) && !base.IsVertex(vertex)) (*_constraintStatuses)[k] = Removed;
  }
  return map.WritePositions(mapMesh);
}
