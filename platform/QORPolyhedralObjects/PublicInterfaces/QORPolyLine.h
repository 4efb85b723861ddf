#pragma once

#include <vector>

#include "PolyBodyInternals.h"
#include "QORPolyCurveBase.h"

/// A free polyline in space.
class QOR_EXPORT QORPolyLine final : public QORPolyCurveBase<QORIPolyCurve> {
 public:
  /// Empty line with one reference for the caller.
  static QORPolyLine* New();

  /// A free copy of any curve, with its layers. The vertices of another free line keep their numbers. Null
  /// when the curve cannot be read.
  static QORPolyLine* New(const QORIPolyCurve* source);

  HRESULT AppendVertex(const QORMathPoint& position);
  /// A new vertex in the bar that ends at `before`. Observers hear of a split of that bar.
  HRESULT InsertVertex(const QORMathPoint& position, int before, int& vertex);

  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override;
  HRESULT SetVertexPosition(int vertex, const QORMathPoint& position) override;
  HRESULT SplitBar(int a, int b, int& vertex) override;
  HRESULT MergeVertices(int kept, int removed) override;

 protected:
  bool IsFilled(int row) const override { return !_isRemoved[row - 1]; }

 private:
  friend class Poly::Bodies::BodySurgery;

  std::vector<QORMathPoint> _positions;  ///< by curve vertex
  std::vector<bool> _isRemoved;
};
