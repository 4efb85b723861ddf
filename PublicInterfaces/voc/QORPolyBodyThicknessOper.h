#pragma once

#include "QORPolyBodyVOCOper.h"

/// Gives a mesh a thickness. The result gets, in this order: the mesh offset along its normals, walls along
/// its border, and the mesh offset against its normals and turned over. It is closed by positions: the walls
/// meet the outer surface on vertices of their own. The offsets are those of `QORPolyBodyOffsetOper`.
class QOR_EXPORT QORPolyBodyThicknessOper : public QORPolyBodyVOCOper {
 public:
  QORPolyBodyThicknessOper() { _version = 1; }

  /// The first along the normals, the second against them.
  void SetThicknessValues(double first, double second) { _first = first, _second = second; }
  void GetThicknessValues(double& first, double& second) const { first = _first, second = _second; }

  /// S_FALSE if the result is open, since an odd number of triangles meet at some bar, as at a fin. E_FAIL
  /// without an operand; E_INVALIDARG for a thickness or a point that is not finite.
  HRESULT Run() override;
  const char* GetOperatorName() const override { return "QORPolyBodyThicknessOper"; }

 private:
  HRESULT ComputeThickness();
  /// A mesh of its own, without gaps in its numbers, which are the same at every distance.
  zul::SharedPtr<QORIPolyMesh> MakeSurface(double offset) const;
  void AddOuterSurface(const QORIPolyMesh& outer);
  /// S_FALSE if some bar has three triangles, or another odd number of them: no wall closes that.
  HRESULT AddWalls(const QORIPolyMesh& outer, const QORIPolyMesh& inner);

  double _first = 0, _second = 0;
};
