#pragma once

#include "QORResult.h"

class QORPolyBody;

/// One way to refine the meshes of a body in place.
class QORIPolyBodySurfaceSubdivisionImpl {
 public:
  virtual ~QORIPolyBodySurfaceSubdivisionImpl() = default;
  virtual HRESULT Run(QORPolyBody& body) = 0;
};
