#pragma once

#include "QORIPolyCurve.h"
#include "QORPolyAttachedPoint.h"

/// A point on a curve: at a vertex, or between a vertex and the next one.
class QOR_EXPORT QORPolyCurvePoint final : public QORPolyAttachedPoint {
 public:
  /// With one reference for the caller; null without a curve.
  static QORPolyCurvePoint* New(QORIPolyCurve* curve, int vertex = 0, double parameter = 0);

  /// The parameter runs from 0 at the vertex to 1 at the next one.
  void SetCurvePoint(int vertex, double parameter);
  QORIPolyCurve* GetCurve() const { return _curve.get(); }  ///< no reference added
  int GetVertex() const { return _vertex; }
  double GetParameter() const { return _parameter; }

 protected:
  HRESULT ReadPosition(QORMathPoint& position) const override;

 private:
  zul::SharedPtr<QORIPolyCurve> _curve;
  int _vertex = 0;
  double _parameter = 0;
};
using QORPolyCurveVertex = QORPolyCurvePoint;
