// One step of MAPS, the multiresolution adaptive parametrisation of surfaces of Lee, Sweldens and others: a
// point leaves the simplified body, but keeps a place on it. The ring of its neighbours is laid flat by the
// map z^a, which spreads the angles around the point to a full turn (or half of one on an edge), and is
// triangulated there. The point, and all that were removed before and lie in the old triangles, get their
// places in the new ones by barycentric weights.
//
// A point on an edge lies in several faces, and each has a `Ring` of its own; all of them have to agree
// before anything changes. Most of the code refuses: a new bar that exists already, a triangle that turns too
// far, a crease that would be cut. The time of a step grows with the number of neighbours times that of the
// points in their triangles.

#include "QORMAPSVertexStar.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "QORMathConstants.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORTolerance.h"

using namespace Poly::Remeshing;
using Points = QORMAPSPolyVertices;

namespace {

/// Angles between the normals of neighbouring triangles: above the first lies a crease, up to the second it
/// is flat.
constexpr double FeatureAngle = QORPI / 3, FlatnessAngle = 0.1;

double Cross(const QORMathVector2D& a, const QORMathVector2D& b) { return a.x * b.y - a.y * b.x; }

/// The weights of a point in a triangle of the plane; those that only rounding keeps from 0 are 0. Returns
/// the smallest, which is negative when the point lies outside.
double GetWeights(const QORMathPoint2D& point, const std::array<QORMathPoint2D, 3>& corners,
                  Weights& weights) {
  const auto size = [](const auto& v) { return std::max(std::abs(v.x), std::abs(v.y)); };
  double sum = 0;
  for (int k = 0; k < 3; ++k) {
    const QORMathPoint2D &p = corners[(k + 1) % 3], &q = corners[(k + 2) % 3];
    const double rounding =
        4 * QOREpsg * std::max(size(p - point), size(q - point)) * std::max({size(p), size(q), size(point)});
    weights[k] = Cross(p - point, q - point);
    if (std::abs(weights[k]) < rounding) weights[k] = 0;
    sum += weights[k];
  }
  if (!(sum > 0)) return -std::numeric_limits<double>::infinity();
  for (double& weight : weights) weight /= sum;
  return std::min({weights[0], weights[1], weights[2]});
}

}  // namespace

Points::Reason QORMAPSVertexStar::Prepare() {
  for (const Points::Place& place : _points[_centre].places) {
    Ring& ring = _rings.emplace_back();
    ring.place = place;
    if (const Reason reason = PrepareRing(ring); reason != Points::NoReason) return reason;
  }
  if (!AreBarsNew()) return Points::NoTriangulation;
  LocateAll();
  return PassesFinalCheck() ? Points::NoReason : Points::FinalCheck;
}

Points::Reason QORMAPSVertexStar::PrepareRing(Ring& ring) {
  Fan& fan = ring.fan;
  if (!fan.Read(_points.GetSimplifiedMesh(ring.place.face), ring.place.vertex) || fan.GetNbTriangles() < 2)
    return Points::TooFewTriangles;
  if (const QORPolySurfaceVertexLine* const line = ring.place.line) {
    // The edge has to be the border of the fan, or it would lose its bars.
    const int curveVertex = _points[_centre].curveVertex, next = line->GetNextVertex(curveVertex);
    const int before = line->GetSurfaceVertex(line->GetPreviousVertex(curveVertex));
    const int after = line->GetSurfaceVertex(next != 0 ? next : line->GetFirstVertex());
    if (fan.IsClosed() || std::minmax(before, after) != std::minmax(fan.ring.front(), fan.ring.back()))
      return Points::Feature;
  }
  const QORMathPoint& centre = _points[_centre].position;
  for (const int vertex : fan.ring) {
    ring.points.push_back(_points.PointOf(ring.place.face, vertex));
    ring.positions.push_back(_points[ring.points.back()].position);
  }
  for (int k = 0; k < fan.GetNbTriangles(); ++k)
    ring.normals.push_back(
        NormalOf({centre, ring.positions[k], ring.positions[(k + 1) % fan.GetNbNeighbours()]}).Normalized());

  std::vector<int> splits;
  if (!FindSplits(ring, splits)) return Points::Feature;
  if (!ring.flat.Flatten(centre, ring.positions, fan.IsClosed() ? FlatRing::FullTurn : FlatRing::HalfTurn))
    return Points::NoTriangulation;
  if (fan.IsClosed() && HasChord(ring)) return Points::ChordExists;
  for (std::size_t k = 1; k < splits.size(); ++k)
    if (!ring.flat.Triangulate(splits[k - 1], splits[k], ring.triangles)) return Points::NoTriangulation;
  return AreTrianglesFair(ring) ? Points::NoReason : Points::NoTriangulation;
}

/// Gives the places in the ring from each of which a polygon runs to the next. Returns false at a corner, and
/// on a crease unless both of its sides are flat.
bool QORMAPSVertexStar::FindSplits(const Ring& ring, std::vector<int>& splits) const {
  const int count = ring.fan.GetNbTriangles();
  const bool isClosed = ring.fan.IsClosed();
  bool isFlat = true;
  for (int k = 1; k < count + isClosed; ++k) {
    const double angle = ring.normals[k - 1].GetAngleTo(ring.normals[k % count]);
    if (angle > FeatureAngle)
      splits.push_back(k % count);
    else
      isFlat &= angle <= FlatnessAngle;
  }
  if (splits.empty()) {
    splits = {0, 0};
    return true;
  }
  if (!isClosed || !isFlat || splits.size() > 2) return false;
  const int gap = std::abs(splits.front() - splits.back());
  if (splits.size() == 2 && (gap == 1 || gap == count - 1)) return false;
  splits.insert(splits.begin(), splits.back());
  return true;
}

/// Whether a bar outside the star joins two neighbours. One that only cuts off a dent of the flat ring does
/// no harm.
bool QORMAPSVertexStar::HasChord(const Ring& ring) const {
  const QORIPolyMesh& mesh = _points.GetSimplifiedMesh(ring.place.face);
  const std::vector<int>& vertices = ring.fan.ring;
  const int count = ring.fan.GetNbNeighbours();
  QORRawCollint triangles;
  for (int i = 0; i + 2 < count; ++i) {
    mesh.GetTriangleNeighborsOfVertex(vertices[i], triangles);
    for (const int triangle : triangles) {
      const Triple v = VerticesOf(mesh, triangle);
      const auto own = std::ranges::find(v, vertices[i]) - v.begin();
      const int j = static_cast<int>(std::ranges::find(vertices, v[(own + 1) % 3]) - vertices.begin());
      if (j < i + 2 || j >= count - (i == 0)) continue;
      const int between = j == i + 2 ? i + 1 : j == (i + count - 2) % count ? (i + count - 1) % count : -1;
      if (count < 5 || between < 0 || v[(own + 2) % 3] != vertices[between]) return true;
      const std::vector<QORMathPoint2D>& z = ring.flat.points;
      if (!(Cross(z[i] - z[between], z[j] - z[between]) > 0)) return true;
    }
  }
  return false;
}

/// No new triangle may turn much farther from the mean normal than the old ones do.
bool QORMAPSVertexStar::AreTrianglesFair(const Ring& ring) const {
  constexpr double ShareOfLeastCosine = 0.8;
  QORMathVector mean;
  for (const QORMathVector& normal : ring.normals) mean += normal;
  mean.Normalize();
  double leastCosine = 1;
  for (const QORMathVector& normal : ring.normals)
    leastCosine = std::min(leastCosine, std::max(0.0, mean * normal));

  const double tolerance = QORGetDefaultTolerance().GetAngularTolerance();
  for (const auto& [a, b, c] : ring.triangles) {
    const QORMathVector first = ring.positions[b] - ring.positions[a];
    const QORMathVector second = ring.positions[c] - ring.positions[a];
    if (!ring.fan.IsClosed() && std::abs(first.GetAngleTo(second) - QORPIBY2) > QORPIBY2 - tolerance)
      return false;
    if ((first ^ second).Normalized() * mean < ShareOfLeastCosine * leastCosine) return false;
  }
  return true;
}

/// No bar or triangle may arise that some face has already: the surface would branch there.
bool QORMAPSVertexStar::AreBarsNew() const {
  std::vector<std::pair<int, int>> bars;
  QORRawCollint triangles;
  for (const Ring& ring : _rings) {
    const int count = ring.fan.GetNbNeighbours();
    // All rings of a point on an edge have the same chord.
    if (!ring.fan.IsClosed() && &ring == &_rings.front())
      bars.emplace_back(std::minmax(ring.points.front(), ring.points.back()));
    for (const Triple& places : ring.triangles)
      for (int k = 0; k < 3; ++k)
        if (const int from = places[k], to = places[(k + 1) % 3]; from + 1 < to && to - from < count - 1)
          bars.emplace_back(std::minmax(ring.points[from], ring.points[to]));
    if (!ring.fan.IsClosed() || count > 3) continue;
    for (const Points::Place& place : _points[ring.points[0]].places) {
      const QORIPolyMesh& mesh = _points.GetSimplifiedMesh(place.face);
      mesh.GetTriangleNeighborsOfVertex(place.vertex, triangles);
      const auto isInRing = [&](int vertex) {
        return std::ranges::count(ring.points, _points.PointOf(place.face, vertex)) > 0;
      };
      for (const int triangle : triangles)
        if (std::ranges::all_of(VerticesOf(mesh, triangle), isInRing)) return false;
    }
  }
  std::sort(bars.begin(), bars.end());
  if (std::adjacent_find(bars.begin(), bars.end()) != bars.end()) return false;
  return std::ranges::none_of(bars, [&](const std::pair<int, int>& bar) {
    return bar.first == bar.second || std::ranges::count(_points.GetNeighbours(bar.first), bar.second) > 0;
  });
}

/// Takes the first new triangle that holds the point. Where rounding leaves it outside all, it goes to the
/// border of the nearest.
void QORMAPSVertexStar::Locate(int point, int ringNumber, const QORMathPoint2D& flat) {
  const Ring& ring = _rings[ringNumber];
  Move move{point, ringNumber, 0, {1, 0, 0}, {}};
  double best = -std::numeric_limits<double>::infinity();
  for (int t = 0; t < static_cast<int>(ring.triangles.size()) && best < 0; ++t) {
    Weights weights;
    const double least = GetWeights(flat, ring.flat.GetCorners(ring.triangles[t]), weights);
    if (!(least > best)) continue;
    best = least;
    move.triangle = t;
    move.weights = weights;
  }
  double sum = 0;
  for (double& weight : move.weights) sum += weight = std::max(weight, 0.0);
  for (double& weight : move.weights) weight /= sum;
  const auto [a, b, c] = ring.triangles[move.triangle];
  move.position = Combine({ring.positions[a], ring.positions[b], ring.positions[c]}, move.weights);
  _moves.push_back(move);
}

void QORMAPSVertexStar::LocateAll() {
  for (int r = 0; r < static_cast<int>(_rings.size()); ++r) {
    const Ring& ring = _rings[r];
    for (int k = 0; k < ring.fan.GetNbTriangles(); ++k) {
      const Triple v = VerticesOf(_points.GetSimplifiedMesh(ring.place.face), ring.fan.triangles[k]);
      const auto centre = std::ranges::find(v, ring.place.vertex) - v.begin();
      for (const int point : _points.GetParametrised(ring.place.face, ring.fan.triangles[k])) {
        const Weights& weights = _points[point].weights;
        Locate(point, r, ring.flat.GetPoint(k, weights[(centre + 1) % 3], weights[(centre + 2) % 3]));
      }
    }
  }
  Locate(_centre, 0, {});
}

/// No triangle of the projection body may turn too far or lose half of its quality. Only those with a corner
/// that moves can have changed since they were last accepted.
bool QORMAPSVertexStar::PassesFinalCheck() {
  constexpr double CosineOfLargestTurn = 0.5, LeastShareOfQuality = 0.5;
  QORRawCollint triangles;
  const auto keepsItsTriangles = [&](const Move& move) {
    for (const Points::Place& place : _points[move.point].places) {
      const QORIPolyMesh& mesh = _points.GetProjectionMesh(place.face);
      mesh.GetTriangleNeighborsOfVertex(place.vertex, triangles);
      for (const int triangle : triangles) {
        const Triple v = VerticesOf(mesh, triangle);
        const Corners before = CornersOf(mesh, triangle);
        Corners now;
        for (int k = 0; k < 3; ++k) now[k] = _points[_points.PointOf(place.face, v[k])].position;
        if (TurnsFrom(NormalOf(now), NormalOf(before), CosineOfLargestTurn) ||
            !(ShapeQuality(now) >= LeastShareOfQuality * ShapeQuality(before)))
          return false;
      }
    }
    return true;
  };
  const auto swapPositions = [&] {
    for (Move& move : _moves) std::swap(move.position, _points[move.point].position);
  };
  swapPositions();
  const bool passes = std::all_of(_moves.rbegin(), _moves.rend(), keepsItsTriangles);
  swapPositions();
  return passes;
}

HRESULT QORMAPSVertexStar::Commit() {
  Points::PolyVertex& centre = _points[_centre];
  centre.isRemoved = true;
  HRESULT result = S_OK;
  std::vector<std::vector<int>> numbers(_rings.size());
  for (std::size_t r = 0; r < _rings.size(); ++r) {
    const Ring& ring = _rings[r];
    QORIPolyMesh& mesh = _points.GetSimplifiedMesh(ring.place.face);
    if (ring.place.line) result = FirstFailure(result, ring.place.line->RemoveVertex(centre.curveVertex));
    result = FirstFailure(result, mesh.RemoveVertex(ring.place.vertex));
    for (const int triangle : ring.fan.triangles)
      _points.GetParametrised(ring.place.face, triangle) = std::vector<int>();
    for (const auto& [a, b, c] : ring.triangles)
      result = FirstFailure(result, mesh.AddTriangle(ring.fan.ring[a], ring.fan.ring[b], ring.fan.ring[c],
                                                     numbers[r].emplace_back()));
  }
  if (FAILED(result)) return result;

  for (const Move& move : _moves) {
    _points[move.point].position = move.position;
    _points[move.point].weights = move.weights;
    _points.GetParametrised(_rings[move.ring].place.face, numbers[move.ring][move.triangle])
        .push_back(move.point);
  }
  for (const Ring& ring : _rings)
    for (const int neighbour : ring.points) _points.UpdatePriority(neighbour);
  return S_OK;
}
