// Joins the triangles of an arrangement, its *pieces*, into patches, and finds which sides of patches face
// each other across space. The pieces on each edge are collected first: each point has a list of the edges
// that lead from it to points with higher numbers, and sorting such a list brings the pieces of one edge
// together. Where just two pieces meet and one goes on as the other, union-find makes them one patch.
// Elsewhere the pieces are sorted around the edge, and each faces the next one. That needs no angle: the
// exact side on which one piece has the apex of the other tells whether it is less than half a turn from one
// to the other. The cost is linear but for these short sorts.
//
// An edge runs from its *low* end, the point with the lower number, to its *high* one. Edge k of a piece lies
// between its corners k and k + 1, and 3 * piece + k is its number.

#include "PolyBoolean3DRadialNeighbours.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <span>

#include "PolyDisjointSets.h"
#include "PolyIndexLoops.h"
#include "PolyUnsetArray.h"
#include "QORPolyMeshArrangement.h"

namespace Poly::Boolean3D {

namespace {

using SidePairs = std::vector<std::pair<int, int>>;

/// A piece on an edge where more than one patch meets.
struct EdgeUse {
  int piece;
  int apex;        ///< the corner off the edge
  bool isForward;  ///< whether the piece runs along the edge, not against it
  int turn = 0;    ///< from the first piece on the edge, once they are being sorted

  /// Returns the side of the piece that looks to the next one, going counter-clockwise around the edge as
  /// seen from its high end.
  int SideTowardsNext() const { return isForward ? FrontSide(piece) : BackSide(piece); }
  int SideTowardsPrevious() const { return isForward ? BackSide(piece) : FrontSide(piece); }
};

/// The edges of all pieces, listed under their low ends.
class EdgeLists {
 public:
  EdgeLists(const QORPolyMeshArrangement& arrangement, ThreadMode mode)
      : _pieces(arrangement.GetPieces()),
        _first(LargeArray(arrangement.GetNbPoints(), mode, -1)),
        _next(LargeUnsetArray<int>(3 * _pieces.size(), mode)) {
    ForEachIndex(_pieces.size(), mode, [&](int piece) {
      const auto& corners = _pieces[piece].corners;
      for (int k = 0; k < 3; ++k) {
        int& first = _first[std::min(corners[k], corners[(k + 1) % 3])];
        const int edge = 3 * piece + k;
        // The lock takes longer than all the rest, and a thread that is alone needs none.
        _next[edge] = mode == CallingThread
                          ? std::exchange(first, edge)
                          : std::atomic_ref(first).exchange(edge, std::memory_order_relaxed);
      }
    });
  }

  /// A piece on an edge: the high end, and 3 * piece + k, as one number, which is sorted faster.
  struct Entry {
    Entry(int highEnd, int edge)
        : word(std::uint64_t{static_cast<std::uint32_t>(highEnd)} << 32 | static_cast<std::uint32_t>(edge)) {}

    int GetHighEnd() const { return static_cast<int>(word >> 32); }
    int GetPiece() const { return static_cast<int>(static_cast<std::uint32_t>(word) / 3); }
    int GetEdge() const { return static_cast<int>(static_cast<std::uint32_t>(word) % 3); }
    auto operator<=>(const Entry&) const = default;

    std::uint64_t word;
  };
  /// Lists the pieces on all edges with this low end, edge by edge, and in the same order however the threads
  /// filled the lists.
  void CollectTrianglesAroundEdges(int lowEnd, std::vector<Entry>& entries) const {
    entries.clear();
    for (int edge = _first[lowEnd]; edge >= 0; edge = _next[edge]) {
      const auto& corners = _pieces[edge / 3].corners;
      const int k = edge % 3, from = corners[k], to = corners[k == 2 ? 0 : k + 1];
      entries.emplace_back(std::max(from, to), edge);
    }
    std::sort(entries.begin(), entries.end());
  }

  EdgeUse GetUse(const Entry& entry) const {
    const auto& corners = _pieces[entry.GetPiece()].corners;
    const int k = entry.GetEdge();
    return {entry.GetPiece(), corners[k == 0 ? 2 : k - 1], IsForward(entry)};
  }
  /// Returns true if one piece goes on as the other over an edge.
  bool IsInsidePatch(std::span<const Entry> onEdge) const {
    return onEdge.size() == 2 && IsForward(onEdge[0]) != IsForward(onEdge[1]) &&
           _pieces[onEdge[0].GetPiece()].multiplicity == _pieces[onEdge[1].GetPiece()].multiplicity;
  }

 private:
  bool IsForward(const Entry& entry) const {
    return _pieces[entry.GetPiece()].corners[entry.GetEdge()] != entry.GetHighEnd();
  }

  std::span<const QORPolyMeshArrangement::Piece> _pieces;
  std::vector<int> _first;  ///< by point: 3 * piece + k, or -1
  UnsetArray<int> _next;    ///< the same by edge of a piece
};

/// Returns +1 if it is less than half a turn from a to b, -1 if it is more, and 0 for exactly half a turn or
/// none. The plane is that of the input triangle, so that only one of the four points can be a new one.
int Turn(const QORPolyMeshArrangement& arrangement, const EdgeUse& a, const EdgeUse& b) {
  const int origin = arrangement.GetPiece(a.piece).origin;
  if (origin == arrangement.GetPiece(b.piece).origin) return 0;
  const int side = MeshArrangement::GetSide(arrangement.GetTriangles(), origin,
                                            QORPolyMeshArrangement::ExactPoint(arrangement, b.apex));
  return a.isForward ? side : -side;
}

/// Sorts the pieces on an edge counter-clockwise, seen from its high end. The first one stays the first. No
/// two have the same angle: the arrangement has made one piece of what overlaps.
void SortTrianglesAroundEdge(const QORPolyMeshArrangement& arrangement, std::span<EdgeUse> uses) {
  if (uses.size() < 3) return;
  for (EdgeUse& use : uses.subspan(1)) use.turn = Turn(arrangement, uses[0], use);
  std::sort(uses.begin() + 1, uses.end(), [&](const EdgeUse& a, const EdgeUse& b) {
    return a.turn != b.turn ? a.turn > b.turn : Turn(arrangement, a, b) > 0;
  });
}

void RecordRadialNeighbours(std::span<const EdgeUse> sorted, SidePairs& facingSides) {
  for (std::size_t i = 0; i < sorted.size(); ++i)
    facingSides.push_back(
        {sorted[i].SideTowardsNext(), sorted[(i + 1) % sorted.size()].SideTowardsPrevious()});
}

/// Unites the pieces of each patch, and returns the sides of pieces that face each other, range by range.
std::vector<SidePairs> GrowPatches(const QORPolyMeshArrangement& arrangement, ThreadMode mode,
                                   DisjointSets& patches) {
  const EdgeLists edges(arrangement, mode);
  std::vector<SidePairs> facingSides(arrangement.GetNbPoints() / GeometryGrain + 1);
  const auto visitPoints = [&](std::size_t begin, std::size_t end, unsigned) {
    std::vector<EdgeLists::Entry> all;
    std::vector<EdgeUse> uses;
    for (std::size_t point = begin; point < end; ++point) {
      edges.CollectTrianglesAroundEdges(static_cast<int>(point), all);
      for (auto first = all.begin(), last = first; first != all.end(); first = last) {
        while (last != all.end() && last->GetHighEnd() == first->GetHighEnd()) ++last;
        const std::span onEdge(first, last);
        if (edges.IsInsidePatch(onEdge)) {
          patches.Unite(onEdge[0].GetPiece(), onEdge[1].GetPiece());
        } else {
          uses.clear();
          for (const EdgeLists::Entry& entry : onEdge) uses.push_back(edges.GetUse(entry));
          SortTrianglesAroundEdge(arrangement, uses);
          RecordRadialNeighbours(uses, facingSides[begin / GeometryGrain]);
        }
      }
    }
  };
  ForEachRange(arrangement.GetNbPoints(), GeometryGrain, visitPoints, mode);
  return facingSides;
}

}  // namespace

RadialNeighbours BuildRadialNeighbours(const QORPolyMeshArrangement& arrangement, ThreadMode mode) {
  const int nbPieces = arrangement.GetNbPieces();
  DisjointSets sets(nbPieces);
  const std::vector<SidePairs> facingSides = GrowPatches(arrangement, mode, sets);

  RadialNeighbours result;
  std::vector<int>& patches = result.patches = LargeArray<int>(nbPieces, mode);
  result.firstPieces = Select(nbPieces, mode, [&](int piece) { return sets.Find(piece) == piece; });
  ForEachIndex(result.firstPieces.size(), mode,
               [&](int patch) { patches[result.firstPieces[patch]] = patch; });
  ForEachIndex(nbPieces, mode, [&](int piece) {
    if (const int first = sets.Find(piece); first != piece) patches[piece] = patches[first];
  });

  const auto ofPatch = [&](int side) { return FrontSide(patches[side / 2]) + side % 2; };
  for (const SidePairs& range : facingSides)
    for (const auto& [a, b] : range) result.facingSides.push_back({ofPatch(a), ofPatch(b)});
  return result;
}

}  // namespace Poly::Boolean3D
