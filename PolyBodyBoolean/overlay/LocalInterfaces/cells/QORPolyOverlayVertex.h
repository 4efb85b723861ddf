#pragma once

#include "QORPolyOverlayCell.h"
#include "QORPolyVertex.h"

class QORPolyVertexEdgeIterator;
class QORPolyVertexFaceIterator;

/// The overlay's image of a vertex of an operand. It has at most one tip, whose vertex number is 0, and
/// enters it in the edges and faces around it.
class QORPolyOverlayVertex final : public QORPolyOverlayCell {
 public:
  enum VertexFlag : unsigned { HasEdges = 0x10, HasFaces = 0x20 };

  QORPolyOverlayVertex(QORPolyOverlayOperand* operand, QORPolyCell* vertex, QORPolyCell* origin, unsigned id);

  QORPolyVertex* GetPolyVertex() const { return static_cast<QORPolyVertex*>(cell); }

  /// These three ignore the vertex number.
  HRESULT GetVertexPosition(int vertex, QORMathPoint& point) const override;
  QORPolyOverlayTip* GetTip(int /*vertex*/) const override { return tip; }
  QORPolyOverlayTip* GetOrAddTip(int vertex) override;
  /// E_FAIL when the cell has another tip.
  HRESULT AttachTip(QORPolyOverlayTip* newTip) override;
  HRESULT DetachTip(QORPolyOverlayTip* oldTip) override;
  HRESULT DetachAll() override;
  void MarkTouched() override;

  /// Makes the edges and faces around the vertex editable.
  HRESULT MakeEditable();
  /// Changes `position` alone.
  void SetPosition(const QORMathPoint& point);
  /// Moves the vertex in all its edges and faces, and the records with it.
  HRESULT SetPositionAndPropagate(const QORMathPoint& point);  // spare

  QORPolyOverlayTip* tip = nullptr;
  QORMathPoint position;  ///< in the overlay's frame

 private:
  /// Enters the tip, or null, in the edges and faces around the vertex.
  void Mirror(QORPolyOverlayTip* value) const;
};

namespace PolyOverlay {

/// Returns true if the vertex is a free point, without edges and faces.
bool IsIsolatedVertexCell(const QORPolyOverlayVertex* vertex);
/// The number of the vertex on the curve of the walk's edge, or 0.
int GetCurveVertexOfWalkPoint(const QORPolyOverlayVertex* vertex,
                              const QORPolyVertexEdgeIterator& walk);  // spare
/// The number of the walk's vertex in the mesh of its face, or 0.
int GetFaceVertexOfWalkPoint(const QORPolyVertexFaceIterator& walk);  // spare

}  // namespace PolyOverlay
