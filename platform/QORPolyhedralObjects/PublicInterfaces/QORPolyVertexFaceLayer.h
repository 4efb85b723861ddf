#pragma once

#include <cstdint>
#include <unordered_map>

#include "QORMathPoint2D.h"
#include "QORMathVector.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"

/// Values that a mesh vertex has as seen from each of the faces around it. Zero until one is set.
template <class Value>
class QORPolyVertexFaceLayer final : public QORPolyRefCounted {
 public:
  Value Get(int vertex, int face) const {
    const auto found = _values.find(Key(vertex, face));
    return found == _values.end() ? Value{} : found->second;
  }
  HRESULT Set(int vertex, int face, const Value& value) {
    if (vertex < 1) return E_INVALIDARG;
    _values[Key(vertex, face)] = value;
    return S_OK;
  }

 private:
  static std::uint64_t Key(int vertex, int face) {
    return static_cast<std::uint64_t>(vertex) << 32 | static_cast<std::uint32_t>(face);
  }
  std::unordered_map<std::uint64_t, Value> _values;
};
using QORPolyMeshVertexNNormalsLayer = QORPolyVertexFaceLayer<QORMathVector>;
using QORPolyMeshVertexNTexCoordsLayer = QORPolyVertexFaceLayer<QORMathPoint2D>;
using QORPolyMeshVertexNUVsLayer = QORPolyVertexFaceLayer<QORMathPoint2D>;
