#pragma once

#include "QORIPolyCurve.h"
#include "QORIPolyMesh.h"
#include "QORPolyMeshPointDef.h"

/// A curve across a mesh, through any points of its triangles.
class QOR_EXPORT QORIPolyMeshCurve : public QORIPolyCurve {
 public:
  /// The curve as a mesh curve, or null; also for null.
  static QORIPolyMeshCurve* Cast(QORIPolyCurve* curve) { return dynamic_cast<QORIPolyMeshCurve*>(curve); }

  virtual QORIPolyMesh* GetMesh() const = 0;
  virtual HRESULT GetMeshPoint(int vertex, QORPolyMeshPointDef& point) const = 0;
};
