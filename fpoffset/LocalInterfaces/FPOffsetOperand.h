#pragma once

#include "QORMathVector.h"
#include "QORPolyBodyFPOffset.h"
#include "QORPolyBodyToPolyMeshConverterMap.h"
#include "QORPolyMeshImpl.h"

class QORMathTransformation;

namespace Poly::FPOffset {

using Options = QORPolyBodyFPOffset::Options;
using Corners = std::array<int, 3>;

/// +1 along the normals, -1 against them.
inline int GetSide(const Options& options) { return options.GetDir() < 0 ? -1 : 1; }

/// Returns how far the body may be moved towards the origin without rounding any coordinate: by round
/// numbers, and only along axes on which it is farther from there than it is large. The transformation may be
/// null.
QORMathVector FindShift(const QORPolyBody& body, const QORMathTransformation* transformation);

/// The body as one mesh, the *base*: its normals point out of the solid, every triangle has an area, and its
/// numbers have no gaps. Far from the origin it stands nearer to it, so that no step of the offset loses
/// digits.
class Operand {
 public:
  /// For an offset by that distance. Throws `ExceptionHR`.
  Operand(const QORPolyBody& body, const QORMathTransformation* transformation, double distance);

  Corners GetCorners(int triangle) const;
  /// The same point for all vertices of a piece that vanishes beside the distance. The mesh keeps its shape.
  const QORMathPoint& GetPosition(int vertex) const { return _positions[vertex]; }
  /// 1 when the solid lies behind the triangle and not in front of it, else 0.
  int GetSolidJump(int triangle) const;
  /// Whether any triangle bounds a solid.
  bool HasSolid() const { return _hasSolid; }
  /// Whether a surface that counts as a sheet looks like a solid that lacks triangles or has cracks.
  bool HasLeak() const { return _hasLeak; }
  /// Whether there are solids, and beside them faces that bound none and are no mere specks.
  bool HasSheetBesideSolids() const { return _hasSheetBesideSolids; }
  /// Whether all triangles bound a solid.
  bool IsAllSolid() const;
  /// Whether it is all solid, and so thin along an axis that no point inside lies this deep.
  bool IsShallowerThan(double depth) const;

  const QORPolyBody& body;
  const QORMathVector shift;  ///< leads from the base to where the body is
  zul::SharedPtr<QORPolyMeshImpl> mesh;
  QORPolyBodyToPolyMeshConverterMap map;

 private:
  std::vector<QORMathPoint> _positions;  ///< by vertex
  std::vector<char> _isClosed;           ///< by triangle; empty if the body has volumes
  bool _hasSolid = false, _hasLeak = false, _hasSheetBesideSolids = false;
};

}  // namespace Poly::FPOffset
