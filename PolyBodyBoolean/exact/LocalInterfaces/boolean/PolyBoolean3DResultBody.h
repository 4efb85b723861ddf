#pragma once

#include <vector>

#include "QORPolyBody.h"
#include "QORSharedPtr.h"

class QORIPolyMesh;

namespace Poly::Boolean3D {

struct Boundary;

/// A face for each shell, its normals out of the material, and a volume for each part of space but the
/// unbounded one, also for those that hold no material. `triangles`: where those of the boundary stand in the
/// mesh, 0 for nowhere. Failures are thrown as ExceptionHR.
zul::SharedPtr<QORPolyBody> BuildResultBody(const Boundary& boundary, QORIPolyMesh& mesh,
                                            const std::vector<int>& triangles);

}  // namespace Poly::Boolean3D
