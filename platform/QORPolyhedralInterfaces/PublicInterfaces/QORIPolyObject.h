#pragma once

#include "QORPolyLayerList.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"
#include "QORSharedPtr.h"

class QORIPolyPoint;
class QORIPolyCurve;
class QORIPolySurface;

/// Geometry that a cell of a body lies on: a point, a curve or a surface, with its layers.
class QOR_EXPORT QORIPolyObject : public QORPolyRefCounted {
 public:
  /// The object itself, or null when it is of another kind; no reference is added.
  virtual QORIPolyPoint* CastToPolyPoint() { return nullptr; }
  virtual QORIPolyCurve* CastToPolyCurve() { return nullptr; }
  virtual QORIPolySurface* CastToPolySurface() { return nullptr; }

  /// Hangs a layer on the object, which counts it. Allowed on frozen meshes too.
  HRESULT AddLayer(QORIPolyLayer* layer) { return _layers.Add(layer); }
  HRESULT RemoveLayer(const QORIPolyLayer* layer) { return _layers.Remove(layer); }
  void AddCopies(const std::vector<zul::SharedPtr<QORIPolyLayer>>& layers) { _layers.AddCopies(layers); }
  /// The newest of that class and name, or null.
  virtual zul::SharedPtr<QORIPolyLayer> GetLayer(const QORPolyClassId& id, const char* name = "") const {
    return _layers.Find(id, name);
  }
  std::vector<zul::SharedPtr<QORIPolyLayer>> GetLayers() const { return _layers.GetAll(); }

 protected:
  void RestoreLayers(std::vector<zul::SharedPtr<QORIPolyLayer>>& earlier) { _layers.Restore(earlier); }

 private:
  QORPolyLayerList _layers;
};
