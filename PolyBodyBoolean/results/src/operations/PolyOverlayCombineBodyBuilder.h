#pragma once

#include "PolyOverlayOperandsBodyBuilder.h"
#include "QORPolyOverlayCombineOperator.h"

namespace PolyOverlay {

/// The rules of `QORPolyOverlayCombineOperator` for single triangles.
class CombineBodyBuilder : public OperandsBodyBuilder {
 public:
  using Side = QORPolyOverlayCombineOperator::Side;

  /// `merged` holds the representatives of the volumes that a filter has merged, and must outlive the
  /// builder.
  CombineBodyBuilder(QORPolyOverlayDebug* debug, const Side sides[2], bool usesDefaultSide,
                     const QORMapOfIntToInt& merged)
      : OperandsBodyBuilder(debug),
        _sides{sides[0], sides[1]},
        _usesDefaultSide(usesDefaultSide),
        _merged(merged) {}

  /// False after a run in which a surface was to cut a piece out of a solid and does not enter it.
  bool HasResult() const { return _hasResult; }

 protected:
  bool IsInsideResult(const std::vector<int>&) const override { return false; }
  HRESULT ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side, int& position) const override;
  HRESULT GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                             bool dimensions[4]) override;
  /// Where all of an operand is kept, its faces end along the contacts.
  bool CanMergeAcrossBar(bool barHasSegment, const OrientedTriangle& current, OrientedTriangles kept,
                         OrientedTriangles others) const override;

 private:
  Side GetWantedPartOf(int operand) const { return _sides[1 - operand]; }
  bool IsVolume(int operand) const { return GetOperandDimension(operand) == Volume; }
  bool IsSurfaceAgainstVolume(int operand) const { return !IsVolume(operand) && IsVolume(1 - operand); }
  bool SelectsRegions() const;

  int ApplyCombineRule(const Windings windings[2], bool isWall, int& position) const;
  int ClassifyCrossing(const int places[2], const int crossings[2]) const;
  int ApplySplitRule(const Windings windings[2], bool isWall, int& position) const;

  Side _sides[2];
  bool _usesDefaultSide;
  const QORMapOfIntToInt& _merged;
  bool _splitsVolumes = false;  ///< the split rule is in force
  mutable bool _hasResult = false;
};

}  // namespace PolyOverlay
