#pragma once

#include <vector>

#include "PolyOverlayForward.h"
#include "QORResult.h"

/// Makes the working bodies of an overlay's operands manifold, by giving each sheet vertices and edges of its
/// own where several meet. It works on cells and meshes, not on contacts, and moves no point. What was done
/// before a failure stays.
class QORPolyOverlayMakeManifold {
 public:
  explicit QORPolyOverlayMakeManifold(QORPolyBodyOverlay& overlay);
  explicit QORPolyOverlayMakeManifold(QORPolyOverlayOperand& operand);

  /// Faces, then edges, then vertices.
  HRESULT Run();
  /// Leaves one fan of triangles at each vertex of each face. With `repairFlag`, permanent contacts tie the
  /// copies of a vertex to each other.
  HRESULT RunFaces(bool repairFlag);

 private:
  class FaceOperator;

  HRESULT RunEdges();
  HRESULT RunVertices();
  /// Deletes an edge that has the same face on both sides.
  static HRESULT RemoveInnerEdge(QORPolyOverlayEdge* edge);
  static HRESULT SplitEdgeByOrbits(QORPolyOverlayEdge* edge);
  /// An orbit of a vertex is a set of faces that hang together by the edges there.
  static HRESULT SplitVertexByOrbits(QORPolyOverlayVertex* vertex);

  QORPolyBodyOverlay& _overlay;
  std::vector<QORPolyOverlayOperand*> _operands;
};
