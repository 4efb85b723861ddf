#pragma once

#include "QORExport.h"
#include "QORResult.h"

class QORPolyBodyBarGraph;

/// Makes the cells of a body bar graph fit its types again after edits. The first set that is found in a cell
/// keeps it; each further one gets a cell from `AddManifoldCell`.
class QOR_EXPORT QORPolyBodyBarGraphManifolds {
 public:
  /// A face set is all triangles that hang together over face bars.
  static HRESULT GroupFacetsIntoFaceSets(QORPolyBodyBarGraph& graph);
  /// An edge set is a chain of edge bars with the same faces beside it. Its ends become vertex nodes, the
  /// nodes between them edge nodes.
  static HRESULT GroupBarsIntoEdgeSets(QORPolyBodyBarGraph& graph);
};
