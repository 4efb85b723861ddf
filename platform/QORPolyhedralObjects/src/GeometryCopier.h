#pragma once

#include <unordered_map>

#include "QORIPolyMeshCurve.h"
#include "QORIPolyPoint.h"
#include "QORMathTransformation.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySubMesh.h"
#include "QORPolySurfaceVertexLine.h"

namespace Poly::Bodies {

/// Copies and moves the geometry of a body: each surface once, however many cells lie on it. Null stands for
/// what cannot be read, or is not finite once it is moved.
class GeometryCopier {
 public:
  /// `implementation` is a QORPolyBodyCopier::MeshImplementation.
  GeometryCopier(int implementation, const QORMathTransformation* transformation)
      : _implementation(implementation), _transformation(transformation) {}

  zul::SharedPtr<QORIPolySurface> Copy(QORIPolySurface* source);
  /// Lines that share their rows do so in the copy, when they come one after the other.
  zul::SharedPtr<QORIPolyCurve> Copy(QORIPolyCurve* source);
  /// As a free line.
  zul::SharedPtr<QORIPolyCurve> CopyFreeCurve(const QORIPolyCurve& source) const;
  /// As a free point.
  zul::SharedPtr<QORIPolyPoint> Copy(const QORIPolyPoint& source) const;

 private:
  zul::SharedPtr<QORIPolySurface> CopyMesh(QORIPolyMesh& source) const;
  zul::SharedPtr<QORIPolySurface> CopyPart(const QORPolySubMesh& source);
  zul::SharedPtr<QORIPolyCurve> CopyLine(const QORPolySurfaceVertexLine& source);
  zul::SharedPtr<QORIPolyCurve> CopyMeshCurve(const QORIPolyMeshCurve& source);
  QORMathPoint Move(const QORMathPoint& position) const {
    return _transformation ? *_transformation * position : position;
  }

  int _implementation;
  const QORMathTransformation* _transformation;
  std::unordered_map<const QORIPolySurface*, zul::SharedPtr<QORIPolySurface>> _surfaces;
  const QORPolySurfaceVertexLine* _lastLine = nullptr;
  zul::SharedPtr<QORPolySurfaceVertexLine> _lastLineCopy;
};

}  // namespace Poly::Bodies
