/*
 * Tells whether the faces chosen for a result cross each other in a way that the operands did not
 * bring along. The triangles of all faces go into one mesh, whose corners are welded before a tree
 * and a search look for contacts. If one of these is a real crossing, the same test runs on each
 * operand's own body, and a crossing found there takes the blame off the result.
 */
#include "PolyOverlayNewCrossings.h"

#include <algorithm>

#include "PolyMeshArrangementContact.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFace.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

using Poly::MeshArrangement::Contact;
using Poly::MeshArrangement::MeshAccess;

namespace {

/// Leaves out triangles without an area. They cross nothing, and the search wants none.
void AddTriangle(const QORIPolyMesh& from, int triangle, int origin, MeshAccess& mesh) {
  // Each triangle brings three points of its own, even where it shares them with a neighbour;
  // HasCrossing joins them again by welding.
  QORMathPoint corners[3];
  if (FAILED(from.GetTrianglePoints(triangle, corners[0], corners[1], corners[2])) ||
      QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)
          .AreColinear(corners[0], corners[1], corners[2]))
    return;
  const int first = static_cast<int>(mesh.points.size());
  mesh.corners.push_back({first, first + 1, first + 2});
  mesh.points.insert(mesh.points.end(), corners, corners + 3);
  mesh.origins.push_back(static_cast<char>(origin));
}

// A triangle counts as new if it was cut from another one or has a contact at a corner. Only then
// does it get the Unproven mark on top of its operand's.
int GetOrigin(const QORPolyOverlayFace& face, int triangle) {
  int vertices[3];
  face.mesh->GetTriangle(triangle, vertices);
  // Only contacts move corners.
  const bool isNew =
      face.GetOriginTriangle(triangle) != triangle ||
      std::ranges::any_of(vertices, [&](int vertex) { return face.GetTip(vertex) != nullptr; });
  const int operand = face.operand->index == 0 ? MeshAccess::FirstMesh : MeshAccess::SecondMesh;
  return isNew ? operand | MeshAccess::Unproven : operand;
}

/// Solids may touch along a line in which an edge of one lies.
bool IsCrossing(const Contact& contact) {
  // A contact with two ends counts if its ends share an edge in neither triangle; if they do in
  // one, the solids may merely touch there.
  return contact.IsOverlap() ||
         (contact.count == 2 && contact.GetCommonEdge(0, 0, 1) < 0 && contact.GetCommonEdge(1, 0, 1) < 0);
}

bool HasCrossing(MeshAccess& mesh, Poly::ThreadMode mode) {
  // Welding has to come before the tree and the search, because without it neighbours would have
  // no corner number in common.
  const std::vector<int> welded = Poly::WeldPoints(mesh.points, mode);
  for (auto& corners : mesh.corners)
    for (int& corner : corners) corner = welded[corner];
  const Poly::MeshArrangement::TriangleTree tree(mesh, mode);
  return std::ranges::any_of(Poly::MeshArrangement::IntersectionSearch(mesh, tree, mode).Run(), IsCrossing);
}

bool DoesCrossItself(const QORPolyBody& body, Poly::ThreadMode mode) {
  MeshAccess mesh;
  for (const QORPolyFace* face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->GetMesh()))
      AddTriangle(*face->GetMesh(), triangle, MeshAccess::Unproven, mesh);
  return HasCrossing(mesh, mode);
}

}  // namespace

bool HasNewCrossing(const QORPolyBodyOverlay& overlay,
                    const std::vector<QORPolyOverlayBodyBuilder::FaceToAdd>& faces) {
  MeshAccess mesh;
  for (const auto& [face, sameOrientation, triangles, orientation] : faces) {
    for (const auto& [triangle, vertices, turn, group] : triangles)
      AddTriangle(*face->mesh, triangle, GetOrigin(*face, triangle), mesh);
    // Such a face is taken over with its whole mesh, not by a list of triangles.
    if (orientation != 0)
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
        AddTriangle(*face->mesh, triangle, GetOrigin(*face, triangle), mesh);
  }
  const Poly::ThreadMode mode = overlay.GetThreadMode();
  // The operands are searched only after the result has shown a crossing, which spares that work
  // in the usual case.
  return HasCrossing(mesh, mode) &&
         std::ranges::none_of(overlay.GetOperands(), [&](const QORPolyOverlayOperand* operand) {
           return DoesCrossItself(*operand->body, mode);
         });
}

}  // namespace PolyOverlay
