/*
 * Supplies the value by which a bar flip rates triangles, and the filters that may refuse a flip.
 * In each filter, p[0] and p[1] are the ends of the present bar, p[2] and p[3] the corners
 * opposite it, which the new bar would join. The filters keep only their limits, so an answer
 * depends on the arguments alone.
 */
#include <algorithm>
#include <cmath>

#include "QORPolyBarFlip.h"
#include "QORPolyComputeShapeFactor.h"

namespace {

using Filter = QORPolyBarFlip::Filter;

class ShapeFactorManager final : public QORPolyBarFlip::TriangleDataManager {
 public:
  double ComputeValue(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) const override {
    return QORPolyComputeShapeFactor(a, b, c);
  }
};

class DistanceFilter final : public Filter {
 public:
  explicit DistanceFilter(double distance) : _distance(distance) {}
  bool IsFlipValid(const int[], const QORMathPoint p[], const int[]) override {
    // This is normal to both bars, so the test compares the distance between their lines with the
    // limit. Multiplying by the norm instead of dividing lets parallel bars pass as 0 <= 0.
    const QORMathVector across = (p[1] - p[0]) ^ (p[3] - p[2]);
    return std::abs((p[2] - p[0]) * across) <= _distance * across.Norm();
  }

 private:
  double _distance;
};

class NormalAngleFilter final : public Filter {
 public:
  explicit NormalAngleFilter(double angle) : _angle(angle) {}
  bool IsFlipValid(const int[], const QORMathPoint p[], const int[]) override {
    const QORMathVector after[] = {(p[3] - p[0]) ^ (p[2] - p[0]), (p[2] - p[1]) ^ (p[3] - p[1])};
    // Each old normal has to stay near both new ones; a flat old triangle sets no limit, as its
    // normal says nothing.
    const auto staysNear = [&](const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
      constexpr double Flat = 1e-10;  // the normal of a triangle with a lower shape factor is mostly rounding
      const QORMathVector before = (b - a) ^ (c - a);
      return QORPolyComputeShapeFactor(a, b, c) < Flat ||
             (before.GetAngleTo(after[0]) <= _angle && before.GetAngleTo(after[1]) <= _angle);
    };
    return staysNear(p[0], p[1], p[2]) && staysNear(p[1], p[0], p[3]);
  }

 private:
  double _angle;
};

class ShapeFactorValenceFilter final : public Filter {
 public:
  ShapeFactorValenceFilter(double shapeFactor, bool valence)
      : _shapeFactor(shapeFactor), _heedsValence(valence) {}
  bool IsFlipValid(const int[], const QORMathPoint p[], const int valences[]) override {
    const double worse =
        std::min(QORPolyComputeShapeFactor(p[0], p[1], p[2]), QORPolyComputeShapeFactor(p[1], p[0], p[3]));
    // The sum of the squared differences from 6 changes by twice this.
    const int change = valences[2] + valences[3] - valences[0] - valences[1] + 2;
    // The flip takes a triangle from each end and gives one to each opposite corner. With ends 7,
    // 7 and corners 5, 5 the change is -2, and the sum falls from 4 to 0. With 6 everywhere it is
    // 2, so the flip is refused.
    return worse < _shapeFactor && (!_heedsValence || change <= 0);
  }

 private:
  double _shapeFactor;
  bool _heedsValence;
};

}  // namespace

template <>
QORPolyBarFlip::TriangleDataManager* CreateTriangleShapeFactorManager<0>() {
  return new ShapeFactorManager;
}

Filter* Filter::CreateDistanceFilter(double distance) { return new DistanceFilter(distance); }
Filter* Filter::CreateNormalAngleFilter(double angle) { return new NormalAngleFilter(angle); }

Filter* Filter::CreateShapeFactorValenceFilter(double shapeFactor, bool valence) {
  return new ShapeFactorValenceFilter(shapeFactor, valence);
}
