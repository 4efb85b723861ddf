#pragma once

#include <memory>

#include "QORPolyBodyAreaObserver.h"

class QORPolyFace;

/// Measures the area of a body's faces, of one face or of a mesh, and the centroid of that surface. Which way
/// the triangles turn does not matter. Without area the centroid is the origin.
///
/// A face without triangle mesh and coordinates that are not finite give E_FAIL; the outputs then hold what
/// was measured before.
class QOR_EXPORT QORPolyBodyArea {
 public:
  QORPolyBodyArea() = default;
  ~QORPolyBodyArea();
  QORPolyBodyArea(const QORPolyBodyArea&) = delete;
  QORPolyBodyArea& operator=(const QORPolyBodyArea&) = delete;

  /// Measures all faces together. Returns S_FALSE for a body without faces.
  HRESULT ComputeBodyArea(const QORPolyBody& body, QORMathPoint& centroid, double& area) const;
  HRESULT ComputeFaceArea(const QORPolyFace& face, QORMathPoint& centroid, double& area) const;
  HRESULT ComputeSurfaceArea(const QORIPolyMesh& mesh, QORMathPoint& centroid, double& area) const;

  void SetObserver(std::unique_ptr<QORPolyBodyAreaObserver> observer) { _observer = std::move(observer); }
  QORPolyBodyAreaObserver* GetObserver() const { return _observer.get(); }

 private:
  std::unique_ptr<QORPolyBodyAreaObserver> _observer;
};
