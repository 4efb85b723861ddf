/*
 * Keeps an anchor and turns a non-empty box into an oriented box along the x and y axes.
 */
#include "QORPolyAssemblyPPFilterBox.h"

QORPolyAssemblyPPFilterBox::QORPolyAssemblyPPFilterBox(const QORMathPoint& anchor, const QORMathBox& box)
    : _anchor(anchor) {
  if (box.IsEmpty()) return;
  const QORMathPoint corners[] = {box.GetLow(), box.GetHigh()};
  _box = QORMathOBB(corners, {1, 0, 0}, {0, 1, 0});
}
