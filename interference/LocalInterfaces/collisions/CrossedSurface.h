#pragma once

#include <array>
#include <vector>

#include "PolyPointMap.h"
#include "QORPolyInterfDecoratedPolyBody.h"
#include "QORPolyInterferenceDecoratedMesh.h"

namespace Poly::Interferences {

/// How the edges of one triangle pass through another one.
struct EdgeCuts {
  enum Kind {
    None = 0,
    Crossing = 1,  ///< through it, or within its plane with the two triangles facing each other
    Alongside = 2  ///< within its plane, both facing the same way
  };
  int sides[3] = {};          ///< of the corners: +1 before the other's plane, -1 behind or on it
  Kind kinds[3] = {};         ///< of the edge from corner k to the next
  double parameters[3] = {};  ///< where on that edge, from 0 to 1
};

/// The surface of one of two colliding bodies: which of its triangles cross the other one, and which lie
/// behind it.
///
/// A vertex takes the side that the nearest crossing on one of its edges tells. From those that are inside,
/// the region is flooded. Vertices are told by position, so that the flood passes from face to face.
class CrossedSurface {
 public:
  using Triangle = QORPolyInterfDecoratedTriangle;
  enum Side { Inside = -1, Undecided = 0, Outside = 1 };
  struct Vertex {
    QORPolyInterferenceDecoratedMesh* mesh;  ///< one of those that have it
    int index;                               ///< there
    Side side = Undecided;
    double parameter = 2.0;  ///< of the nearest crossing so far
  };
  struct CutEdge {
    const Triangle* triangle;
    int edge;
  };

  /// Crossings whose parameters differ by less than the tolerance are equally near; outside then wins.
  void Start(QORPolyInterfDecoratedPolyBody& body, double parameterTolerance);
  void AddTriangle(const Triangle& triangle, const EdgeCuts& cuts);
  void BuildRegion();

  const Poly::Set<const Triangle*>& GetCrossingTriangles() const { return _crossing; }
  /// Those with a corner inside that do not cross.
  const Poly::Set<const Triangle*>& GetInnerTriangles() const { return _inner; }
  /// The corners of both kinds, by their positions in the world.
  const Poly::PointMap<Vertex>& GetVertices() const { return _vertices; }
  /// The position of a corner among these.
  unsigned FindVertex(const Triangle& triangle, int corner) const;
  /// The edges of the kind `Crossing`, once for each triangle that they belong to.
  const std::vector<CutEdge>& GetCutEdges() const { return _cutEdges; }

 private:
  unsigned AddVertex(const Triangle& triangle, int corner);
  void Decide(unsigned vertex, int side, double parameter);

  QORPolyInterfDecoratedPolyBody* _body = nullptr;
  double _tolerance = 0.0;
  Poly::Set<const Triangle*> _crossing, _inner;
  Poly::PointMap<Vertex> _vertices;
  std::vector<CutEdge> _cutEdges;
  Poly::Set<std::pair<const Triangle*, int>> _knownCutEdges;
};

}  // namespace Poly::Interferences
