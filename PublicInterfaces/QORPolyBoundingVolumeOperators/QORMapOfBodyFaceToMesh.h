#pragma once

#include "PolyMap.h"
#include "QORIPolyMesh.h"
#include "QORPolyBody.h"

/// Some triangles of each of some faces. The meshes are counted.
using QORMapOfBodyFaceToMesh =
    Poly::Map<std::pair<const QORPolyBody*, const QORPolyFace*>, zul::SharedPtr<QORIPolyMesh>>;
