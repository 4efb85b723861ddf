#pragma once

#include "PolyOverlayForward.h"
#include "QORIPolyCurveObserver.h"

namespace PolyOverlay {

/// Listens to the curve of an edge cell and passes its edits on to the overlay's cell-edit observers.
class EdgeCurveObserver final : public QORIPolyCurveObserver {
 public:
  explicit EdgeCurveObserver(QORPolyOverlayEdge& edge) : _edge(edge) {}
  ~EdgeCurveObserver() override = default;

  HRESULT PrepareToAppendVertex(QORIPolyCurve&, int last) override;
  HRESULT ReactToAppendVertex(QORIPolyCurve&, int vertex) override;
  HRESULT ReactToSetVertexPosition(QORIPolyCurve&, int vertex, const QORMathPoint& position) override;
  HRESULT PrepareToSplitBar(QORIPolyCurve&, int a, int b) override;
  HRESULT ReactToSplitBar(QORIPolyCurve&, int a, int b, int newVertex) override;
  HRESULT PrepareToMergeVertices(QORIPolyCurve&, int kept, int removed) override;
  HRESULT ReactToMergeVertices(QORIPolyCurve&, int kept, int removed) override;

 private:
  void NoteEdit();

  QORPolyOverlayEdge& _edge;
};

}  // namespace PolyOverlay
