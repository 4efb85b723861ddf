/*
 * Backs the editor with a lone mesh by copying it into a single face of a body made here. Since
 * there is just that one face, a point or triangle handle is simply the index in its mesh, and no
 * table of handles is kept. If the mesh cannot be copied, the body and face stay unset, and point
 * lookups then report that nothing is there.
 */
#include "MeshImpl.h"

#include <climits>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshImpl.h"

namespace Poly::CheckedEditor {
namespace {

/// Walks over the mesh itself, and so passes over what is removed on the way.
template <class Handle, class Walk>
class MeshIndexIterator final : public QORPolyBodyCheckedEditor::Iterator<Handle> {
 public:
  explicit MeshIndexIterator(const QORPolyFace* face) : _walk(face ? face->GetMesh() : nullptr) {}

  void Begin() override { _walk.Begin(); }
  bool End() const override { return _walk.End(); }
  MeshIndexIterator& operator++() override {
    ++_walk;
    return *this;
  }
  Handle Get() const override { return _walk.Get(); }

 private:
  Walk _walk;
};

// A handle too large for an index becomes 0 rather than wrapping round: 2^32 + 5 would otherwise
// be taken for index 5.
int ToIndex(std::uint64_t handle) { return handle <= INT_MAX ? static_cast<int>(handle) : 0; }

}  // namespace

MeshImpl::MeshImpl(const QORIPolyMesh& mesh, const QORTolerance& tolerance, QORPolyExactArithmetic::Mode mode)
    : Editor(mode, tolerance) {
  const auto copy = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(&mesh));
  if (!copy) return;
  _body = QORPolyBody::NewNative(false);
  _face = _body->MakeFace(copy.get());
}

// The index is not checked here; the public GetFaceAndIndex asks the mesh whether the triangle
// exists.
Place MeshImpl::GetFaceAndIndex(Triangle triangle) const { return {ToIndex(triangle.GetValue()), _face}; }

void MeshImpl::GetPointPlaces(Point point, std::vector<Place>& places) const {
  places.clear();
  const int vertex = ToIndex(point.GetValue());
  if (_face && _face->GetMesh()->IsVertex(vertex)) places.push_back({vertex, _face});
}

HRESULT MeshImpl::GetCellAndIndex(Point point, QORPolyCell*& cell, int& index) const {
  const bool exists = _face && _face->GetMesh()->IsVertex(ToIndex(point.GetValue()));
  cell = exists ? _face : nullptr;
  index = exists ? ToIndex(point.GetValue()) : 0;
  return exists ? S_OK : E_FAIL;
}

IteratorPtr<Point> MeshImpl::GetPointIterator() const {
  return zul::MakeShared<MeshIndexIterator<Point, QORIPolySurfaceVertexIterator>>(_face);
}

IteratorPtr<Triangle> MeshImpl::GetTriangleIterator() const {
  return zul::MakeShared<MeshIndexIterator<Triangle, QORIPolyMeshTriangleIterator>>(_face);
}

}  // namespace Poly::CheckedEditor
