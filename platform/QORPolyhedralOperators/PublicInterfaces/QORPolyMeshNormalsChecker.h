#pragma once

#include "PolySet.h"
#include "QORIPolyMesh.h"

/// Compares the vertex normals of a mesh with its triangles.
struct QOR_EXPORT QORPolyMeshNormalsChecker {
  /// Fills the sets with the vertices and triangles that disagree: the cosine between the normal and that of
  /// a triangle around the vertex is below the threshold. 0 when there are none or the mesh has no normals.
  static HRESULT Check(const QORIPolyMesh& mesh, double threshold, QORSetOfInt& vertices,
                       QORSetOfInt& triangles);
};
