/*
 * Groups triangles by the face they come from, as partial meshes in a map, and builds a new body
 * with one face for each part of such maps.
 */
#include "TriangleMaps.h"

#include <algorithm>

#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyInterferenceDecoratedMesh.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySubMesh.h"

namespace Poly::Interferences {

// No triangles give a null map, which callers have to expect. Triangles 7 and 5 of one face and 3
// of another are taken as 3, 5, 7, so the first face's part receives 5 and then 7.
std::unique_ptr<QORMapOfBodyFaceToMesh> MakeTriangleMap(
    std::span<const QORPolyInterfDecoratedTriangle* const> triangles) {
  if (triangles.empty()) return nullptr;
  // A part of a mesh takes its triangles quickest in ascending number.
  std::vector<const QORPolyInterfDecoratedTriangle*> sorted(triangles.begin(), triangles.end());
  std::ranges::stable_sort(sorted, {}, &QORPolyInterfDecoratedTriangle::originIndex);
  auto map = std::make_unique<QORMapOfBodyFaceToMesh>();
  for (const QORPolyInterfDecoratedTriangle* const triangle : sorted) {
    const QORPolyFace* const face = triangle->mesh->GetFace();
    zul::SharedPtr<QORIPolyMesh> part;
    if (!map->Locate(face->GetBody(), face, part)) {
      part = zul::SharedPtr<QORIPolyMesh>::Attach(QORPolySubMesh::New(face->GetMesh()));
      map->Insert(face->GetBody(), face, part.get());
    }
    QORPolySubMesh::Cast(part.get())->AddParentTriangle(triangle->originIndex);
  }
  return map;
}

// The second map is optional and may be null. Its parts become further faces, even where both maps
// hold the same face.
zul::SharedPtr<QORPolyBody> BuildBodyFromTriangleMap(const QORMapOfBodyFaceToMesh& map,
                                                     const QORMapOfBodyFaceToMesh* more) {
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative();
  for (const QORMapOfBodyFaceToMesh* const each : {&map, more}) {
    if (!each) continue;
    for (QORMapOfBodyFaceToMesh::Iterator part(*each); !part.End(); ++part) {
      // A face hangs its own data on its mesh, and the maps belong to a record.
      std::vector<int> vertices, triangles;
      const auto mesh = zul::SharedPtr<QORIPolyMesh>::Attach(
          QORPolyMeshImpl::NewCompact(*part.GetMesh(), vertices, triangles));
      body->MakeFace(mesh.get());
      // The first sag other than zero wins: source bodies with 0, 0.2 and 0.1 leave 0.2 on the new
      // body.
      if (QORPolyGetSag(*body) == 0) body->GetAttributes()->sag = QORPolyGetSag(*part.GetBody());
    }
  }
  return body;
}

}  // namespace Poly::Interferences
