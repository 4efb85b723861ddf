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
  zul::SharedPtr<QORIPolyLayer> Extract(std::span<const int>, std::span<const int> triangles) const override {
    const zul::SharedPtr<QORPolyTriangleArrayLayer> copy = NewEmpty();
    Value value{};
    for (std::size_t i = 0; i < triangles.size(); ++i)
      if (SUCCEEDED(Get(triangles[i], value))) copy->Set(static_cast<int>(i) + 1, value);
    return copy;
  }

  /// Both halves get the value of the whole.
  void SplitTriangle(int triangle, int first, int second) override {
    Value value{};
    if (FAILED(Get(triangle, value))) return;
    Set(first, value);
    Set(second, value);
  }

  void Compact(const QORRawCollint&, const QORRawCollint& triangles) override {
    int count = 0;  // triangles keep their order
    for (int old = 1; old <= GetSize() && old <= triangles.Size(); ++old)
      if (triangles[old]) _values[count++] = _values[old - 1];
    _values.resize(count);
  }

 protected:
  /// A layer of the same class without values.
  virtual zul::SharedPtr<QORPolyTriangleArrayLayer> NewEmpty() const {
    return zul::MakeShared<QORPolyTriangleArrayLayer>(_id);
  }

 private:
  QORPolyClassId _id;
  std::vector<Value> _values;
};
