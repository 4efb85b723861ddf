#pragma once

#include "QORIPolyVertexLayer.h"

class QORIPolyMesh;

/// Computes the normals at the vertices of one mesh: the unit vector along the sum of the normals of the
/// triangles around a vertex, each weighted by its angle there. A vertex without triangles gets the zero
/// vector. The last argument of `ComputeVertexNormals` changes nothing.
class QOR_EXPORT QORPolyMeshNormalComputer {
 public:
  /// Writes into the normal layer of the mesh. A mesh without one is left alone, and the answer is S_FALSE.
  static HRESULT ComputeVertexNormals(QORIPolyMesh& mesh, bool flag = false);
  /// The same for the triangles of the mesh with other positions, into any layer.
  static HRESULT ComputeVertexNormals(const QORIPolyMesh& mesh,
                                      const QORIPolySurfaceVertexPositionConstLayer& positions,
                                      QORIPolySurfaceVertexNormalLayer& normals, bool flag = false);
  /// Gives the normal of one vertex and stores nothing.
  static HRESULT ComputeVertexNormal(const QORIPolyMesh& mesh, int vertex, QORMathVector& normal);

  /// Returns what a triangle adds to the sum at one of its corners: its normal, as long as its angle there.
  static QORMathVector GetWeightedNormal(const QORIPolyMesh& mesh, int triangle, int vertex);
};
