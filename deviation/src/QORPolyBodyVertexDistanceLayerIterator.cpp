/*
 * Walks the vertices of a body face by face, passing over faces without a mesh or vertices until
 * none is left.
 */
#include "QORPolyBodyVertexDistanceLayerIterator.h"

void QORPolyBodyVertexDistanceLayerIterator::Next() {
  if (End()) return;
  ++*_vertex;
  if (_vertex->End()) Enter(_face + 1);
}

void QORPolyBodyVertexDistanceLayerIterator::Enter(int face) {
  _vertex.Reset();
  for (_face = face; _face <= _body.GetNbFaces(); ++_face) {
    if (const QORIPolyMesh* const mesh = _body.GetFace(_face)->GetMesh()) _vertex = mesh->GetVertexIterator();
    if (!End()) return;
  }
}
