#pragma once

#include "PolyMeshArrays.h"

/// Edits of an initialised decorated mesh that several builders share.
namespace Poly {

/// Lists the triangles whose entries in `corners` are those of an earlier one; `byFace`: of one in their
/// face.
std::vector<int> FindRepeatedTriangles(const QORPolyDecoMeshBars& decorated, const TriangleList& corners,
                                       bool byFace);
/// Removes the triangles that have one of the `points` twice, those that repeat another one of their face,
/// whichever corner they begin with, and the walls of a fold that lie back to back because `points` are
/// joined. A closed mesh stays closed.
HRESULT RemoveDegenerateTriangles(QORPolyDecoMeshBars& decorated, std::span<const int> points);

/// What the mesh's own layer holds for a vertex becomes its value for every face around it.
template <class Value>
void FillFaceValues(const QORPolyDecoMeshBars& decorated, const QORIPolyVertexLayer<Value>* own,
                    QORPolyVertexFaceLayer<Value>& byFace) {
  if (!own) return;
  const QORIPolyMesh& mesh = *decorated.GetPolyMesh();
  const QORPolySupportLayer& faces = *decorated.GetFacetSupportLayer();
  Value value;
  for (int triangle = 1, last = mesh.GetMaxTriangleIndex(), corners[3]; triangle <= last; ++triangle)
    if (SUCCEEDED(mesh.GetTriangle(triangle, corners)))
      for (const int vertex : corners)
        if (SUCCEEDED(own->Get(vertex, value))) byFace.Set(vertex, faces.Get(triangle), value);
}
/// The same for normals, texture coordinates and UV pairs.
void FillFaceValues(QORPolyDecoMeshBars& decorated);

/// Splits the line from `a` to `b` at `t`, and so each bar there; both halves have its support.
HRESULT SplitWithBars(QORPolyDecoMeshBars& decorated, int a, int b, double t, int& vertex);

}  // namespace Poly
