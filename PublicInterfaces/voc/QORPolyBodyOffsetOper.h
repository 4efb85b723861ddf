#pragma once

#include "QORPolyBodyVOCOper.h"

/// Offsets a mesh along its normals: copies it, with equal points made one, and moves each vertex to where
/// the planes of its triangles come to lie at the distance, or miss that least if there are more than three,
/// but by five times the distance at most. The triangles stay the same ones, so the result crosses itself
/// where the distance exceeds a radius of curvature.
///
/// The normals are those of the triangles, or those of the operand's `QORPolySurfaceVertexNNormalsLayer` if
/// it has one. Without that layer, what the result held before the run moves too.
class QOR_EXPORT QORPolyBodyOffsetOper : public QORPolyBodyVOCOper {
 public:
  QORPolyBodyOffsetOper() { _version = 1; }

  /// Sets the distance. Above 0 the offset goes along the normals.
  void SetOffsetValue(double offset) { _offset = offset; }
  double GetOffsetValue() const { return _offset; }
  /// Kept for the caller; it changes no result.
  void SetAllowedDistanceDisturbanceFactor(double factor) { _disturbanceFactor = factor; }
  double GetAllowedDistanceDisturbanceFactor() const { return _disturbanceFactor; }

  /// Makes the offset. Returns E_FAIL without an operand, and E_INVALIDARG for a distance or a point that is
  /// not finite.
  HRESULT Run() override;
  const char* GetOperatorName() const override { return "QORPolyBodyOffsetOper"; }

 protected:
  /// Makes the offset without telling a recorder of it.
  HRESULT ProtectedRun();

 private:
  friend class QORPolyBodyThicknessOper;

  HRESULT ComputeOffset();
  /// Gives the operand's triangle for each number of a result triangle; 0 for those that were there before.
  std::vector<int> CopyOperand();

  double _offset = 0;
  double _disturbanceFactor = 1.1;
};
