#pragma once

#include <vector>

#include "QORExport.h"

class QORPolyPPTopologicalSpace;

/// A point of one factor of a configuration space, on its own. The space must outlive it.
class QOR_EXPORT QORPolyPPTopologicalPoint {
 public:
  /// Makes a point whose coordinates are all 0.
  explicit QORPolyPPTopologicalPoint(const QORPolyPPTopologicalSpace& space);
  /// Makes a point from as many values as the space has coordinates.
  QORPolyPPTopologicalPoint(const QORPolyPPTopologicalSpace& space, const double* coordinates);
  QORPolyPPTopologicalPoint(const QORPolyPPTopologicalPoint&) = default;
  /// Copies the coordinates; the space stays.
  QORPolyPPTopologicalPoint& operator=(const QORPolyPPTopologicalPoint& other);

  const QORPolyPPTopologicalSpace& GetSpace() const { return _space; }
  double& operator[](int coordinate) { return _coordinates[coordinate]; }  ///< from 0
  const double& operator[](int coordinate) const { return _coordinates[coordinate]; }
  double* data() { return _coordinates.data(); }
  const double* data() const { return _coordinates.data(); }
  bool IsInsideLimits() const;

 private:
  const QORPolyPPTopologicalSpace& _space;
  std::vector<double> _coordinates;
};
