#include "PolyHWOOffsetContactBorderDetector.h"

#include <algorithm>
#include <deque>
#include <memory>
#include <set>

#include "PolyHWONormalGeoLayer.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayContactRegistration.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayMakeManifold.h"
#include "QORPolyOverlayTriangulatorN.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using Key = PolyOverlay::Triangle;
using Place = QORPolyIntersectionPoint;

namespace {

/// Makes the record of a point from its weights on two triangles.
ContactPointRecord MakePoint(const double weights[2][3], const QORMathPoint& position) {
  Place place;
  double coordinates[2][3];
  for (const int side : {0, 1}) {
    for (int edge = 0; edge < 3; ++edge)
      if (weights[side][(edge + 2) % 3] == 0) place.code |= 1 << (edge + 3 * side);
    const int first = place.GetKind(side) == Place::Edge ? place.GetNumber(side) : 0;
    for (int i = 0; i < 3; ++i) coordinates[side][i] = weights[side][(first + i) % 3];
  }
  return ContactPointRecord(place, coordinates, position);
}

/// The tip itself, and those that share a triangle with it.
std::set<Tip> GetNeighbours(const QORPolyBodyOverlay& overlay, const Tip& tip) {
  std::set<Tip> neighbours;
  Tip corners[3];
  for (const OrientedTriangle& around : TipTriangleIterator(overlay, tip))
    if (SUCCEEDED(GetTriangleTipHandles(overlay, around.GetKey(), corners)))
      neighbours.insert(corners, corners + 3);
  return neighbours;
}

/// The shells of neighbours meet in every hollow crease, where there is no gap.
bool AreNeighbours(const QORPolyBodyOverlay& overlay, const std::array<Key, 2>& triangles) {
  Tip a[3], b[3];
  return SUCCEEDED(GetTriangleTipHandles(overlay, triangles[0], a)) &&
         SUCCEEDED(GetTriangleTipHandles(overlay, triangles[1], b)) &&
         std::find_first_of(a, a + 3, b, b + 3) != a + 3;
}

/// Appends `from` and the nodes that lie between it and `to` on the shortest way over points of the overlay.
HRESULT AppendPath(const QORPolyBodyOverlay& overlay, const GapNode& from, const GapNode& to,
                   GapCurve& curve) {
  std::map<GapNode, GapNode> next{{to, to}};
  for (std::deque<GapNode> queue{to}; !next.contains(from); queue.pop_front()) {
    if (queue.empty()) return E_FAIL;
    const std::set<Tip> onSecondSheet = GetNeighbours(overlay, queue.front()[1]);
    for (const Tip& a : GetNeighbours(overlay, queue.front()[0]))
      for (const Tip& b : onSecondSheet) {
        const QORPolyOverlayTip *first = FindTip(overlay, a), *second = FindTip(overlay, b);
        const bool isNode = GapNode{a, b} == from || (first && second && GetTipContactSide(first, second));
        if (isNode && next.emplace(GapNode{a, b}, queue.front()).second) queue.push_back({a, b});
      }
  }
  for (GapNode node = from; node != to; node = next[node]) curve.push_back(node);
  return S_OK;
}

}  // namespace

HRESULT OffsetContactBorderDetector::Run(QORPolyBodyOverlay& overlay, double distance,
                                         std::vector<GapCurve>& curves) {
  const QORExpRounding nearest;
  HRESULT code = QORPolyOverlayMakeManifold(overlay).Run();
  if (FAILED(code) || distance <= 0 || CountFaceTriangles(overlay) == 0) return code;
  if (code = GetContacts(*BuildOffsetShells(overlay, distance)); FAILED(code)) return code;
  std::vector<Chain> chains = GetClosedChains();
  FilterShortCurves(overlay, chains, distance);
  if (code = GetConformalCurves(overlay, chains); FAILED(code) || chains.empty()) return code;

  QORPolyOverlayTriangulatorN triangulator(overlay, nullptr);
  triangulator.options.triangleContactMode = QORPolyOverlayTriangulatorN::IntersectionsWithCompletion;
  // Curves that cross hand their crossings on to each other, which need not end.
  constexpr unsigned TipsPerPointOfCurves = 4;
  triangulator.options.newTipLimit = TipsPerPointOfCurves * static_cast<unsigned>(_placesOfTips.size());
  overlay.AddObserver(this);
  code = triangulator.ProcessContacts(nullptr, nullptr, /*skipSubstitution=*/true);
  if (SUCCEEDED(code)) code = triangulator.Triangulate(nullptr, nullptr, nullptr);
  overlay.RemoveObserver(this);
  return FAILED(code) ? code : BuildBorderCurves(overlay, curves);
}

zul::SharedPtr<QORPolyBody> OffsetContactBorderDetector::BuildOffsetShells(QORPolyBodyOverlay& overlay,
                                                                           double distance) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  const NormalGeoLayer layer(overlay);
  std::map<std::pair<Tip, std::array<double, 3>>, int> vertexAt;
  for (const Key& triangle : OverlayFaceIterator(overlay)) {
    Tip tips[3];
    if (IsTriangleKept(overlay, triangle) || FAILED(GetTriangleTipHandles(overlay, triangle, tips))) continue;
    int vertices[2][3];  // by sheet and corner
    for (int corner = 0; corner < 3; ++corner) {
      QORMathPoint position;
      QORMathVector normal;
      // The shells end where the sheets do. If they reached farther, those of a box and of its lid would have
      // walls in one plane, whose intersection is no curve.
      layer.GetOffsetPosition(triangle, tips[corner], /*distance=*/0, position, normal);
      for (const int sheet : {0, 1}) {
        const QORMathPoint point = position + normal * (sheet == 0 ? distance : -distance);
        int& vertex = vertexAt[{tips[corner], {point.x, point.y, point.z}}];
        if (vertex == 0) mesh->AddVertex(point, vertex);
        vertices[sheet][corner] = vertex;
      }
    }
    const auto add = [&](std::array<int, 3> sheets, std::array<int, 3> corners) {
      int number = 0;
      if (SUCCEEDED(mesh->AddTriangle(vertices[sheets[0]][corners[0]], vertices[sheets[1]][corners[1]],
                                      vertices[sheets[2]][corners[2]], number)))
        _origins.push_back({triangle, corners});
    };
    add({0, 0, 0}, {0, 1, 2});
    add({1, 1, 1}, {0, 2, 1});
    for (int a = 0; a < 3; ++a)
      if (const int b = (a + 1) % 3; GetTrianglesOnBar(overlay, tips[a], tips[b]).size() == 1) {
        add({0, 0, 1}, {b, a, a});
        add({0, 1, 1}, {b, a, b});
      }
  }
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::New(/*withVolumes=*/false);
  body->MakeFace(mesh.get());
  return body;
}

HRESULT OffsetContactBorderDetector::GetContacts(QORPolyBody& shells) {
  const auto options = std::make_shared<QORPolyBodyOverlayOptions>();
  options->SetAcceptNonManifoldElement(true);
  const QORPolyBodyOperandInfo operands[] = {{&shells, nullptr, 0}};
  std::shared_ptr<QORPolyBodyOverlay> overlay;
  const QORMathTransformation* frame = nullptr;
  HRESULT code = ComputeOverlayRange(options, operands, overlay, frame, nullptr);
  if (SUCCEEDED(code)) code = BuildTriangleKDTree(*overlay, 0);
  if (FAILED(code)) return code;

  Poly::Overlay::TriangleContactOperator search(*overlay);
  search.SetFilter([](const Key& a, const Key& b) { return a < b; });
  search.SetDegenerateCallback([](QORPolyBodyOverlay&, const Key&) { return S_OK; });
  search.SetContactCallback([this](ContactRecord& contact) {
    AddShellContact(contact);
    return S_OK;
  });
  const auto setUp = [](QORPolyOverlayContactDetector& detector) {
    detector.SetTolerance(0);
    return S_OK;
  };
  const std::vector<Key> triangles = OverlayFaceIterator(*overlay);
  return search.GetContacts(triangles, *GetTriangleKDTree(*overlay), setUp, 0);
}

void OffsetContactBorderDetector::AddShellContact(const ContactRecord& contact) {
  const auto& points = contact.points;
  if (points.size() != 2 || points[0].isSharedVertex || points[1].isSharedVertex || points[0].registered ||
      points[1].registered)
    return;
  Segment segment{};
  PointId ids[2] = {};
  for (const int side : {0, 1}) {
    const Origin& origin = _origins[contact.sides[side].number - 1];
    segment.triangles[side] = origin.triangle;
    for (const int end : {0, 1}) {
      const int count = points[end].place.GetKind(side),
                first = count == Place::Inside ? 0 : points[end].place.GetNumber(side);
      for (int i = 0; i < count; ++i) {
        const int corner = (first + i) % 3;
        segment.weights[end][side][origin.corners[corner]] +=
            count == Place::Corner ? 1 : points[end].coordinates[side][i];
        ids[end][side][i] = contact.sides[side].vertices[corner];
      }
      std::sort(ids[end][side].begin(), ids[end][side].end());
    }
  }
  for (int mirror = 0; mirror < 2; ++mirror) {
    for (int reversal = 0; reversal < 2; ++reversal) {
      _segments[ids[0]].emplace(ids[1], segment);
      std::swap(ids[0], ids[1]);
      std::swap(segment.weights[0], segment.weights[1]);
    }
    std::swap(segment.triangles[0], segment.triangles[1]);
    for (const int end : {0, 1}) {
      std::swap(ids[end][0], ids[end][1]);
      std::swap(segment.weights[end][0], segment.weights[end][1]);
    }
  }
}

std::vector<OffsetContactBorderDetector::Chain> OffsetContactBorderDetector::GetClosedChains() const {
  std::vector<Chain> chains;
  std::set<PointId> visited;
  for (const auto& start : _segments) {
    Chain chain;
    PointId point = start.first, previous = start.second.begin()->first;
    while (_segments.at(point).size() == 2 &&
           visited.insert(std::min(point, PointId{point[1], point[0]})).second) {
      auto next = _segments.at(point).begin();
      if (next->first == previous) ++next;
      chain.emplace_back(point, next->second);
      previous = std::exchange(point, next->first);
    }
    if (!chain.empty() && point == start.first) chains.push_back(std::move(chain));
  }
  return chains;
}

QORMathPoint OffsetContactBorderDetector::GetPosition(const QORPolyBodyOverlay& overlay,
                                                      const Segment& segment, int end, int side) {
  QORMathPoint corners[3];
  GetTrianglePositions(overlay, segment.triangles[side], corners);
  const double* const weights = segment.weights[end][side];
  return corners[0] + (corners[1] - corners[0]) * weights[1] + (corners[2] - corners[0]) * weights[2];
}

void OffsetContactBorderDetector::FilterShortCurves(const QORPolyBodyOverlay& overlay,
                                                    std::vector<Chain>& chains, double distance) {
  constexpr std::size_t LeastPoints = 3;
  constexpr double LeastSpread = 12;  // in distances
  std::erase_if(chains, [&](const Chain& chain) {
    if (std::any_of(chain.begin(), chain.end(),
                    [&](const auto& link) { return AreNeighbours(overlay, link.second.triangles); }))
      return true;
    const QORMathPoint first = GetPosition(overlay, chain[0].second, 0, 0);
    double spread = 0;
    for (const auto& link : chain) spread += first.DistanceTo(GetPosition(overlay, link.second, 0, 0));
    return chain.size() < LeastPoints || spread < LeastSpread * distance;
  });
}

HRESULT OffsetContactBorderDetector::GetConformalCurves(QORPolyBodyOverlay& overlay,
                                                        const std::vector<Chain>& chains) {
  for (const Chain& chain : chains) {
    std::vector<QORPolyOverlayPoint*> points(chain.size());
    auto& tips = _conformalChains.emplace_back();
    for (std::size_t i = 0; i < chain.size(); ++i) {
      const Segment& segment = chain[i].second;
      ContactRecord record;
      for (const int side : {0, 1}) {
        const Key& triangle = segment.triangles[side];
        record.sides[side] = {triangle.cellId, 3, triangle.triangle};
        GetTriangleVertices(overlay.GetFace(triangle.cellId), triangle.triangle, record.sides[side].vertices);
      }
      const std::size_t ends[2] = {i, (i + 1) % chain.size()};
      for (const int end : {0, 1}) {
        record.points.push_back(MakePoint(segment.weights[end], GetPosition(overlay, segment, end, 0)));
        record.points.back().registered = points[ends[end]];
      }
      if (const HRESULT code = RegisterContact(record, overlay, /*permanent=*/true); FAILED(code))
        return code;
      for (const int end : {0, 1}) points[ends[end]] = record.points[end].registered;
      if (!points[i] || !points[i]->IsBetweenTips()) return E_FAIL;

      auto& pair =
          tips.emplace_back(std::array{points[i]->GetSupport(0)->AsTip(), points[i]->GetSupport(1)->AsTip()});
      const QORMathPoint onFirstSheet = record.points[0].position;
      if (pair[1]->position.SquareDistanceTo(onFirstSheet) < pair[0]->position.SquareDistanceTo(onFirstSheet))
        std::swap(pair[0], pair[1]);
    }
  }
  for (auto& tips : _conformalChains)
    for (auto& pair : tips)
      for (QORPolyOverlayTip*& tip : pair) _placesOfTips.emplace(tip, &tip);
  return S_OK;
}

void OffsetContactBorderDetector::ReplaceTip(const QORPolyOverlayTip* former, QORPolyOverlayTip* tip) {
  while (auto place = _placesOfTips.extract(former)) {
    *place.mapped() = tip;
    if (tip) _placesOfTips.emplace(tip, place.mapped());
  }
}

HRESULT OffsetContactBorderDetector::BuildBorderCurves(const QORPolyBodyOverlay& overlay,
                                                       std::vector<GapCurve>& curves) const {
  for (const auto& tips : _conformalChains) {
    GapCurve nodes;
    for (const auto& pair : tips)
      if (pair[0] && pair[1])
        nodes.push_back({Tip(pair[0]->cell, pair[0]->index), Tip(pair[1]->cell, pair[1]->index)});
    GapCurve& curve = curves.emplace_back();
    for (std::size_t i = 0; i < nodes.size(); ++i)
      if (const HRESULT code = AppendPath(overlay, nodes[i], GetSuccessor(nodes, i), curve); FAILED(code))
        return code;
  }
  return S_OK;
}

}  // namespace Poly::HWO
