/*
 * Decimates the faces of a body while their shared edges stay matched, and builds three bodies
 * from it. The decimated copies of the agreement become the result, the reference meshes the
 * projection and the unchanged input the duplicate. Any step that does not succeed ends the run
 * without them.
 */
#include "QORPolyBodySimplifyOper.h"

#include <algorithm>

#include "PolyRemeshingEdgeAgreement.h"
#include "PolyRemeshingGeometry.h"
#include "QORPolyMeshRemeshOper.h"

using namespace Poly::Remeshing;

HRESULT QORPolyBodySimplifyOper::Run() {
  ForgetResult();
  _projection = _duplicate = nullptr;
  LooseFaces loose;
  LooseFaces::Faces faces;
  if (!_body || !loose.Read(*_body, faces) ||
      !std::ranges::all_of(faces, &MeshWithBoundaries::HasPolylinesOnItsBorder))
    return S_FALSE;

  LooseFaces::Faces projected(faces.size());
  const auto decimate = [&](int face, QORIPolyMesh& copy, EdgeAgreement::Constraints& constraints) {
    // A face may be decimated more than once before all agree, so each attempt starts with a fresh
    // reference and the last one counts.
    projected[face] = faces[face].Copy();
    QORPolyMeshRemeshOper oper(&copy);
    oper.ActivateTheFlip(constraints.allowsFlips);
    oper.referenceMesh = projected[face].mesh.get();
    oper.SetBoundaryConstraints(constraints.vertices, constraints.statuses);
    oper.SetOnlyDecimate(true);
    oper.SetLevelOfSubdivision(_level);
    return oper.Run();
  };
  EdgeAgreement agreement(loose, faces, /*locksFreeBorders=*/true);
  if (const HRESULT result = agreement.Run(decimate); result != S_OK) return result;

  LooseFaces::Faces& decimated = agreement.GetDecimated();
  for (MeshWithBoundaries& face : decimated) RenewNormals(*face.mesh);
  for (MeshWithBoundaries& face : faces) RenewNormals(*face.mesh);
  // Each face has put the vertices that left an edge on its own triangles.
  loose.AveragePolylines(projected);

  const zul::SharedPtr<QORPolyBody> projection = loose.Build(projected), duplicate = loose.Build(faces);
  // The three bodies belong together: if one cannot be built, none is handed out.
  if (projection && duplicate) _result = loose.Build(decimated, &_origins);
  if (!_result) return S_FALSE;
  _projection = projection;
  _duplicate = duplicate;
  return S_OK;
}
