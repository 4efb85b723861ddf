/*
 * Keeps shared layers in the order of their arrival, for several threads at once. The mutex and
 * the vector are made by the first Add, and the other methods take a null pointer for an empty
 * list. GetAll hands out a copy that can be walked without the lock, and Restore can put such a
 * copy back.
 */
#include "QORPolyLayerList.h"

#include <algorithm>
#include <string_view>

#include "QORMutex.h"

struct QORPolyLayerList::Layers {
  QORMutex mutex;
  std::vector<zul::SharedPtr<QORIPolyLayer>> all;
};

// Takes no lock, so no other thread may still be using the list.
QORPolyLayerList::~QORPolyLayerList() { delete _layers.load(); }

HRESULT QORPolyLayerList::Add(QORIPolyLayer* layer) {
  if (!layer) return E_INVALIDARG;
  if (!_layers.load()) {
    Layers *made = new Layers, *none = nullptr;
    if (!_layers.compare_exchange_strong(none, made)) delete made;  // another thread was quicker
  }
  Layers& layers = *_layers.load();
  const std::scoped_lock lock(layers.mutex);
  // Search and append share one lock, so two threads cannot both append the same layer.
  if (std::find(layers.all.begin(), layers.all.end(), layer) != layers.all.end()) return S_FALSE;
  layers.all.emplace_back(layer);
  return S_OK;
}

HRESULT QORPolyLayerList::Remove(const QORIPolyLayer* layer) {
  Layers* const layers = _layers.load();
  if (!layers) return S_FALSE;
  zul::SharedPtr<QORIPolyLayer> removed;  // goes after the lock: its end may ask for layers
  const std::scoped_lock lock(layers->mutex);
  const auto found = std::find(layers->all.begin(), layers->all.end(), layer);
  if (found == layers->all.end()) return S_FALSE;
  removed = *found;
  layers->all.erase(found);
  return S_OK;
}

void QORPolyLayerList::AddCopies(const std::vector<zul::SharedPtr<QORIPolyLayer>>& layers) {
  // Each Add locks for itself, so other threads may see only some of the copies. A null clone is
  // left out.
  for (const auto& layer : layers)
    if (const auto copy = layer->Clone()) Add(copy.get());
}

zul::SharedPtr<QORIPolyLayer> QORPolyLayerList::Find(const QORPolyClassId& id, const char* name) const {
  Layers* const layers = _layers.load();
  if (!layers || !name) return nullptr;
  const std::scoped_lock lock(layers->mutex);
  // Goes from the back, so the layer added last wins among equals.
  for (auto layer = layers->all.rbegin(); layer != layers->all.rend(); ++layer)
    if ((*layer)->GetClassId() == id && std::string_view((*layer)->GetIdentifier()) == name) return *layer;
  return nullptr;
}

std::vector<zul::SharedPtr<QORIPolyLayer>> QORPolyLayerList::GetAll() const {
  Layers* const layers = _layers.load();
  if (!layers) return {};
  const std::scoped_lock lock(layers->mutex);
  return layers->all;
}

void QORPolyLayerList::Restore(std::vector<zul::SharedPtr<QORIPolyLayer>>& earlier) {
  Layers* const layers = _layers.load();
  if (!layers) return;  // it never had any
  const std::scoped_lock lock(layers->mutex);
  // The replaced layers move to the caller's vector, so none is released under the lock.
  layers->all.swap(earlier);
}
