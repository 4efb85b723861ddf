/*
 * Records for each element which cells of a body it stems from. Sets of cells are shared and go by
 * numbers, so an element holds just one number, and a union that was made before is only looked
 * up. For a bar of the operand's mesh, the cell that carries it follows from its triangles and its
 * two ends.
 */
#include "FPOffsetFiliation.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "QORPolyVolume.h"

namespace Poly {

// Set 0 has no members, and set i + 1 holds only the cell with index i.
FPOffsetCellIndex::FPOffsetCellIndex(const QORPolyBody& body) : _sets(1) {
  const auto add = [this](auto cells) {
    for (QORPolyCell* const cell : cells) {
      const int index = static_cast<int>(_cells.size());
      ThrowIfFailed(_indices.Insert(cell, index));
      _cells.push_back(cell);
      _sets.push_back({index});
    }
  };
  add(body.GetVolumes()), add(body.GetFaces()), add(body.GetEdges()), add(body.GetVertices());
}

int FPOffsetCellIndex::IndexOf(const QORPolyCell* cell) const {
  const int* const index = _indices.Find(cell);
  if (!index) ThrowExceptionHR(E_FAIL);
  return *index;
}

// Equal contents get equal numbers. With two cells, uniting sets 1 and 2 gives {0, 1} as set 3,
// and uniting 1 with 3 finds 3 again.
FPOffsetCellIndex::Set FPOffsetCellIndex::Unite(Set a, Set b) {
  if (a > b) std::swap(a, b);
  if (a == Empty || a == b) return b;
  if (const Set* const known = _unions.Find({a, b})) return *known;
  std::vector<int> members;
  std::set_union(_sets[a].begin(), _sets[a].end(), _sets[b].begin(), _sets[b].end(),
                 std::back_inserter(members));
  // Sets of one cell are not entered here, as a union of two different, non-empty sets has at
  // least two members.
  const auto [entry, isNew] = _larger.emplace(members, static_cast<Set>(_sets.size()));
  if (isNew) _sets.push_back(std::move(members));
  ThrowIfFailed(_unions.Insert({a, b}, entry->second));
  return entry->second;
}

void FPOffsetFiliation::AddSources(int element, Set sources) {
  if (static_cast<std::size_t>(element) >= _sets.size()) _sets.resize(element + 1);
  _sets[element] = _index.Unite(_sets[element], sources);
}

QORPolyCell* FPOffsetFiliation::GetBarSupport(int a, int b) const {
  QORRawCollint triangles;
  ThrowIfFailed(_operand.mesh->GetTriangleNeighborsOfBar(a, b, triangles));
  if (triangles.Size() == 0) ThrowExceptionHR(E_FAIL);
  // The collection counts from 1.
  QORPolyFace* const face = _operand.map.GetTriangle(triangles[1]);
  // A bar between two points of an edge may also run across a face.
  if (triangles.Size() == 2 && _operand.map.GetTriangle(triangles[2]) == face) return face;
  QORPolyCell* const support = GetCommonSupport(_operand.map.GetVertex(a), _operand.map.GetVertex(b));
  return support && support->CastToEdge() ? support : face;
}

bool FPOffsetFiliation::IsOnFace(QORPolyCell* cell, const QORPolyCell* face) {
  const auto hasFace = [face](auto uses) {
    return std::any_of(uses.begin(), uses.end(), [face](const auto& use) { return use.face == face; });
  };
  if (const QORPolyVertex* const vertex = cell->CastToVertex()) return hasFace(vertex->GetPointUses());
  return cell->CastToEdge() && hasFace(cell->CastToEdge()->GetUses());
}

// Two different edges give null even if they bound the same face; `GetBarSupport` then takes the
// face of the first triangle.
QORPolyCell* FPOffsetFiliation::GetCommonSupport(QORPolyCell* a, QORPolyCell* b) {
  if (a == b) return a;
  if (a->GetDimension() > b->GetDimension()) std::swap(a, b);
  if (b->CastToFace()) return IsOnFace(a, b) ? b : nullptr;
  if (const QORPolyVertex* const vertex = a->CastToVertex())
    for (QORPolyEdge* const edge : vertex->GetEdges())
      if (edge == b || edge->GetStartVertex() == b || edge->GetEndVertex() == b) return edge;
  return nullptr;
}

}  // namespace Poly
