/*
 * Draws random configurations of a robot, between bounds or around a centre, and spaces positions
 * between two configurations by a step length. The random draws go through the factor spaces one
 * by one, each writing its own coordinates.
 */
#include "QORPolyPPRobotProduct.h"

#include <algorithm>

using Position = QORPolyPPPosition;

QORPolyPPPositionPtr QORPolyPPRobotProduct::GetRandomPosition(const std::vector<double>& low,
                                                              const std::vector<double>& high, double) const {
  // The margin is a twelfth of the factor's range: limits from -3 to 3 give 0.5.
  constexpr double MarginsPerRange = 12;
  if (low.size() < Dimension() || high.size() < Dimension()) return {};
  const auto position = zul::MakeShared<Position>(*this);
  for (size_t i = 0; i < GetListOfTopoSpaces().size(); ++i) {
    const unsigned first = FirstCoordinate(i);
    double least = 0, most = 0;
    GetSpaceLimits(first + 1, least, most);
    GetListOfTopoSpaces()[i]->GetRandomPoint(&low[first], &high[first], (most - least) / MarginsPerRange,
                                             &(*position)[first]);
  }
  return position;
}

QORPolyPPPositionPtr QORPolyPPRobotProduct::GetRandomPosition(const Position& center, double radius) const {
  constexpr double Spread = 0.2;
  if (!(radius > 0) || center.Dimension() != Dimension()) return {};
  const auto position = CreatePosition(center.toVector(), false);
  // Starts at 1, so the first factor keeps the centre's value.
  for (size_t i = 1; i < GetListOfTopoSpaces().size(); ++i)
    GetListOfTopoSpaces()[i]->GetRandomPoint(center.GetTopoPoint(i), Spread, position->GetTopoPoint(i));
  return position;
}

std::vector<QORPolyPPPositionPtr> QORPolyPPRobotProduct::Interpolate(const Position& a, const Position& b,
                                                                     double step, unsigned& count,
                                                                     bool useDistance) const {
  const unsigned steps = GetInterpolationStep(a, b, step, useDistance);
  // Even equal ends get one position between them, while an uncountable number of steps gives
  // none.
  count = steps == Uncountable ? 0 : std::max(steps, 1u);
  return Interpolate(a, b, count);
}
