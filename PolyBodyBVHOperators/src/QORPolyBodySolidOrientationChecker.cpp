/*
 * Judges the orientation of a body by its signed volume, summed up from the tetrahedra that its
 * triangles form with the centre of its bounding box.
 */
#include "QORPolyBodySolidOrientationChecker.h"

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyQueries.h"

HRESULT QORPolyBodySolidOrientationChecker::Run(const QORPolyBody& body, int) const {
  QORMathBox box;
  if (FAILED(QORPolyGetBoundingBox(body, nullptr, box))) return S_FALSE;
  const QORMathPoint center = box.GetBoxCenter();  // near the triangles, so that little is cancelled
  double volume = 0.0;                             // six times
  for (const QORPolyFace* const face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh())) {
      // Seen from a centre at zero, the corners (1, 0, 0), (0, 1, 0), (0, 0, 1) add 1, and -1 with
      // two of them swapped.
      QORMathPoint a, b, c;
      if (SUCCEEDED(face->GetMesh()->GetTrianglePoints(triangle, a, b, c)))
        volume += ((a - center) ^ (b - center)) * (c - center);
    }
  const double least = _resolution * _resolution * _resolution;
  return volume > least ? S_OK : volume < least ? S_FALSE : E_FAIL;
}
