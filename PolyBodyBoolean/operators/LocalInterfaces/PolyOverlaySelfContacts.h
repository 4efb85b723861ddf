#pragma once

#include <cstdint>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "PolyThreadMode.h"

class QORPolyBody;
class QORPolyBodyOverlay;
class QORPolyOverlayOperand;

namespace PolyOverlay {

/// Returns a number that stands for the positions of all triangles of the faces. Two bodies that differ in a
/// single coordinate never have the same one, and others only by a chance of one in 2^64.
std::uint64_t GetShapeNumber(const QORPolyBody& body);

/// Returns the triangles that have more in common with another one of their own operand than corners and
/// edges. Nobody notices that who cuts an operand along the other ones alone, and where
/// a solid overlaps itself, or another solid of its operand, the overlap would count twice. A body in which
/// there are none remembers that, so that the next search costs nothing.
KeySet<Triangle> FindSelfContacts(const QORPolyBodyOverlay& overlay);

/// Returns true if every shell of the operand is turned outwards, none can lie in another one, and no two
/// triangles meet but in corners and edges. Only then does a triangle alone tell on which side of it the
/// operand lies. The operand is a solid with triangles.
bool AreShellsPlainSolids(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode);

}  // namespace PolyOverlay
