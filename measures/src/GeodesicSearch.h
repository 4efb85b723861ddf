#pragma once

#include "GeodesicPath.h"
#include "GeodesicVertexHeap.h"

namespace Poly::Measures {

/// Finds a short way between two points by walking outwards from vertex to vertex.
///
/// It walks from the way's end until it has passed its start. The tables are kept from search to search, and
/// only what a search touched is cleared, so that short ways cost little on a large surface.
class GeodesicSearch {
 public:
  explicit GeodesicSearch(const GeodesicMeshGraph& graph)
      : _graph(graph), _heap(graph.GetNbVertices()), _reached(graph.GetNbVertices() + 1) {}

  /// Fills a way that has only its two ends, along the sides of the triangles. E_FAIL when no way leads
  /// there.
  HRESULT Dijkstra(GeodesicPath& path) { return Run(path, false); }
  /// Fills the way as well, but also across triangles, in straight lines where these can be laid out flat.
  HRESULT ImprovedFMM(GeodesicPath& path) { return Run(path, true); }

 private:
  /// How the wave came to a vertex.
  struct GeodesicGraphVertex {
    double distance = -1;      ///< to the way's end; below 0: not yet
    GeodesicPathElement next;  ///< the step towards the end; neither vertex nor side: straight there
    bool settled = false;      ///< the distance is final
  };

  HRESULT Run(GeodesicPath& path, bool acrossTriangles);
  void ResetMarching();
  /// Walks until all vertices of the way's start are settled.
  HRESULT March(const GeodesicPath& path, bool acrossTriangles);
  void Reach(int vertex, double distance, const GeodesicPathElement& next);
  /// Carries the wave across the sides between a vertex that has just been settled and its settled
  /// neighbours.
  void UpdateAroundVertex(int vertex);
  void UpdateThroughEdge(int side);
  /// Where the way's end lies when the triangles between it and a side are laid out flat with the side: y
  /// says how far on the far side. Exact until the way has to bend.
  GeodesicFlatPoint GetSource(int side) const;
  /// How far from the way's end a point of a triangle is straight across this side, and where the line
  /// crosses it. False when it passes beside.
  bool UnfoldAcrossEdge(int side, const QORMathPoint& point, double& distance, double& t) const;

  /// Returns the step with which the shortest way sets out.
  GeodesicPathElement EndEntry(const GeodesicPathPoint& start, bool acrossTriangles) const;
  void TraceBackImproved(GeodesicPath& path, GeodesicPathElement step) const;
  /// Chooses the triangle that a crossing leads into, and returns the step after it: none when the way's end
  /// lies there.
  GeodesicPathElement Cross(GeodesicPathElement& crossing, const GeodesicPathPoint& end) const;
  /// Returns the next crossing of a way that came into a triangle through this side, or the nearer end of the
  /// side if the way cannot be followed there.
  GeodesicPathElement GetNextCrossing(int side, double t) const;
  GeodesicPathElement GetNearerEnd(int side) const;
  bool AreEndsSettled(int side) const {
    return _reached[_graph.From(side)].settled && _reached[_graph.To(side)].settled;
  }

  const GeodesicMeshGraph& _graph;
  GeodesicVertexHeap _heap;
  std::vector<GeodesicGraphVertex> _reached;  ///< by vertex
  std::vector<int> _touched;                  ///< vertices reached by the current search
  const QORMathPoint* _target = nullptr;      ///< draws the wave towards it, may be null
};

}  // namespace Poly::Measures
