// The exact contacts between two trees over overlay faces.
#include <algorithm>
#include <optional>

#include "PolyDescendPairs.h"
#include "PolyExceptionHR.h"
#include "PolyHubLeaves.h"
#include "PolyOverlayCellBVHAttribute.h"
#include "PolyOverlayContactOperator.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "SimpleFanCorners.h"

namespace Poly::Overlay {

using namespace PolyOverlay;

namespace {

struct NearTriangle : TriangleGeometryRecord {
  SimpleFanCorners::Corners fans;
};

/// Returns the leaves of a tree that reach into the box.
HubLeaves FindHubLeaves(const QORBVHNodeConst& root, const QORPolyBoxf& box) {
  HubLeaves leaves;
  std::vector<const QORBVHNodeConst*> open{&root};
  std::vector<HubView::Triangle> triangles;
  while (!open.empty()) {
    const QORBVHNodeConst& node = *open.back();
    open.pop_back();
    if (!node.GetBox().IsIntersecting(box)) continue;
    for (const QORBVHNodeConst& child : node.GetChildren()) open.push_back(&child);
    const QORPolyOverlayFace* const face = node.IsLeaf() ? CellBVHAttribute::GetOverlayFace(node) : nullptr;
    if (!face) continue;
    triangles.clear();
    for (const QORBVHItem& item : node.GetTree().GetItems(node)) {
      auto& [a, b, c] = triangles.emplace_back();
      face->mesh->GetTrianglePoints(item.number, a, b, c);
    }
    leaves.Add(node, triangles, face->id);
  }
  return leaves;
}

/// What one stretch of the descent has found.
struct NodeQuery {
  std::vector<NonTolerantContactInfo> contacts;
  // Scratch, made at the first pair of leaves.
  std::optional<QORPolyOverlayContactDetector> detector;
  std::vector<NearTriangle> near[2];
};

/// Loads the triangles of a leaf that reach into a box.
void LoadNearTriangles(const QORBVHNodeConst& leaf, const QORPolyBoxf& box, const SimpleFanCorners& fans,
                       std::vector<NearTriangle>& records) {
  records.clear();
  QORPolyOverlayFace* face = CellBVHAttribute::GetOverlayFace(leaf);
  if (!face) ThrowExceptionHR(E_FAIL);
  for (const QORBVHItem& item : leaf.GetTree().GetItems(leaf)) {
    if (!item.box.IsIntersecting(box)) continue;
    NearTriangle& record = records.emplace_back();
    record.cell = face;
    record.number = item.number;
    ThrowIfFailed(record.ComputeBox());
    record.fans = fans.Get(record);
  }
}

void TestLeafPair(const QORBVHNodeConst& a, const QORBVHNodeConst& b,
                  const TriangleContactOperator::Filter& filter, const SimpleFanCorners& fans,
                  NodeQuery& query) {
  LoadNearTriangles(a, b.GetBox(), fans, query.near[0]);
  if (query.near[0].empty()) return;
  LoadNearTriangles(b, a.GetBox(), fans, query.near[1]);
  for (std::size_t i = 0; i < query.near[0].size(); ++i) {
    const NearTriangle& first = query.near[0][i];
    ThrowIfFailed(query.detector->SetSide(0, first));
    for (std::size_t j = &a == &b ? i + 1 : 0; j < query.near[1].size(); ++j) {
      const NearTriangle& second = query.near[1][j];
      if (SimpleFanCorners::HaveOneInCommon(first.fans, second.fans) || !first.box.IsIntersecting(second.box))
        continue;
      const Triangle firstKey(first.cell->id, first.number), secondKey(second.cell->id, second.number);
      if (firstKey == secondKey || !filter(firstKey, secondKey)) continue;
      NonTolerantContactInfo info;
      ThrowIfFailed(query.detector->SetSide(1, second));
      if (IsDone(query.detector->ComputeLocationCodes(info))) query.contacts.push_back(info);
    }
  }
}

}  // namespace

template <>
HRESULT TriangleContactOperator::GetNonTolerantContactInfo(const QORBVHNodeConst& first,
                                                           const QORBVHNodeConst& second,
                                                           const std::function<bool(int, int)>& operandFilter,
                                                           const std::function<bool(const Triangle&)>&,
                                                           bool dropMultiPoint,
                                                           std::vector<NonTolerantContactInfo>& contacts,
                                                           std::vector<Triangle>& triangles) const {
  const bool isWithinOne = &first == &second;
  const SimpleFanCorners fans = isWithinOne ? SimpleFanCorners(_overlay) : SimpleFanCorners();
  const HubLeaves hubsOfFirst = isWithinOne ? HubLeaves() : FindHubLeaves(first, second.GetBox());
  const HubLeaves hubsOfSecond = isWithinOne ? HubLeaves() : FindHubLeaves(second, first.GetBox());
  const auto mayMeet = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) {
    if (!a.GetBox().IsIntersecting(b.GetBox())) return false;
    if (!a.GetAttribute() || !b.GetAttribute()) return true;
    const QORPolyOverlayFace* faceA = CellBVHAttribute::GetOverlayFace(a);
    const QORPolyOverlayFace* faceB = CellBVHAttribute::GetOverlayFace(b);
    return !faceA || !faceB || operandFilter(faceA->operand->index, faceB->operand->index);
  };
  const auto leafPair = [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b, NodeQuery& query) {
    if (hubsOfFirst.MeetOnlyAtHub(a, hubsOfSecond, b, 0)) return;
    if (!query.detector) {
      query.detector.emplace(_overlay);
      query.detector->NoFlatnessTest = true;
      query.detector->ComputeOrientation = false;
      query.detector->SetDropMultiPoint(dropMultiPoint);
    }
    TestLeafPair(a, b, _filter, fans, query);
  };
  const QORExpRounding nearest;
  const ThreadMode mode = _overlay.GetThreadMode();
  std::vector<NodeQuery> queries;
  const HRESULT code = Poly::CodeOf([&] {
    queries = isWithinOne ? DescendPairs<NodeQuery>(first, mayMeet, leafPair, mode)
                          : DescendPairs<NodeQuery>(first, second, mayMeet, leafPair, mode);
  });
  if (FAILED(code)) return code;

  for (const NodeQuery& query : queries)
    contacts.insert(contacts.end(), query.contacts.begin(), query.contacts.end());
  std::sort(contacts.begin(), contacts.end(), TrianglePairLess);
  contacts.erase(std::unique(contacts.begin(), contacts.end(), TrianglePairEqual), contacts.end());
  std::sort(triangles.begin(), triangles.end());
  triangles.erase(std::unique(triangles.begin(), triangles.end()), triangles.end());
  return S_OK;
}

}  // namespace Poly::Overlay
