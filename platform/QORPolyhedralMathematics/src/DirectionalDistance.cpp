#include "DistanceKernels.h"
#include "TriangleElements.h"

using namespace DistanceKernels;
using namespace TriangleElements;

// Distances along a direction.

namespace {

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
  const Vector normal = NormalOf(triangle);
  const double slope = normal * direction;
  if (std::abs(slope) <= ParallelSine * direction.Norm()) return;
  a.ForEachEnd([&](double t) {
    const Point p = a.At(t);
    const Point hit = p + direction * (normal * (*triangle[0] - p) / slope);
    if (!FootInside(hit, triangle)) return;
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

}  // namespace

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
