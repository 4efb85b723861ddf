#pragma once

#include <vector>

#include "PolyBodyInternals.h"
#include "QORIPolyMeshCurve.h"
#include "QORPolyCurveBase.h"

/// A polyline across a mesh, through points on its vertices, bars and triangles.
class QOR_EXPORT QORPolyMeshCurve final : public QORPolyCurveBase<QORIPolyMeshCurve> {
 public:
  /// Empty curve with one reference for the caller; null without a mesh.
  static QORPolyMeshCurve* New(QORIPolyMesh* mesh);

  HRESULT AppendVertex(const QORPolyMeshPointDef& point);
  /// Moves a vertex of the curve.
  HRESULT SetMeshPoint(int vertex, const QORPolyMeshPointDef& point);
  QORIPolyMesh* GetMesh() const override { return _mesh.get(); }
  HRESULT GetMeshPoint(int vertex, QORPolyMeshPointDef& point) const override;
  HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const override;

 protected:
  bool IsFilled(int) const override { return true; }

 private:
  friend class Poly::Bodies::BodySurgery;

  zul::SharedPtr<QORIPolyMesh> _mesh;
  std::vector<QORPolyMeshPointDef> _points;  ///< by curve vertex
};
