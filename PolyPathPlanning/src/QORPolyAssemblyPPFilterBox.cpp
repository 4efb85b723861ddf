/*
 * Sets up a box filter by handing the eight corners of the box to `_box`; an empty box defines no
 * elements there.
 */
#include "QORPolyAssemblyPPFilterBox.h"

#include <vector>

QORPolyAssemblyPPFilterBox::QORPolyAssemblyPPFilterBox(const QORMathPoint& anchor, const QORMathBox& box)
    : _anchor(anchor) {
  if (box.IsEmpty()) return;
  const QORMathPoint corners[] = {box.GetLow(), box.GetHigh()};
  std::vector<QORMathPoint> points;
  for (int i = 0; i < 8; ++i) points.push_back({corners[i & 1].x, corners[i >> 1 & 1].y, corners[i >> 2].z});
  _box.DefineElements(points);
}
