/*
 * Keeps, by triangle number, which cell of the source body a triangle of a shell face came from,
 * and answers with an empty origin where nothing is known.
 */
#include "PolyHWOShellOriginObserver.h"

namespace Poly::HWO {

ShellOriginObserver::Origin ShellOriginObserver::GetOrigin(const QORPolyCell* shellFace, int triangle) const {
  const auto face = _origins.find(shellFace);
  return face != _origins.end() && triangle < std::ssize(face->second) ? face->second[triangle] : Origin();
}

void ShellOriginObserver::Add(int triangle, const QORPolyCell* cell, Origin origin) {
  // The observed cell may belong to a copy of the source, hence the search by dimension and tag.
  origin.cell = _source.FindCell(cell->GetDimension(), cell->GetTag());
  if (triangle >= std::ssize(_current)) _current.resize(triangle + 1);
  _current[triangle] = origin;
}

}  // namespace Poly::HWO
