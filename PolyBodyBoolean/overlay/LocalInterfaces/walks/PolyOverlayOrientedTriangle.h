#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORMathPoint.h"
#include "QORPolyOverlayExactPoint.h"

namespace PolyOverlay {

/// A triangle of a face cell with its corners in a chosen order. The walks around a tip put the tip's vertex
/// first, those around a bar put the bar's two vertices first.
struct OrientedTriangle {
  /// With (a, b, c) the order of the mesh, codes 0, 1, 2 are abc, bca, cab and codes 4, 5, 6 bac, cba, acb.
  static constexpr unsigned RotationMask = 0x3, ReversedBit = 0x4;

  OrientedTriangle() = default;
  /// Any other code than those six gives the vertex numbers 0.
  OrientedTriangle(QORPolyOverlayFace* face, int triangle, unsigned code);
  /// The order that begins with `first` and `second`, which are numbered in `cell`: the face or an edge of
  /// it.
  OrientedTriangle(QORPolyOverlayCell* cell, int first, int second, QORPolyOverlayFace* face, int triangle);
  /// The order that begins with `vertices[corner]` and the entry after it.
  OrientedTriangle(QORPolyOverlayFace* face, int triangle, const int vertices[3], int corner);

  /// The new order is that of the present corners i, j and k; (2, 1, 0) reverses the triangle.
  void Permute(int i, int j, int k);

  bool IsReversed() const { return (code & ReversedBit) != 0; }
  /// Returns +1 if the mesh's triangle runs from `vertex[0]` to `vertex[1]`, else -1.
  int GetOrientation() const { return IsReversed() ? -1 : 1; }
  Triangle GetKey() const;
  /// The record of the triangle; the first returns null when there is none yet.
  QORPolyOverlayTriangle* GetTriangle() const;
  QORPolyOverlayTriangle* GetOrAddTriangle() const;

  /// The position of `vertex[corner]`; the origin without a face.
  QORMathPoint GetPosition(int corner) const;
  QORPolyOverlayExactPoint GetExactPosition(int corner) const;

  QORPolyOverlayFace* face = nullptr;
  int triangle = 0;
  int vertex[3] = {0, 0, 0};  ///< numbered in the face
  unsigned code = 0;
};

}  // namespace PolyOverlay
