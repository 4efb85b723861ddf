/*
 * Adds vertices and triangles to a mesh and, once SetHashTable has been given a positive size,
 * returns the existing vertex for a position seen before.
 */
#include "QORPolyBuildMeshOper.h"

#include <bit>

#include "PolyPointMap.h"

void QORPolyBuildMeshOper::SetHashTable(int size) {
  // Twice the size, rounded up to a power of two for the mask in FindSlot: 100 gives 256.
  _slots.assign(size > 0 ? std::bit_ceil(2 * static_cast<std::size_t>(size)) : 0, {});
  _nbPoints = 0;
}

QORPolyBuildMeshOper::Slot& QORPolyBuildMeshOper::FindSlot(const QORMathPoint& position) {
  // Ends at the position or at a free slot, which exists because the table is kept at most half
  // full.
  for (std::size_t i = Poly::PointComparator::Hash(position);; ++i) {
    Slot& slot = _slots[i & (_slots.size() - 1)];
    if (!slot.vertex || slot.position == position) return slot;
  }
}

void QORPolyBuildMeshOper::Grow() {
  for (const Slot& slot : std::exchange(_slots, std::vector<Slot>(2 * _slots.size())))
    if (slot.vertex) FindSlot(slot.position) = slot;
}

HRESULT QORPolyBuildMeshOper::AddVertex(const QORMathPoint& position, int& vertex) {
  vertex = 0;
  if (!_mesh) return E_FAIL;
  if (_slots.empty()) return _mesh->AddVertex(position, vertex);
  Slot& slot = FindSlot(position);
  if (slot.vertex) {
    vertex = slot.vertex;
    return S_OK;
  }
  if (const HRESULT result = _mesh->AddVertex(position, vertex); FAILED(result)) return result;
  slot = {position, vertex};
  // With 256 slots, the 129th point doubles the table.
  if (2 * ++_nbPoints > _slots.size()) Grow();
  return S_OK;
}

HRESULT QORPolyBuildMeshOper::AddTriangle(int a, int b, int c, int& triangle) {
  triangle = 0;
  if (!_mesh) return E_FAIL;
  return a == b || b == c || c == a ? S_FALSE : _mesh->AddTriangle(a, b, c, triangle);
}
