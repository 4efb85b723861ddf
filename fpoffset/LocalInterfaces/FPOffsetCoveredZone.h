#pragma once

#include <memory>

#include "FPOffsetWindingProbe.h"

class QORPolyPointMeshDistanceAccelerator;

namespace Poly::FPOffset {

/// The space so near to the surface of a solid that its blocks cover it for certain. The border of the offset
/// lies outside, so nothing in here has to be cut along anything.
///
/// Where the distance exceeds the width of a hollow, nearly all blocks reach across it and cross each other
/// in this zone. `Clip` takes their triangles away there. What is left is no longer closed.
class CoveredZone {
 public:
  /// So far from the surface the blocks have to cover everything. Empty unless all triangles bound a solid.
  CoveredZone(const Operand& operand, double reach);
  ~CoveredZone();

  /// Whether many corners of blocks lie in the zone.
  bool IsWorthClipping(const BlockMesh& mesh, ThreadMode mode) const;
  /// The probe knows the blocks as they are before.
  void Clip(BlockMesh& mesh, const WindingProbe& probe, ThreadMode mode) const;

 private:
  using Triangle = std::array<QORMathPoint, 3>;
  class Clipper;

  bool Contains(const QORMathPoint& point) const { return FindNearest(point) != 0; }
  /// The triangle of the surface that is nearest to a point in the zone; 0 when the point lies outside.
  int FindNearest(const QORMathPoint& point) const;
  /// Whether the point lies so near to this triangle of the surface.
  bool IsNear(const QORMathPoint& point, int triangle) const;
  /// False also when it is not clear after a few tries.
  bool Contains(const Triangle& whole) const;

  const Operand& _operand;
  const double _reach;
  std::unique_ptr<QORPolyPointMeshDistanceAccelerator> _surface;  ///< null unless all triangles bound a solid
};

}  // namespace Poly::FPOffset
