// Two planes meet in a line, but their triangles are cut wherever this line passes over a diagonal of either
// plane: two of three tips along a cut through plain solids are there for no other reason. A *node* is such a
// pair of tips, one for each operand, that lies inside a face of both. The cut enters and leaves it by one
// bar.
//
// A node collapses onto one of its two neighbours along the cut. In each face, the two pieces that lie along
// this stretch vanish, and the others around the node get the corner of the neighbour. As in the decimation
// that ends a cut, each node adds up the planes around it in a quadric, and hands it to its heir.

#include "PolyOverlayNeedlessTips.h"

#include <algorithm>
#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyLargeArray.h"
#include "PolyMap.h"
#include "PolyOverlayCollapseShape.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayFactoredQuadric.h"
#include "PolyOverlayTipBarMap.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

/// The two tips at one place of a cut, that of the lower operand first.
using Place = std::array<QORPolyOverlayTip*, 2>;

/// Returns the one tip that a point ties to this one, or null when the tip has other contacts as well.
QORPolyOverlayTip* FindOnlyMate(const QORPolyOverlayTip* tip) {
  QORPolyOverlayTip* mate = nullptr;
  for (const QORPolyCopoint* side : tip->Points()) {
    if (side->GetPoint()->IsExplicitLink()) continue;
    QORPolyOverlayElement* const support = side->GetMate()->support;
    if (mate || !support->IsTip() || support == tip) return nullptr;
    mate = support->AsTip();
  }
  return mate;
}

bool IsInsideFace(const QORPolyOverlayTip* tip) { return tip->IsImplicit() && tip->cell->AsFace(); }

QORPolyOverlayTip* GetOtherEnd(const QORPolyOverlayBar* bar, const QORPolyOverlayTip* end) {
  return bar->FindTip(bar->FindTip(0) == end);
}

/// Expects the tips in ascending order.
bool IsTiedToOneOf(const QORPolyOverlayTip* tip, const std::vector<const QORPolyOverlayTip*>& tips) {
  for (const QORPolyCopoint* side : tip->Points())
    if (std::ranges::binary_search(tips, side->GetMate()->support->AsTip())) return true;
  return false;
}

class TipRemover {
 public:
  TipRemover(QORPolyBodyOverlay& overlay, std::span<Subdivision> subdivisions, double tolerance)
      : _overlay(overlay),
        _subdivisions(subdivisions),
        _squareTolerance(tolerance * tolerance),
        _resolution(GetCollapseResolution(overlay)) {}

  void Run(const TriangleFilter& mayChange) {
    FindNodes();
    GatherPieces(mayChange);
    for (Node& node : _nodes)
      if (!node.isFixed && IsOnPlainCut(node)) Collapse(node);
    for (Subdivision& subdivision : _subdivisions) std::erase_if(subdivision.pieces, HasVanished);
    RemoveTips();
  }

 private:
  struct PieceAt {
    int subdivision, piece;
  };
  struct Node {
    Place place;
    std::array<Place, 2> neighbours;             ///< along the cut
    bool isFixed;                                ///< It only inherits.
    std::array<std::vector<PieceAt>, 2> pieces;  ///< around each tip; some may have vanished
    FactoredQuadric quadric;
    bool isRemoved = false;
  };

  static bool HasVanished(const Piece& piece) { return !piece[0]; }
  Piece& Get(const PieceAt& at) { return _subdivisions[at.subdivision].pieces[at.piece]; }
  Node& GetNode(const Place& place) { return _nodes[*_nodeOfTip.Find(place[0])]; }

  void AddNode(const Place& place, const std::array<Place, 2>& neighbours, bool isFixed) {
    if (_nodeOfTip.Insert(place[0], static_cast<int>(_nodes.size())) != S_OK) return;
    if (!isFixed) _nodeOfTip.Insert(place[1], static_cast<int>(_nodes.size()));
    _nodes.push_back({place, neighbours, isFixed, {}, {}});
  }

  void FindNodes() {
    const TipBarMap* const bars = _overlay.GetTipBarMap();
    if (!bars) return;
    Poly::ReserveLarge(_nodes, _overlay.GetNbImplicitTips(), Poly::CallingThread);
    for (QORPolyOverlayTip* tip : _overlay.Tips()) {
      QORPolyOverlayTip* const mate = IsInsideFace(tip) ? FindOnlyMate(tip) : nullptr;
      if (!mate || !IsInsideFace(mate) || tip->GetOperand()->index >= mate->GetOperand()->index ||
          FindOnlyMate(mate) != tip || tip->position.SquareDistanceTo(mate->position) >= _squareTolerance)
        continue;
      if (const auto neighbours = FindNeighbours(*bars, {tip, mate}))
        AddNode({tip, mate}, *neighbours, /*isFixed=*/false);
    }
    for (std::size_t i = 0, count = _nodes.size(); i < count; ++i)
      for (const Place& end : std::array(_nodes[i].neighbours)) AddNode(end, {}, /*isFixed=*/true);
  }

  /// Returns the places to which the cut goes on, unless there are more or fewer than two.
  static std::optional<std::array<Place, 2>> FindNeighbours(const TipBarMap& bars, const Place& place) {
    std::array<Place, 2> neighbours;
    int count = 0;
    for (const QORPolyOverlayBar* bar : bars.GetBars(place[0]))
      for (const QORPolyCosegment* side : bar->Segments()) {
        if (side->GetSegment()->IsExplicitLink()) continue;
        const QORPolyOverlayBar* const mate = side->GetMate()->support->AsBar();
        if (count == 2 || !mate || !mate->IsImplicit() ||
            (mate->FindTip(0) != place[1] && mate->FindTip(1) != place[1]))
          return std::nullopt;
        neighbours[count++] = {GetOtherEnd(bar, place[0]), GetOtherEnd(mate, place[1])};
      }
    if (count != 2) return std::nullopt;
    return neighbours;
  }

  void GatherPieces(const TriangleFilter& mayChange) {
    for (int i = 0; i < std::ssize(_subdivisions); ++i) {
      const QORPolyOverlayTriangle* triangle = _subdivisions[i].triangle;
      const QORMathPoint* corner = triangle->corner;
      const QORMathVector normal = ((corner[1] - corner[0]) ^ (corner[2] - corner[0])).Normalized();
      const bool isFree = mayChange(triangle);
      _nbPieces.push_back(static_cast<int>(_subdivisions[i].pieces.size()));
      for (int j = 0; j < _nbPieces[i]; ++j)
        for (const QORPolyOverlayTip* tip : _subdivisions[i].pieces[j]) {
          const int* const number = _nodeOfTip.Find(tip);
          if (!number) continue;
          Node& node = _nodes[*number];
          node.isFixed |= !isFree;
          if (node.isFixed) continue;
          std::vector<PieceAt>& pieces = node.pieces[tip == node.place[1]];
          if (pieces.empty() || pieces.back().subdivision != i) node.quadric.AddPlane(normal, corner[0]);
          pieces.push_back({i, j});
        }
    }
  }

  /// Gives the corners of a piece that follow the given one.
  static std::pair<const QORPolyOverlayTip*, const QORPolyOverlayTip*> GetSide(
      const Piece& piece, const QORPolyOverlayTip* apex) {
    const auto corner = std::find(piece.begin(), piece.end(), apex) - piece.begin();
    return {piece[(corner + 1) % 3], piece[(corner + 2) % 3]};
  }

  /// Returns true if the pieces close up around both tips, and the faces have only the cut in common there.
  /// Where they lie on each other, all their pieces have to agree.
  bool IsOnPlainCut(const Node& node) {
    std::vector<const QORPolyOverlayTip*> around[2];
    for (const int face : {0, 1}) {
      std::vector<const QORPolyOverlayTip*> ends;
      for (const PieceAt& at : node.pieces[face]) {
        if (HasVanished(Get(at))) continue;
        const auto [start, end] = GetSide(Get(at), node.place[face]);
        around[face].push_back(start);
        ends.push_back(end);
      }
      std::sort(around[face].begin(), around[face].end());
      std::sort(ends.begin(), ends.end());
      if (ends.size() < 3 || around[face] != ends) return false;
    }
    return std::ranges::count_if(
               around[0], [&](const QORPolyOverlayTip* tip) { return IsTiedToOneOf(tip, around[1]); }) == 2;
  }

  void Collapse(Node& node) {
    const QORMathPoint& here = node.place[0]->position;
    const QORMathPoint ends[2] = {node.neighbours[0][0]->position, node.neighbours[1][0]->position};
    if (!(QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(here, {ends[0], ends[1]}) <
          _squareTolerance))
      return;
    const int nearer = here.SquareDistanceTo(ends[1]) < here.SquareDistanceTo(ends[0]);
    for (const int heir : {nearer, 1 - nearer})
      if (CanCollapse(node, node.neighbours[heir])) return Apply(node, heir);
  }

  bool CanCollapse(const Node& node, const Place& heir) {
    const QORMathPoint& target = heir[0]->position;
    if (!(node.quadric.Evaluate(target) + GetNode(heir).quadric.Evaluate(target) < _squareTolerance))
      return false;
    for (const int face : {0, 1}) {
      std::vector<int> vanishing;  // by their subdivisions
      for (const PieceAt& at : node.pieces[face]) {
        if (HasVanished(Get(at))) continue;
        const auto [start, end] = GetSide(Get(at), node.place[face]);
        if (start == heir[face] || end == heir[face])
          vanishing.push_back(at.subdivision);
        else if (IsOfOldVertices({heir[face], start, end}) ||
                 !KeepsShape(node.place[face]->position, heir[face]->position, start->position, end->position,
                             _resolution))
          return false;
      }
      // A triangle without any piece would be taken for one that is not cut.
      if (vanishing.size() != 2 || _nbPieces[vanishing[0]] <= 1 + (vanishing[0] == vanishing[1]) ||
          _nbPieces[vanishing[1]] <= 1)
        return false;
    }
    return true;
  }

  /// Such a piece may be a triangle that is going to be replaced, and would go with it.
  static bool IsOfOldVertices(const Piece& piece) {
    return std::ranges::none_of(piece, [](const QORPolyOverlayTip* tip) { return tip->IsImplicit(); });
  }

  void Apply(Node& node, int heirNumber) {
    const Place heir = node.neighbours[heirNumber], other = node.neighbours[1 - heirNumber];
    Node& heirNode = GetNode(heir);
    for (const int face : {0, 1})
      for (const PieceAt& at : node.pieces[face]) {
        Piece& piece = Get(at);
        if (HasVanished(piece)) continue;
        if (std::find(piece.begin(), piece.end(), heir[face]) != piece.end()) {
          piece = {};
          --_nbPieces[at.subdivision];
          continue;
        }
        *std::find(piece.begin(), piece.end(), node.place[face]) = heir[face];
        if (!heirNode.isFixed) heirNode.pieces[face].push_back(at);
      }
    heirNode.quadric += node.quadric;
    std::replace(heirNode.neighbours.begin(), heirNode.neighbours.end(), node.place, other);
    std::array<Place, 2>& beyond = GetNode(other).neighbours;
    std::replace(beyond.begin(), beyond.end(), node.place, heir);
    node.isRemoved = true;
  }

  void RemoveTips() {
    KeySet<QORPolyOverlayBar*> diagonals;
    for (const Node& node : _nodes) {
      if (!node.isRemoved) continue;
      for (QORPolyOverlayTip* tip : node.place) {
        if (QORPolyOverlayElement* const host = GetExplicitElement(tip); host && host->IsBar())
          diagonals.Insert(host->AsBar());
        Poly::ThrowIfFailed(_overlay.RemoveTip(tip));
      }
    }
    // The pieces have no such bar any more.
    for (QORPolyOverlayBar* bar : diagonals)
      if (!bar->points) Poly::ThrowIfFailed(_overlay.RemoveBar(bar));
  }

  QORPolyBodyOverlay& _overlay;
  const std::span<Subdivision> _subdivisions;
  std::vector<int> _nbPieces;  ///< that are left, by subdivision
  const double _squareTolerance, _resolution;
  std::vector<Node> _nodes;
  Poly::Map<const QORPolyOverlayTip*, int> _nodeOfTip;
};

}  // namespace

void RemoveNeedlessTips(QORPolyBodyOverlay& overlay, std::span<Subdivision> subdivisions, double tolerance,
                        const TriangleFilter& mayChange) {
  TipRemover(overlay, subdivisions, tolerance).Run(mayChange);
}

}  // namespace PolyOverlay
