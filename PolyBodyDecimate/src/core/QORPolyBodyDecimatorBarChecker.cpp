/*
 * Decides whether a bar may collapse, by the shape that the new position would give and by the
 * topology around its two nodes. An accepted placement also leaves notes for the collapse: the
 * deviations that the neighbouring curve bars would take over and, if wanted, the reference lines
 * of edge bars. As an observer of the graph, the checker moves these notes along when bars merge
 * or go. There is only one set of pending deviations, so the collapse has to follow CheckPlacement
 * before another bar is checked.
 */
#include "QORPolyBodyDecimatorBarChecker.h"

#include <algorithm>
#include <cmath>

#include "PolySmallVector.h"
#include "QORPolyMathGeoDistanceUtil.h"

using namespace Poly::Decimate;
using Checker = QORPolyBodyDecimatorBarChecker;

namespace {

/// Of 60 degrees, the most by which one collapse may turn a triangle.
constexpr double LeastSquareCosine = 0.25;

/// Returns true if the cosine between two directions reaches the limit; false when one has no length.
bool BendsTooSharply(const QORMathVector& u, const QORMathVector& v, double limit) {
  // Both vectors start at the node, so a straight curve has cosine -1 and a sharp bend one near 1.
  // Equal vectors are no bend: they arise when a neighbour was joined to both merged nodes, which
  // now share one place.
  if (u == QORMathVector() || v == QORMathVector() || u == v) return false;
  const double product = u * v;
  // Squares lose the sign, so differing signs are settled first. Below, a negative limit turns the
  // comparison round: for limit -0.5 a cosine of -0.2 reaches it, as 0.04 <= 0.25.
  if (limit == 0 || limit * product < 0) return product >= 0;
  const double bound = limit * limit * u.SquareNorm() * v.SquareNorm();
  return limit > 0 ? product * product >= bound : product * product <= bound;
}

}  // namespace

double Checker::Line::DistanceTo(const QORMathPoint& point) const {
  return std::sqrt(QORPolyMathGeoDistanceUtil::SqDistanceMin_PointLine(point, {first, second}));
}

Checker::QORPolyBodyDecimatorBarChecker(Graph& graph, bool mergeEdgeBars, bool recordLines)
    : _graph(graph), _mergeEdgeBars(mergeEdgeBars), _recordLines(recordLines) {
  // The graph calls back into this object until the destructor unregisters it, so the graph has to
  // outlive the checker.
  _graph.RegisterObserver(this);
}

Checker::~QORPolyBodyDecimatorBarChecker() { _graph.UnregisterObserver(this); }

// ---- placement ----

bool Checker::CheckPlacement(int bar, int a, int b, Positions positions) {
  // Forgets the bar of the last check, so that a bar off the curves leaves no pending deviations
  // that its removal could store.
  _currentBar = 0;
  if (IsCurveBar(bar) && !CheckEdgeDeviation(bar, a, b, positions)) return false;
  // Each node keeps its own fan, so the triangles of both are tested, each time without those that
  // reach the other node.
  if (!CheckNormalDeviation(a, b, positions) || !CheckNormalDeviation(b, a, positions)) return false;
  if (_recordLines) RecordReferenceLines(bar, a, b, positions[0]);
  return true;
}

/// The bar in which the curve goes on behind the node; 0 where it ends or branches.
int Checker::FindNextCurveBar(int bar, int node) const {
  int next = 0;
  for (const int other : BarsAt(_graph, node)) {
    const bool isAlike = _graph.IsBoundaryBar(bar)
                             ? _graph.IsBoundaryBar(other)
                             : _graph.IsEdgeBar(other) &&
                                   (_mergeEdgeBars || _graph.GetBarCell(other) == _graph.GetBarCell(bar));
    // Bars that lie on each other, in several sheets, are one piece of the curve.
    if (!isAlike || _graph.GetMate(other, node) == _graph.GetMate(bar, node)) continue;
    // A second bar to another node means that the curve branches here.
    if (next && _graph.GetMate(other, node) != _graph.GetMate(next, node)) return 0;
    next = other;
  }
  return next;
}

/// The largest of all bars that lie on this one.
double Checker::GetDeviation(int bar) const {
  double deviation = 0;
  const int node = _graph.Node0(bar), far = _graph.Node1(bar);
  for (const int twin : BarsAt(_graph, node))
    if (_graph.GetMate(twin, node) == far)
      if (const auto found = _deviations.find(twin); found != _deviations.end())
        deviation = std::max(deviation, found->second);
  return deviation;
}

bool Checker::CheckEdgeDeviation(int bar, int a, int b, Positions positions) {
  _currentBar = bar;
  for (int end = 0; end < 2; ++end) {
    const int node = end == 0 ? a : b;
    SideBar& side = _sideBars[end];
    side = {FindNextCurveBar(bar, node), 0};
    for (int frame = 0; side.bar && frame < _graph.GetNbFrames(); ++frame) {
      const QORMathPoint& neighbour = _graph.GetPosition(_graph.GetMate(side.bar, node), frame);
      const double square = QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(
          _graph.GetPosition(node, frame), {neighbour, positions[frame]});
      // The node's distance to the new segment is added to what earlier collapses have cost. At
      // 0.1 from it, with 0.02 on this bar and 0.05 on the side bar, the sum is 0.15. Adding
      // bounds the total drift without keeping the original curve.
      const double deviation = std::sqrt(square) + std::max(GetDeviation(bar), GetDeviation(side.bar));
      // The negation also refuses NaN.
      if (!(deviation <= _edgeDeviation)) return false;
      side.deviation = std::max(side.deviation, deviation);
    }
  }
  return true;
}

bool Checker::CheckNormalDeviation(int node, int excluded, Positions positions) const {
  for (const int bar : BarsAt(_graph, node)) {
    const int next = _graph.NextBarInFan(node, bar);
    const int first = _graph.GetMate(bar, node), second = _graph.GetMate(next, node);
    // Triangles with both nodes vanish in the collapse, so their normals don't matter.
    if (!next || first == excluded || second == excluded) continue;
    for (int frame = 0; frame < _graph.GetNbFrames(); ++frame) {
      const QORMathPoint &p = _graph.GetPosition(first, frame), &q = _graph.GetPosition(second, frame);
      const QORMathPoint &from = _graph.GetPosition(node, frame), &to = positions[frame];
      const QORMathVector before = (p - from) ^ (q - from), after = (p - to) ^ (q - to);
      const double product = before * after;
      // Comparing squares saves the roots but loses the sign, hence the separate test of the
      // product. Normals of length 2 and 3 at 60 degrees give 3, and 9 is just enough against 0.25
      // * 4 * 9. A triangle without area, before or after, is refused.
      if (!(product > 0) || product * product < LeastSquareCosine * before.SquareNorm() * after.SquareNorm())
        return false;
    }
  }
  return true;
}

// ---- topology ----

/// Where several sheets lie on each other, the collapse has to be an ordinary one in each of them.
bool Checker::CheckSheets(int a, int b) {
  // The other two bars of a triangle that collapses become one.
  Poly::SmallVector<int, 8> closing;
  int nbShared = 0;
  for (const int bar : BarsAt(_graph, a)) {
    if (_graph.GetMate(bar, a) != b) continue;
    ++nbShared;
    for (const int node : {a, b})
      if (Graph::Triangle triangle; _graph.GetTriangle(node, bar, triangle)) {
        closing.push_back(triangle.bars[1]);
        closing.push_back(triangle.bars[2]);
      }
  }
  const auto countSheets = [&](int node) {
    int count = 0;
    // A fan whose first bar has no next one is no sheet, so it isn't counted.
    for (int fan = _graph.GetFirstFan(node); fan; fan = _graph.GetNextFan(node, fan))
      count += _graph.NextBarInFan(node, fan) != 0;
    return count;
  };
  // If both nodes have more sheets than bars between them, the collapse would tie together sheets
  // that had no bar in common: with two sheets at each node and one bar, it is refused.
  if (std::min(countSheets(a), countSheets(b)) > nbShared) return false;

  _marks.resize(_graph.GetMaxNodeIndex() + 1);
  // A new stamp makes all older marks void, so the array needn't be cleared for each check.
  ++_stamp;
  // A neighbour that both nodes share is allowed only as the tip of a vanishing triangle.
  // Otherwise two bars would end up between the same nodes with no triangle closing between them.
  for (const int bar : BarsAt(_graph, a))
    if (!closing.Contains(bar)) _marks[_graph.GetMate(bar, a)] = _stamp;
  for (const int bar : BarsAt(_graph, b))
    if (_marks[_graph.GetMate(bar, b)] == _stamp && !closing.Contains(bar)) return false;
  return true;
}

bool Checker::CheckTopology(int a, int b, bool avoidDuplicates) {
  // With edge bars merging, sheets may grow together, so this test is left out.
  if (!_mergeEdgeBars && !CheckSheets(a, b)) return false;
  if (!avoidDuplicates) return true;

  // Two triangles become equal when they stand on one bar, with a and b as their tips.
  for (const int bar : BarsAt(_graph, a)) {
    Graph::Triangle own, opposite;
    // The second bar of the triangle faces a, and asking from its far end gives the triangle on
    // the other side of it.
    if (_graph.GetTriangle(a, bar, own) && _graph.GetTriangle(own.nodes[2], own.bars[1], opposite) &&
        opposite.nodes[2] == b)
      return false;
  }
  return true;
}

// Returns true if at least one triangle at the two nodes survives the collapse. In a tetrahedron
// two of the four go and the answer is true; two triangles that have just this bar in common both
// vanish, and it is false.
bool Checker::LeavesTriangles(int a, int b) const {
  const auto hasOther = [&](int node, int merged) {
    for (const int bar : BarsAt(_graph, node)) {
      Graph::Triangle triangle;
      if (_graph.GetTriangle(node, bar, triangle) && triangle.nodes[1] != merged &&
          triangle.nodes[2] != merged)
        return true;
    }
    return false;
  };
  return hasOther(a, b) || hasOther(b, a);
}

bool Checker::CheckEdgeBarAngles(int bar, int a, int b, Positions positions, double cosineLimit) const {
  const auto isMerged = [&](int node) { return node == a || node == b; };
  // Both merged nodes are already seen at their common new place, and only frame 0 is looked at.
  const auto place = [&](int node) { return isMerged(node) ? positions[0] : _graph.GetPosition(node); };
  using Ends = Poly::SmallVector<int, 8>;
  const auto gather = [&](int node, Ends& ends) {
    // Edge bars that lie on each other lead to the same node and count once, or they would form a
    // pair with each other.
    for (const int other : BarsAt(_graph, node))
      if (other != bar && _graph.IsEdgeBar(other)) ends.AppendIfNew(_graph.GetMate(other, node));
  };
  const auto bends = [&](int node, const Ends& ends) {
    for (std::size_t i = 0; i < ends.size(); ++i)
      for (std::size_t j = 0; j < i; ++j)
        if (BendsTooSharply(place(ends[i]) - place(node), place(ends[j]) - place(node), cosineLimit))
          return true;
    return false;
  };

  // The merged node inherits the edge bars of both ends, so all of them go into one list and are
  // paired across the two.
  Ends neighbours;
  gather(a, neighbours);
  gather(b, neighbours);
  if (bends(a, neighbours)) return false;
  // The angles at the neighbours change as well, because one leg of each now points to the new
  // place. A neighbour that is itself merged was dealt with above and keeps an empty list.
  return std::none_of(neighbours.begin(), neighbours.end(), [&](int neighbour) {
    Ends ends;
    if (!isMerged(neighbour)) gather(neighbour, ends);
    return bends(neighbour, ends);
  });
}

// ---- what is remembered ----

void Checker::RecordReferenceLines(int bar, int a, int b, const QORMathPoint& position) {
  if (_graph.IsBoundaryBar(bar)) return;
  for (const int node : {a, b})
    for (const int other : BarsAt(_graph, node))
      if (_graph.IsEdgeBar(other))
        _lines.try_emplace(
            other, Line{_graph.GetPosition(_graph.Node0(other)), _graph.GetPosition(_graph.Node1(other))});
  if (!_graph.IsEdgeBar(bar)) return;
  // This entry exists because the loop above has visited all edge bars at both nodes, this one
  // included. The same holds for the other bars below.
  const Line collapsed = _lines.at(bar);
  for (const int node : {a, b})
    for (const int other : BarsAt(_graph, node)) {
      if (other == bar || !_graph.IsEdgeBar(other)) continue;
      const QORMathPoint& far = _graph.GetPosition(_graph.GetMate(other, node));
      // The bar will run from its far node to the new position, and the line that lies closer to
      // these two points is kept. With distances of 0.3 and 0.1 to its own line but 0 and 0.2 to
      // that of the collapsed bar, it takes over the latter.
      Line& own = _lines.at(other);
      if (own.DistanceTo(far) + own.DistanceTo(position) >
          collapsed.DistanceTo(far) + collapsed.DistanceTo(position))
        own = collapsed;
    }
}

HRESULT Checker::PrepareToMergeBars(QORPolyBarGraph&, int, int kept, int, int merged) {
  if (!IsCurveBar(merged)) return S_FALSE;
  if (const auto other = _lines.find(merged); other != _lines.end()) {
    const Line line = other->second;
    // If the kept bar has no line yet, it gets that of the merged one. Otherwise the closer line
    // wins, and on a tie the merged bar's.
    Line& own = _lines.try_emplace(kept, line).first->second;
    const QORMathPoint& p = _graph.GetPosition(_graph.Node0(kept));
    const QORMathPoint& q = _graph.GetPosition(_graph.Node1(kept));
    if (line.DistanceTo(p) + line.DistanceTo(q) <= own.DistanceTo(p) + own.DistanceTo(q)) own = line;
  }
  const double deviation = GetDeviation(merged);
  if (deviation <= GetDeviation(kept)) return S_FALSE;
  _deviations[kept] = deviation;
  return S_OK;
}

HRESULT Checker::PrepareToRemoveBar(QORPolyBarGraph&, int bar) {
  if (IsCurveBar(bar)) {
    _deviations.erase(bar);
    _lines.erase(bar);
  }
  // The pending deviations become real only when the checked bar itself is removed. A side bar
  // that goes before it is struck out, so that nothing is stored under the number of a bar that no
  // longer exists.
  for (SideBar& side : _sideBars) {
    if (side.bar == bar) side.bar = 0;
    if (side.bar && bar == _currentBar) _deviations[side.bar] = side.deviation;
  }
  return bar == _currentBar ? S_OK : S_FALSE;
}
