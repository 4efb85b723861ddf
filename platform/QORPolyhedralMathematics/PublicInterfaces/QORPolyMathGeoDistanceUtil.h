#pragma once

#include "QORMathBox.h"
#include "QORMathPoint.h"

/// Distances and angles between points, straight curves, triangles and planes, in doubles. All distances are
/// squared. Segments without length and triangles without area are measured as what is left of them. On
/// request `at` receives the point on each element between which the distance was measured.
class QOR_EXPORT QORPolyMathGeoDistanceUtil {
 public:
  using Point = QORMathPoint;
  using Vector = QORMathVector;
  struct Points {
    Point first, second;
  };

  /// One of the elements below, or a point. It refers to the caller's points and lives for one call, in which
  /// braces are enough: SqDistanceMin_LineSegment({p, q}, {start, end}).
  struct Element {
    enum Kind { IsPoint, IsSegment, IsHalfLine, IsLine, IsTriangle, IsPlane } kind;
    const Point* corners[3];
    const Vector* normal = nullptr;
    double offset = 0;

    Element(const Point& p) : kind(IsPoint), corners{&p, &p, &p} {}

   protected:
    Element(Kind kind_, const Point& p, const Point& q, const Point& r) : kind(kind_), corners{&p, &q, &r} {}
    Element(const Vector& normal_, double offset_)
        : kind(IsPlane), corners{}, normal(&normal_), offset(offset_) {}
  };
  /// From end to end.
  struct Segment : Element {
    Segment(const Point& start, const Point& end) : Element(IsSegment, start, end, end) {}
  };
  /// From its start through another point and beyond.
  struct HalfLine : Element {
    HalfLine(const Point& start, const Point& through) : Element(IsHalfLine, start, through, through) {}
  };
  /// Through two points.
  struct Line : Element {
    Line(const Point& p, const Point& q) : Element(IsLine, p, q, q) {}
  };
  struct Triangle : Element {
    Triangle(const Point corners[3]) : Element(IsTriangle, corners[0], corners[1], corners[2]) {}
    Triangle(const Point& p, const Point& q, const Point& r) : Element(IsTriangle, p, q, r) {}
  };
  /// The points p with normal * p == offset; the normal may have any length.
  struct Plane : Element {
    Plane(const Vector& normal, double offset) : Element(normal, offset) {}
  };

  /// The smallest distance; 0 when the elements meet.
  template <class First, class Second>
  struct Smallest {
    double operator()(First a, Second b, Points* at = nullptr) const { return Min(a, b, at); }
  };
  static constexpr Smallest<const Point&, Line> SqDistanceMin_PointLine{};
  static constexpr Smallest<const Point&, HalfLine> SqDistanceMin_PointHalfLine{};
  static constexpr Smallest<const Point&, Segment> SqDistanceMin_PointSegment{};
  static constexpr Smallest<const Point&, Plane> SqDistanceMin_PointPlane{};
  static constexpr Smallest<Line, Line> SqDistanceMin_LineLine{};
  static constexpr Smallest<Line, HalfLine> SqDistanceMin_LineHalfLine{};
  static constexpr Smallest<HalfLine, HalfLine> SqDistanceMin_HalfLineHalfLine{};
  static constexpr Smallest<HalfLine, Segment> SqDistanceMin_HalfLineSegment{};
  static constexpr Smallest<Line, Segment> SqDistanceMin_LineSegment{};
  static constexpr Smallest<Segment, Segment> SqDistanceMin_SegmentSegment{};
  static constexpr Smallest<Line, Triangle> SqDistanceMin_LineTriangle{};
  static constexpr Smallest<HalfLine, Triangle> SqDistanceMin_HalfLineTriangle{};
  static constexpr Smallest<Segment, Triangle> SqDistanceMin_SegmentTriangle{};
  static constexpr Smallest<Line, Plane> SqDistanceMin_LinePlane{};
  static constexpr Smallest<HalfLine, Plane> SqDistanceMin_HalfLinePlane{};
  static constexpr Smallest<Segment, Plane> SqDistanceMin_SegmentPlane{};
  static constexpr Smallest<Triangle, Triangle> SqDistanceMin_TriangleTriangle{};
  static constexpr Smallest<Triangle, Plane> SqDistanceMin_TrianglePlane{};
  static constexpr Smallest<Plane, Plane> SqDistanceMin_PlanePlane{};

  /// A triangle prepared for many distances.
  struct TriangleData {
    TriangleData() = default;
    explicit TriangleData(const Point triangle[3]) { Set(triangle[0], triangle[1], triangle[2]); }
    void Set(const Point& p0, const Point& p1, const Point& p2);

    Point corners[3];
    Vector normal;      ///< of length 1, or 0 when the triangle has no area
    Vector edges[3];    ///< from corner k to the next
    Vector inwards[3];  ///< normal x edge
    double onEdge[3];   ///< inwards * (p - corner k) up to which p counts as lying on edge k: mere rounding
  };
  using SqDistance_TriangleData = TriangleData;

  /// Where a triangle is closest to a point.
  struct TrianglePoint {
    Point point;
    double weights[3];  ///< of the corners; exactly 0 for those that do not carry the point
    int corners;        ///< bit k: the point is corner k, or lies on the edge that two bits name; 0 inside
  };
  static TrianglePoint ClosestPoint(const Point& p, const TriangleData& triangle);

  static double SqDistanceMin_PointTriangle(const Point& p, Triangle b, Points* at = nullptr) {
    return Min(p, b, at);
  }
  /// With the closest point and its place: 0 inside, bits 1, 2 and 4 for the corners that carry it. One that
  /// lies inside the triangle but not farther than `snap` from its border is put on the border, and likewise
  /// from edge to corner.
  static double SqDistanceMin_PointTriangle(const Point& p, const TriangleData& triangle, Point& closest,
                                            int& place, double snap = 0.0);

  /// The largest distance between a point of the first and a point of the second.
  template <class First, class Second>
  struct Largest {
    double operator()(First a, Second b, Points* at = nullptr) const { return Max(a, b, at); }
  };
  static constexpr Largest<const Point&, Segment> SqDistanceMax_PointSegment{};
  static constexpr Largest<const Point&, Triangle> SqDistanceMax_PointTriangle{};
  static constexpr Largest<Segment, Segment> SqDistanceMax_SegmentSegment{};
  static constexpr Largest<Segment, Triangle> SqDistanceMax_SegmentTriangle{};
  static constexpr Largest<Triangle, Triangle> SqDistanceMax_TriangleTriangle{};
  static double SqDistanceMax_BoxBox(const QORMathBox& a, const QORMathBox& b);

  /// How far the second gets from the first: the largest distance of its points to the whole first element.
  template <class First, class Second>
  struct Farthest {
    double operator()(First a, Second b, Points* at = nullptr) const { return Max1To2(a, b, at); }
  };
  static constexpr Farthest<Line, Segment> SqDistanceMax1To2_LineSegment{};
  static constexpr Farthest<Line, Triangle> SqDistanceMax1To2_LineTriangle{};
  static constexpr Farthest<HalfLine, const Point&> SqDistanceMax1To2_HalfLinePoint{};
  static constexpr Farthest<HalfLine, Segment> SqDistanceMax1To2_HalfLineSegment{};
  static constexpr Farthest<HalfLine, Triangle> SqDistanceMax1To2_HalfLineTriangle{};
  static constexpr Farthest<Segment, const Point&> SqDistanceMax1To2_SegmentPoint{};
  static constexpr Farthest<Segment, Segment> SqDistanceMax1To2_SegmentSegment{};
  static constexpr Farthest<Segment, Triangle> SqDistanceMax1To2_SegmentTriangle{};
  static constexpr Farthest<Triangle, const Point&> SqDistanceMax1To2_TrianglePoint{};
  static constexpr Farthest<Triangle, Segment> SqDistanceMax1To2_TriangleSegment{};
  static constexpr Farthest<Triangle, Triangle> SqDistanceMax1To2_TriangleTriangle{};
  static constexpr Farthest<Plane, Segment> SqDistanceMax1To2_PlaneSegment{};
  static constexpr Farthest<Plane, Triangle> SqDistanceMax1To2_PlaneTriangle{};

  /// How far the first can travel along the direction before it touches the second: 0 when they meet already,
  /// and false when it never does. The direction may have any length. Elements touch when they pass within
  /// `epsilon`, which has to be above 0: between curves only a chance would make them meet exactly.
  template <class First, class Second>
  struct Way {
    bool operator()(First a, Second b, const Vector& direction, double epsilon, double& square,
                    Points* at = nullptr) const {
      return MinDir(a, b, direction, epsilon, square, at);
    }
  };
  static constexpr Way<const Point&, Line> SqDistanceMinDir_PointLine{};
  static constexpr Way<const Point&, HalfLine> SqDistanceMinDir_PointHalfLine{};
  static constexpr Way<const Point&, Segment> SqDistanceMinDir_PointSegment{};
  static constexpr Way<const Point&, Triangle> SqDistanceMinDir_PointTriangle{};
  static constexpr Way<const Point&, Plane> SqDistanceMinDir_PointPlane{};
  static constexpr Way<Line, Line> SqDistanceMinDir_LineLine{};
  static constexpr Way<Line, HalfLine> SqDistanceMinDir_LineHalfLine{};
  static constexpr Way<HalfLine, HalfLine> SqDistanceMinDir_HalfLineHalfLine{};
  static constexpr Way<HalfLine, Segment> SqDistanceMinDir_HalfLineSegment{};
  static constexpr Way<Line, Segment> SqDistanceMinDir_LineSegment{};
  static constexpr Way<Segment, Segment> SqDistanceMinDir_SegmentSegment{};
  static constexpr Way<Line, Triangle> SqDistanceMinDir_LineTriangle{};
  static constexpr Way<HalfLine, Triangle> SqDistanceMinDir_HalfLineTriangle{};
  static constexpr Way<Segment, Triangle> SqDistanceMinDir_SegmentTriangle{};
  static constexpr Way<Line, Plane> SqDistanceMinDir_LinePlane{};
  static constexpr Way<HalfLine, Plane> SqDistanceMinDir_HalfLinePlane{};
  static constexpr Way<Segment, Plane> SqDistanceMinDir_SegmentPlane{};
  static constexpr Way<Triangle, Triangle> SqDistanceMinDir_TriangleTriangle{};
  static constexpr Way<Triangle, Plane> SqDistanceMinDir_TrianglePlane{};
  static constexpr Way<Plane, Plane> SqDistanceMinDir_PlanePlane{};

  /// Never more than the way between anything in the two boxes; false when nothing in them can meet.
  static bool SqDistanceMinDir_BoxBox(const QORMathBox& a, const QORMathBox& b, const Vector& direction,
                                      double epsilon, double& square);
  static bool SqDistanceMinDir_PointBox(const Point& p, const QORMathBox& box, const Vector& direction,
                                        double epsilon, double& square) {
    return SqDistanceMinDir_BoxBox({p, p}, box, direction, epsilon, square);
  }

  // Angles in radians, from 0 to pi, between the two sides that the given points choose: half-lines that
  // start where the lines come closest, or half-planes that start at the common line. What is parallel within
  // `directionEpsilon` has the angle 0; a point within `distanceEpsilon` of the start chooses the side to
  // which its direction points.
  static double Angle_LineLine(const Point& p, const Vector& pDirection, const Point& q,
                               const Vector& qDirection, double directionEpsilon, double distanceEpsilon);
  static double Angle_LinePlane(const Point& p, const Vector& direction, const Point& q, const Vector& normal,
                                double directionEpsilon, double distanceEpsilon);
  static double Angle_PlanePlane(const Point& p, const Vector& pNormal, const Point& q, const Vector& qNormal,
                                 double directionEpsilon, double distanceEpsilon);

 private:
  static double Min(const Element& a, const Element& b, Points* at);
  static double Max(const Element& a, const Element& b, Points* at);
  static double Max1To2(const Element& a, const Element& b, Points* at);
  static bool MinDir(const Element& a, const Element& b, const Vector& direction, double epsilon,
                     double& square, Points* at);
};
