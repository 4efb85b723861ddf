#include "QORPolyOverlayIntersector.h"

#include <algorithm>
#include <unordered_map>
#include <utility>
#include <vector>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTriangleIterator.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTreeLeaves.h"
#include "QORBVHNodePairDescent.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;
namespace Debug = Poly::Overlay::Debug;

namespace {

/// Knows which triangles lie on each other, by the patches that tie them. These must not change meanwhile.
class TiedTriangles {
 public:
  /// Returns true if a patch ties triangle k of the pair to the other one, or to one that shares a corner
  /// with it.
  bool IsTiedNear(const FaceTrianglePair& pair, int k) {
    const QORPolyOverlayTriangle* const own = pair.faces[k]->GetTriangle(pair.triangles[k]);
    if (!own || !own->patches) return false;
    const std::vector<Tip>& tied = GetTiedCorners(*own);
    Tip corners[3];
    GetTriangleTipHandles(pair.faces[1 - k], pair.triangles[1 - k], corners);
    return std::ranges::any_of(corners,
                               [&](const Tip& tip) { return std::ranges::binary_search(tied, tip); });
  }

 private:
  const std::vector<Tip>& GetTiedCorners(const QORPolyOverlayTriangle& triangle) {
    std::vector<Tip>& corners = _corners[&triangle];
    if (!corners.empty()) return corners;
    for (const QORPolyCopatch* side : triangle.Patches())
      for (int i = 0; i <= side->GetMate()->support->GetDimension(); ++i)
        corners.push_back(GetVertexKey(side->GetMate()->support, i));
    std::ranges::sort(corners);
    corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
    return corners;
  }

  /// By triangle: the corners of those that are tied to it, in the order of their keys.
  std::unordered_map<const QORPolyOverlayTriangle*, std::vector<Tip>> _corners;
};

bool IsSliver(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, double width) {
  const double longest = std::max({a.DistanceTo(b), b.DistanceTo(c), c.DistanceTo(a)});
  return ((b - a) ^ (c - a)).Norm() <= width * longest;
}

/// Returns true if triangle k reaches farther than the tolerance to both sides of the other one's plane, or
/// if it does so together with what lies beyond its sides in that plane. Slivers are passed over: they lie
/// near the plane only because they are small.
bool Straddles(const FaceTrianglePair& pair, int k, double tolerance) {
  const QORMathPoint* const plane = pair.positions[1 - k];
  const QORMathVector normal = ((plane[1] - plane[0]) ^ (plane[2] - plane[0])).Normalized();
  const auto getSide = [&](const QORMathPoint& position) {
    const double height = (position - plane[0]) * normal;
    return (height > tolerance) - (height < -tolerance);
  };
  struct Crossing {
    QORPolyOverlayFace* face;
    int a, b;
  };
  constexpr std::size_t MostCrossings = 40;
  const QORMathPoint* const corners = pair.positions[k];
  int sides[3];
  for (int i = 0; i < 3; ++i) sides[i] = getSide(corners[i]);
  bool isAbove = std::count(sides, sides + 3, 1) > 0, isBelow = std::count(sides, sides + 3, -1) > 0;
  if (isAbove == isBelow && (isAbove || !IsSliver(corners[0], corners[1], corners[2], 2 * tolerance)))
    return isAbove;

  std::vector<Crossing> front;
  for (int i = 0; i < 3; ++i)
    if (sides[i] == 0 && sides[(i + 1) % 3] == 0)
      front.push_back({pair.faces[k], pair.vertices[k][i], pair.vertices[k][(i + 1) % 3]});
  std::vector<Triangle> seen{Triangle(pair.faces[k], pair.triangles[k])};
  for (std::size_t i = 0; i < front.size() && i < MostCrossings && !(isAbove && isBelow); ++i) {
    int a = front[i].a, b = front[i].b;
    QORPolyOverlayCell* const owner = GetOverlayCellOfBar(front[i].face, a, b);
    for (const OrientedTriangle& around : EdgeTriangles(owner, a, b)) {
      if (std::count(seen.begin(), seen.end(), around.GetKey())) continue;
      seen.push_back(around.GetKey());
      const int side = getSide(around.GetPosition(2));
      isAbove |= side > 0;
      isBelow |= side < 0;
      if (side == 0 &&
          IsSliver(around.GetPosition(0), around.GetPosition(1), around.GetPosition(2), 2 * tolerance))
        for (const int end : {0, 1}) front.push_back({around.face, around.vertex[end], around.vertex[2]});
    }
  }
  return isAbove && isBelow;
}

/// Returns true if the segment is longer than noise and lies where two triangles clearly pass through each
/// other. Where patches tie both triangles, as all over near copies, even a long crossing tells nothing.
bool IsClearCrossing(const QORPolyOverlaySegment& segment, TiedTriangles& ties, double tolerance) {
  constexpr double TellingLength = 4;
  if (!(segment.flags & QORPolyOverlaySegment::Detected) ||
      segment.begin->GetPosition().DistanceTo(segment.end->GetPosition()) <= TellingLength * tolerance)
    return false;
  FaceTrianglePair pair;
  for (const int k : {0, 1}) {
    const QORPolyOverlayTriangle* const triangle = segment.side[k].support->AsTriangle();
    if (!triangle) return false;
    pair.faces[k] = triangle->GetFace();
    pair.triangles[k] = triangle->index;
  }
  return SUCCEEDED(pair.Load()) && !(ties.IsTiedNear(pair, 0) && ties.IsTiedNear(pair, 1)) &&
         Straddles(pair, 0, tolerance) && Straddles(pair, 1, tolerance);
}

/// Returns all points that hang together with a clear crossing.
std::vector<QORPolyOverlayPoint*> FindPointsOfClearCurves(const QORPolyBodyOverlay& overlay,
                                                          TiedTriangles& ties) {
  const double tolerance = overlay.GetOptions().GetOverlayingTolerance();
  std::vector<QORPolyOverlayPoint*> found;
  KeySet<const QORPolyOverlayPoint*> seen;
  for (QORPolyOverlayPoint* start : overlay.Points()) {
    if (!start->ring || seen.Insert(start) != S_OK) continue;
    std::vector<QORPolyOverlayPoint*> connected{start};
    bool isClear = false;
    for (std::size_t i = 0; i < connected.size(); ++i)
      for (const QORPolyOverlaySegment* segment : SegmentsAround(connected[i])) {
        isClear = isClear || IsClearCrossing(*segment, ties, tolerance);
        QORPolyOverlayPoint* const other = segment->GetOtherPoint(connected[i]);
        if (seen.Insert(other) == S_OK) connected.push_back(other);
      }
    if (isClear) found.insert(found.end(), connected.begin(), connected.end());
  }
  return found;
}

class PairProcessor final : public QORBVHNodePairDescent::BVHNodePairProcessor {
 public:
  PairProcessor(QORPolyBodyOverlay& overlay, const QORBVHNodePairDescent& descent,
                TrianglePairOperator& operation, const QORPolyOverlayIntersector::PairFilter& filter,
                const QORPolyOverlayIntersector::GetIdOperand& operandOf)
      : _options(overlay.GetOptions()),
        _descent(descent),
        _operation(operation),
        _filter(filter),
        _leaves{TreeLeaves(overlay.GetOperand(operandOf(0))), TreeLeaves(overlay.GetOperand(operandOf(1)))},
        _tolerance(_options.DoTolerant() && operation.IsTolerant() ? _options.GetOverlayingTolerance() : 0) {}

  HRESULT GetStatus() const { return _status; }

  /// To be called after the descent. Where a curve that is more than noise ends at a pair that was passed
  /// over, it goes on there.
  void CloseCurves(const QORPolyBodyOverlay& overlay) {
    if (_passedOver.empty()) return;
    std::ranges::sort(_passedOver, {}, &PassedOver::triangles);
    std::vector<QORPolyOverlayPoint*> ends = FindPointsOfClearCurves(overlay, _ties);
    for (std::size_t i = 0; i < ends.size() && SUCCEEDED(_status); ++i)
      if (ends[i]->IsStored() && ends[i]->GetValence() == 1) _status = GoOnFrom(*ends[i], ends);
  }

  bool MustDescend(const QORBVHNodeConst& first, const QORBVHNodeConst& second) override {
    if (!IsWanted(first, second)) return false;
    for (const int side : {0, 1}) {
      if (_faces[side] || !(_faces[side] = _leaves[side].GetFace(side == 0 ? first : second))) continue;
      _descent.Descend(first, second, *this);
      _faces[side] = nullptr;
      return false;
    }
    return !first.IsLeaf() || !second.IsLeaf();
  }

  HRESULT ProcessNodePair(const QORBVHNodeConst& first, const QORMathTransformation*,
                          const QORBVHNodeConst& second, const QORMathTransformation*) override {
    if (!_faces[0] || !_faces[1] || !first.IsLeaf() || !second.IsLeaf() || !IsWanted(first, second))
      return _status;
    const TreeLeaves::Leaf &a = _leaves[0].Read(first, *_faces[0]), &b = _leaves[1].Read(second, *_faces[1]);
    if (_leaves[0].GetHubs().MeetOnlyAtHub(first, _leaves[1].GetHubs(), second, _tolerance)) return S_OK;
    _near.clear();
    for (const TreeLeaves::Item& item : a.items)
      if (item.box.IsIntersecting(b.box, _tolerance)) _near.push_back(&item);
    for (const TreeLeaves::Item& other : b.items) {
      if (_near.empty() || !other.box.IsIntersecting(a.box, _tolerance)) continue;
      for (const TreeLeaves::Item* own : _near)
        if (own->box.IsIntersecting(other.box, _tolerance) && FAILED(Process(own->triangle, other.triangle)))
          return _status = E_FAIL;
    }
    return S_OK;
  }

 private:
  bool IsWanted(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const {
    return SUCCEEDED(_status) && (!_faces[0] || _faces[0] != _faces[1]) &&
           (!_filter || _filter(first, second));
  }

  /// Two triangles that cross by no more than the tolerance, if at all.
  struct PassedOver {
    std::pair<Triangle, Triangle> triangles;
    bool isDone = false;
  };

  PassedOver* FindPassedOver(const Triangle& first, const Triangle& second) {
    const std::pair key(first, second);
    const auto found = std::ranges::lower_bound(_passedOver, key, {}, &PassedOver::triangles);
    return found != _passedOver.end() && found->triangles == key ? &*found : nullptr;
  }

  HRESULT Process(int first, int second) {
    FaceTrianglePair pair;
    for (const int k : {0, 1}) {
      pair.faces[k] = _faces[k];
      pair.triangles[k] = k == 0 ? first : second;
    }
    if (FAILED(pair.Load())) return E_FAIL;
    // Beside a patch the faces cross only by their noise, unless each clearly passes through the other.
    if (!_options.DoTolerant() || _operation.HandlesCoplanarPairs() ||
        !(_ties.IsTiedNear(pair, 0) || _ties.IsTiedNear(pair, 1)))
      return _operation.Process(pair);
    constexpr double ShareOfRounding = 0.01;
    const double noise = _options.GetOverlayingTolerance();
    const auto cross = [&](double depth) { return Straddles(pair, 0, depth) && Straddles(pair, 1, depth); };
    if (cross(noise)) return _operation.Process(pair);
    const bool areSolids = std::ranges::all_of(pair.faces, [](const QORPolyOverlayFace* face) {
      return face->operand->dimensions == QORPolyOverlayOperand::Solids;
    });
    // Where a surface only touches the other operand, rounding must not lead a curve on.
    if (areSolids || cross(ShareOfRounding * noise))
      _passedOver.push_back({{Triangle(_faces[0], first), Triangle(_faces[1], second)}});
    return S_OK;
  }

  /// Intersects those pairs around the end of a curve that were passed over, and adds the points in which the
  /// curve may end now.
  HRESULT GoOnFrom(const QORPolyOverlayPoint& end, std::vector<QORPolyOverlayPoint*>& ends) {
    for (const OrientedTriangle& a : ElementTriangleIterator(end.GetSupport(0)))
      for (const OrientedTriangle& b : ElementTriangleIterator(end.GetSupport(1))) {
        PassedOver* const found = FindPassedOver(a.GetKey(), b.GetKey());
        if (!found || std::exchange(found->isDone, true)) continue;
        QORPolyOverlayFace* const faces[2] = {a.face, b.face};
        const int triangles[2] = {a.triangle, b.triangle};
        if (FAILED(IntersectFaceTriangles(_operation, faces, triangles))) return E_FAIL;
        for (const QORPolyCopoint* side : FaceTriangleElementIterator(a.face, a.triangle))
          ends.push_back(side->GetPoint());
      }
    return S_OK;
  }

  const QORPolyBodyOverlayOptions& _options;
  const QORBVHNodePairDescent& _descent;
  TrianglePairOperator& _operation;
  const QORPolyOverlayIntersector::PairFilter& _filter;
  TreeLeaves _leaves[2];
  double _tolerance;
  QORPolyOverlayFace* _faces[2] = {};  ///< null while the descent is above the faces
  std::vector<const TreeLeaves::Item*> _near;
  TiedTriangles _ties;
  std::vector<PassedOver> _passedOver;
  HRESULT _status = S_OK;
};

}  // namespace

void QORPolyOverlayIntersector::BeginStage(QORPolyOverlayDebug* debug) const {
  if (debug) debug->BeginStage(Debug::eOverlay, IsTolerant() ? Debug::ePatchDetection : Debug::eIntersect);
}

void QORPolyOverlayIntersector::EndStage(QORPolyOverlayDebug* debug, QORPolyBodyOverlay& overlay,
                                         HRESULT status) const {
  if (debug)
    debug->EndStage(Debug::eOverlay, IsTolerant() ? Debug::ePatchDetection : Debug::eIntersect, &overlay,
                    status);
}

HRESULT QORPolyOverlayIntersector::Run(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                       const QORBVHNodePairDescent& descent, const GetIdOperand& operandOf,
                                       QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) const {
  return Descend(first, second, descent, {}, operandOf, overlay, debug);
}

HRESULT QORPolyOverlayIntersector::Run(const QORBVHNodeConst& first,
                                       const QORMathTransformation* firstTransformation,
                                       const QORBVHNodeConst& second,
                                       const QORMathTransformation* secondTransformation,
                                       const GetIdOperand& operandOf, QORPolyBodyOverlay& overlay,
                                       QORPolyOverlayDebug* debug) const {
  return Run(first, firstTransformation, second, secondTransformation, {}, operandOf, overlay, debug);
}

HRESULT QORPolyOverlayIntersector::Run(const QORBVHNodeConst& first,
                                       const QORMathTransformation* firstTransformation,
                                       const QORBVHNodeConst& second,
                                       const QORMathTransformation* secondTransformation,
                                       const PairFilter& filter, const GetIdOperand& operandOf,
                                       QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) const {
  const QORBVHNodePairDescent descent(firstTransformation, secondTransformation,
                                      GetFlooredTolerance(overlay, !IsTolerant()));
  return Descend(first, second, descent, filter, operandOf, overlay, debug);
}

HRESULT QORPolyOverlayIntersector::Descend(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                           const QORBVHNodePairDescent& descent, const PairFilter& filter,
                                           const GetIdOperand& operandOf, QORPolyBodyOverlay& overlay,
                                           QORPolyOverlayDebug* debug) const {
  BeginStage(debug);
  HRESULT status = E_FAIL;
  if (const std::unique_ptr<TrianglePairOperator> operation = CreateTriangleIntersector(overlay)) {
    PairProcessor processor(overlay, descent, *operation, filter, operandOf);
    if (descent.Clash(first, second)) descent.Descend(first, second, processor);
    processor.CloseCurves(overlay);
    status = processor.GetStatus();
  }
  EndStage(debug, overlay, status);
  return status;
}

std::unique_ptr<TrianglePairOperator> QORPolyOverlayExactIntersector::CreateTriangleIntersector(
    QORPolyBodyOverlay& overlay) const {
  return std::make_unique<OverlayTriangleIntersector>(overlay, _mode);
}

std::unique_ptr<TrianglePairOperator> QORPolyOverlayTolerantIntersector::CreateTriangleIntersector(
    QORPolyBodyOverlay& overlay) const {
  return std::make_unique<CoplanarPatchOperator>(overlay.GetOptions());
}
