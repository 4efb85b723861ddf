// Each piece of the surface has two sides, and the exterior spreads from side to side: around an edge, a side
// of one piece faces a side of the next one, and where a piece ends alone, its front faces its own back. So
// the exterior gets to all its sides on the surface on which it starts, that is on everything that hangs
// together by edges. Triangles are cut only where it arrives.
//
// Other surfaces that lie outside need a start of their own. They consist of *shells*, which is what hangs
// together by edges before anything is cut. From a triangle of a shell that was not reached, a vertical line
// goes down to its *ground*: the next triangle of a reached shell, or infinity. If the exterior lies on the
// ground, it also lies under the next triangle above, and starts again there. That is repeated until the
// shell is reached.
//
// Then all its outer sides are reached. For the pieces that have the exterior on one side only form closed
// surfaces. If the shell had outer sides apart from these, it would pass through them at an edge, and the
// exterior would spread over that edge, too.
//
// If the exterior does not lie on the ground, the shell is hidden. For suppose that its surface borders the
// exterior. That surface cannot enclose the ground, which was reached, so the exterior lies under its lowest
// place above the ground. The next surface below, if there is one, then has the exterior above it and, for
// the same reason, under its own lowest place, and so on down to the ground.

#include "PolyMeshArrangementOuterTriangles.h"

#include <algorithm>
#include <atomic>
#include <cfloat>

#include "PolyBoolean3DArrangementMesh.h"
#include "PolyBoolean3DParallelPropagator.h"
#include "PolyBoolean3DSerialPropagator.h"
#include "PolyIndexLoops.h"
#include "PolyMeshArrangementIntersectionSearch.h"
#include "PolyMeshArrangementLazyTriangulator.h"
#include "PolyMeshArrangementMeshAccess.h"
#include "PolyMeshArrangementTree.h"
#include "PolyMeshArrangementVerticalLine.h"
#include "PolyWeld.h"

namespace Poly::MeshArrangement {

namespace {

using Boolean3D::ArrangementMesh;
using Boolean3D::SidePropagator;
using Side = SidePropagator::Side;

/// In here, triangles are numbered as in the arrangement mesh.
class ExteriorFlood {
 public:
  ExteriorFlood(const MeshAccess& mesh, const TriangleTree& tree, const ArrangementMesh& pieces,
                const LazyTriangulator& triangulator, SidePropagator& propagator, ThreadMode mode)
      : _mesh(mesh),
        _tree(tree),
        _pieces(pieces),
        _triangulator(triangulator),
        _propagator(propagator),
        _mode(mode) {}

  OuterTriangles Run() {
    // The first few shells lead to nearly all that is outside. What is left is mostly hidden, and all threads
    // can find that out at once.
    constexpr std::size_t First = 16;
    const std::vector<int> starts = ChooseStarts();
    for (std::size_t done = 0; done < starts.size();) {
      const std::size_t count = std::min(std::max(First, 3 * done), starts.size() - done);
      for (const int start : SelectOpen(std::span(starts).subspan(done, count)))
        while (!_propagator.IsShellReached(start) && PropagateFromSeedBelow(start)) {
        }
      done += count;
    }
    return KeepEnvelope();
  }

 private:
  /// Returns a triangle of each shell that does not stand upright. A shell without one encloses nothing.
  std::vector<int> ChooseStarts() const {
    std::vector<int> starts;
    std::vector<char> hasStart(_mesh.Size() + 1);
    for (int t = 1; t <= _mesh.Size(); ++t)
      if (char& isDone = hasStart[_propagator.GetShell(t)]; !isDone && !StandsUpright(_mesh, t - 1)) {
        isDone = true;
        starts.push_back(t);
      }
    return starts;
  }

  VerticalLine MakeLine(int triangle) const {
    const auto [a, b, c] = _mesh.corners[triangle - 1];
    return VerticalLine(_mesh, _tree, {VertexKey::OfInput(a), VertexKey::OfInput(b), VertexKey::OfInput(c)});
  }

  /// Returns those of the triangles whose shell may lie outside and was not reached.
  std::vector<int> SelectOpen(std::span<const int> starts) const {
    return Gather<int>(starts.size(), 16, _mode, [&](int i, std::vector<int>& open) {
      if (!_propagator.IsShellReached(starts[i]) && FindGround(MakeLine(starts[i]), starts[i]).isOutside)
        open.push_back(starts[i]);
    });
  }

  struct Ground {
    int triangle = 0;       ///< 0: none
    bool isOutside = true;  ///< whether the exterior lies on it
  };
  /// Finds the ground under a triangle on a line through it.
  Ground FindGround(const VerticalLine& line, int start) const {
    Ground ground;
    line.CastRayDown(GetTop(start), [&](int number) {
      const int triangle = number + 1;
      if (!_propagator.IsShellReached(triangle) || !line.CrossesTriangle(number) ||
          !line.IsAbove(start - 1, number))
        return false;
      const bool isHigher = ground.triangle == 0 || line.IsAbove(number, ground.triangle - 1);
      if (!isHigher && line.IsAbove(ground.triangle - 1, number)) return false;
      const int piece = _triangulator.FindPieceOn(line, triangle);
      if (piece == 0) return false;
      // Where triangles of one plane overlap, only one of them has the piece.
      const bool isOutside = _propagator.IsReached(piece, GetUpperSide(triangle));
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
    int seed = 0, piece = 0;
    line.CastRayDown(GetTop(start), [&](int number) {
      const int triangle = number + 1;
      if (_propagator.IsShellReached(triangle) || !line.CrossesTriangle(number) ||
          line.IsAbove(number, start - 1) ||
          (ground.triangle != 0 && !line.IsAbove(number, ground.triangle - 1)) ||
          (seed != 0 && !line.IsAbove(seed - 1, number)))
        return false;
      _propagator.RequestGroup(triangle);
      if (const int met = _triangulator.FindPieceOn(line, triangle)) seed = triangle, piece = met;
      return false;
    });
    if (seed == 0) return false;
    _propagator.PropagateOnBoundary(piece, SidePropagator::Opposite(GetUpperSide(seed)));
    return true;
  }

  double GetTop(int triangle) const {
    const MeshAccess& mesh = _mesh;
    const int t = triangle - 1;
    return std::max({mesh.Corner(t, 0).z, mesh.Corner(t, 1).z, mesh.Corner(t, 2).z});
  }
  Side GetUpperSide(int triangle) const {
    return FacesDown(_mesh, triangle - 1) ? SidePropagator::Back : SidePropagator::Front;
  }

  /// Calls `visit` for the pieces of a triangle, which may be the triangle itself.
  template <class Visit>
  void ForEachPiece(int triangle, const Visit& visit) const {
    const auto [first, next] = _pieces.GetReplacement(triangle);
    if (first == 0) visit(triangle);
    for (int piece = first; piece < next; ++piece) visit(piece);
  }

  /// Hands out the pieces that have the exterior on one side.
  OuterTriangles KeepEnvelope() const {
    OuterTriangles result;
    result.pieces = Gather<Piece>(_mesh.Size(), _mode, [&](int i, std::vector<Piece>& found) {
      ForEachPiece(i + 1, [&](int piece) {
        if (_propagator.IsReached(piece, SidePropagator::Front) !=
            _propagator.IsReached(piece, SidePropagator::Back))
          found.push_back({_pieces.GetCorners(piece), _mesh.multiplicities[i], i});
      });
    });
    TransferVertices(result);
    return result;
  }

  /// Numbers the corners anew. New points come in the order in which an arrangement of all triangles would
  /// meet them: that decides which of them stay where rounding leaves a choice.
  void TransferVertices(OuterTriangles& result) const {
    const int nbInputs = static_cast<int>(_mesh.points.size());
    std::vector<int> numbers = LargeArray<int>(_pieces.GetMaxVertexIndex() + std::size_t{1}, _mode);
    ForEachIndex(result.pieces.size(), _mode, [&](int i) {
      for (const int corner : result.pieces[i].corners)
        if (corner > nbInputs) std::atomic_ref(numbers[corner]).store(1, std::memory_order_relaxed);
    });
    std::vector<int> vertices = Gather<int>(_mesh.Size(), _mode, [&](int i, std::vector<int>& found) {
      ForEachPiece(i + 1, [&](int piece) {
        for (const int corner : _pieces.GetCorners(piece))
          if (numbers[corner] != 0) found.push_back(corner);
      });
    });
    Weld(
        vertices, [](int vertex) { return vertex * 0x9E3779B97F4A7C15u >> 32; }, _mode);
    result.keys.resize(vertices.size());
    ForEachIndex(vertices.size(), _mode, [&](int i) {
      result.keys[i] = _pieces.GetSmallestKey(vertices[i]);
      numbers[vertices[i]] = nbInputs + i;
    });
    ForEachIndex(result.pieces.size(), _mode, [&](int i) {
      for (int& corner : result.pieces[i].corners) corner = corner > nbInputs ? numbers[corner] : corner - 1;
    });
  }

  const MeshAccess& _mesh;
  const TriangleTree& _tree;
  const ArrangementMesh& _pieces;
  const LazyTriangulator& _triangulator;
  SidePropagator& _propagator;
  const ThreadMode _mode;
};

/// Returns true if nothing stands between the middle of a triangle and infinity along an axis, up or down. A
/// quick answer, in doubles.
bool IsOpen(const MeshAccess& mesh, const TriangleTree& tree, int triangle, int axis, int way) {
  const QORMathPoint& corner = mesh.Corner(triangle, 0);
  const QORMathPoint p =
      corner + ((mesh.Corner(triangle, 1) - corner) + (mesh.Corner(triangle, 2) - corner)) * (1 / 3.0);
  const auto isInTheWay = [&](int other) {
    const int u = (axis + 1) % 3, v = (axis + 2) % 3;
    const QORMathVector a = mesh.Corner(other, 0) - p;
    const QORMathVector b = mesh.Corner(other, 1) - p;
    const QORMathVector c = mesh.Corner(other, 2) - p;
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
  const auto pieces = zul::MakeShared<ArrangementMesh>(mesh, mode);
  LazyTriangulator triangulator(mesh, tree, search, *pieces, mode);
  const auto run = [&](SidePropagator&& propagator) {
    return ExteriorFlood(mesh, tree, *pieces, triangulator, propagator, mode).Run();
  };
  return mode == CallingThread ? run(Boolean3D::SerialPropagator(mesh, *pieces, triangulator))
                               : run(Boolean3D::ParallelPropagator(mesh, *pieces, triangulator));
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
  // What can be reached is more than what can be seen: where so much is open, most triangles would be cut.
  constexpr double MostOpen = 0.3;
  if (open.size() > MostOpen * nbSamples) return false;

  const auto countContacts = [&](const std::vector<const QORBVHNodeConst*>& leaves) {
    std::vector<const QORBVHNodeConst*> near;
    std::vector<Contact> contacts;
    for (const QORBVHNodeConst* const leaf : leaves) {
      search.FindNearLeaves(*leaf, near);
      for (const QORBVHNodeConst* const other : near) search.ProcessLeafPair(*leaf, *other, contacts);
    }
    return contacts.size();
  };
  // To cut on demand saves the contacts of hidden triangles. All else takes longer, by as much as so many
  // contacts, as trials have shown.
  constexpr std::size_t PerLeaf = 4, PerOpenContact = 2;
  return countContacts(hidden) > PerLeaf * nbSamples + PerOpenContact * countContacts(open);
}

}  // namespace Poly::MeshArrangement
