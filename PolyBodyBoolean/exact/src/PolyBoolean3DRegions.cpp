#include "PolyBoolean3DRegions.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <tuple>

#include "PolyBoolean3DVerticalLine.h"
#include "PolyDisjointSets.h"
#include "PolyExactPredicates.h"
#include "PolyForEachRange.h"
#include "QORPolyMeshArrangement.h"

// A side is 2 * piece for the one to which the normal points, 2 * piece + 1 for the other. Sides that look
// into the same region are united, first around each edge, then along vertical lines from one connected
// surface to the next.

namespace Poly::Boolean3D {

namespace {

/// A piece on an edge: edge k of a piece runs from corner k to corner k + 1.
struct EdgeUse {
  int farEnd;  ///< the end with the higher number
  int use;     ///< 3 * piece + k

  int Piece() const { return use / 3; }
};

/// The pieces on each edge.
class EdgeTable {
 public:
  EdgeTable(const QORPolyMeshArrangement& arrangement, ThreadMode mode)
      : _first(arrangement.GetNbPoints() + 1),
        _uses(3 * static_cast<std::size_t>(arrangement.GetNbPieces())) {
    const auto ends = [&](int use) {
      const auto& corners = arrangement.GetPiece(use / 3).corners;
      return std::minmax(corners[use % 3], corners[(use % 3 + 1) % 3]);
    };
    // Threads fill the rows in any order; sorting them makes the table the same every time.
    const auto forEachUse = [&](const auto& body) {
      ForEachRange(
          _uses.size(), 16384,
          [&](std::size_t begin, std::size_t end, unsigned) {
            for (std::size_t use = begin; use < end; ++use) body(static_cast<int>(use));
          },
          mode);
    };
    const auto takeNext = [](int& counter) {
      return std::atomic_ref(counter).fetch_add(1, std::memory_order_relaxed);
    };
    forEachUse([&](int use) { takeNext(_first[std::get<0>(ends(use))]); });
    std::exclusive_scan(_first.begin(), _first.end(), _first.begin(), 0);
    std::vector<int> next(_first);
    forEachUse([&](int use) {
      const auto [low, high] = ends(use);
      _uses[takeNext(next[low])] = {high, use};
    });
    ForEachRange(
        _first.size() - 1, 4096,
        [&](std::size_t begin, std::size_t end, unsigned) {
          for (std::size_t v = begin; v < end; ++v)
            std::sort(_uses.begin() + _first[v], _uses.begin() + _first[v + 1],
                      [](const EdgeUse& a, const EdgeUse& b) {
                        return std::tie(a.farEnd, a.use) < std::tie(b.farEnd, b.use);
                      });
        },
        mode);
  }

  /// Calls `visit(v, uses)` for each edge from a point v to a higher one, from several threads.
  template <class Visit>
  void ForEachEdge(const Visit& visit, ThreadMode mode) {
    ForEachRange(
        _first.size() - 1, 2048,
        [&](std::size_t begin, std::size_t end, unsigned) {
          for (std::size_t v = begin; v < end; ++v)
            for (int i = _first[v], j; i < _first[v + 1]; i = j) {
              for (j = i + 1; j < _first[v + 1] && _uses[j].farEnd == _uses[i].farEnd;) ++j;
              visit(static_cast<int>(v), std::span<EdgeUse>(_uses.data() + i, _uses.data() + j));
            }
        },
        mode);
  }

 private:
  std::vector<int> _first;  ///< by lower end
  std::vector<EdgeUse> _uses;
};

/// Sorts the pieces around the edge from v to w, counter-clockwise seen from w, beginning with the first.
void SortAroundEdge(const QORPolyMeshArrangement& arrangement, int v, std::span<EdgeUse> uses) {
  using ExactPoint = QORPolyMeshArrangement::ExactPoint;
  struct Ray {
    EdgeUse use;
    int origin, apex, direction, half;
  };
  const MeshArrangement::MeshAccess& triangles = arrangement.GetTriangles();
  std::vector<Ray> rays;
  for (const EdgeUse& use : uses) {
    const QORPolyMeshArrangement::Piece& piece = arrangement.GetPiece(use.Piece());
    const int k = use.use % 3;
    rays.push_back({use, piece.origin, piece.corners[(k + 2) % 3], piece.corners[k] == v ? 1 : -1, 0});
  }
  // +1: from a to b it is less than half a turn, 0: exactly that.
  const auto turn = [&](const Ray& a, const Ray& b) {
    if (a.origin == b.origin) return 0;
    const Exact::UncachedExplicitPoint p(triangles.Corner(a.origin, 0)), q(triangles.Corner(a.origin, 1)),
        r(triangles.Corner(a.origin, 2));
    return -a.direction * Exact::Orient3D(p, q, r, ExactPoint(arrangement, b.apex));
  };
  for (Ray& ray : rays) ray.half = turn(rays[0], ray);
  std::sort(rays.begin() + 1, rays.end(), [&](const Ray& a, const Ray& b) {
    if (a.half != b.half) return a.half > b.half;
    return turn(a, b) > 0;
  });
  for (std::size_t i = 0; i < rays.size(); ++i) uses[i] = rays[i].use;
}

void UniteAroundEdge(const QORPolyMeshArrangement& arrangement, int v, std::span<EdgeUse> uses,
                     DisjointSets& sides) {
  if (uses.size() > 2) SortAroundEdge(arrangement, v, uses);
  // A piece that runs from v to w looks the way in which the others follow.
  const auto sideTowardsNext = [&](const EdgeUse& use) {
    return 2 * use.Piece() + (arrangement.GetPiece(use.Piece()).corners[use.use % 3] == v ? 0 : 1);
  };
  for (std::size_t i = 0; i < uses.size(); ++i)
    sides.Unite(sideTowardsNext(uses[i]), sideTowardsNext(uses[(i + 1) % uses.size()]) ^ 1);
}

}  // namespace

Regions::Regions(const QORPolyMeshArrangement& arrangement, ThreadMode mode) : _arrangement(arrangement) {
  const int nbPieces = arrangement.GetNbPieces(), nbSides = 2 * nbPieces;
  DisjointSets sides(nbSides);
  EdgeTable(arrangement, mode)
      .ForEachEdge([&](int v, std::span<EdgeUse> uses) { UniteAroundEdge(arrangement, v, uses, sides); },
                   mode);

  // What the edges of one surface enclose, numbered from 1; 0 is the unbounded region.
  _regions.resize(nbSides);
  int nbLocal = 1;
  for (int side = 0; side < nbSides; ++side)
    if (sides.Find(side) == side) _regions[side] = nbLocal++;
  const auto forEachSide = [&](const auto& body) {
    ForEachRange(
        nbSides, 16384,
        [&](std::size_t begin, std::size_t end, unsigned) {
          for (std::size_t side = begin; side < end; ++side) body(static_cast<int>(side));
        },
        mode);
  };
  forEachSide([&](int side) {
    if (const int first = sides.Find(side); first != side) _regions[side] = _regions[first];
  });

  // The regions of one surface reach each other across its pieces.
  DisjointSets surfaces(nbLocal);
  for (int piece = 0; piece < nbPieces; ++piece)
    if (InFrontOf(piece) != Behind(piece)) surfaces.Unite(InFrontOf(piece), Behind(piece));
  const auto surfaceOf = [&](int piece) { return surfaces.Find(InFrontOf(piece)); };
  std::vector<int> starts,
      surfaceOfStart(nbLocal, -1);  // a piece of each surface that does not stand upright
  for (int piece = 0; piece < nbPieces; ++piece) {
    int& start = surfaceOfStart[surfaceOf(piece)];
    if (start >= 0 || GetSlope(arrangement.GetTriangles(), arrangement.GetPiece(piece).origin) == 0) continue;
    start = piece;
    starts.push_back(piece);
  }

  // Vertical lines lead from each surface down to the next one.
  const auto above = [&](int piece) {
    return GetSlope(arrangement.GetTriangles(), arrangement.GetPiece(piece).origin) > 0 ? InFrontOf(piece)
                                                                                        : Behind(piece);
  };
  const auto under = [&](int piece) { return InFrontOf(piece) + Behind(piece) - above(piece); };
  DisjointSets same(nbLocal), grounded(surfaces);
  const auto descend = [&](int start, bool wholeWay) {
    const VerticalLine line(arrangement, start);
    for (int piece = start, below; piece >= 0; piece = below) {
      below = line.FindBelow(piece);
      const int region = below >= 0 ? above(below) : 0;
      same.Unite(under(piece), region);
      grounded.Unite(under(piece), region);
      if (wholeWay ? grounded.Find(region) == grounded.Find(0)
                   : below >= 0 && surfaceOf(below) != surfaceOf(start))
        break;
    }
  };
  ForEachRange(
      starts.size(), 1,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t i = begin; i < end; ++i) descend(starts[i], false);
      },
      mode);
  // Surfaces like the links of a chain may each have found the other one below. Then one of them goes on
  // until it meets what hangs together with the unbounded region.
  for (int start : starts)
    if (grounded.Find(InFrontOf(start)) != grounded.Find(0)) descend(start, true);

  std::vector<int> numbers(nbLocal);
  for (int region = 1; region < nbLocal; ++region) {
    const int first = same.Find(region);
    numbers[region] = first == region ? _nbRegions++ : numbers[first];
  }
  forEachSide([&](int side) { _regions[side] = numbers[_regions[side]]; });
}

std::vector<WindingPair> Regions::ComputeWindings() const {
  struct Link {
    int from, to;
    WindingPair step;
    auto Key() const { return std::tie(from, to, step.first, step.second); }
  };
  std::vector<Link> links;
  for (int piece = 0; piece < _arrangement.GetNbPieces(); ++piece) {
    const WindingPair multiplicity = _arrangement.GetPiece(piece).multiplicity;
    const Link link{InFrontOf(piece), Behind(piece), multiplicity};
    if (!links.empty() && links.back().Key() == link.Key()) continue;
    links.push_back(link);
  }
  std::sort(links.begin(), links.end(), [](const Link& a, const Link& b) { return a.Key() < b.Key(); });
  links.erase(std::unique(links.begin(), links.end(),
                          [](const Link& a, const Link& b) { return a.Key() == b.Key(); }),
              links.end());
  const std::size_t count = links.size();
  for (std::size_t i = 0; i < count; ++i) links.push_back({links[i].to, links[i].from, links[i].step * -1});
  std::sort(links.begin(), links.end(), [](const Link& a, const Link& b) { return a.Key() < b.Key(); });

  std::vector<WindingPair> windings(_nbRegions);
  std::vector<char> isReached(_nbRegions);
  std::vector<int> left{0};
  isReached[0] = 1;
  while (!left.empty()) {
    const int region = left.back();
    left.pop_back();
    auto link = std::lower_bound(links.begin(), links.end(), region,
                                 [](const Link& l, int from) { return l.from < from; });
    for (; link != links.end() && link->from == region; ++link) {
      if (isReached[link->to]) continue;
      isReached[link->to] = 1;
      windings[link->to] = windings[region] + link->step;
      left.push_back(link->to);
    }
  }
  const bool isClosed = std::all_of(links.begin(), links.end(), [&](const Link& link) {
    return windings[link.to] == windings[link.from] + link.step;
  });
  return isClosed ? windings : std::vector<WindingPair>();
}

}  // namespace Poly::Boolean3D
