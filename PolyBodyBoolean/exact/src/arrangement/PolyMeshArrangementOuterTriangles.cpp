// Each piece of the surface has two sides, and the exterior spreads from side to side: around an edge, a side
// of one piece looks at a side of the next one, and where a piece ends alone, its front looks at its own
// back. So the exterior gets to all its sides on the surface on which it started, that is on everything that
// hangs together by edges. Triangles are cut only where it arrives.
//
// Other surfaces may lie outside, too, apart from the first one. They consist of shells, which is what hangs
// together by edges before anything is cut. From a triangle of a shell that was not reached a vertical line
// goes down to the ground, the next triangle of a reached shell, or to infinity. If the exterior lies on the
// ground, then it looks at the next triangle above, and starts again there, until the shell is reached.
//
// If it does not lie on the ground, the shell is hidden. For suppose that its surface looks at the exterior.
// The ground cannot be enclosed by this surface, so the lowest part of it above the ground has the exterior
// under it. What lies between these two, if anything does, has the exterior above it, and under its own
// lowest part as well, and so on down to the ground.
#include "PolyMeshArrangementOuterTriangles.h"

#include <algorithm>
#include <atomic>
#include <cfloat>

#include "PolyDisjointSets.h"
#include "PolyExactPredicates.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementLazyPieces.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyMeshArrangementVerticalLine.h"
#include "QORTaskGroup.h"

namespace Poly::MeshArrangement {

namespace {

using Place = LazyPieces::Place;
using EdgeUse = LazyPieces::EdgeUse;

enum Side { Front, Back };
constexpr Side Opposite(Side side) { return side == Front ? Back : Front; }

/// A side of a piece that the exterior has reached and from which it has to go on.
struct ReachedSide {
  Place place;
  Side side;
  int edge;  ///< over which it came; 3: none
};

class ExteriorFlood {
 public:
  ExteriorFlood(const MeshAccess& mesh, const TriangleTree& tree, const IntersectionSearch& search,
                ThreadMode mode)
      : _mesh(mesh),
        _tree(tree),
        _mode(mode),
        _pieces(mesh, tree, search, mode),
        _marks(LargeArray<char>(mesh.Size(), mode)),
        _isShellReached(LargeArray<char>(mesh.Size(), mode)) {
    FindShells();
  }

  OuterTriangles Run() {
    // The first few shells lead to nearly all that is outside. What is left is mostly hidden, and all threads
    // can find that out at once.
    constexpr std::size_t First = 16;
    for (std::size_t done = 0; done < _starts.size();) {
      const std::size_t count = std::min(std::max(First, 3 * done), _starts.size() - done);
      for (const int start : SelectOpen(std::span(_starts).subspan(done, count)))
        while (!IsShellReached(start) && PropagateFromSeedBelow(start)) {
        }
      done += count;
    }
    std::vector<char> isOuter = MarkOuterTriangles();
    OuterTriangles result{{}, _pieces.CollectContacts(isOuter, _mode)};
    for (char& isMarked : isOuter) isMarked = !isMarked;
    result.isHidden = std::move(isOuter);
    return result;
  }

 private:
  void FindShells() {
    DisjointSets shells(_mesh.Size());
    ForEachIndex(_mesh.Size(), _mode, [&](int t) {
      for (int k = 0; k < 3; ++k) shells.Unite(t, _pieces.GetFirstSameEdge(3 * t + k) / 3);
    });
    _shells = shells.FindAll();
    std::vector<char> hasStart(_mesh.Size());
    for (int t = 0; t < _mesh.Size(); ++t)
      if (!hasStart[_shells[t]] && !StandsUpright(_mesh, t)) {
        hasStart[_shells[t]] = true;
        _starts.push_back(t);
      }
  }
  bool IsShellReached(int triangle) const { return _isShellReached[_shells[triangle]]; }

  // ---- seeds ----

  VerticalLine MakeLine(int triangle) const {
    const auto [a, b, c] = _mesh.corners[triangle];
    return VerticalLine(_mesh, _tree, {VertexKey::OfInput(a), VertexKey::OfInput(b), VertexKey::OfInput(c)});
  }

  /// Returns those of the triangles whose shell may lie outside and was not reached.
  std::vector<int> SelectOpen(std::span<const int> starts) {
    std::vector<char> isOpen(starts.size());
    ForEachRange(
        starts.size(), 16,
        [&](std::size_t begin, std::size_t end, unsigned) {
          for (std::size_t i = begin; i < end; ++i)
            isOpen[i] = !IsShellReached(starts[i]) && FindGround(MakeLine(starts[i]), starts[i]).isOutside;
        },
        _mode);
    std::vector<int> open;
    for (std::size_t i = 0; i < starts.size(); ++i)
      if (isOpen[i]) open.push_back(starts[i]);
    return open;
  }

  struct Ground {
    int triangle = -1;      ///< -1: none
    bool isOutside = true;  ///< whether the exterior lies on it
  };
  /// Finds the ground under a triangle on a line through it.
  Ground FindGround(const VerticalLine& line, int start) {
    Ground ground;
    line.CastRayDown(GetTop(start), [&](int triangle) {
      if (!IsShellReached(triangle) || !line.CrossesTriangle(triangle) || !line.IsAbove(start, triangle))
        return false;
      const bool isHigher = ground.triangle < 0 || line.IsAbove(triangle, ground.triangle);
      if (!isHigher && line.IsAbove(ground.triangle, triangle)) return false;
      const Place place{triangle, _pieces.FindPieceOn(line, _pieces.GetCut(triangle))};
      if (place.piece < 0) return false;
      // Where triangles of one plane overlap, only one of them has the piece.
      const bool isOutside = IsReached(place, GetUpperSide(triangle));
      ground = {triangle, isOutside || (!isHigher && ground.isOutside)};
      return true;
    });
    return ground;
  }

  /// If the exterior lies on the ground under a triangle, spreads it from the next triangle above the ground
  /// and returns true.
  bool PropagateFromSeedBelow(int start) {
    const VerticalLine line = MakeLine(start);
    const Ground ground = FindGround(line, start);
    if (!ground.isOutside) return false;
    Place seed{-1, 0};
    line.CastRayDown(GetTop(start), [&](int triangle) {
      if (IsShellReached(triangle) || !line.CrossesTriangle(triangle) || line.IsAbove(triangle, start) ||
          (ground.triangle >= 0 && !line.IsAbove(triangle, ground.triangle)) ||
          (seed.triangle >= 0 && !line.IsAbove(seed.triangle, triangle)))
        return false;
      const Place place{triangle, _pieces.FindPieceOn(line, _pieces.CutOnDemand(triangle))};
      if (place.piece >= 0) seed = place;
      return false;
    });
    if (seed.triangle < 0) return false;
    std::vector<ReachedSide> front;
    Reach({seed, Opposite(GetUpperSide(seed.triangle)), 3}, front);
    PropagateSides(std::move(front));
    return true;
  }

  double GetTop(int triangle) const {
    return std::max({_mesh.Corner(triangle, 0).z, _mesh.Corner(triangle, 1).z, _mesh.Corner(triangle, 2).z});
  }
  Side GetUpperSide(int triangle) const { return FacesDown(_mesh, triangle) ? Back : Front; }

  // ---- from side to side ----

  char& MarksOf(const Place& place) {
    LazyPieces::CutTriangle* const cut = _pieces.GetCut(place.triangle);
    return cut ? cut->marks[place.piece] : _marks[place.triangle];
  }
  bool IsReached(const Place& place, Side side) {
    return std::atomic_ref(MarksOf(place)).load(std::memory_order_relaxed) >> side & 1;
  }
  void Reach(const ReachedSide& reached, std::vector<ReachedSide>& left) {
    if (IsReached(reached.place, reached.side)) return;
    const char bit = static_cast<char>(1 << reached.side);
    if (std::atomic_ref(MarksOf(reached.place)).fetch_or(bit, std::memory_order_relaxed) & bit) return;
    std::atomic_ref(_isShellReached[_shells[reached.place.triangle]]).store(true, std::memory_order_relaxed);
    left.push_back(reached);
  }

  /// Goes on from a front until nothing is left. Nobody waits for anybody: whoever has gone some steps deals
  /// out the rest of his front to two new tasks, so that there is soon one for each thread.
  void PropagateSides(std::vector<ReachedSide> front) {
    GoSomeSteps(front);  // which is all that small shells need
    if (front.empty()) return;
    QORTaskGroup tasks(_mode);
    PushHalves(front, tasks);
    tasks.Wait();
  }
  void PushHalves(std::span<const ReachedSide> front, QORTaskGroup& tasks) {
    const std::size_t middle = front.size() / 2;
    for (const auto half : {front.first(middle), front.subspan(middle)})
      if (!half.empty())
        tasks.Push([this, &tasks, left = std::vector(half.begin(), half.end())]() mutable {
          GoSomeSteps(left);
          PushHalves(left, tasks);
        });
  }
  void GoSomeSteps(std::vector<ReachedSide>& front) {
    constexpr int NbSteps = 200;
    std::vector<EdgeUse> uses;
    for (int step = 0; step < NbSteps && !front.empty(); ++step) {
      const ReachedSide reached = front.back();
      front.pop_back();
      for (int k = 0; k < 3; ++k)
        if (k != reached.edge) PropagateSideAroundEdge(reached, k, uses, front);
    }
  }

  void PropagateSideAroundEdge(const ReachedSide& reached, int edge, std::vector<EdgeUse>& others,
                               std::vector<ReachedSide>& left) {
    _pieces.FindOthersOnEdge(reached.place, edge, others);
    if (others.empty()) return Reach({reached.place, Opposite(reached.side), edge}, left);

    // Seen from the end of the edge, the front of a piece that runs along it looks counter-clockwise.
    const EdgeUse self{reached.place, edge, true};
    const auto comesFirst = [&](const EdgeUse& a, const EdgeUse& b) {
      return reached.side == Front ? IsBefore(self, a, b) : IsBefore(self, b, a);
    };
    const EdgeUse& next = *std::min_element(others.begin(), others.end(), comesFirst);
    Reach({next.place, next.isForward ? Opposite(reached.side) : reached.side, next.edge}, left);
  }

  /// Returns true if a comes before b when one turns around their edge, counter-clockwise, from `from` on.
  bool IsBefore(const EdgeUse& from, const EdgeUse& a, const EdgeUse& b) const {
    const int halfOfA = GetTurn(from, a), halfOfB = GetTurn(from, b);
    return halfOfA != halfOfB ? halfOfA > halfOfB : GetTurn(a, b) > 0;
  }
  /// Returns +1 if it is less than half a turn from a to b, -1 if it is more, and 0 for exactly half a turn.
  int GetTurn(const EdgeUse& a, const EdgeUse& b) const {
    const int triangle = a.place.triangle;
    if (triangle == b.place.triangle) return 0;
    const Exact::UncachedExplicitPoint p(_mesh.Corner(triangle, 0)), q(_mesh.Corner(triangle, 1)),
        r(_mesh.Corner(triangle, 2));
    const VertexPoint apex(_mesh, _pieces.GetVertex(b.place, (b.edge + 2) % 3).key);
    const int behind = Exact::Orient3D(p, q, r, apex);
    return a.isForward ? -behind : behind;
  }

  /// Triangles that lie on an outer one count, too: the arrangement chooses later whose pieces stay.
  std::vector<char> MarkOuterTriangles() const {
    std::vector<char> isOuter = _marks;
    for (int t = 0; t < _mesh.Size(); ++t) {
      const LazyPieces::CutTriangle* const cut = _pieces.GetCut(t);
      if (!cut || std::ranges::count(cut->marks, 0) == std::ssize(cut->marks)) continue;
      isOuter[t] = true;
      for (const int other : cut->overlaps) isOuter[other] = true;
    }
    return isOuter;
  }

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
  const ThreadMode _mode;
  LazyPieces _pieces;
  std::vector<char> _marks;  ///< of triangles that are whole: bit 0 for the front, bit 1 for the back
  std::vector<int> _shells;  ///< by triangle: the first one of its shell
  std::vector<char> _isShellReached;  ///< by shell
  std::vector<int>
      _starts;  ///< a triangle of each shell that does not stand upright; without one it encloses nothing
};

/// Returns true if nothing stands between the middle of a triangle and infinity along an axis, up or down. A
/// quick answer, in doubles.
bool IsOpen(const MeshAccess& mesh, const TriangleTree& tree, int triangle, int axis, int way) {
  const QORMathPoint& corner = mesh.Corner(triangle, 0);
  const QORMathPoint p =
      corner + ((mesh.Corner(triangle, 1) - corner) + (mesh.Corner(triangle, 2) - corner)) * (1 / 3.0);
  const auto isInTheWay = [&](int other) {
    const int u = (axis + 1) % 3, v = (axis + 2) % 3;
    const QORMathVector a = mesh.Corner(other, 0) - p, b = mesh.Corner(other, 1) - p,
                        c = mesh.Corner(other, 2) - p;
    const double ofA = b[u] * c[v] - b[v] * c[u], ofB = c[u] * a[v] - c[v] * a[u],
                 ofC = a[u] * b[v] - a[v] * b[u];
    return (ofA > 0) == (ofB > 0) && (ofB > 0) == (ofC > 0) &&
           (ofA * a[axis] + ofB * b[axis] + ofC * c[axis]) * (ofA + ofB + ofC) * way > 0;
  };
  QORMathPoint low = p, high = p;
  (way > 0 ? high : low)[axis] = way * DBL_MAX;
  bool isOpen = true;
  VisitItems(tree.GetRoot()->GetTree(), tree.ToFrame(low, high), [&](int number) {
    isOpen = number - 1 == triangle || !isInTheWay(number - 1);
    return !isOpen;
  });
  return isOpen;
}
bool IsOpen(const MeshAccess& mesh, const TriangleTree& tree, int triangle) {
  for (int axis = 0; axis < 3; ++axis)
    if (IsOpen(mesh, tree, triangle, axis, 1) || IsOpen(mesh, tree, triangle, axis, -1)) return true;
  return false;
}

}  // namespace

OuterTriangles FindOuterTriangles(const MeshAccess& mesh, const TriangleTree& tree,
                                  const IntersectionSearch& search, ThreadMode mode) {
  if (mesh.Size() == 0) return {};
  return ExteriorFlood(mesh, tree, search, mode).Run();
}

bool DoOuterTrianglesPay(const MeshAccess& mesh, const TriangleTree& tree, const IntersectionSearch& search) {
  const int nbSamples = std::min(64, mesh.Size() / 64);
  if (nbSamples == 0) return false;
  // Triangles that are spread evenly over the tree stand for their leaves.
  const std::span<const QORBVHItem> items = tree.GetItems(*tree.GetRoot());
  std::vector<const QORBVHNodeConst*> hidden, open;
  for (int i = 0; i < nbSamples; ++i) {
    const QORBVHItem& item = items[(2 * i + 1) * items.size() / (2 * nbSamples)];
    const QORBVHNodeConst* leaf = tree.GetRoot();
    while (!leaf->IsLeaf())
      leaf = &*std::ranges::find_if(leaf->GetChildren(), [&](const QORBVHNodeConst& child) {
        return &item <= &tree.GetItems(child).back();
      });
    (IsOpen(mesh, tree, item.number - 1) ? open : hidden).push_back(leaf);
  }
  // What can be reached is more than what can be seen. This and the numbers below come from trials.
  if (open.size() > 0.3 * nbSamples) return false;

  const auto countContacts = [&](const std::vector<const QORBVHNodeConst*>& leaves) {
    std::vector<const QORBVHNodeConst*> near;
    std::vector<Contact> contacts;
    for (const QORBVHNodeConst* const leaf : leaves) {
      search.FindNearLeaves(*leaf, near);
      for (const QORBVHNodeConst* const other : near) search.ProcessLeafPair(*leaf, *other, contacts);
    }
    return contacts.size();
  };
  constexpr std::size_t PerLeaf = 4, PerOpenContact = 2;
  return countContacts(hidden) > PerLeaf * nbSamples + PerOpenContact * countContacts(open);
}

}  // namespace Poly::MeshArrangement
