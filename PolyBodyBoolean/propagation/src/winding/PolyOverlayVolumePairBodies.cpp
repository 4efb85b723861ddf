#include "PolyOverlayVolumePairBodies.h"

#include <array>
#include <map>
#include <unordered_map>
#include <vector>

#include "PolyOverlayIterators.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORSharedPtr.h"

namespace PolyOverlay {
namespace {

/// The winding numbers of operands 0 and 1 in front of a triangle, then those at its back.
using Signature = std::array<int, 4>;

bool GetSignature(QORPolyOverlayFace* face, int triangle, Signature& signature) {
  return GetTriangleSideFlag(face, triangle, 0) && GetTriangleSideFlag(face, triangle, 1) &&
         SUCCEEDED(GetTotalWNPair(face, triangle, &signature[0])) &&
         SUCCEEDED(GetSecondWNPair(face, triangle, &signature[2]));
}

void AddFace(QORPolyBody& body, QORPolyOverlayFace* face, const std::vector<int>& triangles) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  std::unordered_map<int, int> copies;
  for (const int triangle : triangles) {
    const OrientedTriangle source(face, triangle, 0);
    int corners[3], added;
    for (int i = 0; i < 3; ++i) {
      int& copy = copies[source.vertex[i]];
      if (!copy) mesh->AddVertex(source.GetPosition(i), copy);
      corners[i] = copy;
    }
    mesh->AddTriangle(corners[0], corners[1], corners[2], added);
  }
  mesh->Freeze();
  body.MakeFace(mesh.get());
}

}  // namespace

HRESULT BuildVolumePairBodies(QORPolyBodyOverlay& overlay, VolumePairObserver& observer) {
  if (overlay.GetNbOperands() < 2) return S_FALSE;
  std::map<Signature, zul::SharedPtr<QORPolyBody>> bodies;
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    std::map<Signature, std::vector<int>> groups;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      if (Signature signature; GetSignature(face, face->IsUntouched() ? 0 : triangle, signature))
        groups[signature].push_back(triangle);
    for (const auto& [signature, triangles] : groups) {
      zul::SharedPtr<QORPolyBody>& body = bodies[signature];
      if (!body) body = QORPolyBody::NewNative();
      AddFace(*body, face, triangles);
    }
  }
  for (const auto& [signature, body] : bodies)
    observer.AddVolumePairBody(*body, &signature[0], &signature[2]);
  return bodies.empty() ? S_FALSE : S_OK;
}

}  // namespace PolyOverlay
