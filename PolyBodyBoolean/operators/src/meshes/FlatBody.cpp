/*
 * Gathers the triangles of a body's faces into one mesh and keeps, for each face that has a mesh,
 * the table from the vertices of its surface to those of that mesh. A layer found on the body is
 * taken as long as it still matches, otherwise a new one is filled. Faces are visited in the order
 * of the body, on which both the origins and the later comparison rely.
 */
#include "FlatBody.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyMap.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolySubMesh.h"

namespace Poly::DirectBoolean {

bool IsFrozen(QORIPolySurface* surface) {
  const auto* const part = QORPolySubMesh::Cast(surface);
  const auto* const mesh = dynamic_cast<const QORPolyMeshImpl*>(part ? part->GetParent() : surface);
  return mesh && mesh->IsFrozen();
}

zul::SharedPtr<const FlatBody> FlatBody::Of(const QORPolyBody& body) {
  const auto known = body.GetLayers().Find(ClassId);
  if (const auto* const flat = static_cast<const FlatBody*>(known.get()); flat && flat->IsStillThatOf(body))
    return flat;
  const auto flat = zul::MakeShared<FlatBody>();
  flat->Fill(body);
  return flat.get();
}

bool FlatBody::IsStillThatOf(const QORPolyBody& body) const {
  // Compares which surface objects the faces have, not their geometry; another number or order of
  // faces also counts as a change.
  return std::ranges::equal(body.GetFaces(), faces, [](const QORPolyFace* now, const Face& then) {
    return now->GetSurface() == then.surface.get();
  });
}

void FlatBody::Fill(const QORPolyBody& body) {
  std::vector<QORMathPoint> positions;
  std::vector<std::array<int, 3>> triangles;
  Map<const QORIPolySurface*, std::shared_ptr<std::vector<int>>> verticesOfParent;
  for (QORPolyFace* const face : body.GetFaces()) {
    const int place = static_cast<int>(faces.size());
    Face& entry = faces.emplace_back();
    entry.surface = face->GetSurface();
    const QORIPolyMesh* const source = face->GetMesh();
    // The entry stays, with a null list, so that places go on matching the order of the body.
    if (!source) continue;

    const auto* const part = QORPolySubMesh::Cast(face->GetSurface());
    // Parts of one mesh share its vertex numbers, so faces that meet there also meet in the flat
    // mesh.
    const QORIPolySurface* const parent = part ? part->GetParent() : face->GetSurface();
    std::shared_ptr<std::vector<int>> vertices;
    if (!verticesOfParent.Locate(parent, vertices)) {
      vertices = std::make_shared<std::vector<int>>(source->GetMaxVertexIndex() + std::size_t{1});
      ThrowIfFailed(verticesOfParent.Insert(parent, vertices));
    }
    entry.vertices = vertices;
    for (const int triangle : QORIPolyMeshTriangleIterator(*source)) {
      std::array<int, 3>& corners = triangles.emplace_back();
      ThrowIfFailed(source->GetTriangle(triangle, corners.data()));
      for (int& corner : corners) {
        // Zero means not copied yet, which works because the numbers start at 1.
        int& vertex = (*vertices)[corner];
        if (vertex == 0) {
          ThrowIfFailed(source->GetVertexPosition(corner, positions.emplace_back()));
          vertex = static_cast<int>(positions.size());
        }
        corner = vertex;
      }
      origins.push_back(place);
    }
  }
  ThrowIfFailed(mesh->Fill(std::move(positions), std::move(triangles)));
}

}  // namespace Poly::DirectBoolean
