/*
 * Tells by two orientation signs whether two bars cross before their right ends, and answers a
 * crossing with a new polygon vertex stored at (0, 0). A right end lying exactly on the other
 * bar's line counts as no crossing and gives null.
 */
#include "QORPolyExactCoordinateInterface2D.h"

#include "QORPolyPolygon2D.h"

QORPolyVertex2D* QORPolyExactCoordinateInterface2D::IsIntersecting(const Bar& lower, const Bar& upper) {
  if (Orientation(upper.lineStart, upper.lineEnd, lower.right) <= 0 ||
      Orientation(lower.lineStart, lower.lineEnd, upper.right) >= 0)
    return nullptr;
  QORPolyVertex2D* vertex = nullptr;
  _polygon.AddVertex({0, 0}, vertex);
  return vertex;
}
