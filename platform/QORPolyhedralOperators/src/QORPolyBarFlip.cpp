#include "QORPolyBarFlip.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <queue>

#include "PolyStopQuestion.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshQueries.h"

namespace {

/// A flip has to raise the worse value by this share. On a square, rounding would else favour each diagonal
/// in turn.
constexpr double LeastGain = 1e-6;

}  // namespace

/// One run over one mesh. Each flip raises the lowest of the values that it touches, and a triangle's value
/// depends on its corners alone, so no state comes twice.
class QORPolyBarFlip::Pass {
 public:
  explicit Pass(const QORPolyBarFlip& settings)
      : _settings(settings),
        _mesh(*settings._mesh),
        _values(_mesh.GetMaxTriangleIndex() + 1),
        _isWaiting(_values.size()) {}

  HRESULT Run() {
    for (const int triangle : QORIPolyMeshTriangleIterator(_mesh)) Rate(triangle);
    for (const int triangle : QORIPolyMeshTriangleIterator(_mesh)) {
      Poly::GoOnOrStop();
      if (IsCandidate(triangle) && FindFlips(triangle) > 0) Queue(triangle);
    }
    while (!_queue.empty()) {
      Poly::GoOnOrStop();
      const auto [value, triangle] = _queue.top();
      _queue.pop();
      if (!_isWaiting[triangle] || value != _values[triangle]) continue;
      _isWaiting[triangle] = false;
      if (const HRESULT result = Improve(triangle); FAILED(result)) return result;
    }
    return S_OK;
  }

 private:
  /// A flip that would gain; the arrays are those of `Filter::IsFlipValid`.
  struct Flip {
    int other;  ///< the triangle beyond the bar
    int vertices[4];
    QORMathPoint points[4];
    double worse;  ///< of the two values afterwards
  };

  /// Begins at the lowest vertex, so that the value is the same wherever the triangle's list begins.
  double GetValue(const int vertices[], const QORMathPoint points[], std::array<int, 3> corners) const {
    std::rotate(corners.begin(),
                std::min_element(corners.begin(), corners.end(),
                                 [&](int i, int j) { return vertices[i] < vertices[j]; }),
                corners.end());
    const double value =
        _settings._manager->ComputeValue(points[corners[0]], points[corners[1]], points[corners[2]]);
    return std::isnan(value) ? 0.0 : value;
  }

  void Rate(int triangle) {
    int vertices[3];
    QORMathPoint points[3];
    _mesh.GetTriangle(triangle, vertices);
    _mesh.GetTrianglePoints(triangle, points[0], points[1], points[2]);
    _values[triangle] = GetValue(vertices, points, {0, 1, 2});
  }

  template <class Test>
  bool AllFilters(Test test) const {
    return std::ranges::all_of(_settings._filters,
                               [&](const zul::SharedPtr<Filter>& filter) { return test(*filter); });
  }

  bool IsCandidate(int triangle) const {
    return AllFilters([&](Filter& filter) {
      return filter.IsAFuturCandidate({triangle, _values[triangle]});
    });
  }

  void Queue(int triangle) {
    if (_isWaiting[triangle] || !IsCandidate(triangle)) return;
    _isWaiting[triangle] = true;
    _queue.emplace(_values[triangle], triangle);
  }

  /// The triangle across a bar; 0 unless the bar has exactly two.
  int FindNeighbor(int triangle, int a, int b) {
    _mesh.GetTriangleNeighborsOfBar(a, b, _triangles);
    return _triangles.Size() == 2 ? _triangles[1] + _triangles[2] - triangle : 0;
  }

  /// Fills `_flips` with those that gain at the sides of the triangle, the best first, and returns their
  /// number.
  int FindFlips(int triangle) {
    int corners[3], count = 0;
    _mesh.GetTriangle(triangle, corners);
    for (int side = 0; side < 3; ++side) {
      Flip& flip = _flips[count];
      for (int i = 0; i < 3; ++i) flip.vertices[i] = corners[(side + i) % 3];
      flip.other = FindNeighbor(triangle, flip.vertices[0], flip.vertices[1]);
      if (!flip.other || !Gains(triangle, flip)) continue;
      for (int i = count++; i > 0 && _flips[i].worse > _flips[i - 1].worse; --i)
        std::swap(_flips[i], _flips[i - 1]);
    }
    return count;
  }

  /// Completes the flip.
  bool Gains(int triangle, Flip& flip) const {
    int beyond[3];
    _mesh.GetTriangle(flip.other, beyond);
    flip.vertices[3] = *std::find_if(beyond, beyond + 3, [&](int vertex) {
      return vertex != flip.vertices[0] && vertex != flip.vertices[1];
    });
    QORMathPoint* const p = flip.points;
    for (int i = 0; i < 4; ++i) _mesh.GetVertexPosition(flip.vertices[i], p[i]);
    // Where the four corners are not convex, one new triangle would lie face down on the other.
    if (!(((p[3] - p[0]) ^ (p[2] - p[0])) * ((p[2] - p[1]) ^ (p[3] - p[1])) > 0)) return false;
    const double before = std::min(_values[triangle], _values[flip.other]);
    flip.worse = std::min(GetValue(flip.vertices, p, {0, 3, 2}), GetValue(flip.vertices, p, {1, 2, 3}));
    return flip.worse > before + LeastGain * std::abs(before);
  }

  bool IsEligible(int triangle) const {
    return AllFilters([&](Filter& filter) {
      return filter.IsTriangleEligible({triangle, _values[triangle]});
    });
  }

  bool IsValid(const Flip& flip) {
    int valences[4];
    for (int i = 0; i < 4; ++i) {
      _mesh.GetTriangleNeighborsOfVertex(flip.vertices[i], _triangles);
      valences[i] = _triangles.Size();
    }
    return AllFilters(
        [&](Filter& filter) { return filter.IsFlipValid(flip.vertices, flip.points, valences); });
  }

  /// Makes the best flip of the triangle that is allowed, if there is one.
  HRESULT Improve(int triangle) {
    const int count = IsEligible(triangle) ? FindFlips(triangle) : 0;
    for (int i = 0; i < count; ++i) {
      const Flip& flip = _flips[i];
      if (!IsEligible(flip.other) || !IsValid(flip)) continue;
      const HRESULT result = _mesh.FlipBar(flip.vertices[0], flip.vertices[1]);
      if (FAILED(result) && FindNeighbor(triangle, flip.vertices[0], flip.vertices[1])) continue;  // refused
      QueueAround(triangle, flip.other);
      return result;
    }
    return S_OK;
  }

  void QueueAround(int first, int second) {
    for (const int triangle : {first, second}) {
      Rate(triangle);
      _isWaiting[triangle] = false;
    }
    for (const int triangle : {first, second}) {
      int corners[3];
      _mesh.GetTriangle(triangle, corners);
      for (int side = 0; side < 3; ++side)
        if (const int neighbor = FindNeighbor(triangle, corners[side], corners[(side + 1) % 3]))
          Queue(neighbor);
    }
  }

  using Waiting =
      std::pair<double, int>;  ///< value and triangle; outdated when the triangle has another value

  const QORPolyBarFlip& _settings;
  QORIPolyMesh& _mesh;
  std::vector<double> _values;  ///< by triangle
  std::vector<bool> _isWaiting;
  std::priority_queue<Waiting, std::vector<Waiting>, std::greater<>> _queue;
  Flip _flips[3];
  QORRawCollint _triangles;
};

void QORPolyBarFlip::AddFilter(Filter* filter) {
  if (filter && std::find(_filters.begin(), _filters.end(), filter) == _filters.end())
    _filters.emplace_back(filter);
}

HRESULT QORPolyBarFlip::Run() {
  return _manager && Poly::IsEditable(_mesh.get()) ? Pass(*this).Run() : E_FAIL;
}
