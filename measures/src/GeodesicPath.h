#pragma once

#include "GeodesicMeshGraph.h"

/// One step of a way: onto a vertex, or across a side from its triangle to a neighbour.
struct GeodesicPathElement {
  int vertex = 0;  ///< 0: a crossing
  int side = -1;
  int entered = -1;  ///< the neighbour's side on the same bar
  double t = 0;      ///< where the side is crossed: 0 where it starts, 1 where it ends
};

/// A way over the triangles of a graph. What follows each other on it lies on a common triangle.
class GeodesicPath {
 public:
  GeodesicPath(const GeodesicMeshGraph& graph, const GeodesicPathPoint& start, const GeodesicPathPoint& end)
      : graph(graph), start(start), end(end) {}

  /// Adds a step and drops what becomes a detour by it: sides crossed there and back, and those that touch
  /// the vertex before or after them.
  void Append(const GeodesicPathElement& element);
  /// Does the same for the way's end, after the last step.
  void Close();
  /// Puts crossings on the end of their side when they are no farther from it than this.
  void ReplaceEdgesExtremitiesByVertices(double snappingLength);
  /// Turns the way round, so that it leads from its end to its start.
  void Reverse();

  /// All points on the way: its start, one for each element, its end.
  int GetNbPoints() const { return static_cast<int>(elements.size()) + 2; }
  GeodesicPathPoint GetPoint(int index) const;
  GeodesicPathPoint GetPoint(const GeodesicPathElement& element) const;
  /// Returns the triangle that holds the point at this index and the next one, or -1. Where the way runs
  /// along a side, it is that of the first face, whichever way the path leads.
  int GetCommonTriangle(int index) const;

  const GeodesicMeshGraph& graph;
  GeodesicPathPoint start, end;
  std::vector<GeodesicPathElement> elements;
};
