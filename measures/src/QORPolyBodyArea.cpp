/*
 * Computes the area and centroid of a mesh, a face or a whole body. Each triangle adds its
 * centroid, weighted by its area, to a mean whose total weight is the area; a body does the same
 * with the results of its faces. An observer's calls for the faces nest inside those for the body,
 * as both go through the same surface method.
 */
#include "QORPolyBodyArea.h"

#include <cmath>

#include "ForEachTriangle.h"
#include "QORPolyBody.h"
#include "WeightedMean.h"

using namespace Poly::Measures;

namespace {

double ComputeTriangleArea(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  // Corners (0, 0, 0), (2, 0, 0) and (0, 3, 0) give the cross product (0, 0, 6), and so 3.
  return ((b - a) ^ (c - a)).Norm() / 2;
}

}  // namespace

QORPolyBodyArea::~QORPolyBodyArea() {
  if (_observer) _observer->OnDestruction();
}

HRESULT QORPolyBodyArea::ComputeSurfaceArea(const QORIPolyMesh& mesh, QORMathPoint& centroid,
                                            double& area) const {
  if (_observer) {
    _observer->OnSurfaceInput(mesh, centroid, area);
    _observer->OnComputeBegin();
  }
  WeightedMean mean;
  HRESULT result =
      ForEachTriangle(mesh, [&](int, const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
        mean.Add(a + ((b - a) + (c - a)) / 3, ComputeTriangleArea(a, b, c));
      });
  centroid = mean.Get();
  area = mean.GetWeight();
  // An infinite or NaN area is a failure even if the walk over the triangles succeeded.
  if (!std::isfinite(area)) result = FirstFailure(result, E_FAIL);
  if (_observer) {
    _observer->OnResult(result, centroid, area);
    _observer->OnComputeEnd();
  }
  return result;
}

HRESULT QORPolyBodyArea::ComputeFaceArea(const QORPolyFace& face, QORMathPoint& centroid,
                                         double& area) const {
  // A face without a mesh fails with area 0 and leaves the centroid as it was.
  area = 0;
  const QORIPolyMesh* const mesh = face.GetMesh();
  return mesh ? ComputeSurfaceArea(*mesh, centroid, area) : E_FAIL;
}

HRESULT QORPolyBodyArea::ComputeBodyArea(const QORPolyBody& body, QORMathPoint& centroid,
                                         double& area) const {
  if (_observer) {
    _observer->OnBodyInput(body, centroid, area);
    _observer->OnComputeBegin();
  }
  // This stays the result for a body without faces.
  HRESULT result = S_FALSE;
  WeightedMean mean;
  for (const QORPolyFace* const face : body.GetFaces()) {
    QORMathPoint faceCentroid;
    double faceArea = 0;
    result = ComputeFaceArea(*face, faceCentroid, faceArea);
    // The sums of the faces before the failed one are still handed out below.
    if (FAILED(result)) break;
    mean.Add(faceCentroid, faceArea);
  }
  centroid = mean.Get();
  area = mean.GetWeight();
  if (_observer) {
    _observer->OnResult(result, centroid, area);
    _observer->OnComputeEnd();
  }
  return result;
}
