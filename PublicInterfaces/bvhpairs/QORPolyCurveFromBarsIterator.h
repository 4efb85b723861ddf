#pragma once

#include "QORPolyCurveFromBarsConcatenator.h"
#include "QORTolerance.h"

/// Walk over the polylines that a bag of segments makes. `Begin` joins all segments that are there by then.
class QOR_EXPORT QORPolyCurveFromBarsIterator final : public QORIPolyCurveIterator {
 public:
  /// Segments join where their ends lie within the tolerance; by default, within rounding.
  explicit QORPolyCurveFromBarsIterator(double tolerance = QORGetDefaultTolerance().GetLengthEpsilon())
      : _concatenator(tolerance) {}

  /// Takes the segments.
  QORPolyCurveFromBarsConcatenator& GetConcatenator() { return _concatenator; }

  void Begin() override { _curves = _concatenator.GetCurveFactory(); }
  bool End() const override { return !_curves || _curves->End(); }
  QORIPolyCurveIterator& operator++() override {
    if (_curves) ++*_curves;
    return *this;
  }
  QORIPolyCurve* Get() const override { return End() ? nullptr : _curves->Get(); }

 private:
  QORPolyCurveFromBarsConcatenator _concatenator;
  std::unique_ptr<QORIPolyCurveIterator> _curves;
};
