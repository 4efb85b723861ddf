#pragma once

class QORPolyBody;

namespace Poly::MeshCurves {

/// Returns the distance from the canonic surfaces within which about half of the points of all curves lie.
double ComputeCanonicsTolerance(const QORPolyBody& body, double resolution);

}  // namespace Poly::MeshCurves
