#pragma once

#include <map>

#include "FPOffsetOperand.h"
#include "PolyMap.h"

namespace Poly {

/// Numbers the cells of a body from 0, and each set of cells that is asked for. A set is told by one number,
/// so that millions of triangles can each have one.
class FPOffsetCellIndex {
 public:
  using Set = int;
  static constexpr Set Empty = 0;

  explicit FPOffsetCellIndex(const QORPolyBody& body);

  /// Throws `ExceptionHR` for a cell of another body.
  int IndexOf(const QORPolyCell* cell) const;
  QORPolyCell* GetCell(int index) const { return _cells[index]; }

  Set GetSetOf(const QORPolyCell* cell) const { return IndexOf(cell) + 1; }
  Set Unite(Set a, Set b);
  /// The numbers of its cells, ascending; valid until the next `Unite`.
  const std::vector<int>& GetMembers(Set set) const { return _sets[set]; }

 private:
  std::vector<QORPolyCell*> _cells;
  QORMapOfPtrToInt _indices;
  std::vector<std::vector<int>> _sets;  ///< the empty one, those of one cell, then the others
  std::map<std::vector<int>, Set> _larger;
  QORMapOfIntIntToInt _unions;
};

/// Tells for each vertex, or each triangle, of an offset from which cells of the operand it comes. All
/// filiations of a run share one index; only reading is safe on several threads.
class FPOffsetFiliation {
 public:
  using Set = FPOffsetCellIndex::Set;

  FPOffsetFiliation(FPOffsetCellIndex& index, const FPOffset::Operand& operand)
      : _index(index), _operand(operand) {}

  void Reserve(int count) { _sets.reserve(count + 1); }

  void AddSources(int element, Set sources);
  void AddSource(int element, const QORPolyCell* cell) { AddSources(element, _index.GetSetOf(cell)); }
  // The element comes from the cell that carries this triangle, vertex or bar of the base.
  void AddTriangleSource(int element, int triangle) {
    AddSource(element, _operand.map.GetTriangle(triangle));
  }
  void AddVertexSource(int element, int vertex) { AddSource(element, _operand.map.GetVertex(vertex)); }
  void AddBarSource(int element, int a, int b) { AddSource(element, GetBarSupport(a, b)); }
  /// The first element gets the sources of the second too.
  void Merge(int element, int other) { AddSources(element, GetSources(other)); }

  Set GetSources(int element) const {
    return static_cast<std::size_t>(element) < _sets.size() ? _sets[element] : FPOffsetCellIndex::Empty;
  }
  bool SameSources(int a, int b) const { return GetSources(a) == GetSources(b); }
  template <class Visit>
  void ForEachSource(int element, const Visit& visit) const {
    for (const int index : _index.GetMembers(GetSources(element))) visit(_index.GetCell(index));
  }

  /// The edge or face that carries a bar of the base.
  QORPolyCell* GetBarSupport(int a, int b) const;
  /// The lowest cell that has both, if one of them does or an edge joins them; else null.
  static QORPolyCell* GetCommonSupport(QORPolyCell* a, QORPolyCell* b);
  /// Whether the vertex or edge lies on the face.
  static bool IsOnFace(QORPolyCell* cell, const QORPolyCell* face);

 private:
  FPOffsetCellIndex& _index;
  const FPOffset::Operand& _operand;
  std::vector<Set> _sets;  ///< by element
};

}  // namespace Poly
