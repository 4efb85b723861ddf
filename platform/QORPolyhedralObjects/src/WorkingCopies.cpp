/*
 * Gives faces meshes that can be edited and later freezes them again. The overloads for edges,
 * vertices and bodies go down to single faces and combine the results: S_OK if something was
 * replaced, S_FALSE if nothing had to be, or the first failure. CompactFace makes a mesh of only
 * what a face uses and moves the cells on it to the new numbers.
 */
#include <algorithm>

#include "BodySurgery.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyMeshQueries.h"
#include "QORPolySubMesh.h"
#include "TriangleCorners.h"

using namespace Poly::Bodies;

namespace {

/// Of several steps: the first failure, else S_OK if any of them has done something, else S_FALSE.
HRESULT Together(HRESULT sofar, HRESULT step) { return FAILED(sofar) ? sofar : std::min(sofar, step); }

template <class Use>
HRESULT SubstituteFaces(QORPolyBody& body, std::span<const Use> uses) {
  // The faces are collected first, as replacing a surface may change the uses behind the span. A
  // face met twice is already editable the second time and gives S_FALSE.
  std::vector<QORPolyFace*> faces;
  for (const Use& use : uses)
    if (use.face) faces.push_back(use.face);
  HRESULT result = S_FALSE;
  for (QORPolyFace* const face : faces)
    result = Together(result, Poly::SubstituteWithEditableGeometry(body, *face));
  return result;
}

}  // namespace

bool Poly::IsFullyEditable(const QORIPolySurface* surface) { return IsEditable(surface); }

bool Poly::IsFullyEditable(const QORPolyBody* body) {
  return body && std::ranges::all_of(body->GetFaces(),
                                     [](const QORPolyFace* face) { return IsEditable(face->GetSurface()); });
}

HRESULT Poly::SubstituteWithEditableGeometry(QORPolyBody& body, QORPolyFace& face) {
  if (IsEditable(face.GetSurface())) return S_FALSE;
  const auto copy = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(face.GetMesh()));
  return copy ? body.ReplaceSurface(&face, copy.get()) : E_FAIL;
}

HRESULT Poly::SubstituteWithEditableGeometry(QORPolyBody& body, QORPolyEdge& edge) {
  return SubstituteFaces(body, edge.GetUses());
}

HRESULT Poly::SubstituteWithEditableGeometry(QORPolyBody& body, QORPolyVertex& vertex) {
  return SubstituteFaces(body, vertex.GetPointUses());
}

HRESULT Poly::SubstituteWithEditableGeometry(QORPolyBody& body, SubstitutedFaces* substituted) {
  HRESULT result = S_FALSE;
  for (QORPolyFace* const face : body.GetFaces()) {
    const HRESULT step = QORPolySubMesh::Cast(face->GetSurface())
                             ? CompactFace(body, *face)
                             : SubstituteWithEditableGeometry(body, *face);
    // Only replaced faces are noted, so that freezing them later leaves the others as they were.
    if (step == S_OK && substituted) substituted->push_back(face->GetTag());
    result = Together(result, step);
  }
  return result;
}

HRESULT Poly::SubstituteWithNonEditableGeometry(QORPolyBody& body, const SubstitutedFaces& substituted) {
  // Faces deleted since then are not found by their tag and are passed over.
  for (const unsigned tag : substituted)
    if (QORPolyCell* const face = body.FindCell(2, tag)) BodySurgery::Freeze(*face->CastToFace());
  return S_OK;
}

HRESULT Poly::CompactFace(QORPolyBody& body, QORPolyFace& face, std::vector<int>* formerVertices,
                          std::vector<int>* formerTriangles) {
  if (face.GetBody() != &body) return E_INVALIDARG;
  if (!face.GetMesh()) return E_FAIL;
  std::vector<int> vertices, triangles;
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(
      QORPolyMeshImpl::NewCompact(*face.GetMesh(), vertices, triangles));
  for (int triangle = mesh->GetMaxTriangleIndex(); triangle > 0; --triangle)
    if (triangles[triangle - 1] != triangle) mesh->SetParentTriangle(triangle, triangles[triangle - 1]);

  // A part lists only the vertices of its triangles, but a cell may lie on another one of the whole mesh.
  const zul::SharedPtr<QORIPolyMesh> former = face.GetMesh();
  std::vector<int> others;
  // Turns former vertex numbers into new ones. With vertices 4, 7 and 9, vertex 7 becomes 2; a
  // vertex 12 that is not listed gets the new vertex 4, and a second request for 12 finds it in
  // others. PositionIn needs ascending numbers, so vertices must not grow until this is done.
  BodySurgery::ReplaceSurface(face, *mesh, [&](int vertex) {
    if (const int now = PositionIn(vertices, vertex)) return now;
    const int known = static_cast<int>(std::find(others.begin(), others.end(), vertex) - others.begin());
    if (known == static_cast<int>(others.size())) {
      QORMathPoint position;
      former->GetVertexPosition(vertex, position);
      BodySurgery::NewVertex(*mesh, position);
      others.push_back(vertex);
    }
    return static_cast<int>(vertices.size()) + known + 1;
  });
  // The added vertices follow in the order in which they were made, so entry n - 1 still names the
  // former number of vertex n.
  vertices.insert(vertices.end(), others.begin(), others.end());
  if (formerVertices) *formerVertices = std::move(vertices);
  if (formerTriangles) *formerTriangles = std::move(triangles);
  return S_OK;
}
