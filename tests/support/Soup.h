#pragma once

#include <array>
#include <vector>

#include "QORMathPoint.h"
#include "QORMathPoint2D.h"
#include "QORMathTransformation.h"
#include "RandomCases.h"

namespace test {

/// Triangles over a list of points, counted from 0. Solids turn counter-clockwise seen from outside. All
/// makers below give closed solids unless they say otherwise, without double points, sliver or folded
/// triangles.
struct Soup {
  std::vector<QORMathPoint> points;
  std::vector<std::array<int, 3>> triangles;

  const QORMathPoint& Corner(std::size_t triangle, int corner) const {
    return points[triangles[triangle][corner]];
  }
};

Soup Box(const QORMathPoint& low, const QORMathPoint& high);
Soup Tetrahedron(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, const QORMathPoint& d);
/// Over a simple polygon that turns counter-clockwise, convex or not.
Soup Prism(const std::vector<QORMathPoint2D>& outline, double zlow, double zhigh);
/// A regular polygon, for prisms.
std::vector<QORMathPoint2D> RegularPolygon(int corners, double radius);
/// An octahedron whose edges are cut into n: 8 n^2 triangles, so 16, 64, 128 and 256 give 2,048, 32,768,
/// 131,072 and 524,288 of them.
Soup Sphere(const QORMathPoint& center, double radius, int n);
/// With poles on the z axis: 2 meridians (parallels - 1) triangles; parallels counts the bands.
Soup UVSphere(const QORMathPoint& center, double radius, int meridians, int parallels);
/// About the z axis: 2 n m triangles.
Soup Torus(const QORMathPoint& center, double ringRadius, double tubeRadius, int n, int m);
/// An open grid of 2 n m triangles over [0, sizeX] x [0, sizeY], its normals up; each height is drawn between
/// 0 and `roughness`.
Soup Sheet(double sizeX, double sizeY, int n, int m, double roughness, Random& random);

/// Hull of so many points (at least 4) drawn in the ball of radius 1; all corners are points of the hull.
Soup RandomHull(Random& random, int points);
/// A bumpy, mostly concave body around the origin of radius 0.5 to 1, turned at random: 8 n^2 triangles.
Soup RandomPolyhedron(Random& random, int n);
/// A rotation about a random line near the origin.
QORMathTransformation RandomMotion(Random& random);

/// All of them in one; solids have to lie apart. A reversed one inside another makes a cavity.
Soup Together(const std::vector<Soup>& soups);
Soup Reversed(Soup soup);
/// A reflection keeps solids solid.
Soup Moved(Soup soup, const QORMathTransformation& motion);
/// The same surface with its points, its triangles and the first corner of each in another order.
Soup Shuffled(const Soup& soup, Random& random);
/// Every triangle with three points of its own.
Soup Exploded(const Soup& soup);
/// Points at exactly the same position become one, triangles that lose a corner so go.
Soup Welded(const Soup& soup);

}  // namespace test
