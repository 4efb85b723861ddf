/*
 * Puts the triangles around a vertex in order, and lays the ring of its neighbours out in the
 * plane to examine or triangulate it there. Fan::Read must succeed before the ring and the
 * triangles of a fan are used. FlatRing::Flatten places the centre at the origin and fills the
 * points that the chord test, Triangulate and GetPoint work on. Places in a flat ring count from 0
 * and wrap around at its end.
 */
#include "PolyRemeshingFan.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "QORMathConstants.h"
#include "QORPolyBuildSimplePolygonOper2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyRegularizeOper2D.h"
#include "QORPolyTriangulateOper2D.h"

namespace Poly::Remeshing {

namespace {

/// Above 0 when c lies to the left of the line from a to b.
double Turn(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

/// Whether the segment ab, with its ends, meets the inside of the segment cd. Parallel ones do not.
bool Crosses(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c,
             const QORMathPoint2D& d) {
  // A product below 0 puts c and d strictly on different sides of ab. For parallel segments both
  // turns have the same value, so that product cannot be negative.
  return Turn(a, b, c) * Turn(a, b, d) < 0 && Turn(c, d, a) * Turn(c, d, b) <= 0;
}

}  // namespace

// Chains the sides opposite the centre into one ring. A closed ring has as many neighbours as
// triangles, an open one has one more. Returns false when there are no triangles, when two sides
// end at one vertex, or when the triangles form more than one chain.
bool Fan::Read(const QORIPolyMesh& mesh, int centre) {
  ring.clear();
  triangles.clear();
  _sides.clear();
  if (FAILED(mesh.GetTriangleNeighborsOfVertex(centre, _listed)) || _listed.IsEmpty()) return false;
  for (const int triangle : _listed) {
    const Triple v = VerticesOf(mesh, triangle);
    const int k = v[0] == centre ? 0 : v[1] == centre ? 1 : 2;
    // The side keeps the turn of its triangle: in (7, 4, 9) around centre 4 it runs from 9 to 7.
    _sides.push_back({v[(k + 1) % 3], v[(k + 2) % 3], triangle});
  }
  Side side = _sides.front();

  // Sorted, so that the centre of a disc with thousands of triangles is no trouble.
  const auto endsBefore = [](const Side& a, const Side& b) { return a.to < b.to; };
  const auto startsBefore = [](const Side& a, const Side& b) { return a.from < b.from; };
  std::sort(_sides.begin(), _sides.end(), endsBefore);
  for (std::size_t i = 0; i < _sides.size(); ++i) {
    if (i > 0 && _sides[i].to == _sides[i - 1].to) return false;
    // A side whose start is the end of no other begins an open ring. In a closed ring there is
    // none, and the walk starts at the first triangle listed.
    if (!std::binary_search(_sides.begin(), _sides.end(), Side{0, _sides[i].from, 0}, endsBefore))
      side = _sides[i];
  }
  // The search above needed the order by end, the walk below needs the order by start.
  std::sort(_sides.begin(), _sides.end(), startsBefore);

  // No two sides end at one vertex, so the walk meets none twice before it is back at its start.
  for (;;) {
    ring.push_back(side.from);
    triangles.push_back(side.triangle);
    if (side.to == ring.front()) break;
    const auto next = std::lower_bound(_sides.begin(), _sides.end(), Side{side.to, 0, 0}, startsBefore);
    if (next == _sides.end() || next->from != side.to) {
      ring.push_back(side.to);
      break;
    }
    side = *next;
  }
  // Sides left over belong to another chain that touches this one only at the centre.
  return triangles.size() == _sides.size();
}

bool Fan::Leaves(const QORMathPoint& point, const QORIPolyMesh& mesh) const {
  double squareDistance = std::numeric_limits<double>::infinity(), squares = 0;
  for (const int triangle : triangles) {
    const Corners c = CornersOf(mesh, triangle);
    squareDistance = std::min(
        squareDistance, QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(point, {c[0], c[1], c[2]}));
    squares += (c[0].SquareDistanceTo(c[1]) + c[1].SquareDistanceTo(c[2]) + c[2].SquareDistanceTo(c[0])) / 3;
  }
  // The limit is relative: the squared distance is held against the mean squared side length,
  // averaged over the triangles of the fan.
  return squareDistance > LargestCut * LargestCut * squares / GetNbTriangles();
}

// Keeps the order of the angles around the centre but scales their sum to a full or a half turn;
// other shapes keep their angles. Radii are raised to the same exponent. With angles adding up to
// 270 degrees, a full turn has the exponent 4/3, and a neighbour at 90 degrees goes to 120.
bool FlatRing::Flatten(const QORMathPoint& centre, std::span<const QORMathPoint> neighbours, Shape shape) {
  const std::size_t count = neighbours.size();
  angles.assign(1, 0.0);
  // A full turn takes one more angle, from the last neighbour back to the first, so that back() is
  // the whole sum.
  for (std::size_t k = 1; k < count + (shape == FullTurn); ++k)
    angles.push_back(angles.back() + (neighbours[k - 1] - centre).GetAngleTo(neighbours[k % count] - centre));
  exponent = shape == FullTurn ? QOR2PI / angles.back() : shape == HalfTurn ? QORPI / angles.back() : 1.0;

  points.clear();
  for (std::size_t k = 0; k < count; ++k) {
    const double radius = std::pow(neighbours[k].DistanceTo(centre), exponent), angle = exponent * angles[k];
    // If the angles add up to 0, the exponent is infinite and the first angle is not a number,
    // which ends here.
    if (!std::isfinite(radius) || !std::isfinite(angle)) return false;
    points.emplace_back(radius * std::cos(angle), radius * std::sin(angle));
  }
  if (shape == HalfTurn) points.back().y = 0;  // the sine of the nearest double to pi is not 0
  return true;
}

bool FlatRing::IsChordCrossed() const {
  const QORMathPoint2D &first = points.front(), &last = points.back();
  const QORMathPoint2D middle((first.x + last.x) / 2, (first.y + last.y) / 2);
  for (std::size_t k = 1; k < points.size(); ++k) {
    // The first and last segments share an end with the chord, so they are tested only against the
    // line from the centre to its middle.
    const bool touchesChord = k == 1 || k + 1 == points.size();
    if (!touchesChord && Crosses(last, first, points[k - 1], points[k])) return true;
    if (Crosses({}, middle, points[k - 1], points[k])) return true;
  }
  return false;
}

// Triangulates the part of the ring from first to last, or the whole ring when the two are equal.
// In a ring of 6, from 4 to 1 gives the 4 places 4, 5, 0 and 1. Triangles are appended, and those
// already made stay in the vector even if the result is false.
bool FlatRing::Triangulate(int first, int last, std::vector<Triple>& triangles) const {
  const int size = static_cast<int>(points.size());
  const int count = first == last ? size : (last - first + size) % size + 1;
  std::vector<QORMathPoint2D> outline;
  for (int i = 0; i < count; ++i) outline.push_back(points[(first + i) % size]);
  double area = 0;
  for (int i = 2; i < count; ++i) area += Turn(outline[0], outline[i - 1], outline[i]);
  // The sum is twice the signed area. Written this way, the test refuses clockwise and flat
  // outlines and also a sum that is not a number.
  if (!(area > 0)) return false;

  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  QORPolyBuildSimplePolygonOper2D builder(arithmetic);
  if (builder.Run(count, outline.data()) != S_OK) return false;
  const std::unique_ptr<QORPolyPolygon2D> polygon = builder.GetPolygon();
  const QORPolyRegularizeOper2D regularizer(arithmetic);
  QORPolyTriangulateOper2D triangulator(arithmetic);
  triangulator.SetRegularizeOperator(&regularizer);
  if (triangulator.Run(*polygon) != S_OK) return false;

  int nbMade = 0;
  for (QORPolyFaceIter2D face(*polygon, /*withoutHoles=*/true); !face.End(); ++face, ++nbMade) {
    QORPolyLoopBarIter2D bar(*QORPolyFaceLoopIter2D(*face));
    for (int& place : triangles.emplace_back()) {
      // Turns the polygon's index, which counts from 1, back into a place in the ring: with first
      // 4 and size 6, index 3 is place 0.
      place = (first + bar.GetVertex()->index - 1) % size;
      ++bar;
    }
  }
  // A simple polygon with n corners splits into n - 2 triangles; another number means that the
  // outline was not covered as it stands.
  return nbMade == count - 2;
}

// The centre is the origin and adds nothing to the sum, so its weight need not be passed.
QORMathPoint2D FlatRing::GetPoint(int k, double weight, double nextWeight) const {
  const QORMathPoint2D &p = points[k], &q = points[(k + 1) % points.size()];
  return {weight * p.x + nextWeight * q.x, weight * p.y + nextWeight * q.y};
}

}  // namespace Poly::Remeshing
