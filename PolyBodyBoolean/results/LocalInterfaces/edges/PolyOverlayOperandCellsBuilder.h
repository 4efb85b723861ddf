#pragma once

#include "PolyOverlayResultAssembly.h"

namespace PolyOverlay {

/// Gives a result whose faces are made its vertices and edges, starting from those of the operands: these are
/// carried over where faces of the result lie around them, and further ones are added along the contacts.
/// When an operand is only rebuilt, nothing is added. `VertexAndEdgeBuilder` is the other way to do this.
class OperandCellsBuilder {
 public:
  explicit OperandCellsBuilder(ResultAssembly& assembly) : _assembly(assembly) {}

  HRESULT Run();

 private:
  class ContactEdges;

  HRESULT BuildOperandVertices(const QORPolyOverlayOperand& operand);
  HRESULT BuildOverlayVertices();
  HRESULT BuildOverlayVertex(QORPolyOverlayTip* tip);
  /// Gives the vertex at a tip, in all result faces around it, and reports it when it is new.
  HRESULT BuildPolyVertex(QORPolyOverlayTip* tip, bool withoutEdgeBar, QORPolyVertex*& vertex);

  HRESULT BuildOperandEdge(QORPolyOverlayEdge* edge);
  HRESULT MakePiece(QORPolyOverlayEdge* edge, std::span<const int> rows, std::span<const BarUses> uses);
  HRESULT BuildOverlayEdges();

  ResultAssembly& _assembly;
};

}  // namespace PolyOverlay
