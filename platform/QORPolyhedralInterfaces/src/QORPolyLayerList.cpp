#include "QORPolyLayerList.h"

#include <algorithm>
#include <string_view>

HRESULT QORPolyLayerList::Add(QORIPolyLayer* layer) {
  if (!layer) return E_INVALIDARG;
  const std::scoped_lock lock(_mutex);
  for (const auto& held : _layers)
    if (held == layer) return S_FALSE;
  _layers.emplace_back(layer);
  return S_OK;
}

HRESULT QORPolyLayerList::Remove(const QORIPolyLayer* layer) {
  zul::SharedPtr<QORIPolyLayer> removed;  // goes after the lock: its end may ask for layers
  const std::scoped_lock lock(_mutex);
  const auto found =
      std::find_if(_layers.begin(), _layers.end(), [&](const auto& held) { return held == layer; });
  if (found == _layers.end()) return S_FALSE;
  removed = *found;
  _layers.erase(found);
  return S_OK;
}

zul::SharedPtr<QORIPolyLayer> QORPolyLayerList::Find(const QORPolyClassId& id, const char* name) const {
  const std::scoped_lock lock(_mutex);
  for (auto layer = _layers.rbegin(); layer != _layers.rend(); ++layer)
    if ((*layer)->GetClassId() == id && std::string_view((*layer)->GetIdentifier()) == name) return *layer;
  return nullptr;
}

std::vector<zul::SharedPtr<QORIPolyLayer>> QORPolyLayerList::GetAll() const {
  const std::scoped_lock lock(_mutex);
  return _layers;
}
