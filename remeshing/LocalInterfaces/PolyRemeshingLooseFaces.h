#pragma once

#include <vector>

#include "PolyMap.h"
#include "QORPolyBody.h"
#include "QORPolyMeshImpl.h"

namespace Poly::Remeshing {

/// The mesh of one face, with the edges and vertices of the body as lists of its vertex numbers. It belongs
/// to no body, so it can be edited freely.
struct MeshWithBoundaries {
  /// The vertices under one use of an edge, from its start to its end. A closed curve has its first one again
  /// at the end.
  using Polyline = std::vector<int>;

  /// The same with a mesh of its own.
  MeshWithBoundaries Copy() const;
  /// Whether every bar of every polyline has exactly one triangle.
  bool HasPolylinesOnItsBorder() const;

  zul::SharedPtr<QORPolyMeshImpl> mesh;
  std::vector<Polyline> polylines;
  std::vector<int> points;  ///< the vertices under those of the body
};

/// Takes a body apart into one MeshWithBoundaries for each face, and makes a body with the same faces, edges
/// and vertices of them again when they have been edited.
class LooseFaces {
 public:
  using Faces = std::vector<MeshWithBoundaries>;
  /// One of the polylines or points of one of the faces; both count from 0.
  struct Use {
    int face, item;
    int number = 0;  ///< of an edge: the place of this use among those of the input
    bool operator==(const Use&) const = default;
  };

  /// A bar of the mesh of one face.
  struct Bar {
    int face, a, b;
  };

  /// Copies the meshes, with normals and texture coordinates and without unused vertices. Returns false when
  /// a face has no triangle mesh or an edge does not lie on the vertices of faces. The body has to outlive
  /// this object.
  ///
  /// Where an edge of two faces touches the inside of a third one, that one goes on without it.
  bool Read(const QORPolyBody& body, Faces& faces);

  /// The uses of each edge. All its polylines run the same way and are equally long.
  const std::vector<std::vector<Use>>& GetEdges() const { return _edges; }

  /// Whether the polylines of each edge are still equally long, and not empty.
  bool DoPolylinesMatch(const Faces& faces) const;
  /// Returns the bars that join the same two points of the body as another one, or a point to itself: the
  /// surface is pinched there. The polylines of each edge have to be equally long.
  std::vector<Bar> FindDoubleBars(const Faces& faces) const;
  /// Moves the inner points of each edge to their mean over its faces.
  void AveragePolylines(Faces& faces) const;
  /// Returns the body, which has no volumes, on these very meshes; null when the polylines of an edge differ
  /// in length. Each shared point first gets the position that it has in its first face. `origins` gets the
  /// face of the input for each new face.
  zul::SharedPtr<QORPolyBody> Build(Faces& faces, QORMapOfPtrToPtr* origins = nullptr) const;

 private:
  bool ReadEdges(Faces& faces, const std::vector<QORRawCollint>& numbers);
  void ReadVertices(Faces& faces, const std::vector<QORRawCollint>& numbers);
  std::vector<std::vector<int>> NameSharedPoints(const Faces& faces) const;
  void Weld(Faces& faces) const;

  const QORPolyBody* _body = nullptr;
  std::vector<std::vector<Use>> _edges, _vertices;
};

}  // namespace Poly::Remeshing
