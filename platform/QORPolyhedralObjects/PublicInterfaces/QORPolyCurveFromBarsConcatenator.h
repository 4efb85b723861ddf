#pragma once

#include <memory>
#include <vector>

#include "QORIPolyCurveIterator.h"

class QORCompareDoublePoints;

/// Joins segments in space to polylines.
class QOR_EXPORT QORPolyCurveFromBarsConcatenator {
 public:
  /// End points up to `tolerance` apart are one: the first of them. If there is a comparator, it decides
  /// instead; it has to outlive the object.
  explicit QORPolyCurveFromBarsConcatenator(double tolerance = 0,
                                            const QORCompareDoublePoints* comparator = nullptr);
  ~QORPolyCurveFromBarsConcatenator();
  QORPolyCurveFromBarsConcatenator(const QORPolyCurveFromBarsConcatenator&) = delete;
  QORPolyCurveFromBarsConcatenator& operator=(const QORPolyCurveFromBarsConcatenator&) = delete;

  /// Segments without length and those that are there already add nothing.
  HRESULT AddBar(const QORMathPoint& from, const QORMathPoint& to);

  /// The polylines of all segments so far. They end where other than two segments meet; open ones come first,
  /// each from its earlier end, in the order of those ends, then closed ones from their earliest points.
  std::vector<zul::SharedPtr<QORIPolyCurve>> GetCurves() const;
  /// The same as a walk.
  std::unique_ptr<QORIPolyCurveIterator> GetCurveFactory() const;

 private:
  struct Points;
  std::unique_ptr<Points> _points;
  std::vector<std::pair<int, int>> _bars;
};
