/*
 * Takes the sides of an edge from its uses and finds the edges where two given faces meet, each
 * result turned so that the first face is on side one.
 */
#include "PolyInterfaceEdge.h"

Poly::InterfaceEdge::InterfaceEdge(QORPolyEdge* edge_) : edge(edge_) {
  const auto uses = edge ? edge->GetUses() : std::span<const QORPolyEdge::Use>();
  if (uses.size() >= 1) face1 = uses[0].face, curve1 = QORIPolySurfaceVertexLine::Cast(uses[0].curve.get());
  if (uses.size() >= 2) face2 = uses[1].face, curve2 = QORIPolySurfaceVertexLine::Cast(uses[1].curve.get());
  hasTwoFaces = uses.size() == 2 && face1 && face2;
}

std::vector<Poly::InterfaceEdge> Poly::GetInterfaceEdges(const QORPolyFace& first,
                                                         const QORPolyFace& second) {
  std::vector<InterfaceEdge> between;
  for (QORPolyEdge* const edge : second.GetEdges()) {
    InterfaceEdge sides(edge);
    // One swap is enough: if first is on neither side, the test below drops the edge.
    if (sides.face1 != &first) sides.swapSides();
    if (sides.hasTwoFaces && sides.face1 == &first && sides.face2 == &second) between.push_back(sides);
  }
  return between;
}
