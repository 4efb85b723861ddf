/*
 * Adds the pieces of a divided triangle to the mesh of its face and hands the parent's data on to
 * them. GetVertices turns tips into the vertex indices that AddChild takes. For a piece already in
 * the mesh, FindTriangle gives the triangle and AdoptChild merges the parent's data into it.
 */
#include "PolyOverlayChildWriter.h"

#include <algorithm>
#include <array>

#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTip.h"

namespace PolyOverlay {

ChildWriter::ChildWriter(QORPolyOverlayFace* face, int parent)
    : _face(face),
      _mesh(face->RebuildEditableMesh()),
      _parent(parent),
      _jumps(GetTriangleJumps(face, parent)) {}

HRESULT ChildWriter::AddChild(const std::array<int, 3>& vertices, int& child) {
  if (!_mesh) return E_FAIL;
  if (const HRESULT code = _mesh->AddTriangle(vertices[0], vertices[1], vertices[2], child); FAILED(code))
    return code;
  // The child gets the parent's own entry, not the parent: if 7 is divided and its entry is 3, the
  // child's is 3 too.
  _mesh->SetParentTriangle(child, _mesh->GetParentTriangle(_parent));
  if (IsTriangleForced(_face, _parent)) SetTriangleForced(_face, child);
  if (_face->lists && _face->lists->HasList(_parent)) _face->lists->CopyList(child, _parent);
  return SetTriangleJumps(_face, child, _jumps);
}

HRESULT ChildWriter::AdoptChild(int child) { return MergeTriangleData(_face, child, _parent, 1); }

// The vertices match in any rotation but not mirrored: {4, 9, 6} starts at 9 and needs 6, then 4.
// Gives 0 when there is no such triangle.
int ChildWriter::FindTriangle(const std::array<int, 3>& vertices) const {
  // The newest vertex has the fewest triangles.
  const auto newest = std::max_element(vertices.begin(), vertices.end()) - vertices.begin();
  for (const OrientedTriangle& around : TipTriangleIterator(_face, vertices[newest]))
    if (around.vertex[1] == vertices[(newest + 1) % 3] && around.vertex[2] == vertices[(newest + 2) % 3])
      return around.triangle;
  return 0;
}

HRESULT ChildWriter::GetVertices(const std::array<const QORPolyOverlayTip*, 3>& piece,
                                 std::array<int, 3>& vertices) const {
  for (int i = 0; i < 3; ++i) {
    // Index 0 stands for no vertex, so one null or implicit tip fails the whole piece.
    vertices[i] = piece[i] && !piece[i]->IsImplicit() ? _face->GetVertexIndexOfElement(piece[i]) : 0;
    if (!vertices[i]) return E_FAIL;
  }
  return S_OK;
}

}  // namespace PolyOverlay
