#pragma once

#include "QORCompareDoublePoints.h"
#include "QORCompareFloatPoints.h"
#include "QORPolyCurveFromBarsConcatenator.h"
#include "QORTolerance.h"

/// Walk over the polylines that a bag of segments makes. `Begin` joins all segments that are there by then.
class QOR_EXPORT QORPolyCurveFromBarsIterator final : public QORIPolyCurveIterator {
 public:
  /// Segments join where their ends lie within the tolerance; by default, within rounding.
  explicit QORPolyCurveFromBarsIterator(double tolerance = QORGetDefaultTolerance().GetLengthEpsilon())
      : _concatenator(tolerance) {}
  /// Segments join where the comparator finds their ends equal in single precision. That tears curves where
  /// two ends that differ by rounding alone become different there, so with null, ends join within rounding.
  /// The comparator has to outlive the iterator. The flag is not read.
  QORPolyCurveFromBarsIterator(const QORCompareFloatPoints* comparator, unsigned char /*flag*/)
      : _comparator(comparator),
        _concatenator(QORGetDefaultTolerance().GetLengthEpsilon(), comparator ? &_comparator : nullptr) {}
  QORPolyCurveFromBarsIterator(const QORPolyCurveFromBarsIterator&) = delete;
  QORPolyCurveFromBarsIterator& operator=(const QORPolyCurveFromBarsIterator&) = delete;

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
  class InSinglePrecision final : public QORCompareDoublePoints {
   public:
    explicit InSinglePrecision(const QORCompareFloatPoints* comparator = nullptr) : _comparator(comparator) {}
    int Compare(const QORMathPoint& a, const QORMathPoint& b) const override {
      const float p[] = {static_cast<float>(a.x), static_cast<float>(a.y), static_cast<float>(a.z)};
      const float q[] = {static_cast<float>(b.x), static_cast<float>(b.y), static_cast<float>(b.z)};
      return _comparator->Compare(p, q);
    }

   private:
    const QORCompareFloatPoints* _comparator;
  };

  InSinglePrecision _comparator;
  QORPolyCurveFromBarsConcatenator _concatenator;
  std::unique_ptr<QORIPolyCurveIterator> _curves;
};
