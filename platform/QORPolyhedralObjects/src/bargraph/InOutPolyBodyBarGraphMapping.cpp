/*
 * Records, for each tag, the input cell with its output body and support identifier, and the input
 * tag it descends from. Inputs have to be added before the cells derived from them, because a
 * derived tag copies its parent's entry at that moment. Unknown tags give 0, null or an empty
 * Input.
 */
#include "InOutPolyBodyBarGraphMapping.h"

#include "QORIPolyCurve.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathCurveSupport.h"
#include "QORPolyMathSurfaceSupport.h"

using Mapping = InOutPolyBodyBarGraphMapping;

namespace {

template <class Support>
unsigned GetIdentifier(const QORIPolyObject* geometry) {
  const auto support = geometry ? Support::Find(*geometry) : nullptr;
  return support ? support->identifier : 0;
}

}  // namespace

void Mapping::AddInputPolyCellInBarGraph(unsigned tag, Type kind, unsigned outputBody, QORPolyCell* cell) {
  unsigned identifier = 0;
  if (kind == QORPolyBodyBarGraph::Face)
    identifier = GetIdentifier<QORPolyMathSurfaceSupport>(Poly::GetSurface(cell));
  if (kind == QORPolyBodyBarGraph::Edge)
    identifier = GetIdentifier<QORPolyMathCurveSupport>(Poly::GetCurve(cell->CastToEdge()));
  _inputs.Update(tag, {cell, outputBody, identifier});
  _parents.Update(tag, tag);
}

void Mapping::AddManifoldPolyCell(unsigned tag, Type, unsigned from) {
  // Stores the parent of `from`, not `from` itself: with input 5, 8 made from 5 and 9 made from 8,
  // both lead to 5 in one lookup.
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
