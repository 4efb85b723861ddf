#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyBodyBarGraph;

/// Checks a body bar graph. Each check adds to a mask of errors, and answers S_OK when it has found none and
/// S_FALSE otherwise.
class QOR_EXPORT QORPolyBodyBarGraphChecker {
 public:
  enum Error : unsigned {
    BoundaryBar = 1,      ///< a bar without faces is no edge bar
    EdgeBar = 2,          ///< a bar between two faces is no edge bar
    LoopAdjacencies = 4,  ///< the sides of a loop have different faces
    OpenLoop = 8,         ///< a side has a face, but no bar before it
    MissingFace = 16,     ///< a side has a bar before it, but no face
    BadSurfaceVertex = 32,
    ShouldBeVertexNode = 64,
    ShouldBeEdgeNode = 128
  };
  /// Loops of two bars, of three, and of more.
  struct Loops {
    int degenerate = 0, triangular = 0, longer = 0;
  };

  static HRESULT CheckBarGraph(const QORPolyBodyBarGraph& graph, Loops& loops, unsigned& mask);
  /// Looks at the sides and loops around one node, and at its type.
  static HRESULT CheckNodeAdjacencies(const QORPolyBodyBarGraph& graph, int node, Loops& loops,
                                      unsigned& mask);
  static HRESULT CheckAdjacentFaceSurfaceVertex(const QORPolyBodyBarGraph& graph, int node, unsigned& mask);
  /// Mends the types of nodes and bars. S_OK when the graph is sound then, and made of triangles.
  static HRESULT CheckAndFixBarGraph(QORPolyBodyBarGraph& graph);
};
