#pragma once

#include <memory>

#include "QORExport.h"

class QORPolyPPTopologicalSpace;

/// The coordinates of one point of a topological space. It must not outlive its space.
class QOR_EXPORT QORPolyPPTopologicalPoint {
 public:
  /// All coordinates 0.
  explicit QORPolyPPTopologicalPoint(const QORPolyPPTopologicalSpace& space);
  /// The coordinates of a point of another space of the same layout.
  QORPolyPPTopologicalPoint(const QORPolyPPTopologicalSpace& space, const QORPolyPPTopologicalPoint& source);
  QORPolyPPTopologicalPoint(const QORPolyPPTopologicalPoint& other);
  QORPolyPPTopologicalPoint(QORPolyPPTopologicalPoint&&) noexcept = default;
  /// Copies coordinates only; the point stays in its space.
  QORPolyPPTopologicalPoint& operator=(const QORPolyPPTopologicalPoint& other);

  double& operator[](int index) { return Data()[index]; }
  const double& operator[](int index) const { return Data()[index]; }
  const QORPolyPPTopologicalSpace& GetSpace() const { return *_space; }
  bool IsInsideLimits() const;

 private:
  static constexpr int InlineDimension = 4;
  double* Data() { return _wide ? _wide.get() : _inline; }
  const double* Data() const { return _wide ? _wide.get() : _inline; }

  const QORPolyPPTopologicalSpace* _space;
  double _inline[InlineDimension] = {};
  std::unique_ptr<double[]> _wide;  ///< holds the coordinates of spaces with more than InlineDimension
};
