#pragma once

#include "QORPolyBody.h"

/// Computes the vertex normals of the faces' meshes: the mean of the triangles around a vertex, weighted by
/// their angles there. Meshes without a layer of normals get one.
class QOR_EXPORT QORPolyBodyNormalComputerImpl {
 public:
  /// At edges and vertices of the body, triangles of other faces count too when their normals differ by less
  /// than `sharpAngle`, in radians; below 0 each face stands alone.
  static HRESULT ComputeVertexNormals(QORPolyBody& body, double sharpAngle = -1);
  static HRESULT ComputeVertexNormals(QORPolyEdge& edge, double sharpAngle = -1);
  static HRESULT ComputeVertexNormals(QORPolyVertex& vertex, double sharpAngle = -1);
};
