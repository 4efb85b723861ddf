/*
 * Keeps a pair of integers for each triangle in a mesh layer that is looked up by its class id
 * alone.
 */
#include "QORPolyMeshTriangleMultiplicityLayer.h"

using Layer = QORPolyMeshTriangleMultiplicityLayer;

zul::SharedPtr<Layer> Layer::New(QORIPolyMesh& mesh) {
  // The old layer goes first, so that a later Find meets the new one.
  if (const auto old = Find(mesh)) mesh.RemoveLayer(old.get());
  const auto layer = zul::SharedPtr<Layer>::Attach(new Layer);
  mesh.AddLayer(layer.get());
  return layer;
}

zul::SharedPtr<Layer> Layer::Find(const QORIPolyMesh& mesh) {
  return dynamic_cast<Layer*>(mesh.GetLayer(ClassId).get());
}

HRESULT Layer::Get(int triangle, int& first, int& second) const {
  QORPolyTriangleMultiplicity both;
  const HRESULT result = QORPolyTriangleArrayLayer::Get(triangle, both);
  // On failure both outputs keep the values the caller had in them.
  if (SUCCEEDED(result)) first = both.first, second = both.second;
  return result;
}

zul::SharedPtr<QORIPolyLayer> Layer::Clone() const {
  return zul::SharedPtr<QORIPolyLayer>::Attach(new Layer(*this));
}
