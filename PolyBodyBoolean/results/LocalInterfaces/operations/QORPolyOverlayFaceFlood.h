#pragma once

#include <cstdint>
#include <vector>

#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayTriangleListTable.h"
#include "QORPolyOverlayOperatorBodyBuilder.h"

/// Parts the triangles of a face that enter the result into patches, and makes a face of each. A patch grows
/// across a bar that lies on no edge and has just two triangles of the result, both of this face and turned
/// alike. Every other bar at which it ends gets a segment, unless it lies on an edge, so that the result has
/// an edge there.
class QORPolyOverlayOperatorBodyBuilder::FaceFlood {
 public:
  FaceFlood(QORPolyOverlayOperatorBodyBuilder& rules, QORPolyOverlayBodyBuilder& builder);

  HRESULT AddFace(QORPolyOverlayFace* face);

 private:
  /// What is known of a triangle of the face.
  struct State {
    std::int8_t side = 0;
    std::uint8_t isVisited : 1 = false;
    std::uint8_t handledBars : 3 = 0;  ///< bit i: the bar from corner i to the next one
  };

  HRESULT ClassifyAll();
  void FindSharedVertices();
  HRESULT AddPatch(int seed);
  /// `current` begins with the bar.
  HRESULT CrossBar(const PolyOverlay::OrientedTriangle& current);
  bool CrossPlainBar(const PolyOverlay::OrientedTriangle& current);
  HRESULT SortTrianglesAround(const PolyOverlay::OrientedTriangle& current);
  bool IsConsistent(const PolyOverlay::OrientedTriangle& current, const PolyOverlay::OrientedTriangle& next);
  void Visit(int triangle);

  QORPolyOverlayOperatorBodyBuilder& _rules;
  QORPolyOverlayBodyBuilder& _builder;
  const bool _comparesFiliation;  ///< a patch holds only triangles that stand for the same faces

  QORPolyOverlayFace* _face = nullptr;
  std::vector<State> _states;   ///< by triangle
  std::vector<bool> _isShared;  ///< by vertex: it has a tip, or lies on an edge or a vertex of the operand
  std::vector<int> _stack;      ///< triangles of the patch whose bars are still to be crossed
  PolyOverlay::FiliationList _seedFiliation, _filiation;
  PolyOverlay::EdgeOrbit _orbit;
  std::vector<PolyOverlay::OrientedTriangle> _kept,
      _others;  ///< around the bar at hand, without the current one
};
