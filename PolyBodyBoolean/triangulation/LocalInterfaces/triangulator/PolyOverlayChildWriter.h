#pragma once

#include <array>

#include "PolyOverlayTriangleJumps.h"
#include "PolyOverlayTriangleListTable.h"
#include "QORResult.h"

class QORPolyMeshImpl;

namespace PolyOverlay {

/// Adds the children of one triangle to the mesh of its face. Each inherits the triangle of the caller's mesh
/// that it was cut from, the jumps, the filiation, and whether it is forced out of play. The parent stays.
class ChildWriter {
 public:
  /// Makes the face editable.
  ChildWriter(QORPolyOverlayFace* face, int parent);

  HRESULT AddChild(const std::array<int, 3>& vertices, int& child);
  /// Lets a triangle that the mesh has already stand for a child too: the jumps add up.
  HRESULT AdoptChild(int child);
  /// Returns the triangle of the mesh with these vertices in this cyclic order, or 0.
  int FindTriangle(const std::array<int, 3>& vertices) const;
  /// Gives the vertices of the mesh for a triangle of the parent's polygon. Fails unless all three tips are
  /// vertices.
  HRESULT GetVertices(const std::array<const QORPolyOverlayTip*, 3>& piece,
                      std::array<int, 3>& vertices) const;

 private:
  QORPolyOverlayFace* _face;
  QORPolyMeshImpl* _mesh;  ///< null when the face cannot be edited
  int _parent;
  OperandJumps _jumps;
};

}  // namespace PolyOverlay
