#pragma once

#include <optional>
#include <vector>

#include "CrossedSurface.h"
#include "QORBVHTree.h"
#include "QORPolyMathGeoDistanceUtil.h"

/// The vertices, cut edges and triangles of the region of one colliding body, from which contact points are
/// made.
class QORPolyCollisionContactData {
 public:
  struct Vertex {
    enum State { Inside, Outside, Undecided };
    QORMathPoint position;
    QORMathVector normal;  ///< of length 1; only where each vertex gets a direction of its own
    State state;
    int face;
    int otherFace = 0;    ///< through which it leaves the other body
    double depth = -1.0;  ///< negative while unknown
  };
  struct Edge {
    unsigned ends[2];
    QORMathVector way;     ///< from the first end to the second
    QORMathVector normal;  ///< across it, between its faces, of length 1
    double threshold;      ///< a direction belongs to the edge when its cosine to the normal is above this
    bool isBlended = false;
  };
  struct Triangle {
    QORPolyMathGeoDistanceUtil::TriangleData shape;
    int face;
  };
  /// Where a vertex of the other body leaves this one.
  struct Exit {
    const Triangle* triangle;
    QORMathPoint point;
    double distance;
  };

  /// `isFirst` decides how faces are numbered.
  QORPolyCollisionContactData(const Poly::Interferences::CrossedSurface& surface, bool isFirst,
                              bool withNormals);

  /// The nearest hit of a ray from a point behind the triangle, both within the tolerance.
  std::optional<Exit> CastRay(const QORMathPoint& point, const QORMathVector& direction,
                              double tolerance) const;
  /// The nearest point on a triangle that the vertex lies behind, within the tolerance, and that faces it.
  std::optional<Exit> FindNearest(const Vertex& vertex, double tolerance) const;

  std::vector<Vertex> vertices;
  std::vector<Edge> edges;

 private:
  void AddEdges(const Poly::Interferences::CrossedSurface& surface);
  void FindNearest(const QORBVHNodeConst& node, const Vertex& vertex, double tolerance,
                   std::optional<Exit>& best) const;

  std::vector<Triangle> _triangles;
  zul::SharedPtr<QORBVHTree> _tree;  ///< over these
};
