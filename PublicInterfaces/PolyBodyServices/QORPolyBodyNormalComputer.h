#pragma once

#include "QORPolyBodyNormalComputerImpl.h"

/// Computes the vertex normals of a body's faces, as QORPolyBodyNormalComputerImpl describes. The flags at
/// the end change nothing.
class QORPolyBodyNormalComputer {
 public:
  virtual ~QORPolyBodyNormalComputer() = default;

  static HRESULT ComputeVertexNormals(QORPolyBody& body, double sharpAngle = -1, bool = false) {
    return QORPolyBodyNormalComputerImpl::ComputeVertexNormals(body, sharpAngle);
  }
  static HRESULT ComputeVertexNormals(QORPolyEdge& edge, double sharpAngle = -1, bool = false, bool = false) {
    return QORPolyBodyNormalComputerImpl::ComputeVertexNormals(edge, sharpAngle);
  }
  static HRESULT ComputeVertexNormals(QORPolyVertex& vertex, double sharpAngle = -1, bool = false) {
    return QORPolyBodyNormalComputerImpl::ComputeVertexNormals(vertex, sharpAngle);
  }
};
