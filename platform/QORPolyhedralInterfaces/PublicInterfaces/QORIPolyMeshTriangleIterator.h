#pragma once

#include <atomic>
#include <iterator>

#include "QORIPolyMesh.h"

/// Walk over the vertices or triangles of a mesh in ascending number. The end is fixed when the walk starts,
/// so edits on the way are harmless. Use it as a counted iterator, as a local object, or as a range:
///
///     for (int triangle : QORIPolyMeshTriangleIterator(mesh)) use(triangle);
///
/// `NextTS` deals the elements out to several threads; keep to either that or the others.
template <int (QORIPolyMesh::*NbSlots)() const, int (QORIPolyMesh::*InSlot)(int) const>
class QORPolyMeshElementIterator : public QORPolyRefCounted {
 public:
  explicit QORPolyMeshElementIterator(const QORIPolyMesh& mesh) : _mesh(&mesh) { Begin(); }
  explicit QORPolyMeshElementIterator(const QORIPolyMesh* mesh) : _mesh(mesh) { Begin(); }
  QORPolyMeshElementIterator(const QORPolyMeshElementIterator& other)
      : QORPolyRefCounted(),
        _mesh(other._mesh),
        _last(other._last),
        _slot(other._slot),
        _current(other._current),
        _shared(other._shared.load()) {}
  ~QORPolyMeshElementIterator() override = default;

  void Begin() {
    _last = _mesh ? (*_mesh.*NbSlots)() : 0;
    _slot = 0;
    _shared = 0;
    ++*this;
  }
  bool End() const { return _current == 0; }
  int Get() const { return _current; }
  int operator*() const { return _current; }
  QORPolyMeshElementIterator& operator++() {
    _current = 0;
    while (_current == 0 && _slot < _last) _current = (*_mesh.*InSlot)(++_slot);
    return *this;
  }

  /// The next element that no thread has had yet, 0 for ever once all are given out.
  int NextTS() {
    while (_shared.load(std::memory_order_relaxed) < _last) {
      const int slot = _shared.fetch_add(1, std::memory_order_relaxed) + 1;
      if (slot > _last) break;
      if (const int element = (*_mesh.*InSlot)(slot)) return element;
    }
    return 0;
  }

  QORPolyMeshElementIterator& begin() { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator==(std::default_sentinel_t) const { return End(); }

 private:
  zul::SharedPtr<const QORIPolyMesh> _mesh;
  int _last = 0, _slot = 0, _current = 0;
  std::atomic<int> _shared{0};
};

/// Walk over the triangles of a mesh.
class QORIPolyMeshTriangleIterator
    : public QORPolyMeshElementIterator<&QORIPolyMesh::GetNbTriangleSlots, &QORIPolyMesh::GetTriangleInSlot> {
 public:
  using QORPolyMeshElementIterator::QORPolyMeshElementIterator;
};

/// Walk over the vertices of a mesh.
class QORIPolySurfaceVertexIterator
    : public QORPolyMeshElementIterator<&QORIPolyMesh::GetNbVertexSlots, &QORIPolyMesh::GetVertexInSlot> {
 public:
  using QORPolyMeshElementIterator::QORPolyMeshElementIterator;
};

using QORPolySurfaceFacetIterator = QORIPolyMeshTriangleIterator;
using QORPolySurfaceVertexIterator = QORIPolySurfaceVertexIterator;
