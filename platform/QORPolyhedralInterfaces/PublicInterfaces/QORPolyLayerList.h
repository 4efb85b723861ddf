#pragma once

#include <mutex>
#include <vector>

#include "QORIPolyLayer.h"
#include "QORResult.h"

/// The layers of one object. Layers may be added and asked for from several threads.
class QOR_EXPORT QORPolyLayerList {
 public:
  /// 1 when that very layer is there already.
  HRESULT Add(QORIPolyLayer* layer);
  HRESULT Remove(const QORIPolyLayer* layer);
  /// The newest of that class and name, or null.
  zul::SharedPtr<QORIPolyLayer> Find(const QORPolyClassId& id, const char* name = "") const;
  std::vector<zul::SharedPtr<QORIPolyLayer>> GetAll() const;

 private:
  mutable std::mutex _mutex;
  std::vector<zul::SharedPtr<QORIPolyLayer>> _layers;
};
