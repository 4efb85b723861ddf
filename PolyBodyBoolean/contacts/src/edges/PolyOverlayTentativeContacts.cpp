// Within a tolerance an edge meets the other operand in many ways at once: on a triangle, along its sides, at
// its corners. All these points and segments are entered on trial, and one chain is then chosen for each
// stretch of the edge.
//
// The choice is a search for longest paths in a directed graph without cycles. The nodes are the points on
// the edge in their order along it, the arcs are the segments between them, and one sweep along the edge
// (`ChainSearch`) finds for each node the chain that reaches it from farthest back, by dynamic programming.
// Of chains that begin at one place, that with the better score wins (`Preference`). Then the longest chain
// is kept, what it covers is closed to the others, and what is left of these competes again. A sweep over n
// points and m segments takes (n + m) log n steps.

#include "PolyOverlayTentativeContacts.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <queue>

#include "PolyExceptionHR.h"
#include "PolyOverlayCoordinates.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayEdge.h"

namespace PolyOverlay {

namespace {

constexpr int None = -1;

/// A point on an edge. The tips and bars of the edge are its *slots*, numbered along it: tips even, bars odd.
/// A point at the ends of a loop has two nodes.
struct Node {
  QORPolyCopoint* side;
  int slot;
  double parameter, gap;

  // The best chain that ends here.
  int root = None, previous = None;
  QORPolyOverlaySegment* incoming = nullptr;
  double cost = 0, gapIntegral = 0;
  bool isContinued = false;

  /// Orders the points along the edge.
  auto GetRank() const { return std::tuple(slot, parameter, gap, side->owner->id); }
  auto GetPlace() const { return std::pair(slot, parameter); }
};

std::vector<Node> CollectNodes(QORPolyOverlayEdge& edge, std::vector<const QORPolyOverlayElement*>& slots) {
  std::vector<int> vertices;
  for (const int vertex : QORPolyCurveVertexIterator(*edge.curve)) vertices.push_back(vertex);
  if (edge.curve->IsClosed()) vertices.push_back(vertices.front());

  std::vector<Node> nodes;
  QORMathPoint position;
  double length = 0;
  const auto addSlot = [&](const QORPolyOverlayElement* element) {
    for (QORPolyCopoint* side = element ? element->points : nullptr; side; side = side->GetNext())
      if (!side->owner->IsSingleSided())
        nodes.push_back({side, static_cast<int>(slots.size()),
                         length + (element->IsBar() ? position.DistanceTo(side->GetPosition()) : 0),
                         GetCopointDistance(side->GetPoint())});
    slots.push_back(element);
  };
  for (std::size_t i = 0; i < vertices.size(); ++i) {
    const QORMathPoint before = position;
    edge.GetVertexPosition(vertices[i], position);
    if (i > 0) length += before.DistanceTo(position);
    addSlot(edge.GetTip(vertices[i]));
    if (i + 1 < vertices.size()) addSlot(edge.GetBar(vertices[i], vertices[i + 1]));
  }
  std::sort(nodes.begin(), nodes.end(),
            [](const Node& a, const Node& b) { return a.GetRank() < b.GetRank(); });
  return nodes;
}

/// Finds for each point of an edge the chain that leads to it from farthest back.
class ChainSearch {
 public:
  ChainSearch(QORPolyOverlayEdge& edge, const TentativeContacts& contacts,
              TentativeContacts::Preference preference)
      : _contacts(contacts),
        _prefersEdges(preference == TentativeContacts::AlongEdges),
        _resolution(edge.GetOverlay().GetOptions().GetGMResolution()) {
    nodes = CollectNodes(edge, _slots);
    for (int n = 0; n < std::ssize(nodes); ++n) _nodeAt[{nodes[n].slot, nodes[n].side->owner->id}] = n;
    for (int first = 0, end = 0; first < std::ssize(nodes); first = end) {
      while (end < std::ssize(nodes) && nodes[end].GetPlace() == nodes[first].GetPlace()) ++end;
      // Segments between points at one place have no direction, so they are tried until nothing changes.
      for (bool hasChanged = end - first > 1; std::exchange(hasChanged, false);)
        for (int n = first; n < end; ++n) hasChanged |= RelaxFrom(n, /*samePlace=*/true);
      for (int n = first; n < end; ++n) RelaxFrom(n, /*samePlace=*/false);
    }
  }

  int GetRoot(int n) const { return nodes[n].root == None ? n : nodes[n].root; }
  /// Lower is better.
  std::pair<double, double> GetScore(const Node& node) const {
    return {_prefersEdges ? -node.cost : node.cost, node.gapIntegral};
  }

  std::vector<Node> nodes;

 private:
  bool RelaxFrom(int from, bool samePlace) {
    bool hasChanged = false;
    const int slot = nodes[from].slot;
    QORPolyOverlayPoint* const point = nodes[from].side->GetPoint();
    for (QORPolyOverlaySegment* segment : SegmentsAround(point)) {
      if (!_prefersEdges && !_contacts.IsTentative(segment)) continue;
      for (int other = slot; other <= (slot | 1) + 1; ++other) {
        const auto to = _nodeAt.find({other, segment->GetOtherPoint(point)->id});
        if (to == _nodeAt.end()) continue;
        const auto here = nodes[from].GetPlace(), there = nodes[to->second].GetPlace();
        if (samePlace ? there != here : there <= here) continue;
        const QORPolyOverlayElement* const carrier = _slots[other == slot ? slot : slot | 1];
        for (const QORPolyCosegment& side : segment->side)
          if (side.support == carrier) hasChanged |= Relax(from, to->second, side, samePlace);
      }
    }
    return hasChanged;
  }

  bool Relax(int from, int to, const QORPolyCosegment& side, bool samePlace) {
    Node &start = nodes[from], next = nodes[to];
    const double gapIntegral = (start.gap + next.gap) * (next.parameter - start.parameter);
    const double square =
        start.side->GetMate()->GetPosition().SquareDistanceTo(next.side->GetMate()->GetPosition());
    if (_prefersEdges)
      next.cost = start.cost + (side.GetMate()->support->cell->AsEdge() ? square : 0);
    else
      next.cost =
          start.cost + gapIntegral + (next.side->support->IsTip() ? 0 : std::sqrt(square) * _resolution);
    next.gapIntegral = start.gapIntegral + gapIntegral;
    next.root = GetRoot(from);
    next.previous = from;
    next.incoming = side.GetSegment();

    const auto known = nodes[GetRoot(to)].GetPlace(), offered = nodes[next.root].GetPlace();
    const bool isBetter =
        offered < known || (!samePlace && offered == known && GetScore(next) < GetScore(nodes[to]));
    if (isBetter || !samePlace) start.isContinued = true;
    if (isBetter) nodes[to] = next;
    return isBetter;
  }

  const TentativeContacts& _contacts;
  bool _prefersEdges;
  double _resolution;
  std::vector<const QORPolyOverlayElement*> _slots;
  std::map<std::pair<int, unsigned>, int> _nodeAt;  ///< by slot and id of the point
};

}  // namespace

void TentativeContacts::Touch(QORPolyOverlayContact* contact, bool isNew) {
  if (isNew) _new.Set(contact);
  if (_tentative.Set(contact)) _touched.push_back(contact);
}

QORPolyOverlayPoint* TentativeContacts::AddPoint(const QORPolyOverlayPoint& prototype) {
  QORPolyOverlayPoint* point = nullptr;
  const bool isNew = Poly::IsDone(_overlay.AddPoint(prototype, point));
  if (point) Touch(point, isNew);
  return point;
}

void TentativeContacts::AddSegment(QORPolyOverlayPoint* p, QORPolyOverlayPoint* q) {
  if (p == q) return;
  QORPolyOverlaySegment* segment = nullptr;
  const bool isNew = Poly::IsDone(_overlay.AddSegmentBetweenPoints(p, q, nullptr, nullptr, false, segment));
  if (segment) Touch(segment, isNew);
}

void TentativeContacts::SelectChains(QORPolyOverlayEdge& edge, Preference preference) {
  if (!edge.curve || edge.curve->GetFirstVertex() == 0) return;
  const ChainSearch search(edge, *this, preference);
  const std::vector<Node>& nodes = search.nodes;

  struct Chain {
    int root, end;
  };
  const auto rankOf = [&](const Chain& chain) {
    return std::tuple(nodes[chain.root].parameter - nodes[chain.end].parameter,
                      search.GetScore(nodes[chain.end]), chain.end);
  };
  const auto isWorse = [&](const Chain& a, const Chain& b) { return rankOf(b) < rankOf(a); };
  std::priority_queue<Chain, std::vector<Chain>, decltype(isWorse)> chains(isWorse);
  for (int n = 0; n < std::ssize(nodes); ++n)
    if (!nodes[n].isContinued) chains.push({search.GetRoot(n), n});

  std::vector<bool> isCovered(nodes.size());  // by a chain that was kept
  while (!chains.empty()) {
    const Chain chain = chains.top();
    chains.pop();
    // Of a chain that runs into a covered stretch, the last piece outside of it competes again.
    Chain rest{None, None};
    for (int n = chain.end; n != None; n = n == chain.root ? None : nodes[n].previous) {
      if (isCovered[n] && rest.end != None) break;
      if (!isCovered[n]) rest = {n, rest.end == None ? n : rest.end};
    }
    if (rest.root != chain.root || rest.end != chain.end) {
      if (rest.end != None) chains.push(rest);
      continue;
    }
    for (int n = chain.end;; n = nodes[n].previous) {
      _tentative.Reset(nodes[n].side->owner);
      if (n == chain.root) break;
      _tentative.Reset(nodes[n].incoming);
    }
    int n = chain.root;
    while (n > 0 && nodes[n - 1].GetPlace() == nodes[chain.root].GetPlace()) --n;
    for (; n < std::ssize(nodes) && nodes[n].GetPlace() <= nodes[chain.end].GetPlace(); ++n)
      isCovered[n] = true;
  }
}

void TentativeContacts::RemoveRest() {
  for (QORPolyOverlayContact* contact : _touched)
    if (contact->IsStored() && _tentative.Has(contact) && _new.Has(contact)) _overlay.RemoveContact(contact);
  _touched.clear();
  _tentative.ResetAll();
  _new.ResetAll();
}

}  // namespace PolyOverlay
