#pragma once

#include <cstdint>
#include <vector>

#include "PolyThreadMode.h"
#include "QORPolyIntersectionPoint.h"

namespace Poly::MeshArrangement {

struct MeshAccess;
class TriangleTree;

/// How two triangles meet, beyond what they share as neighbours: in one point, along a segment, or, lying in
/// one plane, in an area with three to six corners.
struct Contact {
  int first, second;  ///< first < second
  std::uint8_t count;
  QORPolyIntersectionPoint points[6];

  bool IsOverlap() const { return count > 2; }
};

/// All contacts, in an order that does not depend on the number of threads.
std::vector<Contact> FindContacts(const MeshAccess&, const TriangleTree&, ThreadMode);

}  // namespace Poly::MeshArrangement
