// Finds how to push two colliding bodies apart, in one of two ways. With one direction for all, this is the
// normal of the planes that fit the curves in which the surfaces cross, and the depth is how far the deepest
// vertex or pair of edges has to go along it. With a direction for each point, a vertex inside the other body
// takes the shortest way out, and two edges that pass each other are pushed apart across both.
//
// Two edges meet where p + s a + h d = q + u b: p and q are their starts, a and b their ways, s and u the
// shares of these, d is the direction and h the depth. All cut edges of one body are compared with all of the
// other; there are few of them.

#include "QORPolyCollisionContactCollector.h"

#include <algorithm>

#include "QORMath3x3SymMatrix.h"
#include "QORMathDirection.h"
#include "QORPolyCurveFromBarsIterator.h"

namespace {

/// Edges are parallel when the sine of their angle is not above this.
constexpr double Parallelism = 1e-6;

/// The normal of the plane that fits the curve best; none for a curve that is straight.
std::optional<QORMathVector> GetCurveNormal(const QORIPolyCurve& curve) {
  std::vector<QORMathPoint> points;
  for (const int vertex : QORPolyCurveVertexIterator(curve))
    curve.GetVertexPosition(vertex, points.emplace_back());
  if (points.size() < 3) return {};
  const double weight = 1.0 / static_cast<double>(points.size());
  QORMathPoint center;
  for (const QORMathPoint& point : points) center = center + point * weight;
  QORMath3x3SymMatrix covariance;
  for (const QORMathPoint& point : points)
    for (int i = 1; i <= 3; ++i)
      for (int j = i; j <= 3; ++j)
        covariance.SetCoef(
            i, j, covariance.GetCoef(i, j) + weight * (point - center)[i - 1] * (point - center)[j - 1]);
  double values[3];
  bool valid[3];
  QORMathVector vectors[3];
  if (covariance.EigenVectors(values, valid, vectors) < 3 ||
      values[1] <= Parallelism * Parallelism * values[2])
    return {};
  return vectors[0];
}

}  // namespace

void QORPolyCollisionContactCollector::StartBodies(double size, double epsilon) {
  constexpr double DepthToleranceBySize = 0.02, ContactLimitBySize = 0.1;
  _epsilon = epsilon;
  _depthTolerance = DepthToleranceBySize * size;
  _contactLimit = ContactLimitBySize * size;
  _segments.clear();
  _accumulator = {};
}

void QORPolyCollisionContactCollector::AddSegment(const std::array<QORMathPoint, 2>& segment,
                                                  const QORMathVector& firstNormal,
                                                  const QORMathVector& secondNormal) {
  const double length = segment[0].DistanceTo(segment[1]);
  if (length > _epsilon) _segments.push_back(segment);
  _accumulator += (secondNormal - firstNormal) * std::max(length, _epsilon);
}

// ---- one direction ----

QORMathVector QORPolyCollisionContactCollector::ComputeCollisionDirection() const {
  constexpr double LeastCosine = 1e-4;  // below it the sense of a curve's normal is a matter of chance
  const QORMathDirection rough(_accumulator);
  QORPolyCurveFromBarsIterator curves;
  for (const std::array<QORMathPoint, 2>& segment : _segments)
    curves.GetConcatenator().AddBar(segment[0], segment[1]);
  QORMathVector sum;
  for (curves.Begin(); !curves.End(); ++curves) {
    const std::optional<QORMathVector> normal = GetCurveNormal(*curves.Get());
    if (!normal) continue;
    const double cosine = *normal * rough;
    sum += std::abs(cosine) <= LeastCosine ? QORMathVector(rough) : cosine < 0 ? -*normal : *normal;
  }
  return sum == QORMathVector() ? rough : QORMathDirection(sum);
}

double QORPolyCollisionContactCollector::CastVertices(Data& from, const Data& onto,
                                                      const QORMathVector& direction) const {
  constexpr double RayToleranceByEpsilon = 100;
  double deepest = 0.0;
  for (Data::Vertex& vertex : from.vertices) {
    if (vertex.state == Data::Vertex::Outside) continue;
    const std::optional<Data::Exit> exit =
        onto.CastRay(vertex.position, direction, RayToleranceByEpsilon * _epsilon);
    if (!exit) {
      vertex.state = Data::Vertex::Outside;
      continue;
    }
    vertex.depth = exit->distance;
    vertex.otherFace = exit->triangle->face;
    deepest = std::max(deepest, vertex.depth);
  }
  return deepest;
}

std::vector<QORPolyCollisionInterf::ContactPoint> QORPolyCollisionContactCollector::CastEdges(
    const Data& first, const Data& second, const QORMathVector& direction, double& depth) const {
  std::vector<ContactPoint> points;
  const auto isShallow = [&](double each) { return each < std::max(0.0, depth - _depthTolerance); };
  for (const Data::Edge& a : first.edges) {
    if (!IsLongEnough(a)) continue;
    const Data::Vertex& p = first.vertices[a.ends[0]];
    const QORMathVector acrossA = direction ^ a.way;
    for (const Data::Edge& b : second.edges) {
      // Solves p + s a + h direction = q + u b.
      const Data::Vertex& q = second.vertices[b.ends[0]];
      const QORMathVector gap = q.position - p.position;
      const double determinant = acrossA * b.way, u = -(acrossA * gap) / determinant;
      if (!(u >= 0 && u <= 1) || !IsLongEnough(b) ||
          std::abs(determinant) <= Parallelism * Parallelism * a.way.Norm() * b.way.Norm())
        continue;
      const double s = (gap ^ b.way) * direction / determinant, h = (a.way ^ b.way) * gap / determinant;
      if (s < 0 || s > 1 || isShallow(h)) continue;
      points.push_back({p.face, q.face, q.position + b.way * u, direction, h});
      depth = std::max(depth, h);
    }
  }
  std::erase_if(points, [&](const ContactPoint& point) { return isShallow(point.depth); });
  return points;
}

bool QORPolyCollisionContactCollector::ComputePointsAlongOneDirection(Data& first, Data& second,
                                                                      QORPolyCollisionInterf& record) const {
  if (_segments.size() < 2) return false;
  const QORMathVector direction = ComputeCollisionDirection();
  double depth = CastVertices(first, second, direction);
  depth = std::max(depth, CastVertices(second, first, -direction));
  for (ContactPoint& point : CastEdges(first, second, direction, depth)) {
    point.depth = depth;
    record.AddContactPoint(std::make_unique<ContactPoint>(point));
  }
  const auto isDeep = [&](const Data::Vertex& vertex) {
    return vertex.state != Data::Vertex::Outside && vertex.depth >= depth - _depthTolerance;
  };
  for (const Data::Vertex& vertex : first.vertices)
    if (isDeep(vertex))
      record.AddContactPoint(std::make_unique<ContactPoint>(ContactPoint{
          vertex.face, vertex.otherFace, vertex.position + direction * vertex.depth, direction, depth}));
  for (const Data::Vertex& vertex : second.vertices)
    if (isDeep(vertex))
      record.AddContactPoint(std::make_unique<ContactPoint>(
          ContactPoint{vertex.otherFace, vertex.face, vertex.position, direction, depth}));
  return true;
}

// ---- a direction for each point ----

double QORPolyCollisionContactCollector::AddVertexPoints(Data& from, const Data& onto, bool isFirst,
                                                         QORPolyCollisionInterf& record) const {
  double deepest = 0.0;
  for (Data::Vertex& vertex : from.vertices) {
    const std::optional<Data::Exit> exit =
        vertex.state == Data::Vertex::Inside ? onto.FindNearest(vertex, _epsilon) : std::nullopt;
    if (!exit) continue;
    const double depth = exit->distance;
    const QORMathVector out = depth * depth < _epsilon ? exit->triangle->shape.normal
                                                       : (exit->point - vertex.position).Normalized();
    vertex.depth = depth;
    vertex.normal = -out;
    const ContactPoint point =
        isFirst ? ContactPoint{vertex.face, exit->triangle->face, vertex.position + out * depth, out, depth}
                : ContactPoint{exit->triangle->face, vertex.face, vertex.position, -out, depth};
    if (depth >= _contactLimit) {
      record.AddWarningPoint(std::make_unique<ContactPoint>(point));
      continue;
    }
    record.AddContactPoint(std::make_unique<ContactPoint>(point));
    deepest = std::max(deepest, depth);
  }
  return deepest;
}

bool QORPolyCollisionContactCollector::CanTouch(const Data& data, const Data::Edge& edge) const {
  const Data::Vertex &start = data.vertices[edge.ends[0]], &end = data.vertices[edge.ends[1]];
  // An end that leaves the other body against the normal of the edge says that the contact is elsewhere.
  const auto contradicts = [&](const Data::Vertex& vertex) {
    return vertex.depth > 0 && vertex.normal * edge.normal < 0;
  };
  return IsLongEnough(edge) && !contradicts(start) && !contradicts(end) &&
         (start.state != Data::Vertex::Undecided || end.state != Data::Vertex::Undecided);
}

std::optional<QORPolyCollisionInterf::ContactPoint> QORPolyCollisionContactCollector::FindEdgePoint(
    const Data& first, const Data::Edge& a, const Data& second, const Data::Edge& b) const {
  const QORMathVector across = a.way ^ b.way;
  if (a.normal * b.normal >= 0 ||
      across.SquareNorm() <= Parallelism * Parallelism * a.way.SquareNorm() * b.way.SquareNorm())
    return {};
  const Data::Vertex &p = first.vertices[a.ends[0]], &q = second.vertices[b.ends[0]];
  const QORMathVector gap = q.position - p.position;
  const double s = (gap ^ b.way) * across / across.SquareNorm(),
               u = (gap ^ a.way) * across / across.SquareNorm();
  // An end that has given a point of its own is left out, any other is kept against rounding.
  const auto isOn = [&](const Data& data, const Data::Edge& edge, double parameter) {
    const double margin = 10 * _epsilon / edge.way.Norm();
    const auto getSlack = [&](int end) { return data.vertices[edge.ends[end]].depth > 0 ? -margin : margin; };
    return parameter >= -getSlack(0) && parameter <= 1 + getSlack(1);
  };
  if (!isOn(first, a, s) || !isOn(second, b, u)) return {};

  QORMathVector direction = (across * gap < 0 ? -across : across).Normalized();
  const double depth = direction * gap;
  if (depth < _epsilon && direction * a.normal > a.threshold) direction = -direction;
  if (direction * a.normal >= -a.threshold || direction * b.normal <= b.threshold) return {};
  return ContactPoint{p.face, q.face, p.position + a.way * s + direction * depth, direction, depth};
}

void QORPolyCollisionContactCollector::ComputeSeparatePoints(Data& first, Data& second,
                                                             QORPolyCollisionInterf& record) const {
  double deepest = AddVertexPoints(first, second, true, record);
  deepest = std::max(deepest, AddVertexPoints(second, first, false, record));

  // Edges are trusted up to a few times the depth of the vertices; without any vertex, up to the limit.
  constexpr double RadiusByDepth = 5, LeastRadiusByLimit = 0.1;
  const double radius =
      record.NumberOfContactPoints() == 0
          ? _contactLimit
          : std::clamp(RadiusByDepth * deepest, LeastRadiusByLimit * _contactLimit, _contactLimit);
  for (const Data::Edge& a : first.edges) {
    if (!CanTouch(first, a)) continue;
    for (const Data::Edge& b : second.edges) {
      const std::optional<ContactPoint> point = FindEdgePoint(first, a, second, b);
      if (!point || !CanTouch(second, b)) continue;
      if (point->depth < std::min({radius, a.way.Norm() / 2, b.way.Norm() / 2}))
        record.AddContactPoint(std::make_unique<ContactPoint>(*point));
      else
        record.AddWarningPoint(std::make_unique<ContactPoint>(*point));
    }
  }
}
