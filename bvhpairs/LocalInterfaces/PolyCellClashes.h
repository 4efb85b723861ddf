#pragma once

#include "PolyPlacedBody.h"
#include "QORPolyBodySimpleClashFaceEdgeIterator.h"

namespace Poly::Clashes {

/// Finds the pairs of cells in which two bodies meet.
class PolyCellClashes {
 public:
  using Oper = QORPolyBodySimpleClashOper;
  using Results = QORPolyBodySimpleClashFaceEdgeIterator;

  PolyCellClashes(Oper::ClashMode mode, Oper::ClashEntities entities, bool bothDirections,
                  bool excludeExtremities, Poly::ThreadMode threads);

  /// Adds them in the order of the cells' numbers. E_INVALIDARG for trees that are not those of bodies, and
  /// for placements that are not finite or flatten space.
  HRESULT ClashPolyBodies(const PolyPlacedBody& first, const PolyPlacedBody& second, Results& results) const;

 private:
  /// Without curves: each pair of faces is left at its first clash.
  HRESULT DescentToPolyCells(const PolyPlacedBody& first, const PolyPlacedBody& second,
                             Results& results) const;
  HRESULT AddFaces(const PolyPlacedBody& first, const PolyPlacedBody& second, Results& results) const;
  HRESULT AddEdges(const PolyPlacedBody& edges, const PolyPlacedBody& faces, bool edgesAreFirst,
                   Results& results) const;

  Oper::ClashMode _mode;
  bool _faceFace, _edgeFace, _faceEdge;  ///< what is tested
  bool _excludeExtremities;
  Poly::ThreadMode _threads;
};

}  // namespace Poly::Clashes
