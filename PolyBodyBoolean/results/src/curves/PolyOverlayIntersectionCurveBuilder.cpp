/*
 * Turns the contacts between two operands into a body of wires. Segments are first joined into
 * chains that each stay on one pair of cells; then an open chain becomes one edge and a closed one
 * two. In tolerant mode, chain ends that lie close together are merged before edges are made.
 * Merged ends and finished vertices are both looked up by place, so edges that meet there share a
 * vertex. Positions come from the side of the chosen operand.
 */
#include "PolyOverlayIntersectionCurveBuilder.h"

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyOverlayEdgeTangentComputer.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlaySegmentChains.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyLine.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyPoint.h"

namespace PolyOverlay {

// The order of the two sides does not matter, as a contact may store its operands either way
// round.
bool LiesOnCells(const QORPolyOverlayContact* contact, const QORPolyOverlayCell* a,
                 const QORPolyOverlayCell* b) {
  const QORPolyOverlayCell *const first = contact->GetSupport(0)->cell, *const second =
                                                                            contact->GetSupport(1)->cell;
  return (first == a && second == b) || (first == b && second == a);
}

void GetCellPointsByOperand(const QORPolyOverlayPoint* point, QORPolyCellPoint cellPoints[2]) {
  GetCellPoints(point, cellPoints);
  // `GetCellPoints` follows the order in which the sides are stored. If operand 0 is on the second
  // side, the entries change places, so that index 0 stands for operand 0.
  if (&GetSideOnOperand(point, 0) != point->side) std::swap(cellPoints[0], cellPoints[1]);
}

void NotifyContactCells(QORPolyBodyNaryObserver& observer, QORPolyCell* result,
                        const QORPolyOverlayContact* contact) {
  QORPolyOverlayCell* const cells[] = {contact->GetSupport(0)->cell, contact->GetSupport(1)->cell};
  // A contact of a cell with itself names that cell once, since `CollectOperandCellsFromSet` does
  // not remove duplicates.
  NotifyCellEnd(observer, result, CollectOperandCellsFromSet({cells, cells[0] == cells[1] ? 1u : 2u}));
}

/// Gathers the chains of segments between the two operands.
class IntersectionCurveBuilder::IntersectionChainConsumer final : public SegmentChainVisitor {
 public:
  std::vector<Chain> chains;

 private:
  static bool JoinsOperands(const QORPolyOverlaySegment* segment) {
    return segment->GetSupport(0)->GetOperand() != segment->GetSupport(1)->GetOperand();
  }
  // 0 turns down a segment within one operand. For the others this also notes the two cells that
  // `Accept` compares with, so it has to be called for a chain's first segment before the chain
  // grows. If no tangents can be had from the cells, the segment's own direction is kept.
  int GetDirection(QORPolyOverlaySegment* segment) override {
    if (!JoinsOperands(segment)) return 0;
    for (const int operand : {0, 1}) _cells[operand] = GetSideOnOperand(segment, operand).support->cell;
    EdgeTangentComputer tangents;
    return tangents.SetCells(_cells[0], _cells[1]) ? tangents.GetSegmentOrientation(segment) : 1;
  }
  // Ends a chain where either cell changes, so that one pair of cells holds for the whole edge in
  // `BuildChainEdge`.
  bool Accept(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    return LiesOnCells(point, _cells[0], _cells[1]) && LiesOnCells(segment, _cells[0], _cells[1]);
  }
  QORPolyOverlaySegment* GetNext(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    return GetNextSegmentOfChain(point, segment, JoinsOperands);
  }
  // The last point comes without a segment. A chain thus has one point more than segments, and
  // segment i lies between points i and i + 1, on which the voting and the cutting rely.
  void Emit(QORPolyOverlayPoint* point, QORPolyOverlaySegment* segment) override {
    _chain.points.push_back(point);
    if (segment) _chain.segments.push_back(segment);
  }
  void EndChain() override { chains.push_back(std::exchange(_chain, {})); }

  QORPolyOverlayCell* _cells[2] = {};
  Chain _chain;
};

// Can be called repeatedly, each time starting from nothing. With other than two operands it
// answers S_FALSE and the observer hears nothing.
HRESULT IntersectionCurveBuilder::Build(QORPolyBodyOverlay& overlay,
                                        const QORMathTransformation* transformation) {
  _body.Reset();
  _mergedEnds.RemoveAll();
  _vertices.RemoveAll();
  if (overlay.GetNbOperands() != 2) return S_FALSE;
  IntersectionChainConsumer consumer;
  SegmentChainWalker(consumer).WalkAll(overlay);

  QORSetOfInt kept;
  // Only the chosen operand lends its sag to the result.
  kept.Insert(_operand);
  constexpr bool WiresOnly[4] = {false, true, false, false};
  _body = NewResultBody(overlay, kept, WiresOnly, /*native=*/true, /*keepVolumes=*/false);
  std::vector<QORPolyBodyOperandInfo> operands;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    operands.push_back({operand->body.get(), operand->GetTransformation(), operand->tag});
  if (_observer) _observer->Begins(operands);
  // Geometry is offered only while no operand has been touched, and the observer is asked only
  // then.
  _reportsGeometry = _observer && !overlay.HasTouchedOperand() && _observer->RequestGeometryEvents();

  // 0 switches the merging off and makes the test for tiny loops in `BuildChain` exact.
  const double resolution = overlay.GetOptions().DoTolerant() ? overlay.GetOptions().GetGMResolution() : 0;
  if (resolution > 0) MergeEnds(consumer.chains, resolution);
  HRESULT code = S_OK;
  for (std::size_t i = 0; i < consumer.chains.size() && SUCCEEDED(code); ++i)
    code = BuildChain(std::move(consumer.chains[i]), resolution);
  // Finding no curve is S_FALSE and not a failure: the observer still gets the empty body.
  if (SUCCEEDED(code)) code = _body->GetNbEdges() > 0 ? S_OK : S_FALSE;
  if (FAILED(code)) _body.Reset();
  if (_observer && _body) _observer->Result(_body.get(), transformation);
  if (_observer) _observer->Ends(code);
  return code;
}

const QORPolyCopoint& IntersectionCurveBuilder::GetOwnSide(const QORPolyOverlayPoint* point) const {
  return GetSideOnOperand(point, _operand);
}

/// Points on one tip are one place.
unsigned IntersectionCurveBuilder::GetPlaceKey(const QORPolyOverlayPoint* point) const {
  const QORPolyOverlayElement* const support = GetOwnSide(point).support;
  return support->IsTip() ? support->serial : point->serial;
}

void IntersectionCurveBuilder::MergeEnds(const std::vector<Chain>& chains, double resolution) {
  // The ends are sorted along a unit direction to which hardly any model is square.
  const QORMathVector skew(0.36, 0.48, 0.8);
  std::vector<QORPolyOverlayPoint*> ends;
  for (const Chain& chain : chains) ends.insert(ends.end(), {chain.points.front(), chain.points.back()});
  const auto getPosition = [&](const QORPolyOverlayPoint* end) { return GetOwnSide(end).GetPosition(); };
  const auto getHeight = [&](const QORPolyOverlayPoint* end) {
    return (getPosition(end) - QORMathPoint()) * skew;
  };
  std::stable_sort(ends.begin(), ends.end(), [&](auto* a, auto* b) { return getHeight(a) < getHeight(b); });

  const int count = static_cast<int>(ends.size());
  Poly::DisjointSets groups(count);
  // With a resolution of 0.01 and heights 1.000, 1.006 and 1.014, the first end is compared with
  // the second only, and the second with the third. If both pairs are close enough all three
  // become one group, although the outer two are farther apart than the resolution.
  for (int i = 0; i < count; ++i)
    for (int j = i + 1; j < count && getHeight(ends[j]) - getHeight(ends[i]) <= resolution; ++j)
      if (getPosition(ends[i]).DistanceTo(getPosition(ends[j])) <= resolution) groups.Unite(i, j);
  for (int i = 0; i < count; ++i) _mergedEnds.Update(GetPlaceKey(ends[i]), ends[groups.Find(i)]);
}

QORPolyOverlayPoint* IntersectionCurveBuilder::GetMergedEnd(QORPolyOverlayPoint* point) const {
  // A place that was not merged is not in the map, and the point then stays itself.
  _mergedEnds.Locate(GetPlaceKey(point), point);
  return point;
}

int IntersectionCurveBuilder::VoteChainOrientation(const Chain& chain) const {
  int votes = 0;
  // The voter judges a segment in its own direction, so the vote changes sign where the chain runs
  // through it from its other end. A tie counts as -1 and turns the chain round.
  for (std::size_t i = 0; i < chain.segments.size(); ++i)
    votes += _voter(chain.segments[i]) * (chain.segments[i]->begin == chain.points[i] ? 1 : -1);
  return votes > 0 ? 1 : -1;
}

// Works on its own copy of the chain, because it may reverse it and replace its ends.
HRESULT IntersectionCurveBuilder::BuildChain(Chain chain, double resolution) {
  if (_voter && VoteChainOrientation(chain) < 0) {
    // Both lists are turned, so that segment i still lies between points i and i + 1: P0 P1 P2
    // with S0 S1 becomes P2 P1 P0 with S1 S0.
    std::reverse(chain.points.begin(), chain.points.end());
    std::reverse(chain.segments.begin(), chain.segments.end());
  }
  // Has to follow the vote, which compares points with the beginnings of segments, and to precede
  // the test for a loop, as merging can close a chain.
  for (QORPolyOverlayPoint** end : {&chain.points.front(), &chain.points.back()}) *end = GetMergedEnd(*end);
  const std::size_t last = chain.segments.size();
  if (GetPlaceKey(chain.points[0]) != GetPlaceKey(chain.points[last])) return BuildChainEdge(chain, 0, last);

  // A loop is cut in the middle, unless all of it lies at its vertex.
  const auto leavesVertex = [&](const QORPolyOverlayPoint* point) {
    return GetOwnSide(point).GetPosition().DistanceTo(GetOwnSide(chain.points[0]).GetPosition()) > resolution;
  };
  // A loop of one segment has no inner point to cut at. S_FALSE is a success for `Build`, which
  // goes on with the next chain.
  if (last == 1 || std::none_of(chain.points.begin(), chain.points.end(), leavesVertex)) return S_FALSE;
  // Five segments are cut at point 3, into edges of three and two segments.
  const std::size_t middle = (last + 1) / 2;
  const HRESULT code = BuildChainEdge(chain, 0, middle);
  return FAILED(code) ? code : BuildChainEdge(chain, middle, last);
}

HRESULT IntersectionCurveBuilder::BuildChainEdge(const Chain& chain, std::size_t first, std::size_t last) {
  // The vertices come before `BeginEdge`, so that their events do not fall between those of the
  // edge.
  QORPolyVertex *const start = BuildChainVertex(chain.points[first]), *const end = BuildChainVertex(
                                                                          chain.points[last]);
  const QORPolyOverlaySegment* const segment = chain.segments[first];
  EdgeTangentComputer tangents;
  const auto line = zul::SharedPtr<QORPolyLine>::Attach(QORPolyLine::New());
  // The first segment speaks for all, because a chain stays on one pair of cells.
  const bool hasTangents = tangents.SetCells(GetSideOnOperand(segment, 0).support->cell,
                                             GetSideOnOperand(segment, 1).support->cell);
  const auto layer = hasTangents ? line->AddVertexTangentLayer() : nullptr;

  if (_observer) _observer->BeginEdge();
  for (std::size_t i = first; i <= last; ++i) {
    const QORPolyOverlayPoint* const point = chain.points[i];
    if (const HRESULT code = line->AppendVertex(GetOwnSide(point).GetPosition()); FAILED(code)) return code;
    QORMathVector tangent;
    // Only a full S_OK is stored; at other points the layer gets no tangent.
    if (layer && tangents.ComputeTangent(point, tangent) == S_OK) layer->Set(line->GetLastVertex(), tangent);
    if (!_reportsGeometry) continue;
    QORPolyCellPoint cellPoints[2];
    GetCellPointsByOperand(point, cellPoints);
    _observer->AppendCurveVertex(line->GetLastVertex(), cellPoints);
  }
  QORPolyEdge* const edge = start && end ? _body->MakeEdge(line.get(), start, end) : nullptr;
  if (edge && _observer) NotifyContactCells(*_observer, edge, segment);
  return edge ? S_OK : E_FAIL;
}

// Makes one vertex for each place, at the position of the first point that asks for it. A failed
// attempt is remembered as null too, and each edge that needs that place then fails.
QORPolyVertex* IntersectionCurveBuilder::BuildChainVertex(QORPolyOverlayPoint* point) {
  QORPolyVertex* vertex = nullptr;
  if (_vertices.Locate(GetPlaceKey(point), vertex)) return vertex;
  vertex = _body->MakeVertex(
      zul::SharedPtr<QORPolyPoint>::Attach(QORPolyPoint::New(GetOwnSide(point).GetPosition())).get());
  _vertices.Insert(GetPlaceKey(point), vertex);
  if (!vertex || !_observer) return vertex;
  QORPolyCellPoint cellPoints[2];
  GetCellPointsByOperand(point, cellPoints);
  // Without geometry events the observer gets an empty span instead of the cell points.
  _observer->BeginVertex({cellPoints, _reportsGeometry ? 2u : 0u});
  NotifyContactCells(*_observer, vertex, point);
  return vertex;
}

}  // namespace PolyOverlay
