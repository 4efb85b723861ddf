#include "QORPolyMeshTriangleMultiplicityLayer.h"

#include <utility>

using Layer = QORPolyMeshTriangleMultiplicityLayer;

zul::SharedPtr<Layer> Layer::New(QORIPolyMesh& mesh) {
  if (const auto old = Find(mesh)) mesh.RemoveLayer(old.get());
  const auto layer = zul::SharedPtr<Layer>::Attach(new Layer);
  mesh.AddLayer(layer.get());
  return layer;
}

zul::SharedPtr<Layer> Layer::Find(const QORIPolyMesh& mesh) {
  return zul::SharedPtr<Layer>(dynamic_cast<Layer*>(mesh.GetLayer(ClassId).get()));
}

HRESULT Layer::Get(int triangle, int& first, int& second) const {
  if (triangle < 1 || static_cast<std::size_t>(triangle) > _pairs.size()) return E_FAIL;
  first = _pairs[triangle - 1].first, second = _pairs[triangle - 1].second;
  return S_OK;
}

HRESULT Layer::Set(int triangle, int first, int second) {
  if (triangle < 1) return E_INVALIDARG;
  if (static_cast<std::size_t>(triangle) > _pairs.size()) _pairs.resize(triangle);
  _pairs[triangle - 1] = {first, second};
  return S_OK;
}

zul::SharedPtr<QORIPolyLayer> Layer::Clone() const {
  return zul::SharedPtr<QORIPolyLayer>::Attach(new Layer(*this));
}

void Layer::Compact(const QORRawCollint&, const QORRawCollint& triangles) {
  std::vector<Pair> pairs;
  for (int old = 1; old <= triangles.Size() && old <= static_cast<int>(_pairs.size()); ++old)
    if (const int now = triangles[old]) {
      pairs.resize(now);
      pairs[now - 1] = _pairs[old - 1];
    }
  _pairs = std::move(pairs);
}
