#pragma once

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"

/// Walk over the vertices of all faces of a body, face by face. A vertex that several faces share is met once
/// in each. The body must stay alive.
class QOR_EXPORT QORPolyBodyVertexDistanceLayerIterator {
 public:
  explicit QORPolyBodyVertexDistanceLayerIterator(const QORPolyBody& body) : _body(body) { Begin(); }
  QORPolyBodyVertexDistanceLayerIterator(const QORPolyBodyVertexDistanceLayerIterator&) = delete;
  QORPolyBodyVertexDistanceLayerIterator& operator=(const QORPolyBodyVertexDistanceLayerIterator&) = delete;

  void Begin() { Enter(1); }
  void Next();
  bool End() const { return !_vertex || _vertex->End(); }
  /// The position of the face in the body, and the vertex in its mesh; at the end the vertex is left as it
  /// was.
  void Get(int& face, int& vertex) const {
    face = _face;
    if (!End()) vertex = _vertex->Get();
  }

 private:
  /// Goes to the first vertex of that face, or of the next one that has any.
  void Enter(int face);

  const QORPolyBody& _body;
  int _face = 1;
  zul::SharedPtr<QORPolySurfaceVertexIterator> _vertex;
};
