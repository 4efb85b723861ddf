#pragma once

#include <vector>

#include "QORPolyEdge.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySurfaceVertexLine.h"

namespace Poly::Bodies {

/// A bar of a mesh wherever else it lies: on an edge of a body, and from there in the meshes of all faces
/// beside that edge. Its ends are called a and b in all of them alike.
class SharedBar {
 public:
  struct InMesh {
    QORPolyMeshImpl* mesh;
    int a, b;
    int middle = 0;  ///< the vertex that splits it, once there is one
  };
  /// By curve vertices.
  struct OnEdge {
    QORPolyEdge* edge;
    int a, b;
  };
  struct OnLine {
    zul::SharedPtr<QORPolySurfaceVertexLine> line;
    int a, b;
    int middle = 0;
  };

  /// False unless every one of the meshes is editable.
  bool Find(QORPolyMeshImpl& mesh, int a, int b);
  /// The same from two neighbouring vertices of an edge's lines.
  bool Find(QORPolyEdge& edge, int a, int b);
  /// Whether every mesh has a triangle on the bar.
  bool HasTriangles() const;

  /// Puts a new vertex into the bar everywhere and tells the observers. Unless `cutsTriangles` is set the
  /// triangles stay as they are.
  HRESULT Split(const QORMathPoint& position, bool cutsTriangles);

  // Each once, the one that was asked for first.
  std::vector<InMesh> bars;
  std::vector<OnEdge> edges;
  std::vector<OnLine> lines;

 private:
  InMesh* FindBar(const QORIPolySurface* mesh, int a, int b);
  bool Add(QORIPolySurface* surface, int a, int b);
  bool Add(const OnEdge& onEdge);
  /// Goes on from the meshes to their edges, and from there to further meshes.
  bool Complete();
  void SplitLine(OnLine& on);
};

}  // namespace Poly::Bodies
