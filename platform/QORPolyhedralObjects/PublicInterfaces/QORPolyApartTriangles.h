#pragma once

#include <atomic>
#include <vector>

#include "QORLazy.h"

/// Remembers triangles of a mesh of which no two have anything in common but corners and edges, so that an
/// exact operator need not search them against each other again. It costs a byte for each triangle, once
/// there is something to remember.
///
/// A false entry would make a wrong boolean. So the mesh itself takes out each triangle that an edit changes,
/// and forgets everything when a vertex moves. Threads that read the mesh may ask and add at the same time.
class QORPolyApartTriangles {
 public:
  bool Holds(int triangle) const {
    std::vector<char>* const marks = _marks.Peek();
    return marks && static_cast<unsigned>(triangle) < marks->size() &&
           std::atomic_ref((*marks)[triangle]).load(std::memory_order_relaxed);
  }
  /// The triangle has to be proven apart from all others here, and from all that the mesh has besides if it
  /// can be read by other threads. `nbTriangles`: the highest number in the mesh.
  void Add(int triangle, int nbTriangles) const {
    _marks.Get([&] { return std::vector<char>(nbTriangles + std::size_t{1}); });
    std::atomic_ref((*_marks.Peek())[triangle]).store(true, std::memory_order_relaxed);
  }

  // For the mesh, which nobody reads during an edit.

  void Remove(int triangle) {
    if (std::vector<char>* const marks = _marks.Peek()) (*marks)[triangle] = false;
  }
  /// The mesh has a new triangle with the next number.
  void Extend() {
    if (std::vector<char>* const marks = _marks.Peek()) marks->push_back(false);
  }
  void Clear() {
    if (_marks.Peek()) _marks.Drop();
  }
  /// For a new mesh whose triangles have the same numbers and positions.
  void CopyFrom(const QORPolyApartTriangles& other, int nbTriangles) {
    for (int triangle = 1; triangle <= nbTriangles; ++triangle)
      if (other.Holds(triangle)) Add(triangle, nbTriangles);
  }

 private:
  QORLazy<std::vector<char>> _marks;  ///< by triangle number
};
