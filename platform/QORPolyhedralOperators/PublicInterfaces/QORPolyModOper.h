#pragma once

#include "QORIPolyMesh.h"

/// An operator that works on one mesh. What a derived class does not offer answers E_NOTIMPL.
class QOR_EXPORT QORPolyModOper {
 public:
  virtual ~QORPolyModOper() = default;

  /// The operator holds the mesh until it gets another one, or null.
  void SetMesh(QORIPolyMesh* mesh) { _mesh = mesh; }

  virtual HRESULT Run() { return E_NOTIMPL; }
  virtual HRESULT RunOnSelectedTriangles(const QORRawCollint& /*triangles*/) { return E_NOTIMPL; }
  virtual HRESULT RunOnSelectedVertices(const QORRawCollint& /*vertices*/) { return E_NOTIMPL; }

 protected:
  zul::SharedPtr<QORIPolyMesh> _mesh;
};
