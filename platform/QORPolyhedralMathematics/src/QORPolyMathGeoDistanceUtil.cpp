#include "QORPolyMathGeoDistanceUtil.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "QORMathConstants.h"
#include "QORPolyTriangleIntersector.h"
#include "QORPolyTriangleSegmentIntersector.h"
#include "TriangleElements.h"

using namespace TriangleElements;

namespace {

using Util = QORPolyMathGeoDistanceUtil;
using Point = QORMathPoint;
using Vector = QORMathVector;
using Element = Util::Element;
using Points = Util::Points;

constexpr double Infinite = std::numeric_limits<double>::infinity();
/// Below this sine two directions count as parallel: what is left of their cross product is mostly rounding.
constexpr double ParallelSine = 1e-11;

bool AreParallel(const Vector& cross, const Vector& u, const Vector& v) {
  return !(cross.SquareNorm() > ParallelSine * ParallelSine * u.SquareNorm() * v.SquareNorm());
}

struct Closest {
  double square = Infinite;
  Points at;

  void Take(const Point& p, const Point& q) {
    const double candidate = p.SquareDistanceTo(q);
    if (candidate < square) square = candidate, at = {p, q};
  }
  void Take(const Closest& other) {
    if (other.square < square) *this = other;
  }
  static Closest Common(const Point& p) { return {0.0, {p, p}}; }
  Closest Swapped() const { return {square, {at.second, at.first}}; }
};

/// A point, segment, half-line or line: start + t * direction with t from low to high.
struct Linear {
  Point start, end;
  Vector direction;
  double low = 0, high = 0;

  Linear(const Point& start_, const Point& end_, double low_ = 0, double high_ = 1)
      : start(start_), end(end_), direction(end_ - start_), low(low_), high(high_) {}
  explicit Linear(const Element& e)
      : Linear(*e.corners[0], *e.corners[1], e.kind == Element::IsLine ? -Infinite : 0,
               e.kind == Element::IsHalfLine || e.kind == Element::IsLine ? Infinite : 1) {}

  bool IsBounded() const { return high != Infinite; }
  Point At(double t) const { return t == 0 ? start : t == 1 ? end : start + direction * t; }
  double Clamp(double t) const { return std::clamp(t, low, high); }
  double ClosestTo(const Point& p) const {
    const double square = direction.SquareNorm();
    return Clamp(square > 0 ? (p - start) * direction / square : 0.0);
  }
  /// Calls f for each end, and for the start of a line, which has none.
  template <class F>
  void ForEachEnd(const F& f) const {
    f(0.0);
    if (IsBounded()) f(1.0);
  }
};

/// Parameters of the closest points. The cross product keeps its precision when the directions nearly agree.
std::pair<double, double> ClosestParameters(const Linear& a, const Linear& b) {
  const Vector cross = a.direction ^ b.direction;
  const bool areParallel = AreParallel(cross, a.direction, b.direction);
  double s = a.Clamp(0.0);
  if (!areParallel) s = a.Clamp(((b.start - a.start) ^ b.direction) * cross / cross.SquareNorm());
  const double t = b.ClosestTo(a.At(s));
  if (areParallel || t == b.low || t == b.high) s = a.ClosestTo(b.At(t));
  return {s, t};
}

Closest Between(const Linear& a, const Linear& b) {
  const auto [s, t] = ClosestParameters(a, b);
  Closest closest;
  closest.Take(a.At(s), b.At(t));
  return closest;
}

struct Plane {
  Vector normal;
  double offset;

  explicit Plane(const Element& e) : normal(*e.normal), offset(e.offset) {}
  /// In units of the normal's length.
  double Height(const Point& p) const { return normal * p.ToVector() - offset; }
  Point Foot(const Point& p) const { return p - normal * (Height(p) / normal.SquareNorm()); }
};

/// Where the line through p and q passes a plane, from the heights of the two.
Point Crossing(const Point& p, double heightP, const Point& q, double heightQ) {
  const double way = heightP - heightQ;
  return way == 0 ? p : p + (q - p) * std::clamp(heightP / way, 0.0, 1.0);
}

Closest Between(const Linear& a, const Plane& b) {
  const double start = b.Height(a.start), slope = b.normal * a.direction;
  const bool isParallel = std::abs(slope) <= ParallelSine * b.normal.Norm() * a.direction.Norm();
  const Point p = a.At(isParallel ? a.Clamp(0.0) : a.Clamp(-start / slope));
  if (!isParallel && -start / slope >= a.low && -start / slope <= a.high) return Closest::Common(p);
  Closest closest;
  closest.Take(p, b.Foot(p));
  return closest;
}

Closest Between(const Plane& a, const Plane& b) {
  const Vector cross = a.normal ^ b.normal;
  const Point onA = a.Foot({0, 0, 0});
  if (!AreParallel(cross, a.normal, b.normal)) {
    const Vector way = cross ^ a.normal;  // within the first plane, towards the second
    return Closest::Common(onA - way * (b.Height(onA) / (b.normal * way)));
  }
  Closest closest;
  closest.Take(onA, b.Foot(onA));
  return closest;
}

using Corners = const Point* const (&)[3];

const QORPolyExactArithmetic& Arithmetic() {
  static const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  return arithmetic;
}

/// Coordinates of a point that lies on an edge of `edges` and inside the triangle.
Point CrossingOfEdge(Corners edges, int k, Corners triangle) {
  const Vector normal = (*triangle[1] - *triangle[0]) ^ (*triangle[2] - *triangle[0]);
  const Point &p = *edges[k], &q = *edges[Next(k)];
  return Crossing(p, normal * (p - *triangle[0]), q, normal * (q - *triangle[0]));
}

Point Construct(const QORPolyIntersectionPoint& point, Corners a, Corners b) {
  const int onA = point.GetNumber(0), onB = point.GetNumber(1);
  if (point.GetKind(0) == QORPolyIntersectionPoint::Corner) return *a[onA];
  if (point.GetKind(1) == QORPolyIntersectionPoint::Corner) return *b[onB];
  if (point.GetKind(0) == QORPolyIntersectionPoint::Inside) return CrossingOfEdge(b, onB, a);
  if (point.GetKind(1) == QORPolyIntersectionPoint::Inside) return CrossingOfEdge(a, onA, b);
  const Linear edge(*a[onA], *a[Next(onA)]);
  return edge.At(ClosestParameters(edge, Linear(*b[onB], *b[Next(onB)])).first);
}

/// The closest point of a triangle when it lies inside and not on the border.
bool FootInside(const Point& p, Corners triangle, const Vector& normal, Point& foot) {
  double weights[3], sum = 0;
  for (int k = 0; k < 3; ++k) {
    const double weight = (normal ^ (*triangle[Next(k)] - *triangle[k])) * (p - *triangle[k]);
    if (!(weight > 0)) return false;
    weights[Previous(k)] = weight, sum += weight;
  }
  foot = *triangle[0] * (weights[0] / sum) + *triangle[1] * (weights[1] / sum) +
         *triangle[2] * (weights[2] / sum);
  return true;
}

Closest Between(const Linear& a, Corners triangle) {
  const Vector normal = (*triangle[1] - *triangle[0]) ^ (*triangle[2] - *triangle[0]);
  if (a.start == a.end) {
    if (Point foot; FootInside(a.start, triangle, normal, foot))
      return {a.start.SquareDistanceTo(foot), {a.start, foot}};
  } else if (a.IsBounded()) {
    QORPolyTriangleSegmentIntersector intersector(Arithmetic());
    if (intersector.Intersect(*triangle[0], *triangle[1], *triangle[2], a.start, a.end) > 0) {
      int count;
      const Point* const ends[3] = {&a.start, &a.end, &a.end};
      return Closest::Common(Construct(*intersector.GetIntersectionPoints(count), triangle, ends));
    }
  } else if (const double slope = normal * a.direction;
             std::abs(slope) > ParallelSine * normal.Norm() * a.direction.Norm()) {
    const double t = normal * (*triangle[0] - a.start) / slope;
    Point foot;
    if (t >= a.low && FootInside(a.At(t), triangle, normal, foot)) return Closest::Common(foot);
  }

  Closest closest;
  for (int k = 0; k < 3; ++k) closest.Take(Between(a, Linear(*triangle[k], *triangle[Next(k)])));
  a.ForEachEnd([&](double t) {
    Point foot;
    if (a.low == 0 && FootInside(a.At(t), triangle, normal, foot)) closest.Take(a.At(t), foot);
  });
  return closest;
}

Closest Between(Corners a, Corners b) {
  QORPolyTriangleIntersector intersector(Arithmetic());
  const int result = intersector.Intersect(*a[0], *a[1], *a[2], *b[0], *b[1], *b[2]);
  if (result > 0) {
    int count;
    return Closest::Common(Construct(*intersector.GetIntersectionPoints(count), a, b));
  }

  Closest closest;
  if (result == QORPolyTriangleIntersector::Degenerate) {  // a flat triangle is no more than its edges
    for (int k = 0; k < 3; ++k) {
      closest.Take(Between(Linear(*a[k], *a[Next(k)]), b));
      closest.Take(Between(Linear(*b[k], *b[Next(k)]), a).Swapped());
    }
    return closest;
  }
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) closest.Take(Between(Linear(*a[i], *a[Next(i)]), Linear(*b[j], *b[Next(j)])));
  const Vector normalA = (*a[1] - *a[0]) ^ (*a[2] - *a[0]), normalB = (*b[1] - *b[0]) ^ (*b[2] - *b[0]);
  Point foot;
  for (int k = 0; k < 3; ++k) {
    if (FootInside(*a[k], b, normalB, foot)) closest.Take(*a[k], foot);
    if (FootInside(*b[k], a, normalA, foot)) closest.Take(foot, *b[k]);
  }
  return closest;
}

Closest Between(Corners triangle, const Plane& b) {
  Closest closest;
  for (int k = 0; k < 3; ++k) closest.Take(Between(Linear(*triangle[k], *triangle[Next(k)]), b));
  return closest;
}

Closest Between(const Element& a, const Element& b) {
  if (a.kind > b.kind) return Between(b, a).Swapped();
  if (b.kind == Element::IsPlane) {
    if (a.kind == Element::IsPlane) return Between(Plane(a), Plane(b));
    return a.kind == Element::IsTriangle ? Between(a.corners, Plane(b)) : Between(Linear(a), Plane(b));
  }
  if (b.kind == Element::IsTriangle)
    return a.kind == Element::IsTriangle ? Between(a.corners, b.corners) : Between(Linear(a), b.corners);
  return Between(Linear(a), Linear(b));
}

/// Pairs of points, one on each of two convex elements, that a travel along a direction brings together. All
/// ways between the shortest and the longest of them are possible as well.
class Meetings {
 public:
  Meetings(const Vector& direction, double epsilon) : _unit(direction.Normalized()), _epsilon(epsilon) {}

  /// Counts the pair when the travel brings them within epsilon.
  void Add(const Point& p, const Point& q) {
    const Vector way = q - p;
    const double length = way * _unit;
    if (!((way ^ _unit).SquareNorm() <= _epsilon * _epsilon)) return;
    if (length < _shortest) _shortest = length, _atShortest = {p, q};
    if (length > _longest) _longest = length, _atLongest = {p, q};
  }

  bool GetForward(double& square, Points* at) const {
    if (!(_longest >= -_epsilon)) return false;
    const double length = std::max(_shortest, 0.0);
    square = length * length;
    if (!at) return true;
    // Between a pair that lies behind and one ahead is the place where the elements meet already.
    const double part = _shortest < 0 ? std::clamp(_shortest / (_shortest - _longest), 0.0, 1.0) : 0.0;
    const auto mix = [part](const Point& p, const Point& q) { return part == 0 ? p : p + (q - p) * part; };
    *at = {mix(_atShortest.first, _atLongest.first), mix(_atShortest.second, _atLongest.second)};
    return true;
  }

  /// The element seen along the direction; one that runs along it is seen as a point.
  Linear See(const Linear& a, const Point& origin) const {
    const auto flatten = [this](const Vector& v) { return v - _unit * (v * _unit); };
    Linear seen = a;
    seen.start = origin + flatten(a.start - origin);
    seen.direction = flatten(a.direction);
    if (AreParallel(a.direction ^ _unit, a.direction, _unit)) seen.direction = {};
    seen.end = seen.start + seen.direction;
    return seen;
  }

 private:
  Vector _unit;
  double _epsilon;
  double _shortest = Infinite, _longest = -Infinite;
  Points _atShortest, _atLongest;
};

void Meet(const Linear& a, const Linear& b, Meetings& meetings) {
  const Linear seenA = meetings.See(a, a.start), seenB = meetings.See(b, a.start);
  const auto add = [&](std::pair<double, double> at) { meetings.Add(a.At(at.first), b.At(at.second)); };
  add(ClosestParameters(seenA, seenB));
  add(ClosestParameters(a, b));
  // Elements that are seen on one line meet all along it: the extremes are at their ends.
  a.ForEachEnd([&](double s) { add({s, seenB.ClosestTo(seenA.At(s))}); });
  b.ForEachEnd([&](double t) { add({seenA.ClosestTo(seenB.At(t)), t}); });
}

/// The ends of a against the inside of a triangle; `add` gets the point on a first.
template <class Add>
void MeetInside(const Linear& a, Corners triangle, const Vector& direction, const Add& add) {
  const Vector normal = (*triangle[1] - *triangle[0]) ^ (*triangle[2] - *triangle[0]);
  const double slope = normal * direction;
  if (std::abs(slope) <= ParallelSine * normal.Norm() * direction.Norm()) return;
  a.ForEachEnd([&](double t) {
    const Point p = a.At(t);
    const Point hit = p + direction * (normal * (*triangle[0] - p) / slope);
    Point foot;
    if (!FootInside(hit, triangle, normal, foot)) return;
    add(p, hit);
    add(a.At(a.ClosestTo(hit)), hit);  // a half-line or line may pass the triangle itself
  });
}

/// The straight pieces of an element that is no plane.
template <class F>
void ForEachPiece(const Element& e, const F& f) {
  if (e.kind != Element::IsTriangle) return f(Linear(e));
  for (int k = 0; k < 3; ++k) f(Linear(*e.corners[k], *e.corners[Next(k)]));
}

void MeetPlane(const Element& a, const Element& b, const Vector& direction, Meetings& meetings) {
  const Plane plane(b);
  const Closest closest = Between(a, b);
  const double slope = plane.normal * direction;
  if (closest.square == 0 || std::abs(slope) <= ParallelSine * plane.normal.Norm() * direction.Norm())
    return meetings.Add(closest.at.first, closest.at.second);
  const auto add = [&](const Point& p) { meetings.Add(p, p - direction * (plane.Height(p) / slope)); };
  if (a.kind == Element::IsPlane) return add(closest.at.first);
  ForEachPiece(a, [&](const Linear& piece) { piece.ForEachEnd([&](double t) { add(piece.At(t)); }); });
}

double Tell(double square, const Points& found, Points* at) {
  if (at) *at = found;
  return square;
}

}  // namespace

double QORPolyMathGeoDistanceUtil::Min(const Element& a, const Element& b, Points* at) {
  const Closest closest = Between(a, b);
  return Tell(closest.square, closest.at, at);
}

double QORPolyMathGeoDistanceUtil::Max(const Element& a, const Element& b, Points* at) {
  double square = -1;
  Points found;
  for (const Point* p : a.corners)
    for (const Point* q : b.corners)
      if (const double candidate = p->SquareDistanceTo(*q); candidate > square)
        square = candidate, found = {*p, *q};
  return Tell(square, found, at);
}

double QORPolyMathGeoDistanceUtil::Max1To2(const Element& a, const Element& b, Points* at) {
  // The distance to a convex element is convex: the farthest point is a corner.
  Closest farthest{-1, {}};
  for (const Point* q : b.corners)
    if (const Closest closest = Between(a, *q); closest.square > farthest.square) farthest = closest;
  return Tell(farthest.square, farthest.at, at);
}

bool QORPolyMathGeoDistanceUtil::MinDir(const Element& a, const Element& b, const Vector& direction,
                                        double epsilon, double& square, Points* at) {
  Meetings meetings(direction, epsilon);
  if (b.kind == Element::IsPlane) {
    MeetPlane(a, b, direction, meetings);
  } else {
    ForEachPiece(a, [&](const Linear& pieceOfA) {
      ForEachPiece(b, [&](const Linear& pieceOfB) { Meet(pieceOfA, pieceOfB, meetings); });
      if (b.kind == Element::IsTriangle)
        MeetInside(pieceOfA, b.corners, direction,
                   [&](const Point& p, const Point& q) { meetings.Add(p, q); });
    });
    if (a.kind == Element::IsTriangle)
      ForEachPiece(b, [&](const Linear& pieceOfB) {
        MeetInside(pieceOfB, a.corners, direction,
                   [&](const Point& q, const Point& p) { meetings.Add(p, q); });
      });
  }
  return meetings.GetForward(square, at);
}

void QORPolyMathGeoDistanceUtil::TriangleData::Set(const Point& p0, const Point& p1, const Point& p2) {
  corners[0] = p0, corners[1] = p1, corners[2] = p2;
  for (int k = 0; k < 3; ++k) edges[k] = corners[Next(k)] - corners[k];
  normal = (edges[0] ^ edges[1]).Normalized();
  double largest = 0;
  for (const Point& p : corners) largest = std::max({largest, std::abs(p.x), std::abs(p.y), std::abs(p.z)});
  for (int k = 0; k < 3; ++k) {
    inwards[k] = normal ^ edges[k];
    onEdge[k] = 4 * QOREpsg * largest * edges[k].Norm();
  }
}

QORPolyMathGeoDistanceUtil::TrianglePoint QORPolyMathGeoDistanceUtil::ClosestPoint(
    const Point& p, const TriangleData& triangle) {
  const Point(&corners)[3] = triangle.corners;
  double inside[3];
  for (int k = 0; k < 3; ++k) inside[k] = triangle.inwards[k] * (p - corners[k]);
  const double* onEdge = triangle.onEdge;
  if (inside[0] > onEdge[0] && inside[1] > onEdge[1] && inside[2] > onEdge[2]) {
    const double sum = inside[0] + inside[1] + inside[2];
    const double w0 = inside[1] / sum, w1 = inside[2] / sum, w2 = inside[0] / sum;
    return {corners[0] * w0 + corners[1] * w1 + corners[2] * w2, {w0, w1, w2}, 0};
  }

  // The closest point lies on one of the edges that have p outside; a flat triangle has it outside all.
  TrianglePoint closest{corners[0], {1, 0, 0}, 1};
  double square = Infinite;
  for (int k = 0; k < 3; ++k) {
    if (inside[k] > onEdge[k]) continue;
    const Linear edge(corners[k], corners[Next(k)]);
    const double t = edge.ClosestTo(p);
    const Point candidate = edge.At(t);
    const double candidateSquare = p.SquareDistanceTo(candidate);
    if (!(candidateSquare < square)) continue;
    square = candidateSquare;
    closest = {candidate, {0, 0, 0}, (t < 1 ? 1 << k : 0) | (t > 0 ? 1 << Next(k) : 0)};
    closest.weights[k] = 1 - t, closest.weights[Next(k)] = t;
  }
  return closest;
}

double QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(const Point& p, const TriangleData& triangle,
                                                               Point& closest, int& place, double snap) {
  TrianglePoint found = ClosestPoint(p, triangle);
  if (snap > 0 && found.corners == 0) {
    double nearest = snap * snap;
    const Point inside = found.point;
    for (int k = 0; k < 3; ++k) {
      const Linear edge(triangle.corners[k], triangle.corners[Next(k)]);
      const Point onEdge = edge.At(edge.ClosestTo(inside));
      if (const double square = inside.SquareDistanceTo(onEdge); square <= nearest)
        nearest = square, found.point = onEdge, found.corners = 1 << k | 1 << Next(k);
    }
  }
  if (snap > 0 && found.corners != 0) {
    double nearest = snap * snap;
    const Point onEdge = found.point;
    for (int k = 0; k < 3; ++k)
      if (const double square = onEdge.SquareDistanceTo(triangle.corners[k]); square <= nearest)
        nearest = square, found.point = triangle.corners[k], found.corners = 1 << k;
  }
  closest = found.point, place = found.corners;
  return p.SquareDistanceTo(closest);
}

double QORPolyMathGeoDistanceUtil::SqDistanceMax_PointBox(const Point& p, const QORMathBox& box) {
  return SqDistanceMax_BoxBox({p, p}, box);
}

double QORPolyMathGeoDistanceUtil::SqDistanceMax_BoxBox(const QORMathBox& a, const QORMathBox& b) {
  const Vector up = b.GetHigh() - a.GetLow(), down = a.GetHigh() - b.GetLow();
  return Vector(std::max(up.x, down.x), std::max(up.y, down.y), std::max(up.z, down.z)).SquareNorm();
}

bool QORPolyMathGeoDistanceUtil::SqDistanceMinDir_BoxBox(const QORMathBox& a, const QORMathBox& b,
                                                         const Vector& direction, double epsilon,
                                                         double& square) {
  if (a.IsEmpty() || b.IsEmpty()) return false;
  // All ways from a point of the first to one of the second fill a box; the travel has to end in it.
  const Vector margin(epsilon, epsilon, epsilon), unit = direction.Normalized();
  const Vector low = b.GetLow() - a.GetHigh() - margin, high = b.GetHigh() - a.GetLow() + margin;
  double from = 0, to = Infinite;
  for (int axis = 0; axis < 3; ++axis) {
    if (unit[axis] == 0) {
      if (low[axis] > 0 || high[axis] < 0) return false;
      continue;
    }
    const double first = low[axis] / unit[axis], second = high[axis] / unit[axis];
    from = std::max(from, std::min(first, second)), to = std::min(to, std::max(first, second));
  }
  square = from * from;
  return from <= to;
}

namespace {

/// The direction, turned round when the point lies clearly behind the start.
Vector Towards(const Vector& direction, double position, double epsilon) {
  return position < -epsilon ? -direction : direction;
}

}  // namespace

double QORPolyMathGeoDistanceUtil::Angle_LineLine(const Point& p, const Vector& pDirection, const Point& q,
                                                  const Vector& qDirection, double directionEpsilon,
                                                  double distanceEpsilon) {
  const Vector u = pDirection.Normalized(), v = qDirection.Normalized();
  if ((u ^ v).Norm() <= directionEpsilon) return 0;
  const auto [s, t] =
      ClosestParameters(Linear(p, p + u, -Infinite, Infinite), Linear(q, q + v, -Infinite, Infinite));
  return Towards(u, -s, distanceEpsilon).GetAngleTo(Towards(v, -t, distanceEpsilon));
}

double QORPolyMathGeoDistanceUtil::Angle_LinePlane(const Point& p, const Vector& direction, const Point& q,
                                                   const Vector& normal, double directionEpsilon,
                                                   double distanceEpsilon) {
  const Vector u = direction.Normalized(), n = normal.Normalized();
  if (std::abs(u * n) <= directionEpsilon) return 0;
  const double wayToPlane = n * (q - p) / (n * u);
  const Vector side = Towards(u, -wayToPlane, distanceEpsilon);
  const Vector inPlane = (side - n * (side * n)).Normalized();
  if (inPlane == Vector()) return QORPIBY2;
  return side.GetAngleTo(Towards(inPlane, (q - (p + u * wayToPlane)) * inPlane, distanceEpsilon));
}

double QORPolyMathGeoDistanceUtil::Angle_PlanePlane(const Point& p, const Vector& pNormal, const Point& q,
                                                    const Vector& qNormal, double directionEpsilon,
                                                    double distanceEpsilon) {
  const Vector m = pNormal.Normalized(), n = qNormal.Normalized(), common = m ^ n;
  if (common.Norm() <= directionEpsilon) return 0;
  // Within each plane, across the common line.
  const Vector inFirst = (m ^ common).Normalized(), inSecond = (n ^ common).Normalized();
  const double wayToLine = n * (q - p) / (n * inFirst);
  const Point onLine = p + inFirst * wayToLine;
  return Towards(inFirst, -wayToLine, distanceEpsilon)
      .GetAngleTo(Towards(inSecond, (q - onLine) * inSecond, distanceEpsilon));
}
