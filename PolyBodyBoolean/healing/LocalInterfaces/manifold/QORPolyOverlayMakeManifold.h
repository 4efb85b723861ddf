#pragma once

#include <vector>

#include "PolyOverlayForward.h"
#include "QORResult.h"

/// Makes the working bodies of an overlay's operands manifold, by giving each sheet vertices and edges of its
/// own where several meet. It works on cells and meshes, not on contacts, and moves no point. A closed body
/// stays closed. What was done before a failure stays.
class QORPolyOverlayMakeManifold {
 public:
  explicit QORPolyOverlayMakeManifold(QORPolyBodyOverlay& overlay);
  explicit QORPolyOverlayMakeManifold(QORPolyOverlayOperand& operand);

  /// Leaves one fan of triangles at each vertex, also across the edges of faces. Edges that have the same
  /// face on both sides are deleted.
  HRESULT Run();
  /// Leaves one fan of triangles at each vertex of each face. The edges and vertices of the body there are
  /// deleted. With `repairFlag`, permanent contacts tie what has been parted.
  HRESULT RunFaces(bool repairFlag);

 private:
  class BodyOperator;

  QORPolyBodyOverlay& _overlay;
  std::vector<QORPolyOverlayOperand*> _operands;
};
