#pragma once

class QORPolyBodyOverlay;

namespace PolyOverlay {

/// After the sides of two solids have been selected for a boolean, returns true if one of the larger
/// triangles was kept or dropped although it clearly lies on the other side of the other solid, or if the
/// result is wrong beside one that lies on the other solid. Asks some hundred places in each operand.
bool HasMisplacedTriangle(const QORPolyBodyOverlay& overlay, int booleanType);
/// The same after a solid has cut a surface, which is the operand `surface`, and the parts inside or outside
/// of the solid were kept.
bool HasMisplacedTriangleOfSurface(const QORPolyBodyOverlay& overlay, int surface, bool keepsInside);

}  // namespace PolyOverlay
