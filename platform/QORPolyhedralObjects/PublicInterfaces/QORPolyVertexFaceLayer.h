#pragma once

#include <vector>

#include "PolyMap.h"
#include "QORMathPoint2D.h"
#include "QORMathVector.h"

/// A value for each vertex of a mesh as seen from each face around it. Faces are known by numbers from 0 on.
template <class Value>
class QORPolyVertexFaceLayer {
 public:
  HRESULT Set(int vertex, int face, const Value& value) {
    if (vertex < 1 || face < 0) return E_INVALIDARG;
    if (static_cast<std::size_t>(vertex) > _first.size()) _first.resize(vertex);
    Entry& first = _first[vertex - 1];
    if (first.face != None && first.face != face) return _others.Update({vertex, face}, value);
    first = {face, value};
    return S_OK;
  }
  /// Null when none was set.
  const Value* Find(int vertex, int face) const {
    if (static_cast<std::size_t>(vertex) - 1 >= _first.size() || face < 0) return nullptr;
    const Entry& first = _first[vertex - 1];
    return first.face == face ? &first.value : _others.Find({vertex, face});
  }
  /// Zero when none was set.
  Value Get(int vertex, int face) const {
    const Value* const value = Find(vertex, face);
    return value ? *value : Value{};
  }
  bool IsEmpty() const { return _first.empty(); }

 private:
  static constexpr int None = -1;
  struct Entry {
    int face = None;
    Value value;
  };
  std::vector<Entry> _first;                      ///< vertex v at v-1: most have one face only
  Poly::Map<std::pair<int, int>, Value> _others;  ///< by vertex and face
};

using QORPolyMeshVertexNNormalsLayer = QORPolyVertexFaceLayer<QORMathVector>;
using QORPolyMeshVertexNTexCoordsLayer = QORPolyVertexFaceLayer<QORMathPoint2D>;
using QORPolyMeshVertexNUVsLayer = QORPolyVertexFaceLayer<QORMathPoint2D>;
