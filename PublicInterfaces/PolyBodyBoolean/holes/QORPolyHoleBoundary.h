#pragma once

#include <memory>
#include <vector>

#include "QORIPolyHoleBoundary.h"
#include "QORResult.h"

class QORIPolySurface;
class QORIPolySurfaceVertexLine;
class QORPolyBody;
class QORPolyEdge;
class QORPolyFace;

/// The boundary of a hole of a body: a closed chain of border edges, which are the edges beside one face
/// only. The meshes along it need vertex normals. A chain that does not close, or that cannot be read, gives
/// a boundary without nodes. The body has to outlive the boundary.
class QOR_EXPORT QORPolyHoleBoundary : public QORIPolyHoleBoundary {
 public:
  /// An edge of the chain. The last node of one edge is the first of the next.
  struct QOR_EXPORT orientedEdge {
    /// Runs the way in which the triangle at its first bar does.
    explicit orientedEdge(QORPolyEdge& edge);
    orientedEdge(QORPolyEdge& edge, bool forward);

    QORPolyEdge* edge;
    QORIPolySurfaceVertexLine* line = nullptr;  ///< the edge's curve on the face that carries it
    bool forward = true;                        ///< the chain runs from the edge's start to its end
    int nbVertices = 0;                         ///< of the line; the first counts again when it is closed
  };

  /// The hole at the first border edge of the body.
  explicit QORPolyHoleBoundary(QORPolyBody& body);
  /// The hole at this edge.
  QORPolyHoleBoundary(QORPolyBody& body, QORPolyEdge& edge);
  /// A loop that the caller describes with `SetPosition` and `SetNormal`. It has no edges, and lists of
  /// adjacent triangles (empty ones) only if asked.
  QORPolyHoleBoundary(QORPolyBody& body, int nbNodes, bool withAdjacency);

  /// Appends the boundaries of all holes. Without `withLongest`, the longest of two or more is taken for the
  /// outer border of the surface and left out.
  static void GetBoundaries(QORPolyBody& body, std::vector<std::unique_ptr<QORPolyHoleBoundary>>& boundaries,
                            bool withLongest);

  void SetPosition(int node, const QORMathPoint& position) { _positions[node] = position; }
  void SetNormal(int node, const QORMathVector& normal) { _normals[node] = normal; }

  /// Joins a face of the body, made on the mesh into which the hole was filled, to the vertices and edges of
  /// the chain. E_FAIL, with nothing changed, while a node has no mesh index. The first edit that the body
  /// refuses ends the call; the earlier ones stay.
  HRESULT TopologicalLink(QORPolyFace& face, QORIPolySurface& surface) const;

 private:
  QORPolyHoleBoundary(QORPolyBody& body, std::vector<orientedEdge> edges);

  bool IsWellOriented(int edge) const { return _edges[edge].forward; }
  /// Returns the node under vertex `j`, from 0, of the line of an edge whose first node is `first`.
  int GetNode(int edge, int first, int j) const;
  HRESULT ReadTopoCycle();
  HRESULT ComputeInformations();

  std::vector<orientedEdge> _edges;
  QORPolyBody* _body;
};
