#pragma once

#include "QORMathPoint.h"
#include "QORPolyOverlayElement.h"

/// The overlay's image of a mesh edge. An implicit bar joins two tips of which at least one was implicit when
/// the bar was made.
class QORPolyOverlayBar : public QORPolyOverlayElement {
 public:
  int vertex[2] = {0, 0};          ///< numbers of the ends in `cell`; 0 for an end that was implicit
  QORPolyOverlayTip* tip[2] = {};  ///< set in implicit bars only: ask GetTip or FindTip
  QORMathPoint end[2];

  QORPolyOverlayBar() : QORPolyOverlayElement(BarKind) {}
  /// An implicit bar. When neither tip is implicit the prototype gets no cell, and AddBar refuses it.
  QORPolyOverlayBar(QORPolyOverlayCell* cell, QORPolyOverlayTip* first, QORPolyOverlayTip* second);
  /// The bar with that number in a face or edge cell.
  QORPolyOverlayBar(QORPolyOverlayCell* cell, int barIndex);

  /// Returns the tip of end 0 or 1, which is created when it has no record yet.
  QORPolyOverlayTip* GetTip(int i) const;
  /// Returns the tip of end 0 or 1, or null when it has no record.
  QORPolyOverlayTip* FindTip(int i) const;

  /// Reads the ends of an explicit bar from the cell again, and forgets the cached directions.
  void RefreshPositions();
  /// Turns an implicit bar into the cell's bar with that number. Stored bars go through MakeBarExplicit.
  void MakeExplicit(int barIndex);

  /// Returns where a side lies along the bar, from 0 at its first end to 1 at its second; -1 when its support
  /// is neither the bar nor one of its tips.
  double GetParameter(const QORPolyCopoint* copoint) const;

  /// Returns the axis along which the bar is longest (1 x, 2 y, 3 z), negative when the bar runs against it,
  /// and 0 for a bar without length. The answer is cached, so this is not for worker threads.
  int GetDirection();
  /// The same for the bar's projection along its main direction.
  int GetSecondaryDirection();
};

inline QORPolyOverlayBar* QORPolyOverlayElement::AsBar() {
  return IsBar() ? static_cast<QORPolyOverlayBar*>(this) : nullptr;
}
inline const QORPolyOverlayBar* QORPolyOverlayElement::AsBar() const {
  return IsBar() ? static_cast<const QORPolyOverlayBar*>(this) : nullptr;
}
