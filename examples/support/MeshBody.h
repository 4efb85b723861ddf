#pragma once

#include "MeshFile.h"
#include "QORPolyBody.h"

class QORPolyBodyGeometryLayer;

/// A body of the mesh's triangles; a closed mesh gives a solid. Its faces are the planes, cylinders, cones,
/// spheres and free forms in the mesh, as `forms` tells. Points at the same position are joined, as many
/// programs write every triangle with points of its own. Throws std::runtime_error when the body cannot be
/// made.
zul::SharedPtr<QORPolyBody> MakeBody(const Mesh& mesh, QORPolyBodyGeometryLayer* forms = nullptr);

/// The triangles of all faces of the body, on common points.
Mesh GetMesh(const QORPolyBody& body);
