#pragma once

#include <vector>

#include "QORIPolyMesh.h"
#include "QORPolyBars.h"
#include "QORPolySupportLayer.h"
#include "QORPolySurfaceVertexLine.h"

/// Cuts chosen bars of a mesh into curves.
class QOR_EXPORT QORPolyCurvesFromBarsBuilder {
 public:
  struct Curve {
    zul::SharedPtr<QORPolySurfaceVertexLine> line;
    int support;  ///< that of its bars
    bool isRing;  ///< closed, and nothing makes it end where it begins
  };
  /// Longest chains of bars with the same support and the same faces beside them. They end where other than
  /// two bars meet. A ring without such an end has its first vertex at its end as well.
  static HRESULT Build(QORIPolyMesh& mesh, const QORPolySurfaceFacetSupportLayer& faces,
                       const QORPolyBars& bars, const QORPolyBarsBarSupportLayer& supports,
                       std::vector<Curve>& curves);
};
