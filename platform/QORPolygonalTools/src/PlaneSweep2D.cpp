/*
 * Picks the sweep that fits the options, one that asks the caller's object or one that works on
 * stored positions, and runs a full sweep or a mere merge on it. Both entry points share this
 * path, which also turns failures into result codes.
 */
#include "PlaneSweep2D.h"

#include <cmath>

#include "ExactSweep2D.h"
#include "QORExpRounding.h"
#include "RoundedSweep2D.h"

using namespace Poly::Planar;

namespace {

/// Beyond this the in-circle test, which multiplies four coordinates, would overflow.
constexpr double MaxCoordinate = 1e70;

bool ArePositionsValid(PolygonGraph2D& graph) {
  for (int number = 1; number <= graph.VertexLimit(); ++number) {
    const QORPolyVertex2D& vertex = graph.Vertex(number);
    // Written as a negated comparison so that NaN, which fails every comparison, is refused too.
    if (vertex.index &&
        !(std::fabs(vertex.position.x) <= MaxCoordinate && std::fabs(vertex.position.y) <= MaxCoordinate))
      return false;
  }
  return true;
}

/// Has the sweep that fits the options do some work.
template <class Work>
HRESULT WithSweep(QORPolyPolygon2D& polygon, const QORPolyPolygonOverlayOptions2D& options, bool isFrozen,
                  Work work) {
  PolygonGraph2D graph(polygon, isFrozen);
  graph.StartOperator();
  try {
    if (options.GetBentleyOttmann()) {
      work(ExactSweep2D(graph, *options.GetBentleyOttmann()));
    } else {
      if (!ArePositionsValid(graph)) return E_INVALIDARG;
      // Needs a name: a temporary would be gone before the sweep runs.
      const QORExpRounding toNearest;
      work(RoundedSweep2D(graph));
    }
  } catch (const PolygonGraph2D::NeedsEdit&) {
    // A frozen graph turned out not to be plane.
    return S_FALSE;
  }
  return graph.GetOperatorCode();
}

}  // namespace

HRESULT SweepPlane(QORPolyPolygon2D& polygon, const QORPolyPolygonOverlayOptions2D& options,
                   SweepMode2D mode) {
  // KeepFaces counts as frozen too: only Edit may split or merge.
  return WithSweep(polygon, options, mode != SweepMode2D::Edit, [&](auto&& sweep) { sweep.Run(mode); });
}

HRESULT MergeEqualElements(QORPolyPolygon2D& polygon, const QORPolyPolygonOverlayOptions2D& options) {
  return WithSweep(polygon, options, false, [](auto&& sweep) { sweep.MergeEqualElements(); });
}
