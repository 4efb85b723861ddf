/*
 * Stitches edges of different operands that run close together, and finds out which faces must be
 * flipped to agree with each other. For stitching, a bounding volume tree is tested against itself
 * and each couple of near edges goes to EdgeCouple. For orientation the calls have an order:
 * BuildFaceGraph, then RelateFaces or RelateFacesAroundBar, then GetFaceOrientations. They share
 * `_alike`, the sets of faces with equal orientation, and `_opposite`, the pairs of faces with
 * contrary ones.
 */
#include "QORPolyOverlayEdgeStitcher.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyOverlayCellBVHAttribute.h"
#include "PolyOverlayCurveRegularizer.h"
#include "PolyOverlayEdgeCouple.h"
#include "PolyOverlayEdgeOrbitFaceIterator.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayTriangleState.h"
#include "QORBVHTree.h"
#include "QORPolyBVBVOperations.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"

using namespace PolyOverlay;
namespace Debug = Poly::Overlay::Debug;

namespace {

using Couple = std::pair<QORPolyOverlayEdge*, QORPolyOverlayEdge*>;

/// Returns the edges of different operands whose volumes come within the tolerance of each other.
std::vector<Couple> FindCouples(const QORBVHNodeConst& root, double tolerance) {
  std::vector<Couple> couples;
  // A stack of node pairs replaces recursion. It starts with the root against itself, and a pair
  // whose boxes are further apart than the tolerance is dropped with everything below it.
  std::vector<std::pair<const QORBVHNodeConst*, const QORBVHNodeConst*>> open{{&root, &root}};
  while (!open.empty()) {
    const auto [p, q] = open.back();
    open.pop_back();
    const CellBVHAttribute *const inP = CellBVHAttribute::Get(*p), *const inQ = CellBVHAttribute::Get(*q);
    const QORMathBox boxP(p->GetBox()), boxQ(q->GetBox());
    if (!boxP.IsIntersecting(boxQ, tolerance)) continue;
    // A leaf paired with itself also ends up here, and is rejected because its operand equals
    // itself.
    if (inP && inQ) {
      if (inP->GetOverlayCell()->operand != inQ->GetOverlayCell()->operand &&
          QORPolyBVBVOperations::BVOverLap(inP->GetVolume(), inQ->GetVolume(), tolerance))
        couples.emplace_back(inP->GetOverlayCell()->AsEdge(), inQ->GetOverlayCell()->AsEdge());
    } else if (p == q) {
      const auto children = p->GetChildren();
      // Starting at i avoids mirrored pairs: three children give six pairs instead of nine, so no
      // couple is reported twice.
      for (std::size_t i = 0; i < children.size(); ++i)
        for (std::size_t j = i; j < children.size(); ++j) open.emplace_back(&children[i], &children[j]);
    } else {
      // A leaf cannot be opened, so the other node is; of two inner nodes the one with the larger
      // box is opened.
      const bool opensP = inQ || (!inP && boxP.Volume() > boxQ.Volume());
      for (const QORBVHNodeConst& child : (opensP ? p : q)->GetChildren())
        open.emplace_back(&child, opensP ? q : p);
    }
  }
  return couples;
}

}  // namespace

// True for exactly one face. The iterator advances only after a first face was found.
bool PolyOverlay::IsFreeBorderEdge(const QORPolyOverlayCell* cell) {
  EdgeOrbitFaceIterator faces(cell ? cell->AsEdge() : nullptr);
  return !faces.End() && (++faces).End();
}

HRESULT QORPolyOverlayEdgeStitcher::StitchEdgesInTree(QORPolyBodyOverlay& overlay, const QORBVHTree& tree,
                                                      QORPolyOverlayDebug* debug) {
  if (!tree.GetRoot()) return S_FALSE;
  // Priorities that are already there are kept.
  if (_priorities.IsEmpty()) ComputeDefaultPriorityEdgeId(overlay, _priorities);
  const auto priorityOf = [this](const QORPolyOverlayEdge* edge) {
    const int* const priority = _priorities.Find(edge);
    return priority ? *priority : 0;
  };
  if (debug) debug->BeginStage(Debug::eOverlay, Debug::eFindEdgeEdgeContacts);
  const HRESULT code = Poly::CodeOf([&] {
    for (auto [a, b] : FindCouples(*tree.GetRoot(), _options.GetOverlayingTolerance())) {
      // The edge with the lower number becomes side 0, along which EdgeCouple orders its points:
      // priorities 5 and 2 are swapped. An edge without an entry counts as 0.
      if (priorityOf(a) > priorityOf(b)) std::swap(a, b);
      EdgeCouple(a, b, _options).Stitch();
    }
  });
  if (debug) debug->EndStage(Debug::eOverlay, Debug::eFindEdgeEdgeContacts, &overlay, code);
  return code;
}

void QORPolyOverlayEdgeStitcher::BuildFaceGraph(const QORPolyBodyOverlay& overlay) {
  _faces = CollectFaceCells(overlay);
  // Faces are addressed by cell id, so the sets need one place more than the highest id.
  _alike = Poly::DisjointSets(static_cast<int>(overlay.GetMaxCellId()) + 1);
  _opposite.clear();
  for (const QORPolyOverlayEdge* edge : CollectEdgeCells(overlay)) {
    EdgeOrbitFaceIterator faces(edge);
    const QORPolyOverlayFace* const first = *faces;
    // Faces that meet at an edge count as alike. An edge with fewer than two faces relates
    // nothing.
    if (first && !(++faces).End()) _alike.Unite(first->id, (*faces)->id);
  }
}

// Neighbouring triangles of a consistently oriented surface run through their common bar in
// contrary directions. Such a pair makes its faces alike, while two triangles with the same
// direction make them opposite. If both belong to one face, this is a contradiction and gives
// E_FAIL.
HRESULT QORPolyOverlayEdgeStitcher::RelateFacesAroundBar(QORPolyOverlayBar* bar, FaceTriangleFilter filter) {
  if (_alike.Size() == 0) return S_FALSE;
  std::vector<OrientedTriangle> around;
  CollectTrianglesAroundBar(bar, filter, around);
  KeySet<QORPolyOverlayFace*> faces;
  for (const OrientedTriangle& triangle : around) faces.Insert(triangle.face);
  // With more than two faces around the bar nothing is concluded.
  if (faces.Size() > 2) return S_OK;
  for (std::size_t i = 0; i < around.size(); ++i)
    for (std::size_t j = i + 1; j < around.size(); ++j) {
      const int a = around[i].face->id, b = around[j].face->id;
      if (around[i].IsReversed() != around[j].IsReversed())
        _alike.Unite(a, b);
      else if (a != b)
        _opposite.emplace_back(a, b);
      else
        return E_FAIL;
    }
  return S_OK;
}

void QORPolyOverlayEdgeStitcher::RelateFaces(const QORPolyBodyOverlay& overlay) {
  const auto isInPlay = [](QORPolyOverlayFace* face, int triangle) { return IsInPlay(face, triangle); };
  for (QORPolyOverlayBar* bar : overlay.Bars())
    if (bar->segments) RelateFacesAroundBar(bar, isInPlay);
}

// Gives each face 1 or -1 by spreading alternating signs over the sets of alike faces. S_FALSE
// reports a contradiction, but the signs are still delivered.
HRESULT QORPolyOverlayEdgeStitcher::GetFaceOrientations(QORMapOfPtrToInt& orientations) const {
  if (_alike.Size() == 0) return E_FAIL;
  std::vector<std::vector<int>> opposite(_alike.Size());
  for (const auto& [a, b] : _opposite) {
    // Ids are turned into set representatives only now, because uniting sets can change the
    // representative.
    opposite[_alike.Find(a)].push_back(_alike.Find(b));
    opposite[_alike.Find(b)].push_back(_alike.Find(a));
  }
  orientations.RemoveAll();
  HRESULT code = S_OK;
  std::vector<int> signs(_alike.Size(), 0), open;
  for (const QORPolyOverlayFace* face : _faces) {
    const int node = _alike.Find(face->id);
    // Each group of related sets starts anew with 1, so signs can be compared only within a group.
    if (signs[node] == 0) {
      signs[node] = 1;
      open.push_back(node);
    }
    while (!open.empty()) {
      const int from = open.back();
      open.pop_back();
      for (const int to : opposite[from]) {
        // If three sets are opposite to each other, the first gets 1 and both others -1; those two
        // then clash here.
        if (signs[to] == signs[from]) code = S_FALSE;
        if (signs[to] != 0) continue;
        signs[to] = -signs[from];
        open.push_back(to);
      }
    }
    orientations.Insert(face, signs[node]);
  }
  return code;
}
