#pragma once

#include "CheckedEditorTypes.h"
#include "QORPolyTriangleIntersector.h"

namespace Poly::CheckedEditor {

/// Tells exactly whether two triangles clash: whether their intersection has a corner that is not a corner of
/// both. A triangle without area counts as the segment between its outer corners.
class TriangleClashTest {
 public:
  explicit TriangleClashTest(const QORPolyExactArithmetic& arithmetic)
      : _arithmetic(arithmetic), _intersector(arithmetic) {}

  bool DoClash(const Positions& a, const Positions& b);

 private:
  int Intersect(const Positions& a, const Positions& b);
  bool IsFlat(const Positions& corners) const;
  bool LiesOn(const QORMathPoint& point, const Positions& flat) const;
  // In these, the corners of a flat triangle are sorted along its line.
  bool DoesSegmentClash(const Positions& flat, const Positions& triangle) const;
  bool DoSegmentsClash(const Positions& a, const Positions& b) const;

  QORPolyExactArithmetic _arithmetic;
  QORPolyTriangleIntersector _intersector;
};

}  // namespace Poly::CheckedEditor
