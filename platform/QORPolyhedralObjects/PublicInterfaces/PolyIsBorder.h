#pragma once

#include "QORPolyEdge.h"

namespace Poly {

/// Whether a face ends at the edge and no other one goes on. If so, gives that face and the edge's curve on
/// it, without a reference.
inline bool IsBorder(const QORPolyEdge* edge, QORPolyFace** face = nullptr, QORIPolyCurve** curve = nullptr) {
  if (!edge || edge->GetUses().size() != 1) return false;
  const QORPolyEdge::Use& use = edge->GetUses().front();
  if (!use.face || use.side != 0) return false;
  if (face) *face = use.face;
  if (curve) *curve = use.curve.get();
  return true;
}

}  // namespace Poly
