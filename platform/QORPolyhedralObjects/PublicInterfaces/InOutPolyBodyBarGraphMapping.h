#pragma once

#include "PolyMap.h"
#include "QORExport.h"
#include "QORPolyBodyBarGraph.h"

class QORPolyCell;

/// Follows cells from input bodies through a bar graph to output bodies. A **manifold** tag is any cell of
/// the graph; its **parent** is the tag of the input cell from which it comes. Lookups give 0 or null for
/// what is not known. The mapping may outlive the graph, but its pointers only serve while their bodies live.
class QOR_EXPORT InOutPolyBodyBarGraphMapping {
 public:
  using Type = QORPolyBodyBarGraph::Type;

  void AddInputPolyCellInBarGraph(unsigned tag, Type kind, unsigned outputBody, QORPolyCell* cell);
  void AddManifoldPolyCell(unsigned tag, Type kind, unsigned from);
  void AssociateManifoldTagAndPolyCell(unsigned tag, QORPolyCell* output) { _outputs.Update(tag, output); }

  unsigned getBarGraphParentCellTagFromManifold(unsigned tag) const;
  /// The output body, from 1, into which an input cell goes.
  unsigned getPolyBodyFromBarGraphTag(unsigned tag) const { return GetInput(tag).outputBody; }
  /// The identifier of the analytic support of an input face or edge.
  unsigned getZULIdFromBarGraphTag(unsigned tag) const { return GetInput(tag).identifier; }
  QORPolyCell* GetInputCell(unsigned tag) const { return GetInput(tag).cell; }
  QORPolyCell* GetOutputCell(unsigned tag) const;

 private:
  struct Input {
    QORPolyCell* cell = nullptr;
    unsigned outputBody = 0, identifier = 0;
  };
  Input GetInput(unsigned tag) const;

  Poly::Map<int, Input> _inputs;
  QORMapOfIntToInt _parents;
  Poly::Map<int, QORPolyCell*> _outputs;
};
