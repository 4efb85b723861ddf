/*
 * Holds the data of one contact point per side and finds the overlay element that a place on a
 * side stands for. An edge keeps two weights and the inside of a triangle three, while a corner
 * needs none. The weights can be read back only until the point is registered.
 */
#include "PolyOverlayContactRecord.h"

#include <algorithm>

#include "PolyOverlayCoordinates.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using Place = QORPolyIntersectionPoint;

ContactPointRecord::ContactPointRecord(Place place_, const double weights[2][3],
                                       const QORMathPoint& position_)
    : place(place_), position(position_) {
  for (int side = 0; side < 2; ++side) {
    double* const own = coordinates[side];
    if (place.GetKind(side) == Place::Edge) {
      std::copy_n(weights[side], 2, own);
      ClampBarParameters(own[0], own[1]);
    } else if (place.GetKind(side) == Place::Inside) {
      std::copy_n(weights[side], 3, own);
      ClampTriangleParameters(own[0], own[1], own[2]);
    }
  }
}

HRESULT ContactPointRecord::GetEdgeCoordinates(int side, double& first, double& second) const {
  if (registered || place.GetKind(side) != Place::Edge) return E_FAIL;
  first = coordinates[side][0];
  second = coordinates[side][1];
  return S_OK;
}

HRESULT ContactPointRecord::GetTriangleCoordinates(int side, double weights[3]) const {
  if (registered || place.GetKind(side) != Place::Inside) return E_FAIL;
  std::copy_n(coordinates[side], 3, weights);
  return S_OK;
}

void ContactRecord::SetOrientation(int orientation) {
  // Both flags go first, so they are never set together; 0 leaves neither.
  flags &= ~(SameOrientation | OppositeOrientation);
  if (orientation != 0) flags |= orientation > 0 ? SameOrientation : OppositeOrientation;
}

// Takes the edges of one side as if they were side 0 of a place. The result is null if the cell is
// gone, or if a triangle is wanted and the cell is no face.
QORPolyOverlayElement* GetOrAddSupport(const QORPolyBodyOverlay& overlay, const ContactSide& side,
                                       int edges) {
  QORPolyOverlayCell* cell = overlay.GetCell(side.cellId);
  if (!cell) return nullptr;
  const Place place{static_cast<std::uint8_t>(edges)};
  const int k = place.GetNumber(0);
  if (place.GetKind(0) == Place::Corner) return cell->GetOrAddTip(side.vertices[k]);
  // Edge k runs from corner k to the next: k = 2 gives the bar from corner 2 to corner 0.
  if (place.GetKind(0) == Place::Edge) return cell->GetOrAddBar(side.vertices[k], side.vertices[(k + 1) % 3]);
  return cell->AsFace() ? cell->AsFace()->GetOrAddTriangle(side.number) : nullptr;
}

}  // namespace PolyOverlay
