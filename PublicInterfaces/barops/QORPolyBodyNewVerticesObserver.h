#pragma once

#include <vector>

#include "QORPolyRefCounted.h"
#include "QORSharedPtr.h"

class QORPolyBody;

/// Knows, for each face and edge of a body, the vertices that were there when it was made and those that are
/// added while it is active. Vertices that are removed are forgotten. Switched off at once, it tells the
/// vertices that the body had from those that an operator makes.
class QOR_EXPORT QORPolyBodyNewVerticesObserver : public virtual QORPolyRefCounted {
 public:
  /// It starts active. The flag makes no difference.
  explicit QORPolyBodyNewVerticesObserver(const QORPolyBody& body, bool flag = false);
  ~QORPolyBodyNewVerticesObserver() override;
  QORPolyBodyNewVerticesObserver(const QORPolyBodyNewVerticesObserver&) = delete;
  QORPolyBodyNewVerticesObserver& operator=(const QORPolyBodyNewVerticesObserver&) = delete;

  void Activate() { _isActive = true; }
  void Desactivate() { _isActive = false; }

  /// Whether it knows the vertex. Faces and edges go by the position, from 1, that they had when it was made.
  bool IsNewFaceVertex(int face, int vertex) const;
  bool IsNewEdgeVertex(int edge, int vertex) const;

 private:
  class FaceObserver;
  class EdgeObserver;

  void InitStructure(const QORPolyBody& body);

  std::vector<zul::SharedPtr<FaceObserver>> _faces;
  std::vector<zul::SharedPtr<EdgeObserver>> _edges;
  bool _isActive = true;
};
