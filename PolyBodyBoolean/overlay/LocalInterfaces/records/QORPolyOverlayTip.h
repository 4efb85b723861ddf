#pragma once

#include "QORMathPoint.h"
#include "QORPolyOverlayElement.h"

/// The overlay's image of a mesh vertex. An implicit tip is a vertex still to come: an explicit link (a
/// point) ties it to the bar or triangle on which it lies.
class QORPolyOverlayTip : public QORPolyOverlayElement {
 public:
  QORMathPoint position;
  QORPolyCellPoint* cellPoint = nullptr;  ///< where an implicit tip is to enter the mesh; not owned

  QORPolyOverlayTip() : QORPolyOverlayElement(TipKind) {}
  /// An implicit tip.
  QORPolyOverlayTip(QORPolyOverlayCell* cell, const QORMathPoint& position);
  /// The tip of a vertex that `cell` owns. The number is ignored for a vertex cell.
  QORPolyOverlayTip(QORPolyOverlayCell* cell, int vertex);

  /// Reads the position from the cell again, and hands it to the sides of the points that lie here.
  void RefreshPosition();
};

inline QORPolyOverlayTip* QORPolyOverlayElement::AsTip() {
  return IsTip() ? static_cast<QORPolyOverlayTip*>(this) : nullptr;
}
inline const QORPolyOverlayTip* QORPolyOverlayElement::AsTip() const {
  return IsTip() ? static_cast<const QORPolyOverlayTip*>(this) : nullptr;
}
