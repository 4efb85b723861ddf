#pragma once

#include "QORIPolyMesh.h"
#include "QORPolyAttachedPoint.h"
#include "QORPolyMeshPointDef.h"

/// A point anywhere on a mesh.
class QOR_EXPORT QORPolyMeshPoint final : public QORPolyAttachedPoint {
 public:
  /// With one reference for the caller; null without a mesh.
  static QORPolyMeshPoint* New(QORIPolyMesh* mesh);

  void SetMeshPoint(const QORPolyMeshPointDef& point) { _point = point; }
  const QORPolyMeshPointDef& GetMeshPoint() const { return _point; }
  QORIPolyMesh* GetMesh() const { return _mesh.get(); }  ///< no reference added

 protected:
  HRESULT ReadPosition(QORMathPoint& position) const override { return _point.GetPosition(*_mesh, position); }

 private:
  zul::SharedPtr<QORIPolyMesh> _mesh;
  QORPolyMeshPointDef _point;
};
