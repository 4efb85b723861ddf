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

  LooseFaces::Faces decimated(faces.size()), projected(faces.size());
  const auto decimate = [&](int face, EdgeAgreement::Constraints& constraints) {
    decimated[face] = faces[face].Copy();
    projected[face] = faces[face].Copy();
    QORPolyMeshRemeshOper oper(decimated[face].mesh.get());
    oper.referenceMesh = projected[face].mesh.get();
    oper.SetBoundaryConstraints(constraints.vertices, constraints.statuses);
    oper.SetOnlyDecimate(true);
    oper.SetLevelOfSubdivision(_level);
    return oper.Run();
  };
  if (const HRESULT result = EdgeAgreement(loose, faces, /*locksFreeBorders=*/true).Run(decimate);
      result != S_OK)
    return result;

  for (MeshWithBoundaries& face : decimated) {
    for (MeshWithBoundaries::Polyline& polyline : face.polylines)
      std::erase_if(polyline, [&](int vertex) { return !face.mesh->IsVertex(vertex); });
    RenewNormals(*face.mesh);
  }
  for (MeshWithBoundaries& face : faces) RenewNormals(*face.mesh);
  // Each face has put the vertices that left an edge on its own triangles.
  loose.AveragePolylines(projected);

  const zul::SharedPtr<QORPolyBody> projection = loose.Build(projected), duplicate = loose.Build(faces);
  if (projection && duplicate) _result = loose.Build(decimated, &_origins);
  if (!_result) return S_FALSE;
  _projection = projection;
  _duplicate = duplicate;
  return S_OK;
}
