#pragma once

#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayWalk.h"
#include "QORResult.h"

namespace PolyOverlay {

// Walks over cells. Those with an action stop at its first negative code, and return its last code: S_OK when
// it never ran. An empty filter accepts every cell.

using FaceFilter = Poly::FunctionRef<bool(QORPolyOverlayFace*)>;
using FaceAction = Poly::FunctionRef<HRESULT(QORPolyOverlayFace*)>;
using EdgeFilter = Poly::FunctionRef<bool(QORPolyOverlayEdge*)>;
using EdgeAction = Poly::FunctionRef<HRESULT(QORPolyOverlayEdge*)>;

/// The cells of all operands, operand after operand.
HRESULT ForEachFace(const QORPolyBodyOverlay& overlay, FaceFilter filter, FaceAction action);
HRESULT ForEachFaceAll(const QORPolyBodyOverlay& overlay, FaceAction action);
HRESULT ForEachEdgeAll(const QORPolyBodyOverlay& overlay, EdgeAction action);  // spare
/// These two visit the cells that are there at the beginning: the action may delete its own and add others.
HRESULT ForEachOperandFace(const QORPolyOverlayOperand* operand, FaceAction action);  // spare
HRESULT ForEachOperandEdgeCell(const QORPolyOverlayOperand* operand, EdgeAction action);
/// The faces around an edge, each once.
HRESULT ForEachEdgeFace(QORPolyOverlayEdge* edge, FaceFilter filter, FaceAction action);  // spare
/// The edges at a vertex, each once.
HRESULT ForEachVertexEdgeCell(QORPolyOverlayVertex* vertex, EdgeFilter filter, EdgeAction action);  // spare

/// The face cells of all operands, operand after operand.
class OperandFaceIterator : public Walk<QORPolyOverlayFace*, 16> {
 public:
  explicit OperandFaceIterator(const QORPolyBodyOverlay& overlay);
};

/// The edge cells at a vertex, each once.
class VertexEdgeCellIterator : public Walk<QORPolyOverlayEdge*, 8> {
 public:
  explicit VertexEdgeCellIterator(const QORPolyOverlayVertex* vertex);
};

/// The cells of the volumes that a face bounds.
class FaceVolumeIterator : public Walk<QORPolyOverlayVolume*, 2> {
 public:
  explicit FaceVolumeIterator(const QORPolyOverlayFace* face);
  QORPolyOverlayVolume* GetVolume() const { return IsDone() ? nullptr : Get(); }
};

}  // namespace PolyOverlay
