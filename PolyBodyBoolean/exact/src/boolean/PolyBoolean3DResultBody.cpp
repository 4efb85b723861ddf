/*
 * Turns the boundary of a boolean result into a body by grouping its triangles into one face per
 * shell and adding each face to the volumes of the parts on its two sides.
 */
#include "PolyBoolean3DResultBody.h"

#include "PolyBoolean3DBoundary.h"
#include "PolyExceptionHR.h"
#include "QORIPolyMesh.h"
#include "QORPolySubMesh.h"

namespace Poly::Boolean3D {

namespace {

/// Makes a face for each shell; null for a shell to which rounding has left no triangle.
std::vector<QORPolyFace*> MakeFaces(QORPolyBody& body, const Boundary& boundary, QORIPolyMesh& mesh,
                                    const std::vector<int>& triangles) {
  // A single shell takes the whole mesh without a sub-mesh. Nothing here checks for triangles, so
  // the caller has to return early for an empty mesh.
  if (boundary.shells.size() == 1) return {body.MakeFace(&mesh)};
  std::vector<zul::SharedPtr<QORPolySubMesh>> surfaces(boundary.shells.size());
  for (std::size_t t = 0; t < triangles.size(); ++t) {
    // 0 stands for a boundary triangle that has no counterpart in the mesh.
    if (triangles[t] == 0) continue;
    auto& surface = surfaces[boundary.triangles[t].shell];
    if (!surface) surface = zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(&mesh));
    ThrowIfFailed(surface->AddParentTriangle(triangles[t]));
  }
  std::vector<QORPolyFace*> faces;
  // The null keeps faces indexed by shell: if shell 1 of three is lost, shell 2 is still at
  // faces[2].
  for (const auto& surface : surfaces) faces.push_back(surface ? body.MakeFace(surface.get()) : nullptr);
  return faces;
}

}  // namespace

zul::SharedPtr<QORPolyBody> BuildResultBody(const Boundary& boundary, QORIPolyMesh& mesh,
                                            const std::vector<int>& triangles) {
  auto body = QORPolyBody::NewNative(true);
  if (mesh.GetNbTriangles() == 0) return body;
  const std::vector<QORPolyFace*> faces = MakeFaces(*body, boundary, mesh, triangles);

  std::vector<QORPolyVolume*> volumes(boundary.parts.size());
  const auto addFace = [&](int part, int shell, int orientation) {
    // Part 0 gets no volume, so a shell between parts 0 and 3 is added to part 3 alone.
    if (part == 0) return;
    const auto [isInside, outerShell] = boundary.parts[part];
    // Made with its first face, so a part whose shells have all vanished leaves no empty volume.
    if (!volumes[part]) {
      volumes[part] = body->MakeVolume();
      if (!isInside) volumes[part]->SetFlags(VoidVolume);
    }
    ThrowIfFailed(body->VolumeAddFace(volumes[part], faces[shell], orientation,
                                      shell == outerShell ? OuterOrbit : InnerOrbit));
  };
  for (int shell = 0; shell < static_cast<int>(faces.size()); ++shell) {
    if (!faces[shell]) continue;
    addFace(boundary.shells[shell].inside, shell, 1);
    addFace(boundary.shells[shell].outside, shell, -1);
  }
  return body;
}

}  // namespace Poly::Boolean3D
