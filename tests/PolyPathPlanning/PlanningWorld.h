#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <sstream>
#include <utility>
#include <vector>

#include "QORMathConstants.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyPPConfigurationChecker.h"
#include "QORPolyPPTopologicalSpaceR2.h"
#include "QORPolyPPTopologicalSpaceR3.h"
#include "QORPolyPPTopologicalSpaceSO2.h"
#include "QORPolyPPTopologicalSpaceSO3.h"
#include "QORPolyUniformRandomGenerator.h"
#include "QORZULOutput.h"

namespace test {

/// Takes what the library writes while it lives. Make, read and end it while no thread of a solver runs.
class Output {
 public:
  Output() : _before(QORZULOutput::SetOut(&_text)) {}
  ~Output() { QORZULOutput::SetOut(_before); }
  /// What came since the last call.
  std::string Take() { return std::exchange(_text, std::ostringstream()).str(); }
  bool Has(const std::string& text) const { return _text.str().find(text) != std::string::npos; }

 private:
  std::ostringstream _text;
  std::ostream* _before;
};

/// A rigid thing made of balls among boxes, with geometry of its own: nothing here asks the library where a
/// configuration puts the thing or what lies between two configurations.
class PlanningWorld {
 public:
  enum Motion { Point, Turning, Free };  ///< R2; R2 and an angle; R3 and three angles (ZYX)
  struct Box {
    std::array<double, 3> low, high;
  };
  struct Ball {
    std::array<double, 3> center;
    double radius;
  };
  /// A rotation, scalar first.
  using Quaternion = std::array<double, 4>;
  struct Placement {
    std::array<double, 3> origin;
    Quaternion turn;
  };

  Motion motion = Point;
  double size = 20;  ///< the world goes from 0 to this on every axis
  std::vector<Box> walls;
  std::vector<Ball> thing{{{0, 0, 0}, 0.0}};

  /// Farthest that any part of the thing is from its origin.
  double Reach() const {
    double reach = 0;
    for (const Ball& ball : thing)
      reach = std::max(reach, std::hypot(ball.center[0], ball.center[1], ball.center[2]));
    return reach;
  }

  zul::SharedPtr<QORPolyPPCartesianProduct> MakeSpace(QORPolyUniformRandomGenerator& generator) const {
    QORPolyPPCartesianProduct::Factors factors;
    if (motion == Free)
      factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceR3>(generator));
    else
      factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceR2>(generator));
    if (motion == Turning) factors.push_back(std::make_unique<QORPolyPPTopologicalSpaceSO2>(generator));
    if (motion == Free)
      factors.push_back(
          std::make_unique<QORPolyPPTopologicalSpaceSO3>(generator, QORPolyPPTopologicalSpaceSO3::EulerZYX));
    for (unsigned i = 1; i <= factors.front()->Dimension(); ++i) factors.front()->SetLimits(i, 0, size);
    return zul::MakeShared<QORPolyPPCartesianProduct>(std::move(factors));
  }

  Placement Place(const QORPolyPPPosition& p) const {
    const auto about = [](int axis, double angle) {
      Quaternion q{std::cos(angle / 2), 0, 0, 0};
      q[axis] = std::sin(angle / 2);
      return q;
    };
    if (motion == Point) return {{p[0], p[1], 0}, {1, 0, 0, 0}};
    if (motion == Turning) return {{p[0], p[1], 0}, about(3, p[2])};
    return {{p[0], p[1], p[2]}, Product(Product(about(3, p[3]), about(2, p[4])), about(1, p[5]))};
  }

  static Placement Between(const Placement& a, const Placement& b, double t) {
    Placement result;
    for (int i = 0; i < 3; ++i) result.origin[i] = a.origin[i] + t * (b.origin[i] - a.origin[i]);
    double cosine = 0;
    for (int i = 0; i < 4; ++i) cosine += a.turn[i] * b.turn[i];
    const double sign = cosine < 0 ? -1 : 1, angle = std::acos(std::min(1.0, std::abs(cosine)));
    const double s = std::sin(angle);
    for (int i = 0; i < 4; ++i)
      result.turn[i] =
          s < 1e-9 ? a.turn[i]
                   : (std::sin((1 - t) * angle) * a.turn[i] + sign * std::sin(t * angle) * b.turn[i]) / s;
    return result;
  }

  /// Smallest distance between the thing and a wall; below 0 they overlap.
  double Clearance(const Placement& placement) const {
    double clearance = 1e9;
    for (const Ball& ball : thing) {
      const auto& [w, x, y, z] = placement.turn;
      const auto [px, py, pz] = ball.center;
      // p + 2 w (v x p) + 2 v x (v x p)
      const double cx = y * pz - z * py, cy = z * px - x * pz, cz = x * py - y * px;
      const std::array<double, 3> center{placement.origin[0] + px + 2 * (w * cx + y * cz - z * cy),
                                         placement.origin[1] + py + 2 * (w * cy + z * cx - x * cz),
                                         placement.origin[2] + pz + 2 * (w * cz + x * cy - y * cx)};
      for (const Box& box : walls) {
        double square = 0;
        for (int i = 0; i < 3; ++i) {
          const double away = std::max({box.low[i] - center[i], center[i] - box.high[i], 0.0});
          square += away * away;
        }
        clearance = std::min(clearance, std::sqrt(square) - ball.radius);
      }
    }
    return clearance;
  }

  /// The smallest clearance along a path, looked at every `step` of way that any part of the thing travels.
  double Clearance(const QORPolyPPPath& path, double step) const {
    double clearance = 1e9;
    for (int i = 1; i < path.Size(); ++i) {
      const Placement a = Place(*path[i]), b = Place(*path[i + 1]);
      double way = 0;
      for (int k = 0; k < 3; ++k) way += std::abs(a.origin[k] - b.origin[k]);
      const int count = (way + QORPI * Reach()) / step + 1;
      for (int k = 0; k <= count; ++k)
        clearance = std::min(clearance, Clearance(Between(a, b, static_cast<double>(k) / count)));
    }
    return clearance;
  }

 private:
  static Quaternion Product(const Quaternion& a, const Quaternion& b) {
    return {a[0] * b[0] - a[1] * b[1] - a[2] * b[2] - a[3] * b[3],
            a[0] * b[1] + a[1] * b[0] + a[2] * b[3] - a[3] * b[2],
            a[0] * b[2] - a[1] * b[3] + a[2] * b[0] + a[3] * b[1],
            a[0] * b[3] + a[1] * b[2] - a[2] * b[1] + a[3] * b[0]};
  }
};

/// Keeps the thing so far from the walls that it cannot touch them between two tested configurations.
class WorldChecker : public QORPolyPPConfigurationChecker {
 public:
  /// Without `keepAway` it only refuses what touches.
  explicit WorldChecker(const PlanningWorld& world, bool keepAway = true)
      : _world(world), _keepAway(keepAway) {}
  Collision TestConfiguration(const QORPolyPPPosition& configuration, unsigned char) override {
    const double margin = _keepAway ? GetInterpolationStep() / 2 * std::hypot(1.0, _world.Reach()) : 0;
    return _world.Clearance(_world.Place(configuration)) > margin ? Free : Clash;
  }
  zul::SharedPtr<QORPolyPPConfigurationChecker> Clone() const override {
    return zul::MakeShared<WorldChecker>(*this);
  }

 private:
  const PlanningWorld& _world;
  bool _keepAway;
};

}  // namespace test
