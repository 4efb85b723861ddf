#pragma once

#include <iterator>
#include <span>

#include "QORIPolyLayer.h"

/// Walk over the layers of a mesh, a curve or a body. Use it as a local object, or as a range:
///
///     for (QORIPolyLayer& layer : layers) use(layer);
///
/// It keeps no reference: the list that it is made from has to outlive it.
class QORIPolyLayerIterator {
 public:
  explicit QORIPolyLayerIterator(std::span<const zul::SharedPtr<QORIPolyLayer>> layers) : _layers(layers) {}

  void Begin() { _current = 0; }
  bool End() const { return _current >= _layers.size(); }
  QORIPolyLayer& operator*() const { return *_layers[_current]; }
  QORIPolyLayerIterator& operator++() {
    ++_current;
    return *this;
  }

  QORIPolyLayerIterator begin() const { return QORIPolyLayerIterator(_layers); }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return End(); }

 private:
  std::span<const zul::SharedPtr<QORIPolyLayer>> _layers;
  std::size_t _current = 0;
};
