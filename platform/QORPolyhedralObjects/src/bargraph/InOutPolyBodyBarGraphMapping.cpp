#include "InOutPolyBodyBarGraphMapping.h"

#include "QORIPolyCurve.h"
#include "QORPolyBody.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathSurfaceSupport.h"

using Mapping = InOutPolyBodyBarGraphMapping;

void Mapping::AddInputPolyCellInBarGraph(unsigned tag, Type kind, unsigned outputBody, QORPolyCell* cell) {
  const QORIPolyObject* geometry = nullptr;
  if (kind == QORPolyBodyBarGraph::Face) geometry = Poly::GetSurface(cell);
  if (kind == QORPolyBodyBarGraph::Edge) geometry = Poly::GetCurve(cell->CastToEdge());
  const auto support = geometry ? QORPolyMathSurfaceSupport::Find(*geometry) : nullptr;
  _inputs.Update(tag, {cell, outputBody, support ? support->identifier : 0});
  _parents.Update(tag, tag);
}

void Mapping::AddManifoldPolyCell(unsigned tag, Type, unsigned from) {
  _parents.Update(tag, getBarGraphParentCellTagFromManifold(from));
}

unsigned Mapping::getBarGraphParentCellTagFromManifold(unsigned tag) const {
  const int* const parent = _parents.Find(tag);
  return parent ? *parent : 0;
}

QORPolyCell* Mapping::GetOutputCell(unsigned tag) const {
  QORPolyCell* const* const cell = _outputs.Find(tag);
  return cell ? *cell : nullptr;
}

Mapping::Input Mapping::GetInput(unsigned tag) const {
  const Input* const input = _inputs.Find(tag);
  return input ? *input : Input();
}
