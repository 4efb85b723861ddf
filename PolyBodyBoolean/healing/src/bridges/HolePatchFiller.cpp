#include "HolePatchFiller.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBody.h"
#include "QORPolyBodySplitRefiner.h"
#include "QORPolyHoleBoundary.h"
#include "QORPolyMeshImpl.h"

namespace PolyOverlay {

namespace {

constexpr int FairingPasses = 10;
/// The patch is refined to this length of its bars, unless the rims have longer ones.
constexpr double RefinementThreshold = 10;

QORMathVector GetUnit(const QORMathVector& vector) {
  return vector.Norm() > 0 ? vector / vector.Norm() : vector;
}

/// Returns true if the triangles of the gap run along the rim from a to b.
bool IsGapForward(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b) {
  const auto triangle = GetTriangleOnBar(overlay, a, b);
  return triangle && IsTriangleForced(overlay, *triangle);
}

}  // namespace

OverlayHoleBoundary::OverlayHoleBoundary(const QORPolyBodyOverlay& overlay, const GapCurve& curve)
    : QORIPolyHoleBoundary(2 * static_cast<int>(curve.size())), _overlay(overlay), _curve(curve) {
  _adjTriangles.resize(_nbNodes);
  const double reach = meanSegmentLength(overlay, curve);
  for (int node = 0; node < _nbNodes; ++node) {
    const QORMathPoint& position = _positions[node] = GetTipHandlePosition(overlay, GetTip(node));
    const auto pullIn = [&](const QORMathPoint& point) {
      return point.DistanceTo(position) > reach ? position + GetUnit(point - position) * reach : point;
    };
    QORMathVector normal;
    for (const OrientedTriangle& around : TipTriangleIterator(overlay, GetTip(node))) {
      QORMathPoint corners[3];
      GetTrianglePositions(overlay, around.GetKey(), corners);
      normal = normal + ((corners[1] - corners[0]) ^ (corners[2] - corners[0]));
      std::rotate(
          corners,
          std::find_if(corners, corners + 2,
                       [&](const QORMathPoint& corner) { return corner.SquareDistanceTo(position) == 0; }),
          corners + 3);
      if (!IsTriangleForced(overlay, around.GetKey()))
        _adjTriangles[node].emplace_back(pullIn(corners[1]), pullIn(corners[2]));
    }
    int next = GetNext(node);
    while (next != node && GetTip(next) == GetTip(node)) next = GetNext(next);
    // Seen from the side of the normal, the hole has to lie on the right.
    _normals[node] = GetUnit(normal) * (IsGapForward(overlay, GetTip(node), GetTip(next)) ? -1 : 1);
  }
}

HRESULT HolePatchFiller::Run(OverlayHoleBoundary& boundary, QORPolyMeshImpl& mesh) {
  const int count = boundary.GetNbNodes() / 2;
  if (count == 0) return E_INVALIDARG;
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::New(/*withVolumes=*/false);
  QORPolyHoleBoundary middle(*body, count, /*withAdjacency=*/true);
  for (int node = 0; node < count; ++node) {
    middle.SetPosition(node, boundary.GetPosition(node) +
                                 (boundary.GetPosition(node + count) - boundary.GetPosition(node)) / 2);
    middle.SetNormal(node, GetUnit(boundary.GetNormal(node) + boundary.GetNormal(node + count)));
  }
  QORPolyHoleFilling filler;
  filler.SetNbMaxIteFirst(FairingPasses);
  filler.SetObserver(_observer);
  HRESULT code = filler.AddBoundary(middle);
  if (SUCCEEDED(code)) code = filler.Run(mesh);
  if (FAILED(code) || filler.GetNbOpenSides() > 0) return FirstFailure(code, E_FAIL);

  std::map<Tip, int> vertices;
  double longest = RefinementThreshold;
  for (int node = 0; node < 2 * count; ++node) {
    int& vertex = vertices[boundary.GetTip(node)];
    if (vertex == 0) mesh.AddVertex(boundary.GetPosition(node), vertex);
    boundary.SetMeshIndex(node, vertex);
    longest = std::max(
        longest, 2 * boundary.GetPosition(node).DistanceTo(boundary.GetPosition(boundary.GetNext(node))));
  }
  for (int node = 0, triangle = 0; node < 2 * count; ++node) {
    const int next = boundary.GetNext(node),
              rim[2] = {boundary.GetMeshIndex(node), boundary.GetMeshIndex(next)};
    const int inner[2] = {middle.GetMeshIndex(node % count), middle.GetMeshIndex(next % count)};
    if (boundary.IsInsideSheet(node)) mesh.AddTriangle(rim[0], inner[1], rim[1], triangle);
    if (boundary.IsInsideSheet(node) || rim[0] == rim[1])
      mesh.AddTriangle(rim[0], inner[0], inner[1], triangle);
  }

  body->MakeFace(&mesh);
  if (code = QORPolyBodySplitRefiner(longest, /*splitInTheMiddle=*/true).Run(*body); FAILED(code))
    return code;
  _optimizer.SetNbMaxIteFirst(FairingPasses * static_cast<int>(std::log(mesh.GetMaxVertexIndex() + 1)));
  _optimizer.SetObserver(_observer);
  code = _optimizer.AddBoundaryInformation(boundary);
  return FAILED(code) ? code : _optimizer.Run(mesh);
}

}  // namespace PolyOverlay
