#pragma once

#include "QORPolyBarGraphObserver.h"
#include "QORPolyBodyBarGraph.h"

/// Short names and small tools for all that works on a body bar graph.
namespace Poly::Decimate {

using Graph = QORPolyBodyBarGraph;
using DataVector = QORPolyBodyBarGraphDataVector;
using Nodes = QORPolyBarGraphNodeIterator;
using Bars = QORPolyBarGraphBarIterator;
using BarsAt = QORPolyBarGraphNodeBarIterator;

/// Holds a cell observer in the slot of a graph while it lives.
class CellObserverScope {
 public:
  CellObserverScope(Graph& graph, Graph::CellObserver& observer);
  ~CellObserverScope() { _graph.SetCellObserver(nullptr); }
  CellObserverScope(const CellObserverScope&) = delete;
  CellObserverScope& operator=(const CellObserverScope&) = delete;

 private:
  Graph& _graph;
};

/// Returns the angle in radians between the normals of the two triangles on a bar; -1 unless it has both.
double GetDihedralAngle(const Graph& graph, int bar);

/// Returns true if some of the surface at the node has texture coordinates.
bool HasTexture(const Graph& graph, int node);

/// The level of the traces that the environment asks for; 0 for none.
int GetDebugLevel();

}  // namespace Poly::Decimate
