#pragma once

#include <array>
#include <cmath>

#include "QORMathPoint.h"
#include "QORMathVector.h"

namespace PolyOverlay {

/// The sum of the squared distances to some planes, kept as |R (x, y, z, 1)|² with an upper triangular R.
///
/// The usual ten coefficients of R'R lose half of the digits: they cannot tell a distance below 1e-8 of the
/// coordinates from 0, and the overlay decimates to within 1e-11.
class FactoredQuadric {
 public:
  /// The normal must have the length 1, or 0 for no plane.
  void AddPlane(const QORMathVector& normal, const QORMathPoint& point) {
    AddRow({normal.x, normal.y, normal.z, -(normal * point.ToVector())});
  }

  FactoredQuadric& operator+=(const FactoredQuadric& other) {
    for (const Row& row : other._rows) AddRow(row);
    return *this;
  }

  double Evaluate(const QORMathPoint& p) const {
    double sum = 0;
    for (const Row& row : _rows) {
      const double distance = row[0] * p.x + row[1] * p.y + row[2] * p.z + row[3];
      sum += distance * distance;
    }
    return sum;
  }

 private:
  using Row = std::array<double, 4>;

  /// Turns the row into R by Givens rotations, which keep the sum of the squares.
  void AddRow(Row row) {
    for (int i = 0; i < 4; ++i) {
      const double length = std::sqrt(_rows[i][i] * _rows[i][i] + row[i] * row[i]);
      if (row[i] == 0 || length == 0) continue;
      const double cosine = _rows[i][i] / length, sine = row[i] / length;
      for (int j = i; j < 4; ++j) {
        const double kept = _rows[i][j];
        _rows[i][j] = cosine * kept + sine * row[j];
        row[j] = cosine * row[j] - sine * kept;
      }
    }
  }

  std::array<Row, 4> _rows{};
};

}  // namespace PolyOverlay
