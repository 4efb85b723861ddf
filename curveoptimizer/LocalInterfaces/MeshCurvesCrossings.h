#pragma once

#include <vector>

#include "MeshCurvesCurves.h"
#include "MeshCurvesWalker.h"

namespace Poly::MeshCurves {

/// Gives open curves a common point wherever they cross each other or themselves inside a triangle. The
/// splitter needs that: it intersects a wire with the mesh, but not with itself. Each bar of a curve has to
/// lie in one triangle.
void AddCrossings(const Walker& walker, std::vector<Points>& curves);

}  // namespace Poly::MeshCurves
