#pragma once

#include <vector>

#include "QORPolyCurveBase.h"

/// A free polyline in space.
class QOR_EXPORT QORPolyLine final : public QORPolyCurveBase<QORIPolyCurve> {
 public:
  /// Empty line with one reference for the caller.
  static QORPolyLine* New();

  HRESULT AppendVertex(const QORMathPoint& position);
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override;
  HRESULT SetVertexPosition(int vertex, const QORMathPoint& position);

 protected:
  bool IsFilled(int) const override { return true; }

 private:
  std::vector<QORMathPoint> _positions;  ///< by curve vertex
};
