#pragma once

#include <vector>

#include "QORPolyPPConfigurationFilter.h"

/// Keeps the anchor within a radius of a polyline. While a guiding segment is set, only that segment and
/// those before it count, the latter up to a distance back along the line. Without points everything is
/// accepted.
class QOR_EXPORT QORPolyAssemblyPPFilterPipe : public QORPolyPPConfigurationFilter {
 public:
  QORPolyAssemblyPPFilterPipe(const QORMathPoint& anchor, double radius);
  void AppendPoint(const QORMathPoint& point);

  bool Filter(const QORMathTransformation& placement) override;
  zul::SharedPtr<QORPolyPPConfigurationFilter> Clone() const override {
    return zul::MakeShared<QORPolyAssemblyPPFilterPipe>(*this);
  }
  void SetGuidingSegment(int segment) override { _guidingSegment = segment; }
  FilterTypeEnum GetType() const override { return Pipe; }

  /// Sets how far back along the line earlier segments still count; 0 means that there is no limit.
  void SetLookBackDistanceMax(double distance) { _lookBack = distance; }
  double GetLookBackDistanceMax() const { return _lookBack; }
  const QORMathPoint& GetAnchor() const { return _anchor; }
  int GetNbPoint() const { return static_cast<int>(_points.size()); }
  const QORMathPoint& GetPoint(int index) const { return _points[index]; }  ///< from 0
  double GetRadius() const { return _radius; }

 private:
  QORMathPoint _anchor;  ///< in the part's own frame
  double _radius;
  std::vector<QORMathPoint> _points;
  int _guidingSegment = -1;  ///< from 0; -1 for none
  double _lookBack = 0;
};
