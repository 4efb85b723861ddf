/*
 * Removes patches whose overlap region breaks off, along with the patches connected to them. Run
 * gives each patch a node, and Link then looks across the sides of its overlap and connects it
 * with the patches that continue there. A side where the face goes on but no patch follows makes
 * the node incomplete, and removal spreads from it along the links. The three passes must keep
 * this order, as Link needs the node numbers of later patches and the spread needs the finished
 * links.
 */
#include "PolyOverlayPatchGraph.h"

#include "PolyExceptionHR.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayOverlapObserver.h"
#include "PolyTriangleOverlap.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

namespace {

/// What lies across an edge of a triangle within its face.
struct Across {
  const QORPolyOverlayTriangle* triangle = nullptr;  ///< null without a record, too
  bool isOpen = true;                                ///< the face ends here
};

Across LookAcross(const QORPolyOverlayTriangle& triangle, int edge) {
  const int a = triangle.vertex[edge], b = triangle.vertex[(edge + 1) % 3];
  int edgeA = 0, edgeB = 0;
  // A bar on an edge of the face counts as open, so the region may end there.
  if (FindEdgeOfBar(triangle.GetFace(), a, b, edgeA, edgeB)) return {};
  for (const OrientedTriangle& around : EdgeTriangles(triangle.cell, a, b))
    if (around.triangle != triangle.index) return {around.GetTriangle(), false};
  return {};
}

}  // namespace

HRESULT PatchGraph::Run(QORPolyOverlayDebug* debug) {
  const QORPolyBodyOverlayOptions& options = _overlay.GetOptions();
  std::unique_ptr<OverlapObserverAdapter> observer;
  if (debug && debug->GetOwner()) observer = OverlapObserverAdapter::Create(debug->GetOwner()->GetRegistry());
  if (observer) observer->Begin(options.GetOverlayingTolerance(), options.GetReclassificationTolerance());

  for (QORPolyOverlayPatch* patch : _overlay.Patches()) {
    _nodeOfPatch[patch->id] = _nodes.size();
    _nodes.push_back({patch});
    if (observer) observer->ReportElement(*patch);
  }
  // Exceptions become a code here, so that the observer gets its End after a failure, too.
  const HRESULT code = Poly::CodeOf([&] {
    std::vector<std::size_t> doomed;
    for (std::size_t node = 0; node < _nodes.size(); ++node) {
      Link(node);
      if (_nodes[node].isIncomplete) doomed.push_back(node);
    }
    while (!doomed.empty()) {
      Node& node = _nodes[doomed.back()];
      doomed.pop_back();
      // A node can be listed several times, as links run both ways and may repeat. The cleared
      // patch pointer marks it as done, which also ends the walk around cycles.
      if (!node.patch) continue;
      doomed.insert(doomed.end(), node.neighbours.begin(), node.neighbours.end());
      if (observer) observer->ReactToElement(*node.patch);
      Poly::ThrowIfFailed(_overlay.RemovePatch(std::exchange(node.patch, nullptr)));
    }
  });
  if (observer) observer->End(code);
  return code;
}

void PatchGraph::Link(std::size_t node) {
  const QORPolyOverlayTriangle* const first = _nodes[node].patch->GetSupport(0)->AsTriangle();
  const QORPolyOverlayTriangle* const second = _nodes[node].patch->GetSupport(1)->AsTriangle();
  if (!first || !second) Poly::ThrowExceptionHR(E_FAIL);
  Poly::TriangleOverlap overlap;
  Poly::AreTrianglesOverlapping(first->corner, second->corner, _overlay.GetOptions().GetOverlayingTolerance(),
                                0, overlap);

  // Triangles that only lie beside each other may overlap by a hair, which says nothing about the region.
  if (overlap.width <= _overlay.GetOptions().GetOverlayingTolerance()) return;

  // Enters the link at both nodes, as removal must spread from whichever of the two is incomplete.
  const auto linkTo = [&](const QORPolyOverlayTriangle* a, const QORPolyOverlayTriangle* b) {
    const QORPolyOverlayPatch* const next = FindLinkingPatch(a, b);
    if (!next) return false;
    _nodes[node].neighbours.push_back(_nodeOfPatch[next->id]);
    _nodes[_nodeOfPatch[next->id]].neighbours.push_back(node);
    return true;
  };
  Across ofFirst[3], ofSecond[3];
  for (int i = 0; i < 3; ++i) {
    ofFirst[i] = LookAcross(*first, i);
    ofSecond[i] = LookAcross(*second, i);
  }
  bool isComplete = true;
  for (int i = 0; i < 3; ++i) {
    // `&=` does not skip its right side, so the remaining links are still made after a first
    // failure; without them removal would stop short.
    if (overlap.border & overlap.OnEdge(0, i))
      isComplete &= ofFirst[i].isOpen || linkTo(ofFirst[i].triangle, second);
    if (overlap.border & overlap.OnEdge(1, i))
      isComplete &= ofSecond[i].isOpen || linkTo(first, ofSecond[i].triangle);
    // Where the border follows an edge of both triangles, the region may go on across both edges
    // or across one of them. The first patch found in that order is enough.
    for (int j = 0; j < 3; ++j)
      if ((overlap.border & overlap.OnBothEdges(i, j)) && !ofFirst[i].isOpen && !ofSecond[j].isOpen)
        isComplete &= linkTo(ofFirst[i].triangle, ofSecond[j].triangle) ||
                      linkTo(ofFirst[i].triangle, second) || linkTo(first, ofSecond[j].triangle);
  }
  _nodes[node].isIncomplete = !isComplete;
}

}  // namespace PolyOverlay
