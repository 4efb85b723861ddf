#pragma once

#include "QORResult.h"

class QORPolyBodyBarGraph;
class QORPolyBodyBarGraphEdgeQuery;

/// Makes one face of the faces on both sides of an edge. Normals are averaged there; texture coordinates that
/// differ leave a cut.
class QORPolyBodyBarGraphFaceMerger {
 public:
  /// An edge stays when one of its bars is bent by at least the angle, in radians, or has other texture
  /// coordinates on its two sides. With an angle below 0 none stays. S_FALSE with several frames.
  static HRESULT MergeFaces(QORPolyBodyBarGraph& graph, double angle);
  /// Only across the edges that the query accepts.
  static HRESULT MergeFaces(QORPolyBodyBarGraph& graph, const QORPolyBodyBarGraphEdgeQuery& query,
                            double angle);
};
