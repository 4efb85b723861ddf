#pragma once

#include "QORExpShewchuk.h"
#include "QORExport.h"
#include "QORMathPoint.h"
#include "QORMathPoint2D.h"

/// Exact answers about points, and the grid on which an operator may ask its points to lie.
///
/// All signs are exact for any finite coordinates, on the grid or not. The object is small, copied freely,
/// and its const operations may run on any thread.
class QOR_EXPORT QORPolyExactArithmetic {
 public:
  enum Mode {
    IntegerGrid = 0,  ///< points are snapped to a grid on which every coordinate is exact as a float
    Floating = 2      ///< points stay where they are
  };

  explicit QORPolyExactArithmetic(Mode mode);

  Mode GetMode() const { return _mode; }
  /// The largest absolute coordinate to come. It may have been rounded down to float: the grid covers the
  /// unrounded value as well.
  void SetMaxCoord(float max);
  float GetRange() const { return _max; }
  /// Spacing of the grid; without a grid, the spacing of doubles at the largest coordinate.
  double GetStep() const { return _step; }

  /// The nearest grid value, halves away from zero; without a grid the value itself.
  double Grid(double value) const;
  float Grid(float value) const { return static_cast<float>(Grid(static_cast<double>(value))); }
  void Normalize(QORMathPoint& point) const;

  /// +1 when a, b, c turn counter-clockwise.
  int Orientation2D(double ax, double ay, double bx, double by, double cx, double cy) const {
    const double a[2] = {ax, ay}, b[2] = {bx, by}, c[2] = {cx, cy};
    return static_cast<int>(QORExpShewchuk::orient2d(a, b, c, c));
  }
  int Orientation2D(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c) const {
    return Orientation2D(a.x, a.y, b.x, b.y, c.x, c.y);
  }
  /// +1 when d lies on the side to which (b-a)x(c-a) points: the opposite sign of the determinant `orient3d`.
  int Orientation3D(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                    const QORMathPoint& d) const {
    return static_cast<int>(
        QORExpShewchuk::orient3d(b.data(), a.data(), c.data(), d.data(), d.data(), d.data()));
  }
  /// 1 when one line holds all three, also when some coincide; else 0.
  int AreColinear(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) const;
  /// For a, b, c counter-clockwise: +1 when d lies strictly inside their circle.
  int InCircle(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c,
               const QORMathPoint2D& d) const;
  /// Sign of (vertex - origin) . direction.
  int DotSign(const QORMathPoint& origin, const QORMathPoint& vertex, const QORMathVector& direction) const;
  /// Twice the signed area of a, b, c, right to a few units in the last place: positive counter-clockwise.
  double Determinant2D(const QORMathPoint2D& a, const QORMathPoint2D& b, const QORMathPoint2D& c) const;
  /// +1 when the candidate's plane passes above the best one's at the x and y of q, 0 at equal heights or
  /// when one of the planes is vertical.
  int CompareTrianglesAlongVerticalRay(const QORMathPoint& q, const QORMathPoint best[3],
                                       const QORMathPoint candidate[3]) const;

 private:
  Mode _mode;
  float _max = 1e6f;
  double _step = 0;
};
