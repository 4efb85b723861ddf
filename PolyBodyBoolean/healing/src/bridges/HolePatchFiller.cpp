/*
 * Builds the mesh that bridges a gap between two or more sheets. AddLoop has to come for each loop
 * before Run, and the first loop sets the orientation for the others. Run lays a middle line
 * between the two rims of each loop, spans these lines with a patch if asked to, and joins them to
 * the rims by strips. A patched mesh is then refined and faired together with its strips. The
 * forced state of the triangles tells the gap from the sheets that stay, so it has to be set
 * before AddLoop and kept until the strips are made.
 */
#include "HolePatchFiller.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <utility>

#include "PolyOverlayCracks.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBody.h"
#include "QORPolyBodySplitRefiner.h"
#include "QORPolyHoleBoundary.h"
#include "QORPolyMeshImpl.h"

namespace PolyOverlay {

namespace {

/// Before fairing, the patch between two flat sides reaches into the solids. More passes hardly change it.
constexpr int FairingPasses = 10;

// A null vector comes back as it is, without a division by zero. Opposite normals add up to one in
// GetMiddleNormal.
QORMathVector GetUnit(const QORMathVector& vector) {
  return vector.Norm() > 0 ? vector / vector.Norm() : vector;
}

/// Returns true if the triangles of the gap run along the rim from a to b.
bool IsGapForward(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b) {
  const auto triangle = GetTriangleOnBar(overlay, a, b);
  return triangle && IsTriangleForced(overlay, *triangle);
}

/// Closes a small hole by triangles around its middle.
void FillLoop(const std::vector<int>& loop, QORPolyMeshImpl& mesh) {
  // With three vertices the loop itself is the one triangle: the fan starts at loop[0] and i takes
  // the value 1 only. Four vertices get a fifth at their mean and four triangles around it, the
  // last of which returns to loop[0] through the modulo.
  int middle = loop[0], triangle = 0;
  std::size_t first = 1, last = loop.size() - 1;
  if (loop.size() > 3) {
    QORMathVector sum;
    for (const int vertex : loop) {
      QORMathPoint position;
      mesh.GetVertexPosition(vertex, position);
      sum += position - QORMathPoint();
    }
    mesh.AddVertex(QORMathPoint() + sum / static_cast<double>(loop.size()), middle);
    first = 0;
    last = loop.size();
  }
  for (std::size_t i = first; i < last; ++i)
    mesh.AddTriangle(middle, loop[i], loop[(i + 1) % loop.size()], triangle);
}

}  // namespace

// Nodes of one pair are half the node count apart: for a curve of 5 pairs, node 3 faces node 8.
OverlayHoleBoundary::OverlayHoleBoundary(const QORPolyBodyOverlay& overlay, const GapCurve& curve)
    : QORIPolyHoleBoundary(2 * static_cast<int>(curve.size())), _overlay(overlay), _curve(curve) {
  _adjTriangles.resize(_nbNodes);
  const double reach = meanSegmentLength(overlay, curve);
  for (int node = 0; node < _nbNodes; ++node) {
    const QORMathPoint& position = _positions[node] = GetTipHandlePosition(overlay, GetTip(node));
    // A corner beyond the mean segment length is moved towards the node until it is that far away.
    // With a reach of 2, a corner at distance 10 ends up at 2, in the same direction.
    const auto pullIn = [&](const QORMathPoint& point) {
      return point.DistanceTo(position) > reach ? position + GetUnit(point - position) * reach : point;
    };
    QORMathVector normal;
    // The cross products are not normalized, so large triangles weigh more in the normal.
    // Triangles of the gap count here too, but are left out of the adjacent ones below.
    for (const OrientedTriangle& around : TipTriangleIterator(overlay, GetTip(node))) {
      QORMathPoint corners[3];
      GetTrianglePositions(overlay, around.GetKey(), corners);
      normal = normal + ((corners[1] - corners[0]) ^ (corners[2] - corners[0]));
      // Brings the node's own corner to the front and keeps the sense of rotation. Only two
      // corners are compared: if neither is at the node, the third is taken to be.
      std::rotate(
          corners,
          std::find_if(corners, corners + 2,
                       [&](const QORMathPoint& corner) { return corner.SquareDistanceTo(position) == 0; }),
          corners + 3);
      if (!IsTriangleForced(overlay, around.GetKey()))
        _adjTriangles[node].emplace_back(pullIn(corners[1]), pullIn(corners[2]));
    }
    // A sheet may wait at one tip for several nodes. These are skipped to find a bar that has a
    // direction; if all nodes share the tip, the search ends where it began.
    int next = GetNext(node);
    while (next != node && GetTip(next) == GetTip(node)) next = GetNext(next);
    // Seen from the side of the normal, the hole has to lie on the right.
    _normals[node] = GetUnit(normal) * (IsGapForward(overlay, GetTip(node), GetTip(next)) ? -1 : 1);
  }
}

// A rim has triangles on both sides of the decision: with two on the bar, exactly one is forced. A
// free bar whose only triangle is forced is no rim, since no sheet goes on behind it.
bool OverlayHoleBoundary::IsRim(int node) const {
  const auto triangles = GetTrianglesOnBar(_overlay, GetTip(node), GetTip(GetNext(node)));
  const auto nbInGap = std::ranges::count_if(
      triangles, [&](const Triangle& triangle) { return IsTriangleForced(_overlay, triangle); });
  return 0 < nbInGap && nbInGap < std::ssize(triangles);
}

// Both nodes of a pair get the same answer. Either both sheets have a rim here, or one has a rim
// while the other waits at a tip that still has a triangle outside the gap.
bool OverlayHoleBoundary::IsBridged(int node) const {
  const auto isRimPoint = [&](int other) {
    if (GetTip(other) != GetTip(GetNext(other))) return false;
    for (const OrientedTriangle& around : TipTriangleIterator(_overlay, GetTip(other)))
      if (!IsTriangleForced(_overlay, around.GetKey())) return true;
    return false;
  };
  const int other = node < _nbNodes / 2 ? node + _nbNodes / 2 : node - _nbNodes / 2;
  return IsRim(node) ? IsRim(other) || isRimPoint(other) : IsRim(other) && isRimPoint(node);
}

// Takes nodes of the first half only, as the partner is found by adding half the count.
QORMathVector OverlayHoleBoundary::GetMiddleNormal(int node) const {
  return GetUnit(_normals[node] + _normals[node + _nbNodes / 2]);
}

// Compares normals where the first loop comes closest to the start of the new one. If they oppose
// each other, the caller's curve is reversed in place, which turns the side of the gap and with it
// the normals.
void HolePatchFiller::AddLoop(const QORPolyBodyOverlay& overlay, GapCurve& curve) {
  const OverlayHoleBoundary& loop = _loops.emplace_back(overlay, curve);
  if (_loops.size() == 1 || curve.empty()) return;
  const OverlayHoleBoundary& first = _loops.front();
  int nearest = 0;
  for (int node = 1; node < first.GetNbNodes() / 2; ++node)
    if (first.GetMiddle(node).SquareDistanceTo(loop.GetMiddle(0)) <
        first.GetMiddle(nearest).SquareDistanceTo(loop.GetMiddle(0)))
      nearest = node;
  if (first.GetMiddleNormal(nearest) * loop.GetMiddleNormal(0) >= 0) return;
  // Positions, normals and adjacent triangles follow the order of the curve, so the loop is built
  // anew after the reversal.
  _loops.pop_back();
  std::reverse(curve.begin(), curve.end());
  _loops.emplace_back(overlay, curve);
}

HRESULT HolePatchFiller::MakePatch(std::deque<QORPolyHoleBoundary>& middles, QORPolyMeshImpl& mesh) const {
  QORPolyHoleFilling filler;
  filler.SetNbMaxIteFirst(FairingPasses);
  filler.SetEpsChange(0);  // No length is short for gaps of every size.
  filler.SetObserver(_observer);
  HRESULT code = S_OK;
  for (QORPolyHoleBoundary& middle : middles)
    if (SUCCEEDED(code)) code = filler.AddBoundary(middle);
  if (SUCCEEDED(code)) code = filler.Run(mesh);
  // A patch with open sides counts as a failure even if the filler reports success.
  // HoleGroup::Fill then returns S_FALSE before it adds a face to the overlay.
  return FAILED(code) || filler.GetNbOpenSides() > 0 ? FirstFailure(code, E_FAIL) : S_OK;
}

// Returns the length of the longest bridged segment, from which Run derives the limit for
// splitting. Vertices are looked up by tip across all loops, so strips that meet at a tip share
// its vertex.
double HolePatchFiller::AddStrips(std::deque<QORPolyHoleBoundary>& middles, QORPolyMeshImpl& mesh) {
  std::map<Tip, int> vertices;
  std::set<int> middleVertices;
  std::set<std::pair<int, int>> rims, open;
  // A side stays in the set while it has been met an odd number of times, so one shared by two
  // triangles drops out.
  const auto toggle = [&open](int a, int b) {
    const std::pair<int, int> side = std::minmax({a, b});
    if (!open.erase(side)) open.insert(side);
  };
  const auto addTriangle = [&](int a, int b, int c) {
    int triangle = 0;
    mesh.AddTriangle(a, b, c, triangle);
    toggle(a, b);
    toggle(b, c);
    toggle(c, a);
  };
  double longest = 0;
  for (std::size_t i = 0; i < _loops.size(); ++i) {
    OverlayHoleBoundary& loop = _loops[i];
    QORPolyHoleBoundary& middle = middles[i];
    const int count = middle.GetNbNodes();
    const auto getRimVertex = [&](int node) {
      int& vertex = vertices[loop.GetTip(node)];
      if (vertex == 0) mesh.AddVertex(loop.GetPosition(node), vertex);
      return vertex;
    };
    const auto getMiddleVertex = [&](int node) {
      // An index other than 0 is a vertex that the middle line already has, and the strip joins on
      // to it. This is why the patch has to be made before the strips.
      int vertex = middle.GetMeshIndex(node % count);
      if (vertex == 0) mesh.AddVertex(middle.GetPosition(node % count), vertex);
      middle.SetMeshIndex(node % count, vertex);
      middleVertices.insert(vertex);
      return vertex;
    };
    for (int node = 0; node < 2 * count; ++node) {
      const int next = loop.GetNext(node);
      const bool isRim = loop.IsRim(node);
      if (isRim) rims.insert(std::minmax({getRimVertex(node), getRimVertex(next)}));
      if (!loop.IsBridged(node)) continue;
      longest = std::max(longest, loop.GetPosition(node).DistanceTo(loop.GetPosition(next)));
      const int rim = getRimVertex(node), inner = getMiddleVertex(next);
      // A waiting sheet has no rim side here and gets only the second triangle, which narrows to
      // its tip.
      if (isRim) addTriangle(rim, inner, getRimVertex(next));
      addTriangle(rim, getMiddleVertex(node), inner);
    }
    for (int node = 0; node < 2 * count; ++node)
      if (const auto vertex = vertices.find(loop.GetTip(node)); vertex != vertices.end())
        loop.SetMeshIndex(node, vertex->second);
  }

  // Where more than two sheets meet, a small hole is left between the strips.
  for (const auto& [a, b] : rims) toggle(a, b);
  // An ordinary segment leaves nothing open: its rim sides are met by one strip and toggled once
  // more above, and its middle side is met by the strips from both sheets. Loops without a middle
  // vertex are not filled.
  for (const std::vector<int>& loop : FindLoops(open))
    if (std::ranges::any_of(loop, [&](int vertex) { return middleVertices.contains(vertex); }))
      FillLoop(loop, mesh);
  return longest;
}

HRESULT HolePatchFiller::Run(bool withPatch, QORPolyMeshImpl& mesh) {
  if (_loops.empty()) return E_INVALIDARG;
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::New(/*withVolumes=*/false);
  std::deque<QORPolyHoleBoundary> middles;
  for (const OverlayHoleBoundary& loop : _loops) {
    QORPolyHoleBoundary& middle = middles.emplace_back(*body, loop.GetNbNodes() / 2, /*withAdjacency=*/true);
    for (int node = 0; node < middle.GetNbNodes(); ++node) {
      middle.SetPosition(node, loop.GetMiddle(node));
      middle.SetNormal(node, loop.GetMiddleNormal(node));
    }
  }
  if (HRESULT code = withPatch ? MakePatch(middles, mesh) : S_OK; FAILED(code)) return code;

  // Halved, such bars are still as long as those of the rims.
  const double longest = 2 * AddStrips(middles, mesh);
  // Strips alone run halfway between the rims. Fairing would pull them away from there, into the solid.
  if (!withPatch) return S_OK;
  body->MakeFace(&mesh);
  if (const HRESULT code = QORPolyBodySplitRefiner(longest, /*splitInTheMiddle=*/true).Run(*body);
      FAILED(code))
    return code;
  // The logarithm is cut to an integer before it multiplies: a highest index of 1000 gives 6, and
  // so 60 passes.
  _optimizer.SetNbMaxIteFirst(FairingPasses * static_cast<int>(std::log(mesh.GetMaxVertexIndex() + 1)));
  _optimizer.SetEpsChange(0);
  _optimizer.SetObserver(_observer);
  for (const OverlayHoleBoundary& loop : _loops)
    if (const HRESULT code = _optimizer.AddBoundaryInformation(loop); FAILED(code)) return code;
  HRESULT code = _optimizer.Run(mesh);
  // A rim from which two strips leave looks like the middle of a patch.
  for (const OverlayHoleBoundary& loop : _loops)
    for (int node = 0; node < loop.GetNbNodes(); ++node)
      if (const int vertex = loop.GetMeshIndex(node); vertex != 0 && SUCCEEDED(code))
        code = mesh.SetVertexPosition(vertex, loop.GetPosition(node));
  return code;
}

}  // namespace PolyOverlay
