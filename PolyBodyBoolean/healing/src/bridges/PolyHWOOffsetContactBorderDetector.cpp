#include "PolyHWOOffsetContactBorderDetector.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numbers>
#include <set>
#include <tuple>

#include "PolyDisjointSets.h"
#include "PolyHWONormalGeoLayer.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayCreation.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlaySheetTurns.h"
#include "PolyOverlayTipPoints.h"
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
using Code = QORPolyIntersectionPoint;

namespace {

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

/// Appends the tips on the shortest way over bars, without its end. Between the ends of a cut that is the
/// cut.
HRESULT AppendWay(const QORPolyBodyOverlay& overlay, const Tip& from, const Tip& to, std::vector<Tip>& tips) {
  struct Way {
    double length;  ///< from there to the end
    Tip next;
  };
  std::map<Tip, Way> ways{{to, {0, to}}};
  std::set<std::pair<double, Tip>> queue{{0, to}};  // by the length of the whole way at best
  for (std::set<Tip> visited; !visited.contains(from);) {
    if (queue.empty()) return E_FAIL;
    const Tip tip = queue.extract(queue.begin()).value().second;
    if (!visited.insert(tip).second) continue;
    const QORMathPoint position = GetTipHandlePosition(overlay, tip);
    for (const Tip& neighbour : GetNeighbours(overlay, tip)) {
      const QORMathPoint there = GetTipHandlePosition(overlay, neighbour);
      const double length = ways.at(tip).length + there.DistanceTo(position);
      const auto [way, isNew] = ways.try_emplace(neighbour, Way{length, tip});
      if (!isNew && way->second.length <= length) continue;
      way->second = {length, tip};
      queue.emplace(length + there.DistanceTo(GetTipHandlePosition(overlay, from)), neighbour);
    }
  }
  for (Tip tip = from; tip != to; tip = ways.at(tip).next) tips.push_back(tip);
  return S_OK;
}

/// Appends `from` and the nodes that lie between it and `to`. A sheet that has fewer waits at the end.
HRESULT AppendPath(const QORPolyBodyOverlay& overlay, const GapNode& from, const GapNode& to,
                   GapCurve& curve) {
  std::vector<Tip> ways[2];
  for (const int sheet : {0, 1})
    if (const HRESULT code = AppendWay(overlay, from[sheet], to[sheet], ways[sheet]); FAILED(code))
      return code;
  for (std::size_t i = 0; i < std::max(ways[0].size(), ways[1].size()); ++i)
    curve.push_back({i < ways[0].size() ? ways[0][i] : to[0], i < ways[1].size() ? ways[1][i] : to[1]});
  return S_OK;
}

/// Gives each sheet a small length of its own. Without it, sheets in one plane and the walls of their shells
/// would meet in areas instead of curves.
std::map<Tip, double> GetShifts(const QORPolyBodyOverlay& overlay, double distance) {
  constexpr double LargestShift = 1e-3;  // in distances
  std::map<Tip, int> numbers;
  Poly::DisjointSets sheets;
  for (const Key& triangle : OverlayFaceIterator(overlay)) {
    Tip tips[3];
    if (FAILED(GetTriangleTipHandles(overlay, triangle, tips))) continue;
    for (const Tip& tip : tips) {
      const auto [entry, isNew] = numbers.try_emplace(tip);
      if (isNew) entry->second = sheets.Add();
      sheets.Unite(numbers[tips[0]], entry->second);
    }
  }
  std::map<Tip, double> shifts;
  for (const auto& [tip, number] : numbers) {
    // Multiples of the golden ratio keep apart.
    const double spread = (sheets.Find(number) + 1) * std::numbers::phi;
    shifts[tip] = LargestShift * distance * (spread - std::floor(spread));
  }
  return shifts;
}

}  // namespace

HRESULT OffsetContactBorderDetector::Run(QORPolyBodyOverlay& overlay, double distance,
                                         std::vector<GapCurve>& curves) {
  const QORExpRounding nearest;
  HRESULT code = UnifyTurns(overlay);
  if (SUCCEEDED(code)) code = QORPolyOverlayMakeManifold(overlay).Run();
  if (FAILED(code) || distance <= 0 || CountFaceTriangles(overlay) == 0) return code;
  if (code = GetContacts(*BuildOffsetShells(overlay, distance)); FAILED(code)) return code;
  std::vector<GapChain> chains = GetClosedChains();
  FilterShortCurves(overlay, chains, distance);
  // Curves that nearly meet would be cut into slivers.
  constexpr double Rounding = 1e-2;  // in distances
  RoundGapChains(overlay, Rounding * distance, chains);
  if (code = GetConformalCurves(overlay, chains); FAILED(code) || chains.empty()) return code;

  QORPolyOverlayTriangulatorN triangulator(overlay, nullptr);
  triangulator.options.triangleContactMode = QORPolyOverlayTriangulatorN::IntersectionsWithCompletion;
  constexpr unsigned TipsPerPointOfCurves = 4;  // There are hardly any crossings left.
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
  const std::map<Tip, double> shifts = GetShifts(overlay, distance);
  for (const Key& triangle : OverlayFaceIterator(overlay)) {
    Tip tips[3];
    if (IsTriangleKept(overlay, triangle) || FAILED(GetTriangleTipHandles(overlay, triangle, tips))) continue;
    int vertices[2][3];  // by sheet and corner
    for (int corner = 0; corner < 3; ++corner) {
      QORMathPoint position;
      QORMathVector normal;
      // But for the shift, the shells end where the sheets do.
      const double shift = shifts.at(tips[corner]);
      layer.GetOffsetPosition(triangle, tips[corner], shift, position, normal);
      for (const int sheet : {0, 1}) {
        const QORMathPoint point = position + normal * ((sheet == 0 ? distance : -distance) + shift);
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
  GapSegment segment{};
  PointId ids[2] = {};
  for (const int side : {0, 1}) {
    const Origin& origin = _origins[contact.sides[side].number - 1];
    segment.triangles[side] = origin.triangle;
    for (const int end : {0, 1}) {
      const int count = points[end].place.GetKind(side),
                first = count == Code::Inside ? 0 : points[end].place.GetNumber(side);
      for (int i = 0; i < count; ++i) {
        const int corner = (first + i) % 3;
        segment.ends[end][side][origin.corners[corner]] +=
            count == Code::Corner ? 1 : points[end].coordinates[side][i];
        ids[end][side][i] = contact.sides[side].vertices[corner];
      }
      std::sort(ids[end][side].begin(), ids[end][side].end());
    }
  }
  for (int mirror = 0; mirror < 2; ++mirror) {
    for (int reversal = 0; reversal < 2; ++reversal) {
      _segments[ids[0]].emplace(ids[1], segment);
      std::swap(ids[0], ids[1]);
      std::swap(segment.ends[0], segment.ends[1]);
    }
    std::swap(segment.triangles[0], segment.triangles[1]);
    for (const int end : {0, 1}) {
      std::swap(ids[end][0], ids[end][1]);
      std::swap(segment.ends[end][0], segment.ends[end][1]);
    }
  }
}

std::vector<GapChain> OffsetContactBorderDetector::GetClosedChains() const {
  std::vector<GapChain> chains;
  std::set<PointId> visited;
  for (const auto& start : _segments) {
    GapChain chain;
    PointId point = start.first, previous = start.second.begin()->first;
    while (_segments.at(point).size() == 2 &&
           visited.insert(std::min(point, PointId{point[1], point[0]})).second) {
      auto next = _segments.at(point).begin();
      if (next->first == previous) ++next;
      chain.push_back(next->second);
      previous = std::exchange(point, next->first);
    }
    if (!chain.empty() && point == start.first) chains.push_back(std::move(chain));
  }
  return chains;
}

void OffsetContactBorderDetector::FilterShortCurves(const QORPolyBodyOverlay& overlay,
                                                    std::vector<GapChain>& chains, double distance) {
  constexpr std::size_t LeastPoints = 3;
  constexpr double LeastSpread = 12;  // in distances
  std::erase_if(chains, [&](const GapChain& chain) {
    if (std::any_of(chain.begin(), chain.end(),
                    [&](const GapSegment& segment) { return AreNeighbours(overlay, segment.triangles); }))
      return true;
    const auto getStart = [&](const GapSegment& segment) {
      return GetPosition(overlay, segment.triangles[0], segment.ends[0][0]);
    };
    double spread = 0;
    for (const GapSegment& segment : chain) spread += getStart(chain[0]).DistanceTo(getStart(segment));
    return chain.size() < LeastPoints || spread < LeastSpread * distance;
  });
}

HRESULT OffsetContactBorderDetector::GetConformalCurves(QORPolyBodyOverlay& overlay,
                                                        const std::vector<GapChain>& chains) {
  std::map<std::tuple<const QORPolyOverlayElement*, double, double>, QORPolyOverlayTip*> tipAt;
  const auto getTip = [&](const Key& triangle, const Place& place, QORPolyOverlayTip*& tip) {
    QORPolyOverlayElement* element = GetOrCreateTriangle(overlay, triangle);
    double weights[3] = {place[0], place[1], place[2]};
    ReduceToSubElement(element, weights);
    if (tip = element->AsTip(); tip) return S_OK;
    QORPolyOverlayTip*& known = tipAt[{element, weights[0], weights[1]}];
    if (!known) {
      const QORPolyOverlayTip prototype(element->cell, GetPosition(overlay, triangle, place));
      HRESULT code = overlay.AddTip(prototype, known);
      QORPolyOverlayPoint* link = nullptr;
      if (SUCCEEDED(code))
        code = AddPointOnElement(overlay, known, element, /*isExplicitLink=*/true, weights, link);
      if (FAILED(code)) return code;
    }
    tip = known;
    return S_OK;
  };
  for (const GapChain& chain : chains) {
    GapCurve& curve = _curves.emplace_back(chain.size());
    for (std::size_t i = 0; i < chain.size(); ++i)
      for (const int sheet : {0, 1}) {
        const Key& triangle = chain[i].triangles[sheet];
        QORPolyOverlayTip *start = nullptr, *end = nullptr;
        HRESULT code = getTip(triangle, chain[i].ends[0][sheet], start);
        if (SUCCEEDED(code)) code = getTip(triangle, chain[i].ends[1][sheet], end);
        QORPolyOverlayBar* bar = nullptr;
        if (SUCCEEDED(code) && start != end)
          code = AddSegmentBetweenTips(overlay, start, end, bar, overlay.GetFace(triangle.cellId),
                                       /*addLink=*/true);
        if (FAILED(code)) return code;
        _placesOfTips.emplace(start, &curve[i][sheet]);
      }
  }
  return S_OK;
}

void OffsetContactBorderDetector::PrepareMergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* mergedAway) {
  while (auto place = _placesOfTips.extract(mergedAway)) {
    place.key() = kept;
    _placesOfTips.insert(std::move(place));
  }
}

void OffsetContactBorderDetector::RemoveTip(QORPolyOverlayTip* tip) {
  while (const auto place = _placesOfTips.extract(tip))
    if (!tip->IsImplicit()) *place.mapped() = Tip(tip->cell, tip->index);
}

HRESULT OffsetContactBorderDetector::BuildBorderCurves(const QORPolyBodyOverlay& overlay,
                                                       std::vector<GapCurve>& curves) {
  for (const auto& [tip, place] : _placesOfTips) *place = Tip(tip->cell, tip->index);
  for (GapCurve& nodes : _curves) {
    std::erase_if(nodes, [](const GapNode& node) { return node[0].IsNull() || node[1].IsNull(); });
    GapCurve& curve = curves.emplace_back();
    for (std::size_t i = 0; i < nodes.size(); ++i)
      if (const HRESULT code = AppendPath(overlay, nodes[i], GetSuccessor(nodes, i), curve); FAILED(code))
        return code;
  }
  return S_OK;
}

}  // namespace Poly::HWO
