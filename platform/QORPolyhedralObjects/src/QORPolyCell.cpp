#include <algorithm>

#include "QORPolyBody.h"

QORPolyVolume* QORPolyCell::CastToVolume() {
  return _dimension == 3 ? static_cast<QORPolyVolume*>(this) : nullptr;
}
QORPolyFace* QORPolyCell::CastToFace() { return _dimension == 2 ? static_cast<QORPolyFace*>(this) : nullptr; }
QORPolyEdge* QORPolyCell::CastToEdge() { return _dimension == 1 ? static_cast<QORPolyEdge*>(this) : nullptr; }
QORPolyVertex* QORPolyCell::CastToVertex() {
  return _dimension == 0 ? static_cast<QORPolyVertex*>(this) : nullptr;
}

int QORPolyCell::GetIndex() const {
  const auto position = [this](const auto cells) {
    const auto place =
        std::lower_bound(cells.begin(), cells.end(), _tag,
                         [](const QORPolyCell* cell, unsigned tag) { return cell->GetTag() < tag; });
    return static_cast<int>(place - cells.begin()) + 1;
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
