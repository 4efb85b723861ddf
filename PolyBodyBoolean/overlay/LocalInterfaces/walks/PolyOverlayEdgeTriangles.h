#pragma once

#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayWalk.h"

namespace PolyOverlay {

/// The triangles of one operand that have a pair of vertices as a side: those of the face, or for an edge
/// cell those of all its faces. Each begins with the pair, in the given direction. `EdgeOrbit` goes on to the
/// bars that coincide with this one.
class EdgeTriangles : public Walk<OrientedTriangle, 6> {
 public:
  EdgeTriangles() = default;
  /// The cell is taken as it is: a face gives only its own triangles, also along its border.
  EdgeTriangles(QORPolyOverlayCell* cell, int a, int b) { Build(cell, a, b); }
  explicit EdgeTriangles(const QORPolyOverlayBar* bar) { Build(bar); }
  EdgeTriangles(const QORPolyBodyOverlay& overlay, const Bar& key);

  void Build(QORPolyOverlayCell* cell, int a, int b);
  void Build(const QORPolyOverlayBar* bar);
  /// Appends the triangles of one face; a and b are numbered there.
  HRESULT AddFace(QORPolyOverlayFace* face, int a, int b);

  /// Returns the record of the triangle under the cursor, or null.
  QORPolyOverlayTriangle* GetCurrentTriangle() const { return IsDone() ? nullptr : Get().GetTriangle(); }
};

}  // namespace PolyOverlay
