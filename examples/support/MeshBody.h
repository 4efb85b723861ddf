#pragma once

#include "MeshFile.h"
#include "QORPolyBody.h"

/// A body with one face on the triangles of the mesh; a closed mesh gives a solid. Where the mesh is open,
/// points at the same position are joined, as many programs write every triangle with points of its own.
/// Throws std::runtime_error when the body cannot be made.
zul::SharedPtr<QORPolyBody> MakeBody(const Mesh& mesh);

/// The triangles of all faces of the body, on common points.
Mesh GetMesh(const QORPolyBody& body);
