/*
 * Small helpers around the decimation graph: registering an observer, measuring the angle at a
 * bar, looking for texture coordinates at a node and reading the debug level.
 */
#include "PolyDecimateGraph.h"

#include "QORGetEnv.h"
#include "QORPolyComputeTriangleNormal.h"

namespace Poly::Decimate {

CellObserverScope::CellObserverScope(Graph& graph, Graph::CellObserver& observer) : _graph(graph) {
  graph.SetCellObserver(&observer);
}

// Compares the normals of the triangles on both sides of the bar; the angle is 0 where the surface
// is flat, and -1 stands for a missing triangle.
double GetDihedralAngle(const Graph& graph, int bar) {
  Graph::Triangle left, right;
  if (!graph.GetTriangle(graph.Node0(bar), bar, left) || !graph.GetTriangle(graph.Node1(bar), bar, right))
    return -1;
  const auto normalOf = [&](const Graph::Triangle& triangle) {
    const auto& [a, b, c] = triangle.nodes;
    return QORPolyComputeTriangleNormal(graph.GetPosition(a), graph.GetPosition(b), graph.GetPosition(c));
  };
  return normalOf(left).GetAngleTo(normalOf(right));
}

bool HasTexture(const Graph& graph, int node) {
  const DataVector* const textures = graph.GetSurfaceLayers().FindLayer(DataVector::TextureCoordinates);
  if (textures)
    for (const int bar : BarsAt(graph, node))
      for (int frame = 0; frame < graph.GetNbFrames(); ++frame)
        if (textures->Get(frame, graph.GetSurfaceVertex(node, bar))) return true;
  return false;
}

int GetDebugLevel() {
  // The environment is read once, at the first call.
  static const int level = QORGetEnvInteger("DebugQORPolyBodyDecimator");
  return level;
}

}  // namespace Poly::Decimate
