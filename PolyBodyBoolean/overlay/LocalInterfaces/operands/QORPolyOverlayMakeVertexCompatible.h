#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

/// Leaves each point of an operand's vertices and edges only one vertex in each face. Operands begin like
/// that, but an edit may give a face a second vertex for a point that it had. The one of the smaller number
/// then takes over the triangles of the other; contacts on these are lost.
class QORPolyOverlayMakeVertexCompatible {
 public:
  explicit QORPolyOverlayMakeVertexCompatible(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  HRESULT Run();

 private:
  QORPolyBodyOverlay& _overlay;
};
