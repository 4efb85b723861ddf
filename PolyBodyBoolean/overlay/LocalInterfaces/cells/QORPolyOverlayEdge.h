#pragma once

#include <memory>

#include "PolyOverlayBarTable.h"
#include "PolyOverlayRecordsByNumber.h"
#include "QORPolyEdge.h"
#include "QORPolyOverlayCell.h"

namespace PolyOverlay {
class EdgeCurveObserver;
}

/// The overlay's image of an edge of an operand. Its vertex numbers are those of the edge's curve, which are
/// the same on all faces. It enters its tips and bars in the faces around it.
class QORPolyOverlayEdge final : public QORPolyOverlayCell {
 public:
  enum EdgeFlag : unsigned { HasFaces = 0x20 };

  QORPolyOverlayEdge(QORPolyOverlayOperand* operand, QORPolyCell* edge, QORPolyCell* origin, unsigned id);
  ~QORPolyOverlayEdge() override;

  QORPolyEdge* GetPolyEdge() const { return static_cast<QORPolyEdge*>(cell); }

  int GetVertexIndex(const QORPolyOverlayCell* other, int vertex) const override;
  void GetVertexIndicesOfEnds(const QORPolyOverlayElement* first, const QORPolyOverlayElement* second, int& a,
                              int& b) const override;
  int GetBarIndex(int a, int b) const override { return bars.Find(a, b); }
  int GetOrAddBarIndex(int a, int b) override { return curve ? bars.FindOrAdd(a, b) : 0; }
  HRESULT GetBarVertices(int bar, int& a, int& b) const override;
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override;
  QORPolyOverlayCell* GetOwnerOfVertex(int& vertex) const override;
  using QORPolyOverlayCell::GetBar;
  using QORPolyOverlayCell::GetOrAddBar;
  QORPolyOverlayTip* GetTip(int vertex) const override;
  QORPolyOverlayBar* GetBar(int bar) const override;
  QORPolyOverlayTip* GetOrAddTip(int vertex) override;
  QORPolyOverlayBar* GetOrAddBar(int bar) override;
  HRESULT AttachTip(QORPolyOverlayTip* tip) override;
  HRESULT DetachTip(QORPolyOverlayTip* tip) override;
  HRESULT AttachBar(QORPolyOverlayBar* bar) override;
  HRESULT DetachBar(QORPolyOverlayBar* bar) override;
  HRESULT DetachAll() override;
  void MarkTouched() override;

  // ---- the ends ----

  /// The curve's first vertex for the start vertex, else its last one for the end vertex, else 0.
  int GetEndVertexIndex(const QORPolyOverlayVertex* vertex) const;
  bool IsStartVertex(const QORPolyOverlayVertex* vertex) const;
  bool IsEndVertex(const QORPolyOverlayVertex* vertex) const;
  QORPolyOverlayVertex* GetStartVertexCell() const;  ///< null when the edge has no vertex there
  QORPolyOverlayVertex* GetEndVertexCell() const;

  // ---- the curve ----

  int GetNbCurveBars() const;
  /// 0 beyond the ends of an open curve; a closed one goes round.
  void GetCurveNeighbours(int vertex, int& previous, int& next) const;
  /// The next vertex on the line of one of the faces; `vertex` itself when none has one.
  int GetNextVertexFromFaces(int vertex) const;  // spare
  /// The length of the curve up to each of its vertices. It is computed on demand and dropped by every edit.
  QORIPolyCurveVertexWLayer* GetCurveParameterLayer();
  void ReleaseCurveParameterLayer() { _parameters.Reset(); }

  /// Makes the meshes of all faces around the edge editable. Returns the curve, or null after a failure.
  QORIPolyCurve* MakeEditable();
  /// Takes the edge's first curve again, after the edge has lost a face.
  void BindCurve();
  /// Returns true if the edge has a curve but no face.
  bool IsWire() const;
  /// Returns true if more than two sides of faces meet here.
  bool IsNonManifold() const;

  zul::SharedPtr<QORIPolyCurve> curve;  ///< the edge's first curve; null when it has none
  /// By curve vertex, those of the end vertices included.
  PolyOverlay::RecordsByNumber<QORPolyOverlayTip> tips;
  PolyOverlay::BarTable bars;

 private:
  void MirrorTip(int vertex, QORPolyOverlayTip* value) const;
  void MirrorBar(int number, QORPolyOverlayBar* value) const;

  std::unique_ptr<PolyOverlay::EdgeCurveObserver> _listener;  ///< registered on `curve`
  zul::SharedPtr<QORIPolyCurveVertexWLayer> _parameters;
};
