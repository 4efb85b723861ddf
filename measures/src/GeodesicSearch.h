#pragma once

#include "GeodesicPath.h"
#include "GeodesicVertexHeap.h"

/// Finds a first way between two points by walking outwards from vertex to vertex.
///
/// It walks from the way's end until it has passed its start. The tables are kept from search to search, and
/// only what a search touched is cleared, so that short ways cost little on a large surface.
class GeodesicSearch {
 public:
  explicit GeodesicSearch(const GeodesicMeshGraph& graph)
      : _graph(graph), _heap(graph.GetNbVertices()), _reached(graph.GetNbVertices() + 1) {}

  /// Along the sides of the triangles. Gives a few good ways that set out differently, the best one first;
  /// `path` tells from where to where. E_FAIL when no way leads there.
  HRESULT Dijkstra(const GeodesicPath& path, std::vector<GeodesicPath>& ways) {
    return Run(path, false, ways);
  }
  /// Also across triangles, in straight lines where they can be laid out flat.
  HRESULT ImprovedFMM(const GeodesicPath& path, std::vector<GeodesicPath>& ways) {
    return Run(path, true, ways);
  }

 private:
  /// How the wave came to a vertex.
  struct Reached {
    double distance = -1;      ///< to the way's end; below 0: not yet
    GeodesicPathElement next;  ///< the step towards the end; neither vertex nor side: straight there
    bool settled = false;      ///< the distance is final
  };

  HRESULT Run(const GeodesicPath& path, bool acrossTriangles, std::vector<GeodesicPath>& ways);
  /// Walks until all vertices of the way's start are settled.
  HRESULT March(const GeodesicPath& path, bool acrossTriangles);
  void Reach(int vertex, double distance, const GeodesicPathElement& next);
  void UpdateThroughEdge(int side);
  /// Where the way's end lies when the triangles between it and a side are laid out flat with the side: y
  /// says how far on the far side. Exact until the way has to bend.
  GeodesicFlatPoint GetSource(int side) const;
  /// How far from the way's end a point of a triangle is straight across this side, and where the line
  /// crosses it. False when it passes beside.
  bool UnfoldAcrossEdge(int side, const QORMathPoint& point, double& distance, double& t) const;

  /// The steps with which a good way can set out, that of the shortest way first.
  std::vector<GeodesicPathElement> GetFirstSteps(const GeodesicPathPoint& start, bool acrossTriangles) const;
  void TraceBack(GeodesicPath& path, GeodesicPathElement step) const;
  /// The step after a crossing, from the side where it came into the next triangle.
  GeodesicPathElement GetNextCrossing(int side, double t) const;
  GeodesicPathElement GetNearerEnd(int side) const;
  bool AreEndsSettled(int side) const {
    return _reached[_graph.From(side)].settled && _reached[_graph.To(side)].settled;
  }

  const GeodesicMeshGraph& _graph;
  GeodesicVertexHeap _heap;
  std::vector<Reached> _reached;          ///< by vertex
  std::vector<int> _touched;              ///< vertices reached by the current search
  const QORMathPoint* _target = nullptr;  ///< draws the wave towards it, may be null
};
