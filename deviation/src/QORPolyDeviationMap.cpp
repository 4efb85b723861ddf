/*
 * Sums up the valid distances of a map, signed or absolute, in a few statistical figures. The
 * values are sorted once, and the extremes, median and deciles are read from their positions.
 */
#include "QORPolyDeviationMap.h"

#include <algorithm>
#include <cmath>

QORPolyDeviationMap::StatisticalData QORPolyDeviationMap::GetStatisticalData(bool signedValues) const {
  std::vector<double> values;
  values.reserve(_records.size());
  StatisticalData data;
  data.average = 0;
  for (std::size_t i = 0; i < _records.size(); ++i)
    if (IsValid(i)) {
      values.push_back(signedValues ? (*this)[i] : std::abs((*this)[i]));
      data.average += values.back();
    }
  const std::size_t count = values.size();
  // Without valid values the average is 0 and the other figures keep their defaults.
  if (count == 0) return data;

  data.average /= static_cast<double>(count);
  std::sort(values.begin(), values.end());
  data.minimum = values.front(), data.maximum = values.back();
  // Of an even count this takes the upper middle value: of four, the third.
  data.median = values[count / 2];
  // Of few values the last deciles would lie behind the largest one.
  for (std::size_t k = 1; k <= 9; ++k)
    data.deciles[k - 1] = values[std::min((k * count + 5) / 10, count - 1)];
  double squares = 0;
  for (const double value : values) squares += (value - data.average) * (value - data.average);
  // Divided by the count itself, not by one less.
  data.standardDeviation = std::sqrt(squares / static_cast<double>(count));
  return data;
}
