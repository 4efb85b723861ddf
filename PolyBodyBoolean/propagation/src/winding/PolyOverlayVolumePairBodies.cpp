/*
 * Builds one body for each distinct set of winding numbers that operands 0 and 1 have on the two
 * sides of a triangle. The triangles of a touched face are first split into connected regions of
 * equal signature and equal operand faces; an untouched face is taken as a whole. Each such part
 * becomes one face of the body for its signature, and the observer gets the bodies once all faces
 * are in.
 */
#include "PolyOverlayVolumePairBodies.h"

#include <array>
#include <map>
#include <unordered_map>
#include <vector>

#include "PolyOverlayIterators.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayTriangleQueries.h"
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

/// What the triangles of one region have in common: the signature, and the faces of both operands on which
/// they lie.
struct VolumePairRegion {
  // Two neighbours belong to one region only if both members are equal, so a region also ends
  // where the operand face changes under the same winding numbers.
  Signature signature;
  std::array<QORPolyOverlayFace*, 2> faces{};
  bool operator==(const VolumePairRegion&) const = default;
};

// Fails unless the numbers of both operands are known at the triangle. The signature may then be
// partly written and must not be used.
bool GetSignature(QORPolyOverlayFace* face, int triangle, Signature& signature) {
  return GetTriangleSideFlag(face, triangle, 0) && GetTriangleSideFlag(face, triangle, 1) &&
         SUCCEEDED(GetTotalWNPair(face, triangle, &signature[0])) &&
         SUCCEEDED(GetSecondWNPair(face, triangle, &signature[2]));
}

/// Takes a triangle out of the waiting ones, with all that hang together with it in its region.
std::vector<int> TakeVolumePairRegion(const QORIPolyMesh& mesh, int seed,
                                      std::unordered_map<int, VolumePairRegion>& waiting) {
  // This has to be a copy, as the entry it comes from is erased next.
  const VolumePairRegion region = waiting.at(seed);
  waiting.erase(seed);
  std::vector<int> triangles, stack = {seed};
  QORRawCollint neighbours;
  while (!stack.empty()) {
    const int triangle = triangles.emplace_back(stack.back());
    stack.pop_back();
    int corners[3];
    mesh.GetTriangle(triangle, corners);
    for (int side = 0; side < 3; ++side) {
      neighbours.RemoveAll();
      mesh.GetTriangleNeighborsOfBar(corners[side], corners[(side + 1) % 3], neighbours);
      for (const int neighbour : neighbours)
        if (const auto found = waiting.find(neighbour); found != waiting.end() && found->second == region) {
          // Erasing at the moment of pushing keeps a triangle from entering the stack twice when
          // it is reached over several sides.
          waiting.erase(found);
          stack.push_back(neighbour);
        }
    }
  }
  return triangles;
}

// Copies the triangles into a new mesh and makes a face of it. Vertices shared by triangles in the
// source are shared in the copy too, so the part stays connected.
void AddFace(QORPolyBody& body, QORPolyOverlayFace* face, const std::vector<int>& triangles) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  std::unordered_map<int, int> copies;
  for (const int triangle : triangles) {
    const OrientedTriangle source(face, triangle, 0);
    int corners[3], added;
    for (int i = 0; i < 3; ++i) {
      // A new entry of the map is 0, which stands for a vertex not copied yet. AddVertex then
      // writes the new index straight into the map.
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
  std::map<Signature, std::size_t> places;
  std::vector<std::pair<Signature, zul::SharedPtr<QORPolyBody>>> bodies;
  // The map gives the position in the vector, so the bodies keep the order in which their
  // signatures turned up. The returned reference outlives a growing vector, because the vector
  // holds pointers.
  const auto getBody = [&](const Signature& signature) -> QORPolyBody& {
    const auto [place, isNew] = places.try_emplace(signature, bodies.size());
    if (isNew) bodies.emplace_back(signature, QORPolyBody::NewNative());
    return *bodies[place->second].second;
  };

  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    std::vector<int> triangles;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) triangles.push_back(triangle);
    if (face->IsUntouched()) {
      // On an untouched face, triangle 0 stands for the numbers of the whole face.
      if (Signature signature; GetSignature(face, 0, signature)) AddFace(getBody(signature), face, triangles);
      continue;
    }
    std::unordered_map<int, VolumePairRegion> waiting;
    for (const int triangle : triangles)
      if (VolumePairRegion region; GetSignature(face, triangle, region.signature)) {
        GetOperandFacePair(face, triangle, region.faces.data());
        waiting.emplace(triangle, region);
      }
    // Going by the mesh rather than by the hash map makes the order of the new faces repeatable.
    // Triangles taken with an earlier region are no longer waiting.
    for (const int triangle : triangles)
      if (const auto found = waiting.find(triangle); found != waiting.end()) {
        // The body is looked up first, because taking the region erases the entry that found
        // points to.
        QORPolyBody& body = getBody(found->second.signature);
        AddFace(body, face, TakeVolumePairRegion(*face->mesh, triangle, waiting));
      }
  }
  for (const auto& [signature, body] : bodies)
    observer.AddVolumePairBody(*body, &signature[0], &signature[2]);
  return bodies.empty() ? S_FALSE : S_OK;
}

}  // namespace PolyOverlay
