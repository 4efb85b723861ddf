#pragma once

#include "PolyOverlayBVHTreeBuilder.h"
#include "PolyOverlayCellBVHAttribute.h"

namespace PolyOverlay {

inline constexpr int AllOperands = -1;

/// Returns the tree over the face cells (dimension 2) or edge cells (1) of the operand with that index, or of
/// `AllOperands`; null after a failure. The triangles of a leaf are `tree->GetItems(leaf)`, and their face is
/// `CellBVHAttribute::GetOverlayFace(leaf)`.
zul::SharedPtr<QORBVHTree> BuildOperandBVHTree(const QORPolyBodyOverlay& overlay, int dimension, int operand);
/// The same with the settings of OverlayBVHTreeBuilder.
zul::SharedPtr<QORBVHTree> BuildOperandBVHTree(const QORPolyBodyOverlay& overlay, int dimension,
                                               CellVolumeKind kind, unsigned leafSize, double tolerance,
                                               CellFilter accept, int operand);

/// Calls `visit` for the face cells of the operand that `accept` lets pass, until it fails. Returns its last
/// code.
HRESULT IterateOnOperandFaces(const QORPolyOverlayOperand* operand,
                              Poly::FunctionRef<bool(QORPolyOverlayFace*)> accept,
                              Poly::FunctionRef<HRESULT(QORPolyOverlayFace*)> visit);  // spare

/// A ray along z, for descending a tree.
struct VerticalRay {
  QORMathPoint origin;
  int direction = -1;  ///< -1 downwards, +1 upwards; 0 meets nothing
  double tolerance = 0;
  bool hasSlack = false;  ///< whether it also reaches a few roundings farther

  /// Returns true if the ray comes within its tolerance of the node's box.
  bool MayMeet(const QORBVHNodeConst& node) const { return MayMeet(node.GetBox()); }
  bool MayMeet(const QORPolyBoxf& box) const;
};

}  // namespace PolyOverlay
