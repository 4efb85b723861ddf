#pragma once

#include <cstdint>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolySet.h"
#include "QORPolyOverlayOperatorBodyBuilder.h"

/// Parts the triangles of a face that enter the result into patches, and makes a face of each. A patch
/// reaches across a bar that lies on no edge, or on one that only a texture needed, and has just two
/// triangles of the result, both of this face and turned alike. Every other bar gets a segment, unless it
/// lies on an edge, so that the result has an edge there.
///
/// The triangles are taken in ascending number and keep that order in the result: on a large mesh a walk from
/// neighbour to neighbour would spend its time waiting for memory.
class QORPolyOverlayOperatorBodyBuilder::FaceFlood {
 public:
  FaceFlood(QORPolyOverlayOperatorBodyBuilder& rules, QORPolyOverlayBodyBuilder& builder);

  HRESULT AddFace(QORPolyOverlayFace* face);

 private:
  /// What is known of a triangle of the face.
  struct State {
    std::int8_t side = 0;          ///< 0 unless it enters the result
    std::uint8_t handledBars = 0;  ///< bit i: the bar from corner i to the next one
  };

  HRESULT ClassifyAll();
  void FindPlainBars();

  HRESULT CrossBars(int triangle);
  /// `current` begins with the bar.
  bool CrossPlainBar(const PolyOverlay::OrientedTriangle& current);
  HRESULT CrossBar(const PolyOverlay::OrientedTriangle& current);
  bool HasContact(int a, int b) const;
  HRESULT SortTrianglesAround(const PolyOverlay::OrientedTriangle& current);
  bool IsConsistent(const PolyOverlay::OrientedTriangle& current, const PolyOverlay::OrientedTriangle& next);

  HRESULT AddPatches();
  HRESULT AddPatch(int seed, const std::vector<int>& next);

  QORPolyOverlayOperatorBodyBuilder& _rules;
  QORPolyOverlayBodyBuilder& _builder;
  const bool _comparesFiliation;  ///< a patch holds only triangles that stand for the same faces

  QORPolyOverlayFace* _face = nullptr;
  Poly::Set<const QORPolyCell*> _seams;  ///< its edges that were seams of its texture alone
  std::vector<State> _states;            ///< by triangle
  Poly::DisjointSets _patches;           ///< of triangles; the lowest of each is its *seed*
  PolyOverlay::PlainBars _plainBars;
  std::vector<bool> _hasTip;  ///< by vertex

  PolyOverlay::FiliationList _filiations[2];
  PolyOverlay::EdgeOrbit _orbit;
  /// Around the bar at hand, without the current one.
  std::vector<PolyOverlay::OrientedTriangle> _kept, _others;
};
