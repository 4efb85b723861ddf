#pragma once

#include <map>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"

namespace Poly::Overlay {

/// Rids a conformal overlay of the nearly flat triangles that cutting leaves. Its lengths come from the
/// tolerance object of the overlay's options, or are the defaults. The sets that it is given may follow the
/// edits.
class RegularizeOperator {
 public:
  using Triangles = PolyOverlay::KeySet<PolyOverlay::Triangle>;

  explicit RegularizeOperator(QORPolyBodyOverlay& overlay);

  /// Replaces the length epsilon and the resolution in `RemoveThinTriangles`.
  void SetThinness(double thinness, double mergeDistance);
  /// A triangle that is thinner than the length epsilon loses its apex: to an end of its base within the
  /// resolution, else to a new tip on the base. The triangles that this makes are looked at too.
  HRESULT RemoveThinTriangles(const Triangles& triangles);
  /// Flips bars where that moves the surface by less than the resolution, then refines the triangles that
  /// have a tiny angle.
  HRESULT Optimize(const Triangles& triangles);

 private:
  /// Throws `ExceptionHR`.
  void RemoveIfThin(const PolyOverlay::Triangle& triangle, std::map<PolyOverlay::Bar, int>& nbSplits);

  QORPolyBodyOverlay& _overlay;
  double _leastSquareCircumradius;
  double _squareThinness;
  double _mergeDistance;
};

}  // namespace Poly::Overlay
