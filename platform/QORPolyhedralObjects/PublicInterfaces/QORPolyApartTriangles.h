#pragma once

#include <atomic>
#include <cstdint>
#include <utility>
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
  void Add(int triangle, int nbTriangles) const { Adder(*this, nbTriangles).Add(triangle); }

  /// Adds many triangles, under the same condition. Numbers that ascend cost the least.
  class Adder {
   public:
    Adder(const QORPolyApartTriangles& triangles, int nbTriangles) : _marks(triangles.Marks(nbTriangles)) {}
    Adder(const Adder&) = delete;
    Adder& operator=(const Adder&) = delete;
    ~Adder() { Write(); }
    void Add(int triangle) {
      if (WordOf(triangle) != _place) Write();
      _place = WordOf(triangle);
      _bits |= BitOf(triangle);
    }

   private:
    void Write() {
      if (_bits) std::atomic_ref(_marks[_place]).fetch_or(std::exchange(_bits, 0), std::memory_order_relaxed);
    }
    std::vector<std::uint64_t>& _marks;
    std::size_t _place = 0;
    std::uint64_t _bits = 0;  ///< of this word, not written yet
  };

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
  void CopyFrom(const QORPolyApartTriangles& other) {
    std::vector<Word>* const marks = other._marks.Peek();
    if (!marks) return;
    std::vector<Word> copy;
    copy.reserve(marks->size());
    for (Word& word : *marks) copy.push_back(std::atomic_ref(word).load(std::memory_order_relaxed));
    _marks.Get([&] { return std::move(copy); });
  }

 private:
  using Word = std::uint64_t;
  std::vector<Word>& Marks(int nbTriangles) const {
    _marks.Get([&] { return std::vector<Word>(WordOf(nbTriangles) + 1); });
    return *_marks.Peek();
  }
  static std::size_t WordOf(int triangle) { return static_cast<unsigned>(triangle) / 64; }
  static Word BitOf(int triangle) { return Word{1} << triangle % 64; }

  QORLazy<std::vector<Word>> _marks;  ///< a bit by triangle number
};
