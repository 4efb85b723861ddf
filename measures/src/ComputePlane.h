#pragma once

#include <optional>

#include "QORMathPlane.h"

class QORIPolyMesh;
class QORMathTransformation;

/// The plane in which a moved mesh lies; none when the mesh is `flatness` thick or more, or has no area.
std::optional<QORMathPlane> ComputePlane(const QORIPolyMesh& mesh, const QORMathTransformation& placement,
                                         double flatness);
