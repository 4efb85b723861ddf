#pragma once

#include <mutex>
#include <vector>

#include "QORIPolyLayer.h"
#include "QORResult.h"

/// The layers of one object. Layers may be added and asked for from several threads.
class QOR_EXPORT QORPolyLayerList {
 public:
  /// Replaces a layer of the same class and name.
  HRESULT Add(QORIPolyLayer* layer);
  HRESULT Remove(const QORIPolyLayer* layer);
  /// Null when there is none.
  zul::SharedPtr<QORIPolyLayer> Find(const QORPolyClassId& id, const char* name = "") const;
  std::vector<zul::SharedPtr<QORIPolyLayer>> GetAll() const;

 private:
  mutable std::mutex _mutex;
  std::vector<zul::SharedPtr<QORIPolyLayer>> _layers;
};
