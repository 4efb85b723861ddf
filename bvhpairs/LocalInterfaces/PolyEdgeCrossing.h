#pragma once

#include <vector>

#include "PolyPlacedBody.h"
#include "QORPolyBody.h"

namespace Poly::Clashes {

/// Where a bar of an edge crosses a triangle.
struct PolyEdgeCrossing {
  QORMathPoint point;
  int bar;  ///< bar k starts at the k-th vertex of the edge's curve, from 1
  int triangle;
  QORPolyFace* face;

  /// Appends the crossings of one edge, whose node or leaf is the root of `edge`, with all faces of a tree or
  /// below a node of it, by face, bar and triangle. The ends of an open curve do not count with
  /// `excludeExtremities`. E_INVALIDARG for other nodes and when a coordinate is not finite.
  static HRESULT Find(const PolyPlacedBody& edge, const PolyPlacedBody& faces, bool excludeExtremities,
                      std::vector<PolyEdgeCrossing>& crossings);
};

}  // namespace Poly::Clashes
