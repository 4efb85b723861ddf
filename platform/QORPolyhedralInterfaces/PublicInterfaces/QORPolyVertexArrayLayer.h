/*
 * Keeps one value per vertex number in a flat array, vertex n at index n - 1. Writing grows the
 * array on demand, and reading past its end gives a zero value. The layer follows its mesh or
 * curve through cut bars, renumbering and partial copies, so callers need not move values
 * themselves. The constants at the end are the class ids by which such layers are found on their
 * object.
 */
#pragma once

#include <string>
#include <vector>

#include "PolyGrowTo.h"
#include "QORIPolyVertexLayer.h"

/// One value for each vertex, in an array that grows when values are written. Vertices without a value of
/// their own have the zero value.
template <class Value>
class QORPolyVertexArrayLayer : public QORIPolyVertexLayer<Value> {
 public:
  explicit QORPolyVertexArrayLayer(const QORPolyClassId& id, std::string name = {})
      : _id(id), _name(std::move(name)) {}

  QORPolyClassId GetClassId() const override { return _id; }
  const char* GetIdentifier() const override { return _name.c_str(); }
  HRESULT Get(int vertex, Value& value) const override {
    if (vertex < 1) return E_FAIL;
    // A vertex past the end still succeeds, so a layer that was never written reads as zero for
    // every number from 1 up.
    value = static_cast<std::size_t>(vertex) <= _values.size() ? _values[vertex - 1] : Value{};
    return S_OK;
  }
  HRESULT Set(int vertex, const Value& value) override {
    if (const HRESULT result = Poly::GrowTo(_values, vertex); FAILED(result)) return result;
    _values[vertex - 1] = value;
    return S_OK;
  }
  void Reserve(int nbVertices) { _values.reserve(nbVertices); }

  zul::SharedPtr<QORIPolyLayer> Clone() const override {
    return zul::SharedPtr<QORIPolyLayer>::Attach(new QORPolyVertexArrayLayer(*this));
  }
  zul::SharedPtr<QORIPolyLayer> Extract(std::span<const int> vertices, std::span<const int>) const override {
    const auto copy = zul::MakeShared<QORPolyVertexArrayLayer>(_id, _name);
    copy->_values.resize(vertices.size());
    // Entry i names the old vertex that becomes vertex i + 1. For an entry of 0, `Get` fails and
    // the zero value from the resize stays.
    for (std::size_t i = 0; i < vertices.size(); ++i) Get(vertices[i], copy->_values[i]);
    return copy;
  }

  /// The mean of both ends; directions keep the length 1.
  void SplitBar(int a, int b, int vertex) override {
    Value atA{}, atB{};
    Get(a, atA), Get(b, atB);
    // The plain mean of (1, 0, 0) and (0, 1, 0) would have length 0.71, hence the normalised sum.
    if constexpr (std::is_same_v<Value, QORMathVector>)
      Set(vertex, (atA + atB).Normalized());
    else if constexpr (std::is_same_v<Value, QORMathPoint2D>)
      Set(vertex, {(atA.x + atB.x) * 0.5, (atA.y + atB.y) * 0.5});
    else
      Set(vertex, atA * 0.5 + atB * 0.5);
  }
  void Compact(const QORRawCollint& vertices, const QORRawCollint&) override {
    std::vector<Value> values;
    for (int old = 1; old <= vertices.Size() && old <= static_cast<int>(_values.size()); ++old)
      if (const int now = vertices[old]) {
        // Values a, b, c with the map 1, 0, 2 become a, c. New numbers have to rise with the old
        // ones, as a resize to a smaller number would cut off values already moved.
        values.resize(now);
        values[now - 1] = _values[old - 1];
      }
    _values = std::move(values);
  }

 private:
  QORPolyClassId _id;
  std::string _name;
  std::vector<Value> _values;
};

/// Classes of the usual layers.
namespace Poly::LayerClass {
inline constexpr QORPolyClassId VertexNormal{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0001"};
inline constexpr QORPolyClassId VertexTextureCoord{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0002"};
inline constexpr QORPolyClassId VertexUV{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0003"};
inline constexpr QORPolyClassId VertexDoubles{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0004"};
inline constexpr QORPolyClassId CurveVertexTangent{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0021"};
inline constexpr QORPolyClassId CurveVertexW{"5B0C1A52-7E0F-4C5A-9A51-2A0B6D1E0022"};
}  // namespace Poly::LayerClass

namespace Poly {
/// Texture coordinates under this name are a mesh's own, like those without a name.
inline constexpr char DefaultTextureCoordSet[] = "DEFAULT_TC_SET";
}  // namespace Poly
