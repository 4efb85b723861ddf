#include "QORPolyFillNonPlanarHole.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "QORIPolyMesh.h"

namespace {

/// So many nodes are spanned in about a tenth of a second.
constexpr std::size_t MostNodesAtOnce = 400;
/// All fills of a plane polygon have the same area; this share of the squared sides prefers the well-shaped
/// one.
constexpr double ShapeWeight = 1e-4;
/// A triangle whose area is below this share of its squared sides counts as flat, and costs as much as these.
constexpr double FlatShare = 1e-10;

}  // namespace

void QORPolyFillNonPlanarHole::SetBoundaryData(int nbNodes, const QORMathPoint* positions,
                                               const QORMathVector* normals) {
  const int count = positions ? std::max(nbNodes, 0) : 0;
  _positions.assign(positions, positions + count);
  _normals.assign(normals, normals ? normals + count : nullptr);
}

HRESULT QORPolyFillNonPlanarHole::Run() {
  _triangles.clear();
  const auto isFinite = [](const QORMathPoint& p) { return p.IsFinite(); };
  if (_positions.size() < 3 || !std::all_of(_positions.begin(), _positions.end(), isFinite))
    return E_INVALIDARG;
  std::vector<int> nodes(_positions.size());
  std::iota(nodes.begin(), nodes.end(), 0);
  const HRESULT code = Span(nodes);
  if (FAILED(code)) _triangles.clear();
  return code;
}

HRESULT QORPolyFillNonPlanarHole::Span(const std::vector<int>& nodes) {
  if (_progress &&
      !_progress->SetProgress(static_cast<double>(_triangles.size()), static_cast<double>(_positions.size())))
    return E_ABORT;
  const std::size_t step = (nodes.size() + MostNodesAtOnce - 1) / MostNodesAtOnce;
  std::vector<int> chosen;
  for (std::size_t first = 0; first < nodes.size(); first += step) {
    chosen.push_back(nodes[first]);
    std::vector<int> pocket;
    for (std::size_t i = first; i <= std::min(first + step, nodes.size()); ++i)
      pocket.push_back(nodes[i % nodes.size()]);
    if (pocket.size() < 3) continue;
    if (const HRESULT code = Span(pocket); FAILED(code)) return code;
  }
  return SpanBest(chosen);
}

/// Dynamic programming: the best fill of the nodes i to j, closed by their chord, is a triangle on that chord
/// with the best fills on its two other sides.
HRESULT QORPolyFillNonPlanarHole::SpanBest(const std::vector<int>& nodes) {
  const std::size_t n = nodes.size();
  std::vector<double> costs(n * n);  // symmetric, so that both terms are read along a row
  std::vector<std::size_t> apexes(n * n);
  for (std::size_t length = 2; length < n; ++length)
    for (std::size_t i = 0, j = length; j < n; ++i, ++j) {
      double best = std::numeric_limits<double>::infinity();
      apexes[i * n + j] = i + 1;
      for (std::size_t k = i + 1; k < j; ++k) {
        const double sides = costs[i * n + k] + costs[j * n + k];
        if (sides >= best) continue;
        const double cost = sides + GetCost(nodes[i], nodes[k], nodes[j]);
        if (!(cost < best) || (_triangleFilter && !_triangleFilter(nodes[i], nodes[k], nodes[j]))) continue;
        best = cost;
        apexes[i * n + j] = k;
      }
      costs[i * n + j] = costs[j * n + i] = best;
    }

  if (_triangleFilter && costs[n - 1] == std::numeric_limits<double>::infinity()) return E_FAIL;
  for (std::vector<std::array<std::size_t, 2>> chords{{0, n - 1}}; !chords.empty();) {
    const auto [i, j] = chords.back();
    chords.pop_back();
    if (j - i < 2) continue;
    const std::size_t k = apexes[i * n + j];
    _triangles.push_back({nodes[i], nodes[k], nodes[j]});
    chords.push_back({i, k});
    chords.push_back({k, j});
  }
  return S_OK;
}

double QORPolyFillNonPlanarHole::GetCost(int a, int b, int c) const {
  const QORMathVector u = _positions[b] - _positions[a], v = _positions[c] - _positions[a];
  const QORMathVector normal = u ^ v;
  const double area = normal.Norm(), sides = u.SquareNorm() + v.SquareNorm() + (u - v).SquareNorm();
  if (area <= FlatShare * sides) return sides;
  double cost = area + ShapeWeight * sides;
  if (_measure == AreaAndNormals && !_normals.empty())
    cost += area - std::abs(normal * (_normals[a] + _normals[b] + _normals[c]).Normalized());
  return cost;
}

HRESULT QORPolyFillNonPlanarHole::GetResult(QORIPolyMesh& mesh, const QORRawCollint* vertices) const {
  if (_triangles.empty() || (vertices && vertices->Size() != std::ssize(_positions))) return E_FAIL;
  std::vector<int> numbers(_positions.size());
  HRESULT code = S_OK;
  if (vertices)
    numbers.assign(vertices->begin(), vertices->end());
  else
    for (std::size_t i = 0; i < numbers.size() && SUCCEEDED(code); ++i)
      code = mesh.AddVertex(_positions[i], numbers[i]);
  for (const auto& [a, b, c] : _triangles)
    if (int triangle = 0; SUCCEEDED(code))
      code = mesh.AddTriangle(numbers[a], numbers[b], numbers[c], triangle);
  return code;
}
