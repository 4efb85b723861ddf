#pragma once

#include <vector>

#include "PolyBoolean3DFileCoordinates.h"
#include "PolyThreadMode.h"

class QORPolyMeshArrangement;

namespace Poly::Boolean3D {

struct Boundary;

/// Finds the places where a file has folded an operand, because it holds fewer digits than a double. Returns
/// for each point of the boundary there how far the next number of that file lies away, and 0 for all others;
/// nothing at all if there is no fold. `near` lists the triangles at points that may change.
///
/// A file moves each point to the nearest place that it can name. Slivers that were sound before then cross
/// their neighbours, by about one such step. Each boolean would cut the operand along all these crossings,
/// the next file would fold the pieces, and so on without end. So what a boolean may simplify there is as
/// coarse as the file, while all else stays as exact as it is.
///
/// A fold is a crossing of an operand with itself from which one of the triangles or edges gets out by two
/// steps. What hangs together with a deeper crossing is the operand's own shape and stays, and an operand
/// whose coordinates need all digits of a double has no folds.
std::vector<double> FindFileFolds(const Boundary& boundary, const std::vector<int>& near,
                                  const QORPolyMeshArrangement& arrangement,
                                  const std::array<FileCoordinates, 2>& files, ThreadMode mode);

}  // namespace Poly::Boolean3D
