#include "PlaneSweep2D.h"

#include <cmath>

#include "ExactSweep2D.h"
#include "QORExpRounding.h"
#include "RoundedSweep2D.h"

namespace {

/// Beyond this the in-circle test, which multiplies four coordinates, would overflow.
constexpr double MaxCoordinate = 1e70;

bool ArePositionsValid(PolygonGraph2D& graph) {
  for (int number = 1; number <= graph.VertexLimit(); ++number) {
    const QORPolyVertex2D& vertex = graph.Vertex(number);
    if (vertex.index &&
        !(std::fabs(vertex.position.x) <= MaxCoordinate && std::fabs(vertex.position.y) <= MaxCoordinate))
      return false;
  }
  return true;
}

}  // namespace

HRESULT SweepPlane(QORPolyPolygon2D& polygon, const QORPolyPolygonOverlayOptions2D& options, bool isFrozen) {
  PolygonGraph2D graph(polygon, isFrozen);
  graph.StartOperator();
  try {
    if (options.GetBentleyOttmann()) {
      ExactSweep2D(graph, *options.GetBentleyOttmann()).Run();
    } else {
      if (!ArePositionsValid(graph)) return E_INVALIDARG;
      const QORExpRounding toNearest;
      RoundedSweep2D(graph).Run();
    }
  } catch (const PolygonGraph2D::NeedsEdit&) {
    return S_FALSE;
  }
  return graph.GetOperatorCode();
}
