#pragma once

#include <memory>
#include <span>

#include "QORMapOfBodyFaceToMesh.h"
#include "QORPolyInterfDecoratedTriangle.h"

namespace Poly::Interferences {

/// The triangles as parts of the meshes of their faces; null without any.
std::unique_ptr<QORMapOfBodyFaceToMesh> MakeTriangleMap(
    std::span<const QORPolyInterfDecoratedTriangle* const> triangles);

/// A body with a face for each mesh of the maps, of which the second may be null, and with the sag of the
/// body that they come from.
zul::SharedPtr<QORPolyBody> BuildBodyFromTriangleMap(const QORMapOfBodyFaceToMesh& map,
                                                     const QORMapOfBodyFaceToMesh* more);

}  // namespace Poly::Interferences
