#pragma once

#include <cstddef>
#include <limits>
#include <vector>

#include "QORMathPoint.h"
#include "QORPolyRefCounted.h"

/// What a deviation found for each point, by the point's position in the caller's list, from 0: the signed
/// distance to the surface, which is no number when nothing was found, and the nearest point of the surface.
/// No operation checks its index.
class QOR_EXPORT QORPolyDeviationMap final : public QORPolyRefCounted {
 public:
  /// All values are -1 when no point has a distance, but the average, which is 0.
  struct StatisticalData {
    double minimum = -1, maximum = -1, average = -1;
    double median = -1;  ///< of an even number of values the upper one in the middle
    double standardDeviation = -1;
    double deciles[9] = {-1, -1, -1, -1, -1, -1, -1, -1, -1};
  };

  explicit QORPolyDeviationMap(std::size_t nbPoints) : _records(nbPoints) {}

  std::size_t GetNbPoints() const { return _records.size(); }
  bool IsValid(std::size_t i) const { return _records[i].distance == _records[i].distance; }

  double operator[](std::size_t i) const { return _records[i].distance; }
  const QORMathPoint& operator()(std::size_t i) const { return _records[i].projection; }
  void GetProjection(std::size_t i, QORMathPoint& projection) const { projection = _records[i].projection; }

  /// The distance, to be written.
  double& operator^(std::size_t i) { return _records[i].distance; }
  /// The projection, to be written.
  QORMathPoint& operator/(std::size_t i) { return _records[i].projection; }
  void SetProjection(std::size_t i, const QORMathPoint& projection) { _records[i].projection = projection; }
  void Invalidate(std::size_t i) { _records[i].distance = None; }
  /// Gives every point this distance; projections stay.
  void Reset(double distance = None) {
    for (Record& record : _records) record.distance = distance;
  }

  /// Returns statistics of all distances that were found, with their signs or without.
  StatisticalData GetStatisticalData(bool signedValues) const;

 private:
  static constexpr double None = std::numeric_limits<double>::quiet_NaN();
  struct Record {
    double distance = None;
    QORMathPoint projection;
  };
  std::vector<Record> _records;
};
