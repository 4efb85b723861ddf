#pragma once

#include <vector>

#include "QORPolyEdge.h"
#include "QORPolyFacePlaces.h"
#include "QORPolyMeshImpl.h"

/// A bar of a mesh wherever else it lies: on an edge of a body, and from there in the meshes of all faces
/// beside that edge.
class SharedBar {
 public:
  struct InMesh {
    QORPolyMeshImpl* mesh;
    int a, b;
    int middle = 0;  ///< the vertex that splits it, once there is one
  };

  /// The places of all faces that lie on the mesh.
  static std::vector<const QORPolyFacePlaces*> GetPlaces(const QORIPolyMesh& mesh);

  /// False unless every one of these meshes is editable and has a triangle on the bar.
  bool Find(QORPolyMeshImpl& mesh, int a, int b);
  /// Puts the vertices in the middle into the lines of the edges and the places of the faces.
  void SplitEdges();

  std::vector<InMesh> bars;  ///< each once, the one that was asked for first

 private:
  /// By curve vertices; `to` follows `from`.
  struct OnEdge {
    QORPolyEdge* edge;
    int from, to;
    bool operator==(const OnEdge&) const = default;
  };

  InMesh* FindBar(const QORIPolySurface* mesh, int a, int b);
  bool Add(QORIPolySurface* surface, int a, int b);
  bool Add(const OnEdge& onEdge);

  std::vector<OnEdge> _edges;
};
