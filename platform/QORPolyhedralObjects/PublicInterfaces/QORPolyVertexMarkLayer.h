#pragma once

#include <vector>

#include "PolyGrowTo.h"
#include "QORIPolyMesh.h"

/// Marks on the vertices of a mesh, by which an operator finds some of them again. The mesh itself does not
/// look at them. Copies of the mesh have the marks too; new vertices have none.
class QOR_EXPORT QORPolyVertexMarkLayer final : public QORIPolyLayer {
 public:
  static constexpr QORPolyClassId ClassId{"2E7C9A41-5D38-4B06-A1F2-93C4D8E6B750"};

  QORPolyClassId GetClassId() const override { return ClassId; }

  static bool IsVertexMarked(const QORIPolyMesh& mesh, int vertex) {
    const QORPolyVertexMarkLayer* const layer = Find(mesh);
    return layer && vertex >= 1 && vertex <= layer->GetSize() && layer->_marks[vertex - 1];
  }
  /// Sets or clears the mark of a vertex. Returns E_FAIL if the mesh has no such vertex.
  static HRESULT SetVertexMark(QORIPolyMesh& mesh, int vertex, bool isMarked) {
    if (!mesh.IsVertex(vertex)) return E_FAIL;
    QORPolyVertexMarkLayer* layer = Find(mesh);
    if (!layer) {
      if (!isMarked) return S_OK;
      const auto added = zul::MakeShared<QORPolyVertexMarkLayer>();
      if (const HRESULT code = mesh.AddLayer(added.get()); FAILED(code)) return code;
      layer = added.get();
    }
    const HRESULT code = Poly::GrowTo(layer->_marks, vertex);
    if (SUCCEEDED(code)) layer->_marks[vertex - 1] = isMarked;
    return code;
  }

  zul::SharedPtr<QORIPolyLayer> Clone() const override {
    return zul::SharedPtr<QORIPolyLayer>::Attach(new QORPolyVertexMarkLayer(*this));
  }
  void Compact(const QORRawCollint& vertices, const QORRawCollint&) override {
    int count = 0;  // vertices keep their order
    for (int old = 1; old <= GetSize() && old <= vertices.Size(); ++old)
      if (vertices[old]) _marks[count++] = _marks[old - 1];
    _marks.resize(count);
  }

 private:
  /// The mesh holds the layer.
  static QORPolyVertexMarkLayer* Find(const QORIPolyMesh& mesh) {
    return dynamic_cast<QORPolyVertexMarkLayer*>(mesh.GetLayer(ClassId).get());
  }
  int GetSize() const { return static_cast<int>(_marks.size()); }

  std::vector<bool> _marks;
};
