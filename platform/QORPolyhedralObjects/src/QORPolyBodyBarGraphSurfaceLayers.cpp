/*
 * Holds for one face the surface vertex of each node, and layers of vectors told apart by type,
 * name and frame. Vertex v has its value at index v - 1, and the highest vertex set so far gives
 * the length shared by all layers.
 */
#include "QORPolyBodyBarGraphSurfaceLayers.h"

using SurfaceLayers = QORPolyBodyBarGraphSurfaceLayers;

int SurfaceLayers::GetSurfaceVertex(int node) const {
  const auto found = _vertexOfNode.find(node);
  return found == _vertexOfNode.end() ? 0 : found->second;
}

void SurfaceLayers::SetSurfaceVertex(int node, int vertex) {
  _vertexOfNode[node] = vertex;
  if (vertex <= _nbVertices) return;
  _nbVertices = vertex;
  for (const auto& layer : _layers) layer->values.resize(_nbVertices);
}

HRESULT SurfaceLayers::AddVertexDataCoordLayer(int type, const std::string& name, int frame) {
  for (const auto& layer : _layers)
    if (layer->type == type && layer->name == name && layer->frame == frame) return S_FALSE;
  _layers.emplace_back(new DataVector{type, name, frame, std::vector<QORMathVector>(_nbVertices)});
  return S_OK;
}

SurfaceLayers::DataVector* SurfaceLayers::FindLayer(int type, const std::string& name, int frame) {
  // An empty name fits any layer of this type and frame; the one added first wins.
  for (const auto& layer : _layers)
    if (layer->type == type && layer->frame == frame && (name.empty() || layer->name == name))
      return layer.get();
  return nullptr;
}
