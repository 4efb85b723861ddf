#pragma once

#include "QORPolyOverlayTriangulatorN.h"

/// The triangulator's second stage: triangulates the drawing of every triangle that has tips on it or on its sides,
/// and replaces the triangle by the pieces in the mesh of its face.
///
/// The diagonals that a triangle gets inside a patch are carried over to the triangle on the patch's other side
/// before that one is triangulated, so both get the same pieces there.
class QORPolyOverlayTriangulatorN::TriangulateAndUpdateOperator {
 public:
  /// The operand, the positions and the observer may be null. Nothing is owned.
  TriangulateAndUpdateOperator(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand, const Options& options,
                               TransferElement& transferElement, const TipPosition* tipPosition, Observer* observer)
      : _overlay(overlay), _operand(operand), _options(options), _transferElement(transferElement),
        _tipPosition(tipPosition), _observer(observer) {}

  HRESULT Run();

 private:
  class ElementObserver;
  class PatchRebuilder;
  struct WorkingData;

  bool IsOurs(const QORPolyOverlayElement* element) const;

  HRESULT BuildAndTriangulatePolygons();
  HRESULT BuildAndTriangulatePolygon(QORPolyOverlayTriangle* triangle, WorkingData& data);
  void RemoveCrossingBars(QORPolyOverlayTriangle* triangle, WorkingData& data);
  HRESULT CarryPatches(QORPolyOverlayTriangle* triangle, WorkingData& data);

  HRESULT UpdateOverlay();
  HRESULT WriteTipsAndBars();
  HRESULT ReplaceTriangle(QORPolyOverlayTriangle* triangle, PolyOverlay::KeySet<PolyOverlay::Triangle>& clusterChildren);

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayOperand* _operand;
  const Options& _options;
  TransferElement& _transferElement;
  const TipPosition* _tipPosition;
  Observer* _observer;
};
