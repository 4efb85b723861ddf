#pragma once

#include <algorithm>
#include <vector>

#include "QORMathTransformation.h"
#include "QORPolyBoolean.h"
#include "Soup.h"

/// Ten steps of a designer on a drum of about 8 n^2 triangles: bores, bosses, pockets, a rib, a slanted cut,
/// a second drum that lies flush with the first one, and a clip.
struct DesignSteps {
  struct Step {
    QORPolyBoolean::BooleanOperation operation;
    test::Soup tool;
  };

  explicit DesignSteps(int n) : drum(test::Sphere({0, 0, 0}, 1, n)) {
    for (QORMathPoint& p : drum.points) p.z = std::clamp(p.z, -0.3, 0.3);
    const auto round = [](double x, double y, double radius, double low, double high) {
      return test::Moved(test::Prism(test::RegularPolygon(32, radius), low, high),
                         QORMathTransformation(QORMathVector(x, y, 0)));
    };
    const QORMathTransformation aside(QORMathVector(0.7, 0, 0)),
        slanted(0.5, QORMathLine({0, 0, 0.4}, QORMathVector(1, 2, 0)));
    using enum QORPolyBoolean::BooleanOperation;
    steps = {{eBooleanSubtraction, round(0.3, 0.2, 0.1, -1, 1)},
             {eBooleanUnion, round(-0.4, 0.3, 0.15, 0, 0.5)},
             {eBooleanSubtraction, test::Box({-0.3, -0.6, 0.1}, {0.2, -0.2, 1})},
             {eBooleanSubtraction, round(-0.4, 0.3, 0.07, -1, 1)},
             {eBooleanSubtraction, test::Moved(test::Box({-3, -3, 0.1}, {3, 3, 3}), slanted)},
             {eBooleanUnion, test::Moved(drum, aside)},
             {eBooleanUnion, test::Box({-0.8, -0.03, -0.2}, {1.5, 0.03, 0.4})},
             {eBooleanSubtraction, test::Box({0.9, 0.2, -1}, {1.2, 0.5, -0.1})},
             {eBooleanUnion, test::Sphere({1, -0.4, 0.3}, 0.15, 8)},
             {eBooleanIntersection, test::Box({-0.9, -0.8, -1}, {1.6, 0.8, 1})}};
  }

  test::Soup drum;
  std::vector<Step> steps;
};
