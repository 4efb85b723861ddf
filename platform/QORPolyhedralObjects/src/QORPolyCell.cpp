/*
 * Casts cells by their dimension and finds them in a body by tag. GetIndex goes from a cell to its
 * place in the list of its dimension, FindCell from a tag to the cell. Both use one binary search,
 * so the lists must stay sorted by ascending tag.
 */
#include <algorithm>

#include "QORPolyBody.h"

QORPolyVolume* QORPolyCell::CastToVolume() {
  // The dimension stands in for a runtime type check, so it must match the real class.
  return _dimension == 3 ? static_cast<QORPolyVolume*>(this) : nullptr;
}
QORPolyFace* QORPolyCell::CastToFace() { return _dimension == 2 ? static_cast<QORPolyFace*>(this) : nullptr; }
QORPolyEdge* QORPolyCell::CastToEdge() { return _dimension == 1 ? static_cast<QORPolyEdge*>(this) : nullptr; }
QORPolyVertex* QORPolyCell::CastToVertex() {
  return _dimension == 0 ? static_cast<QORPolyVertex*>(this) : nullptr;
}

namespace {
/// The first cell whose tag is not below this one.
template <class Cells>
auto Place(const Cells& cells, unsigned tag) {
  return std::lower_bound(cells.begin(), cells.end(), tag,
                          [](const QORPolyCell* cell, unsigned wanted) { return cell->GetTag() < wanted; });
}
}  // namespace

int QORPolyCell::GetIndex() const {
  const auto position = [this](const auto cells) {
    // Indices count from 1: among tags 3, 5 and 9, the cell with tag 5 has index 2.
    return static_cast<int>(Place(cells, _tag) - cells.begin()) + 1;
  };
  switch (_dimension) {
    case 3:
      return position(_body->GetVolumes());
    case 2:
      return position(_body->GetFaces());
    case 1:
      return position(_body->GetEdges());
    default:
      return position(_body->GetVertices());
  }
}

QORPolyCell* QORPolyBody::FindCell(int dimension, unsigned tag) const {
  const auto find = [tag](const auto& cells) -> QORPolyCell* {
    const auto place = Place(cells, tag);
    // The search may stop at a higher tag: looking for 4 among 3, 5 and 9 gives 5, hence the
    // comparison.
    return place != cells.end() && (*place)->GetTag() == tag ? *place : nullptr;
  };
  switch (dimension) {
    case 3:
      return find(_volumes);
    case 2:
      return find(_faces);
    case 1:
      return find(_edges);
    case 0:
      return find(_vertices);
    default:
      return nullptr;
  }
}
