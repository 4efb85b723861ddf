#pragma once

#include <atomic>
#include <vector>

#include "QORIPolyLayer.h"
#include "QORResult.h"

/// The layers of one object. Layers may be added and asked for from several threads. Most objects have none,
/// so an empty list is one pointer.
class QOR_EXPORT QORPolyLayerList {
 public:
  QORPolyLayerList() = default;
  QORPolyLayerList(const QORPolyLayerList&) = delete;
  QORPolyLayerList& operator=(const QORPolyLayerList&) = delete;
  ~QORPolyLayerList();

  /// 1 when that very layer is there already.
  HRESULT Add(QORIPolyLayer* layer);
  HRESULT Remove(const QORIPolyLayer* layer);
  /// Adds a copy of each layer that goes with copies.
  void AddCopies(const std::vector<zul::SharedPtr<QORIPolyLayer>>& layers);
  /// The newest of that class and name, or null.
  zul::SharedPtr<QORIPolyLayer> Find(const QORPolyClassId& id, const char* name = "") const;
  std::vector<zul::SharedPtr<QORIPolyLayer>> GetAll() const;
  /// Takes back a list that `GetAll` gave earlier, and gives the present one in exchange. Allocates nothing.
  void Restore(std::vector<zul::SharedPtr<QORIPolyLayer>>& earlier);

 private:
  struct Layers;
  std::atomic<Layers*> _layers{nullptr};  ///< made with the first layer
};
