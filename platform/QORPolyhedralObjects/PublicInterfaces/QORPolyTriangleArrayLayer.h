#pragma once

#include <vector>

#include "PolyGrowTo.h"
#include "QORIPolyLayer.h"
#include "QORResult.h"

/// One value for each triangle, in an array that grows when values are written.
template <class Value>
class QORPolyTriangleArrayLayer : public QORIPolyLayer {
 public:
  explicit QORPolyTriangleArrayLayer(const QORPolyClassId& id) : _id(id) {}

  QORPolyClassId GetClassId() const override { return _id; }
  /// E_FAIL for a triangle beyond the highest one written; those below it start with the zero value.
  HRESULT Get(int triangle, Value& value) const {
    if (triangle < 1 || triangle > GetSize()) return E_FAIL;
    value = _values[triangle - 1];
    return S_OK;
  }
  HRESULT Set(int triangle, const Value& value) {
    if (const HRESULT result = Poly::GrowTo(_values, triangle); FAILED(result)) return result;
    _values[triangle - 1] = value;
    return S_OK;
  }
  int GetSize() const { return static_cast<int>(_values.size()); }

  zul::SharedPtr<QORIPolyLayer> Clone() const override {
    return zul::SharedPtr<QORIPolyLayer>::Attach(new QORPolyTriangleArrayLayer(*this));
  }
  void Compact(const QORRawCollint&, const QORRawCollint& triangles) override {
    int count = 0;  // triangles keep their order
    for (int old = 1; old <= GetSize() && old <= triangles.Size(); ++old)
      if (triangles[old]) _values[count++] = _values[old - 1];
    _values.resize(count);
  }

 private:
  QORPolyClassId _id;
  std::vector<Value> _values;
};
