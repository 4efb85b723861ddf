#include "RefineToLESP.h"

#include <algorithm>
#include <cmath>
#include <utility>

using namespace Poly::Measures;

namespace {

using Flat = GeodesicFlatPoint;

/// Above 0 when c lies to the left of the way from a to b.
double Turn(const Flat& a, const Flat& b, const Flat& c) {
  return (b.x - a.x) * (c.y - a.y) - (b.y - a.y) * (c.x - a.x);
}

/// Finds the shortest way through a strip of triangles laid out flat.
///
/// The funnel holds what can be seen of the strip so far: from its apex two chains of corners, one along each
/// border, bend away from each other up to the side reached. A corner that comes in takes away those that no
/// longer stand out, on its own chain and past the apex on the other one.
class Funnel {
 public:
  struct Corner {
    Flat at;
    int before;  ///< the last corner on the shortest way to it, -1 at the start
  };

  void Start(const Flat& at, std::size_t nbSides) {
    corners.assign(1, {at, -1});
    _chain.assign(2 * nbSides + 5, 0);
    _first = _apex = _last = static_cast<int>(nbSides) + 2;
  }
  int AddLeft(const Flat& at) { return Add(at, _first, 1); }
  int AddRight(const Flat& at) { return Add(at, _last, -1); }

  std::vector<Corner> corners;

 private:
  const Flat& At(int place) const { return corners[_chain[place]].at; }

  /// `inward` leads from this end of the chain to the other.
  int Add(const Flat& at, int& end, int inward) {
    // Seen from the apex a chain on the left turns left: there a corner stands out when `at` lies left of it.
    while (end != _apex && inward * Turn(At(end + inward), At(end), at) <= 0) end += inward;
    if (end == _apex) {
      const int other = inward > 0 ? _last : _first;
      while (end != other && inward * Turn(At(end), At(end + inward), at) < 0) end += inward;
      _apex = end;
    }
    corners.push_back({at, _chain[end]});
    end -= inward;
    return _chain[end] = static_cast<int>(corners.size()) - 1;
  }

  std::vector<int> _chain;  ///< from the left end over the apex to the right one
  int _first = 0, _apex = 0, _last = 0;
};

class Refinement {
 public:
  Refinement(GeodesicPath& path, double angularLimit)
      : _path(path), _graph(path.graph), _angularLimit(angularLimit) {}

  double Run() {
    double length = RefineLESPEdge();
    for (std::vector<GeodesicPathElement> last = _path.elements; UpdateFaceSequence();
         last = _path.elements) {
      const double shorter = RefineLESPEdge();
      if (!(shorter < length)) {  // only rounding is left
        _path.elements = last;
        return length;
      }
      length = shorter;
    }
    return length;
  }

 private:
  /// A direction at a vertex: into the triangle of a side that starts there, by an angle from that side.
  struct Direction {
    int side;
    double angle;
  };

  /// To a point beside the vertex. `opposite` is the side opposite the vertex that the point lies on, -1 when
  /// it is none that is crossed.
  Direction GetDirection(int vertex, const GeodesicPathPoint& point, int opposite) const;

  /// A sweep around a vertex, from one direction up to where it comes into a triangle.
  struct Sweep {
    int side;                ///< of the triangle, from the vertex
    bool counterClockwise;   ///< as the triangle sees it
    double angle;            ///< so far
    std::size_t nbCrossed;   ///< sides
    GeodesicPathElement by;  ///< the last of them
  };
  /// Finds the smallest angle between two directions at a vertex, and fills _bestCrossings with the sides to
  /// cross there. False when none is below the limit.
  bool GetMinAngleInterval(int vertex, const Direction& from, const Direction& to);
  /// Returns false if a sweep has come to the bar of this side by no larger angle before.
  bool IsSmallest(int side, double angle);
  /// Leads the way around those vertices that it can pass at a side by less than half a turn.
  bool UpdateFaceSequence();
  /// Makes the way straight within the triangles that it crosses, and gives its length.
  double RefineLESPEdge();
  /// Lays out the triangles between two points and gives the last corner of the shortest way through them.
  int LayOut(const QORMathPoint& from, std::span<const GeodesicPathElement> crossings,
             const QORMathPoint& to);
  /// Adds that way to the path and gives its length.
  double AppendShortest(int target, std::span<const GeodesicPathElement> crossings);

  GeodesicPath& _path;
  const GeodesicMeshGraph& _graph;
  const double _angularLimit;
  Funnel _funnel;
  /// A side that is crossed, as corners of the funnel.
  struct Gate {
    int left, right;
    bool startsLeft;  ///< it does when its triangle is turned against the first one
  };
  std::vector<Gate> _gates;
  std::vector<int> _bends;  ///< corners on the shortest way, the last one first
  std::vector<Sweep> _sweeps;
  std::vector<GeodesicPathElement> _crossings, _bestCrossings;
  /// By which angle each bar with more than two triangles was reached. The bar is named by its first side.
  std::vector<std::pair<int, double>> _smallestAngles;
};

Refinement::Direction Refinement::GetDirection(int vertex, const GeodesicPathPoint& point,
                                               int opposite) const {
  int side = -1;
  if (opposite >= 0) {
    side = _graph.Previous(opposite);
  } else {
    for (const int candidate : _graph.GetSidesFrom(vertex))
      if (_graph.IsOnTriangle(point, candidate / 3)) {
        side = candidate;
        break;
      }
  }
  return {side, std::min(_graph.GetAngle(side, point.position), _graph.GetCornerAngle(side))};
}

bool Refinement::GetMinAngleInterval(int vertex, const Direction& from, const Direction& to) {
  double least = _angularLimit;
  bool isFound = false;
  _smallestAngles.clear();
  _crossings.clear();
  _sweeps = {{from.side, false, from.angle - _graph.GetCornerAngle(from.side), 0, {}},
             {from.side, true, -from.angle, 0, {}}};
  while (!_sweeps.empty()) {
    const Sweep sweep = _sweeps.back();
    _sweeps.pop_back();
    if (sweep.nbCrossed > 0) {
      _crossings.resize(sweep.nbCrossed - 1);
      _crossings.push_back(sweep.by);
    }
    const double corner = _graph.GetCornerAngle(sweep.side);
    const double angle = sweep.angle + (sweep.counterClockwise ? to.angle : corner - to.angle);
    if (sweep.side == to.side && (angle >= 0 || sweep.nbCrossed > 0)) {
      if (angle < least) {
        least = angle;
        isFound = true;
        _bestCrossings.assign(_crossings.begin(), _crossings.begin() + sweep.nbCrossed);
      }
      continue;
    }
    // Where the surface only touches itself the other direction is never met.
    const double beyond = sweep.angle + corner;
    if (beyond >= least || (sweep.nbCrossed > 0 && sweep.side == from.side)) continue;

    const int side = sweep.counterClockwise ? _graph.Previous(sweep.side) : sweep.side;
    if (!_graph.IsPlain(side) && !_graph.IsBorder(side) && !IsSmallest(side, beyond)) continue;
    for (int entered = _graph.Around(side); entered != side; entered = _graph.Around(entered)) {
      const bool startsHere = _graph.From(entered) == vertex;
      _sweeps.push_back({startsHere ? entered : _graph.Next(entered),
                         startsHere,
                         beyond,
                         sweep.nbCrossed + 1,
                         {0, side, entered, _graph.From(side) == vertex ? 0. : 1.}});
    }
  }
  return isFound;
}

bool Refinement::IsSmallest(int side, double angle) {
  int first = side;
  for (int other = _graph.Around(side); other != side; other = _graph.Around(other))
    first = std::min(first, other);
  for (auto& [bar, smallest] : _smallestAngles)
    if (bar == first) {
      if (angle >= smallest) return false;
      smallest = angle;
      return true;
    }
  _smallestAngles.emplace_back(first, angle);
  return true;
}

bool Refinement::UpdateFaceSequence() {
  const std::vector<GeodesicPathElement> old = std::exchange(_path.elements, {});
  std::vector<GeodesicPathElement>& elements = _path.elements;
  bool changed = false;
  for (std::size_t i = 0; i < old.size(); ++i) {
    const int vertex = old[i].vertex;
    _path.Append(old[i]);
    if (!vertex || elements.empty() || elements.back().vertex != vertex) continue;

    const GeodesicPathElement before =
        elements.size() > 1 ? elements[elements.size() - 2] : GeodesicPathElement();
    const GeodesicPathElement after = i + 1 < old.size() ? old[i + 1] : GeodesicPathElement();
    const Direction from =
        GetDirection(vertex, _path.GetPoint(static_cast<int>(elements.size()) - 1), before.entered);
    const Direction to =
        GetDirection(vertex, i + 1 < old.size() ? _path.GetPoint(after) : _path.end, after.side);
    if (!GetMinAngleInterval(vertex, from, to)) continue;

    // For now the way still goes through the vertex, where all those sides end.
    elements.pop_back();
    for (const GeodesicPathElement& crossing : _bestCrossings) _path.Append(crossing);
    changed = true;
  }
  _path.Close();
  return changed;
}

double Refinement::RefineLESPEdge() {
  const std::vector<GeodesicPathElement> old = std::exchange(_path.elements, {});
  double length = 0;
  QORMathPoint from = _path.start.position;
  for (auto element = old.begin();; ++element) {
    const auto vertex = std::find_if(element, old.end(), [](const auto& e) { return e.vertex != 0; });
    const QORMathPoint to = vertex == old.end() ? _path.end.position : _graph.Position(vertex->vertex);
    length += element == vertex ? from.DistanceTo(to)
                                : AppendShortest(LayOut(from, {element, vertex}, to), {element, vertex});
    if (vertex == old.end()) break;
    _path.Append(*vertex);
    from = to;
    element = vertex;
  }
  _path.Close();
  return length;
}

int Refinement::LayOut(const QORMathPoint& from, std::span<const GeodesicPathElement> crossings,
                       const QORMathPoint& to) {
  // The first side is crossed from its start on the right to its end on the left, and so are all others but
  // those of triangles that are turned against the first one.
  const int first = crossings.front().side;
  Flat left{_graph.GetLength(first), 0}, right{0, 0};
  int atRight = _graph.From(first);
  const auto layOut = [&](int side, const QORMathPoint& point, int ahead) -> Flat {
    auto [x, y] = _graph.LayOut(side, point);
    const double length = _graph.GetLength(side);
    if (!(length > 0)) return {right.x, right.y - ahead * y};  // any direction is right
    if (_graph.From(side) != atRight) x = length - x;
    const Flat unit{(left.x - right.x) / length, (left.y - right.y) / length};
    return {right.x + x * unit.x + ahead * y * unit.y, right.y + x * unit.y - ahead * y * unit.x};
  };
  _funnel.Start(layOut(first, from, -1), crossings.size());
  const int firstLeft = _funnel.AddLeft(left);
  _gates.assign(1, {firstLeft, _funnel.AddRight(right), false});
  for (std::size_t i = 1; i < crossings.size(); ++i) {
    const int corner = _graph.Apex(crossings[i - 1].entered), side = crossings[i].side;
    const Flat apex = layOut(crossings[i - 1].side, _graph.Position(corner), 1);
    Gate gate = _gates.back();
    if (_graph.Touches(side, atRight)) {
      left = apex;
      gate.left = _funnel.AddLeft(apex);
    } else {
      right = apex;
      atRight = corner;
      gate.right = _funnel.AddRight(apex);
    }
    gate.startsLeft = _graph.From(side) != atRight;
    _gates.push_back(gate);
  }
  return _funnel.AddRight(layOut(crossings.back().side, to, 1));
}

double Refinement::AppendShortest(int target, std::span<const GeodesicPathElement> crossings) {
  const auto& corners = _funnel.corners;
  _bends.clear();
  for (int corner = target; corner >= 0; corner = corners[corner].before) _bends.push_back(corner);
  double length = 0;
  for (std::size_t i = 1; i < _bends.size(); ++i) {
    const Flat &a = corners[_bends[i - 1]].at, &b = corners[_bends[i]].at;
    length += std::hypot(a.x - b.x, a.y - b.y);
  }

  int last = _bends.back();
  _bends.pop_back();
  for (std::size_t i = 0; i < crossings.size(); ++i) {
    const int side = crossings[i].side;
    const auto [leftEnd, rightEnd, startsLeft] = _gates[i];
    for (; _bends.back() == leftEnd || _bends.back() == rightEnd; _bends.pop_back()) {
      last = _bends.back();
      _path.Append({(last == leftEnd) == startsLeft ? _graph.From(side) : _graph.To(side)});
    }
    const double toLeft = Turn(corners[last].at, corners[_bends.back()].at, corners[leftEnd].at);
    const double toRight = -Turn(corners[last].at, corners[_bends.back()].at, corners[rightEnd].at);
    const double t = (startsLeft ? toLeft : toRight) / (toLeft + toRight);
    // It is not a number where the side has no length.
    _path.Append({0, side, crossings[i].entered, std::isnan(t) ? 0.5 : std::clamp(t, 0., 1.)});
  }
  return length;
}

}  // namespace

double RefineToLESP(GeodesicPath& path, double angularLimit) { return Refinement(path, angularLimit).Run(); }
