// Points become numbered places, so that a bar is known by its two ends and is there once, however many
// curves run along it. Then bars are divided wherever others cross or touch them. What is left are chains of
// bars between the places where others branch off.

#include "MeshCurvesNetwork.h"

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <utility>

namespace Poly::MeshCurves {

namespace {

/// Returns where a point lies on the line along which places and bars are sorted, so that only near ones need
/// be compared. The line is slanted, since many meshes have triangles that stand across an axis.
double GetDepth(const QORMathPoint& point) { return 0.48 * point.x + 0.6 * point.y + 0.64 * point.z; }

/// Numbers points. Those within the resolution of each other are one place if the same vertices carry them.
class PlaceTable {
 public:
  PlaceTable(const Walker& walker, double resolution) : _walker(walker), _resolution(resolution) {}

  int FindOrAdd(const QORPolyMeshPointDef& point) {
    PointLocation location = _walker.Locate(point);
    std::ranges::sort(location.vertices, std::greater());
    const double depth = GetDepth(location.position);
    for (auto near = _byDepth.lower_bound({location.vertices, depth - _resolution});
         near != _byDepth.end() && near->first <= std::pair(location.vertices, depth + _resolution); ++near)
      if (GetPosition(near->second).DistanceTo(location.position) <= _resolution) return near->second;
    const int number = static_cast<int>(points.size());
    points.push_back(point);
    _locations.push_back(location);
    _byDepth.insert({{location.vertices, depth}, number});
    return number;
  }

  const QORMathPoint& GetPosition(int place) const { return _locations[place].position; }
  /// Its other slots are 0.
  const std::array<int, 3>& GetCarriers(int place) const { return _locations[place].vertices; }

  Points points;  ///< by number

 private:
  const Walker& _walker;
  const double _resolution;
  std::vector<PointLocation> _locations;
  std::multimap<std::pair<std::array<int, 3>, double>, int> _byDepth;
};

struct Bar {
  int from, to;  ///< as its curve runs
  std::size_t curve;
};

/// Different bars. A bar that is there already stays with its curve.
class BarTable {
 public:
  void Add(const Bar& bar) {
    if (bar.from != bar.to && _known.insert(std::minmax(bar.from, bar.to)).second) bars.push_back(bar);
  }
  std::vector<Bar> bars;

 private:
  std::set<std::pair<int, int>> _known;
};

// ---- crossings ----

/// Divides bars wherever others in the same triangle cross or touch them.
class BarDivider {
 public:
  BarDivider(const Walker& walker, PlaceTable& places, const std::vector<Bar>& bars, double resolution)
      : _walker(walker), _places(places), _bars(bars), _resolution(resolution), _cuts(bars.size()) {}

  std::vector<Bar> Run() {
    for (auto& [triangle, bars] : GetBarsByTriangle()) {
      const auto getLow = [&](int bar) { return GetRange(bar).first; };
      std::ranges::stable_sort(bars, {}, getLow);
      for (auto a = bars.begin(); a != bars.end(); ++a)
        for (auto b = a + 1; b != bars.end() && getLow(*b) <= GetRange(*a).second + _resolution; ++b) {
          const bool aTouches = CutAtEnds(*a, *b), bTouches = CutAtEnds(*b, *a);
          if (!aTouches && !bTouches) CutAtCrossing(*a, *b, triangle);
        }
    }
    BarTable divided;
    for (std::size_t i = 0; i < _bars.size(); ++i) {
      Bar piece = _bars[i];
      for (const auto& [share, place] : _cuts[i]) {
        piece.to = place;
        divided.Add(piece);
        piece.from = place;
      }
      piece.to = _bars[i].to;
      divided.Add(piece);
    }
    return std::move(divided.bars);
  }

 private:
  QORMathPoint GetStart(int bar) const { return _places.GetPosition(_bars[bar].from); }
  QORMathVector GetWay(int bar) const { return _places.GetPosition(_bars[bar].to) - GetStart(bar); }
  /// Of depths.
  std::pair<double, double> GetRange(int bar) const {
    return std::minmax({GetDepth(GetStart(bar)), GetDepth(_places.GetPosition(_bars[bar].to))});
  }

  /// A bar that runs along a side of triangles is in all of them.
  std::map<int, std::vector<int>> GetBarsByTriangle() const {
    std::map<int, std::vector<int>> byTriangle;
    for (int i = 0; i < static_cast<int>(_bars.size()); ++i) {
      std::set<int, std::greater<>> carriers;
      for (const int end : {_bars[i].from, _bars[i].to})
        carriers.insert(_places.GetCarriers(end).begin(), _places.GetCarriers(end).end());
      std::array<int, 3> corners = {};
      std::copy_n(carriers.begin(), std::min<std::size_t>(carriers.size(), 3), corners.begin());
      for (const int triangle : _walker.FindTriangles(corners)) byTriangle[triangle].push_back(i);
    }
    return byTriangle;
  }

  /// Divides a bar where another one ends on it. Returns true if that is so, or if they have a common end.
  bool CutAtEnds(int bar, int other) {
    bool touches = false;
    for (const int end : {_bars[other].from, _bars[other].to}) {
      const QORMathVector way = GetWay(bar), offset = _places.GetPosition(end) - GetStart(bar);
      const double share = offset * way / way.SquareNorm();
      const bool isEnd = end == _bars[bar].from || end == _bars[bar].to;
      const bool isInside = !isEnd && share > 0 && share < 1 && (offset - way * share).Norm() <= _resolution;
      if (isInside) _cuts[bar].insert({share, end});
      touches |= isEnd || isInside;
    }
    return touches;
  }

  void CutAtCrossing(int a, int b, int triangle) {
    const QORMathVector normal = GetWay(a) ^ GetWay(b), offset = GetStart(b) - GetStart(a);
    const double onA = (offset ^ GetWay(b)) * normal / normal.SquareNorm(),
                 onB = (offset ^ GetWay(a)) * normal / normal.SquareNorm();
    if (!(std::min(onA, onB) > 0 && std::max(onA, onB) < 1)) return;  // nor if they are parallel
    const int place = _places.FindOrAdd(_walker.Define({GetStart(a) + GetWay(a) * onA, {}, triangle}));
    _cuts[a].insert({onA, place});
    _cuts[b].insert({onB, place});
  }

  const Walker& _walker;
  PlaceTable& _places;
  const std::vector<Bar>& _bars;
  const double _resolution;
  std::vector<std::multimap<double, int>> _cuts;  ///< for each bar places, by their share of its length
};

// ---- chains ----

/// Finds the longest chains of bars from which no others branch off.
class ChainFinder {
 public:
  ChainFinder(const std::vector<Bar>& bars, std::size_t nbPlaces)
      : _bars(bars), _isTaken(bars.size()), _barsAt(nbPlaces) {
    for (int i = 0; i < static_cast<int>(bars.size()); ++i)
      for (const int end : {bars[i].from, bars[i].to}) _barsAt[end].push_back(i);
  }

  std::vector<Network::Piece> Run() {
    // Each chain is first followed back to where it begins.
    for (int first = 0; first < static_cast<int>(_bars.size()); ++first) {
      if (_isTaken[first]) continue;
      int place = _bars[first].to, bar = first;
      while (GoOn(place, bar) && bar != first) continue;
      if (bar == first) place = _bars[first].from;  // also after a full turn
      AddChain(place, bar);
    }
    return std::move(_pieces);
  }

 private:
  /// Goes from one end of the bar to the other, and on to the next bar unless the chain ends there.
  bool GoOn(int& place, int& bar) const {
    place = _bars[bar].from + _bars[bar].to - place;
    const std::vector<int>& around = _barsAt[place];
    if (around.size() != 2) return false;
    bar = around[0] == bar ? around[1] : around[0];
    return true;
  }

  /// Makes a piece of each stretch that belongs to one curve.
  void AddChain(int place, int bar) {
    const std::size_t nbBefore = _pieces.size();
    do {
      const auto& [from, to, curve] = _bars[bar];
      const bool isReversed = to == place;
      if (_pieces.size() == nbBefore || _pieces.back().curve != curve ||
          _pieces.back().isReversed != isReversed)
        _pieces.push_back({curve, isReversed, {place}});
      _pieces.back().places.push_back(isReversed ? from : to);
      _isTaken[bar] = true;
    } while (GoOn(place, bar) && !_isTaken[bar]);

    // A ring becomes two pieces.
    std::vector<int>& places = _pieces.back().places;
    if (places.front() != places.back()) return;
    const auto middle = places.begin() + places.size() / 2;
    Network::Piece second{_pieces.back().curve, _pieces.back().isReversed, {middle, places.end()}};
    places.erase(middle + 1, places.end());
    _pieces.push_back(std::move(second));
  }

  const std::vector<Bar>& _bars;
  std::vector<bool> _isTaken;
  std::vector<std::vector<int>> _barsAt;
  std::vector<Network::Piece> _pieces;
};

}  // namespace

Network MakeNetwork(const Walker& walker, const std::vector<Points>& curves, double resolution) {
  PlaceTable places(walker, resolution);
  BarTable given;
  for (std::size_t curve = 0; curve < curves.size(); ++curve) {
    int last = places.FindOrAdd(curves[curve].front());
    for (const QORPolyMeshPointDef& point : curves[curve]) {
      const int place = places.FindOrAdd(point);
      given.Add({last, place, curve});
      last = place;
    }
  }
  const std::vector<Bar> bars = BarDivider(walker, places, given.bars, resolution).Run();
  std::vector<Network::Piece> pieces = ChainFinder(bars, places.points.size()).Run();
  return {std::move(places.points), std::move(pieces)};
}

}  // namespace Poly::MeshCurves
