/*
 * Answers the geometric questions of the exact operators by integer arithmetic on fractions, so
 * that tests meet no rounding. RationalPlane looks up each vertex by its number in a table and
 * passes the fractions to the free functions. It also observes the polygon, which lets the table
 * follow new vertices and counts the edits. Positions get into the table from the test, after a
 * vertex is added, or from IsIntersecting for a crossing.
 */
#pragma once

#include <compare>
#include <cstdint>
#include <stdexcept>
#include <vector>

#include "QORPolyExactCoordinateInterface2D.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonObserver2D.h"

namespace test {

/// A point (x / w, y / w) of the plane, exact for crossings of segments on a small grid.
struct RationalPoint {
  // The denominator w must stay positive, because the comparisons multiply across by it and a
  // negative one would turn their answers round. One place can have several triples, such as
  // (1,1,2) and (2,2,4), so equality goes through Compare.
  std::int64_t x = 0, y = 0, w = 1;

  double X() const { return double(x) / w; }
  double Y() const { return double(y) / w; }
};

inline int Sign(std::int64_t value) { return (value > 0) - (value < 0); }
inline int CompareX(const RationalPoint& a, const RationalPoint& b) { return Sign(a.x * b.w - b.x * a.w); }
inline int CompareY(const RationalPoint& a, const RationalPoint& b) { return Sign(a.y * b.w - b.y * a.w); }
inline int Compare(const RationalPoint& a, const RationalPoint& b) {
  const int x = CompareX(a, b);
  return x ? x : CompareY(a, b);
}
inline bool operator<(const RationalPoint& a, const RationalPoint& b) { return Compare(a, b) < 0; }
// The sign of a 3 by 3 determinant: 1 if c lies left of the way from a to b, as for (0,0), (1,0),
// (0,1), and 0 if the three are in line.
inline int Orientation(const RationalPoint& a, const RationalPoint& b, const RationalPoint& c) {
  return Sign(a.x * (b.y * c.w - c.y * b.w) - a.y * (b.x * c.w - c.x * b.w) + a.w * (b.x * c.y - c.x * b.y));
}
/// Of the lines ab and cd, which are not parallel.
inline RationalPoint Intersection(const RationalPoint& a, const RationalPoint& b, const RationalPoint& c,
                                  const RationalPoint& d) {
  // Homogeneous lines and their common point.
  const std::int64_t l[3] = {a.y * b.w - b.y * a.w, a.w * b.x - b.w * a.x, a.x * b.y - b.x * a.y};
  const std::int64_t m[3] = {c.y * d.w - d.y * c.w, c.w * d.x - d.w * c.x, c.x * d.y - d.x * c.y};
  RationalPoint p{l[1] * m[2] - l[2] * m[1], l[2] * m[0] - l[0] * m[2], l[0] * m[1] - l[1] * m[0]};
  // Restores a positive w. The diagonals (0,0)-(2,2) and (0,2)-(2,0) give (-8,-8,-8), which
  // becomes (8,8,8), the point (1,1). Parallel lines would leave w at 0.
  if (p.w < 0) p = {-p.x, -p.y, -p.w};
  return p;
}

/// Rational positions for a polygon whose own positions mean nothing. Like a caller of the exact operators
/// it learns of new vertices as an observer; it refuses questions about removed ones.
class RationalPlane : public QORPolyExactCoordinateInterface2D, public QORPolyPolygonObserver2D {
 public:
  explicit RationalPlane(QORPolyPolygon2D& polygon) : QORPolyExactCoordinateInterface2D(polygon) {
    polygon.RegisterObserver(this);
  }
  ~RationalPlane() override { _polygon.UnregisterObserver(this); }

  std::vector<RationalPoint> points{1};  ///< by vertex number
  int edits = 0, questions = 0;
  bool doesEstimate = true;

  const RationalPoint& At(const QORPolyVertex2D* vertex) const {
    if (!vertex || !vertex->index) throw std::logic_error("question about a removed vertex");
    return points[vertex->index];
  }

  int CompareX(QORPolyVertex2D* a, QORPolyVertex2D* b) override {
    ++questions;
    return test::CompareX(At(a), At(b));
  }
  int CompareY(QORPolyVertex2D* a, QORPolyVertex2D* b) override { return test::CompareY(At(a), At(b)); }
  int Orientation(QORPolyVertex2D* a, QORPolyVertex2D* b, QORPolyVertex2D* c) override {
    ++questions;
    return test::Orientation(At(a), At(b), At(c));
  }
  QORPolyVertex2D* IsIntersecting(const Bar& lower, const Bar& upper) override {
    QORPolyVertex2D* vertex = QORPolyExactCoordinateInterface2D::IsIntersecting(lower, upper);
    // A null vertex means that there is no crossing to place. Otherwise the place comes from the
    // ends of the two lines, exact where a stored double would be rounded.
    if (vertex)
      points[vertex->index] =
          Intersection(At(lower.lineStart), At(lower.lineEnd), At(upper.lineStart), At(upper.lineEnd));
    return vertex;
  }

  bool Estimate(QORPolyVertex2D* vertex, QORMathPoint2D& position) override {
    position = {At(vertex).X(), At(vertex).Y()};
    return doesEstimate;
  }

  HRESULT ReactToAddVertex(QORPolyVertex2D* vertex) override {
    // The new entry is (0,0) until someone fills it in. The table takes its size from the latest
    // number, so positions stored in advance for higher numbers would be lost.
    points.resize(vertex->index + 1);
    return Count();
  }
  HRESULT PrepareToRemoveVertex(QORPolyVertex2D*) override { return Count(); }
  HRESULT ReactToAddBar(QORPolyBar2D*) override { return Count(); }
  HRESULT PrepareToRemoveBar(QORPolyBar2D*) override { return Count(); }
  HRESULT PrepareToMergeVertices(QORPolyVertex2D* kept, QORPolyVertex2D* gone) override {
    if (test::Compare(At(kept), At(gone)) != 0) throw std::logic_error("merged vertices at different places");
    return Count();
  }
  HRESULT PrepareToMergeBars(QORPolyBar2D*, QORPolyBar2D*) override { return Count(); }
  HRESULT ReactToSplitBar(QORPolyBar2D*, QORPolyVertex2D*, QORPolyBar2D*) override { return Count(); }

 private:
  HRESULT Count() {
    ++edits;
    return S_OK;
  }
};

}  // namespace test
