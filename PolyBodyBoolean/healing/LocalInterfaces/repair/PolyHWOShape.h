#pragma once

#include "QORPolyBody.h"

namespace Poly::HWO {

/// The diagonal of the body's box; 0 if it has none.
double GetSize(const QORPolyBody& body);

/// Turns the closed shells that look inwards, each with all that lies in it. Where the body has volumes,
/// healing has done that.
HRESULT TurnOutwards(QORPolyBody& body);

/// Returns true if the solids differ by more than moving the surface of the second one by the width explains.
bool HaveOtherVolumes(const QORPolyBody& first, const QORPolyBody& second, double width);

/// Returns true if the surface is closed. With `hasRooms`, only its largest piece has to be: what stands in
/// it, as the decks of a ship, parts it into rooms. Triangles that are turned over leave no hole.
bool HasClosedHull(const QORPolyBody& body, bool hasRooms);

/// Returns true if the body crosses itself, or has solids that may be no farther apart than the width.
bool MeetsItself(QORPolyBody& body, double width);

}  // namespace Poly::HWO
