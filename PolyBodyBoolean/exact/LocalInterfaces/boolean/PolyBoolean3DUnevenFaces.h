#pragma once

#include <vector>

#include "PolyBoolean3DFileCoordinates.h"
#include "PolyThreadMode.h"

class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

struct Boundary;

/// Finds the points that a cut has only because a file has made flat faces uneven. Returns for each point of
/// the boundary how far the file may have moved it, or 0 if it is none; nothing at all if there is none.
///
/// A cut through a flat face is straight. Once the face has been through a file, the cut bends by a hair at
/// each side of a triangle inside it, and a flush face of the other operand crosses it along many lines. Such
/// points would add up from step to step.
///
/// So this is about operands that were cut before they went through their file. Either `hasFolds` is true, or
/// both come from files, and one has a corner on a side that is straight but for the file's rounding. All
/// others keep their exact shape.
std::vector<double> FindUnevenPoints(const Boundary& boundary, const QORPolyMeshArrangement& arrangement,
                                     const std::array<FileCoordinates, 2>& files, bool hasFolds,
                                     ThreadMode mode);

}  // namespace Poly::Boolean3D
