#include "QORPolyBodySurfaceNormalsChecker.h"

#include "QORPolyBodyDiagnosis.h"
#include "QORPolyBodyGeoChecker.h"
#include "QORPolyMeshNormalsChecker.h"

HRESULT QORPolyBodySurfaceNormalsChecker::Check(const QORPolyBody& body,
                                                const QORPolyBodyGeoCheckerObserver::List& observers) {
  HRESULT result = S_OK;
  QORSetOfInt vertices, triangles;
  for (QORPolyFace* const face : body.GetFaces()) {
    QORIPolyMesh* const mesh = face->GetMesh();
    if (!mesh) continue;
    const HRESULT checked = QORPolyMeshNormalsChecker::Check(*mesh, -0.5, vertices, triangles);
    if (FAILED(checked)) return checked;
    // A few normals may be off at sharp corners; half of them are no accident.
    if (checked == S_OK || 2 * int(vertices.Size()) < mesh->GetNbVertices() ||
        2 * int(triangles.Size()) < mesh->GetNbTriangles())
      continue;
    result = S_FALSE;
    observers.Tell([&](auto& observer) { observer.AddFaceWithNonMatchingVertexNormals(face, mesh); });
    // The diagnosis only hangs on the body, which stays as it is.
    Poly::GetGeoDiagnosis(const_cast<QORPolyBody&>(body))
        ->LogError(QORPolyBodyGeoChecker::NonMatchingNormals, face);
  }
  return result;
}
