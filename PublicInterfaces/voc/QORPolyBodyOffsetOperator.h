#pragma once

#include "QORPolyBody.h"

class QORMathTransformation;
class QORPolyBodyUnaryObserver;

/// Offsets a body cell by cell: the result has the same volumes, faces, edges and vertices, and each point
/// has moved to where its faces lie at the distance, or miss that least if there are more than three, but by
/// five times the distance at most. Nothing is trimmed: it crosses itself where the distance exceeds a radius
/// of curvature.
///
/// Each face has one normal at a point, from its normal layer or else from its triangles, so bends of up to
/// 45 degrees within it count as round; sharper ones stay sharp unless there is a layer. A face that bounds
/// one volume moves out of it. Borders without edges get some.
class QOR_EXPORT QORPolyBodyOffsetOperator {
 public:
  /// Sets the distance. Above 0 the offset goes along the normals.
  void SetOffsetValue(double offset) { _offset = offset; }
  double GetOffsetValue() const { return _offset; }
  /// Kept for the caller; it changes no result.
  void SetAllowedDistanceDisturbanceFactor(double factor) { _disturbanceFactor = factor; }
  double GetAllowedDistanceDisturbanceFactor() const { return _disturbanceFactor; }

  /// The next run adds its cells to this body; null: to a new one. Unless this is called, it adds them to the
  /// result of the run before.
  void SetOutputPolyBody(QORPolyBody* body) { _result = body; }
  zul::SharedPtr<QORPolyBody> GetResult() const { return _result; }

  /// The observer hears `Begins`, and the origins of vertices, edges and faces. S_FALSE when the output body
  /// has no attributes that could say what it is; E_INVALIDARG for a distance or a point that is not finite.
  /// A failure adds nothing to the output.
  HRESULT Run(const QORPolyBody& body, QORPolyBodyUnaryObserver* observer = nullptr) {
    return Run(body, nullptr, observer);
  }
  /// The same; the transformation, which may be null, moves the result.
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation,
              QORPolyBodyUnaryObserver* observer);

 private:
  zul::SharedPtr<QORPolyBody> _result;
  double _offset = 0;
  double _disturbanceFactor = 1.1;
};
