#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "QORLazy.h"

/// Remembers triangles of a mesh of which no two have anything in common but corners and edges, so that an
/// exact operator need not search them against each other again. It costs a bit for each triangle, once
/// there is something to remember.
///
/// A false entry would make a wrong boolean. So the mesh itself takes out each triangle that an edit changes,
/// and forgets everything when a vertex moves. Threads that read the mesh may ask and add at the same time.
class QORPolyApartTriangles {
 public:
  bool Holds(int triangle) const {
    std::vector<Word>* const marks = _marks.Peek();
    return marks && WordOf(triangle) < marks->size() &&
           (std::atomic_ref((*marks)[WordOf(triangle)]).load(std::memory_order_relaxed) & BitOf(triangle));
  }
  /// The triangle has to be proven apart from all others here, and from all that the mesh has besides if it
  /// can be read by other threads. `nbTriangles`: the highest number in the mesh.
  void Add(int triangle, int nbTriangles) const {
    _marks.Get([&] { return std::vector<Word>(WordOf(nbTriangles) + 1); });
    std::atomic_ref((*_marks.Peek())[WordOf(triangle)]).fetch_or(BitOf(triangle), std::memory_order_relaxed);
  }

  // For the mesh, which nobody reads during an edit.

  void Remove(int triangle) {
    if (std::vector<Word>* const marks = _marks.Peek()) (*marks)[WordOf(triangle)] &= ~BitOf(triangle);
  }
  /// The mesh has a new triangle with this number, the next one.
  void Extend(int triangle) {
    std::vector<Word>* const marks = _marks.Peek();
    if (marks && WordOf(triangle) == marks->size()) marks->push_back(0);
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
  using Word = std::uint64_t;
  static std::size_t WordOf(int triangle) { return static_cast<unsigned>(triangle) / 64; }
  static Word BitOf(int triangle) { return Word{1} << triangle % 64; }

  QORLazy<std::vector<Word>> _marks;  ///< a bit by triangle number
};
