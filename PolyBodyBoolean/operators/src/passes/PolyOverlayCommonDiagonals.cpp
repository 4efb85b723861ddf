/*
 * Gives two operands the same triangles where they fill the same polygon with different diagonals.
 * Triangles that only one operand has are collected and joined into regions across the bars that
 * the other operand lacks. Two regions with the same border are then compared, and one is rebuilt
 * with the triangles of the other. Regions refer to pieces by index, so the list of pieces must
 * stay as it is until the last replacement. The overlay is completed around the changed corners
 * once, at the end.
 */
#include "PolyOverlayCommonDiagonals.h"

#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <tuple>
#include <utility>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyOverlayChildWriter.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayImplicitElements.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayPermanentClusters.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

/// A triangle, named by the places of its corners: the smallest first, then as the triangle turns.
struct Piece {
  std::array<Tip, 3> corners;
  int operand;
  Triangle triangle;

  // The corners come first, so that sorting puts equal triangles of all operands next to each
  // other, and the operand comes second, which orders each such group by operand. CollectOddPieces
  // relies on both.
  bool operator<(const Piece& other) const {
    return std::tie(corners, operand, triangle) < std::tie(other.corners, other.operand, other.triangle);
  }
};

/// A side of a piece.
struct PieceSide {
  Tip low, high;
  bool isForward;  ///< runs from `low` to `high`
  int operand;
  int piece;

  // Sorting by the two ends first brings all sides of one bar together, whichever way they run.
  bool operator<(const PieceSide& other) const {
    return std::tie(low, high, isForward, operand, piece) <
           std::tie(other.low, other.high, other.isForward, other.operand, other.piece);
  }
};

/// Pieces of one operand that hang together across bars which the other operand does not have.
struct PieceRegion {
  // Indices into the list of pieces, as in PieceSide.
  std::vector<int> pieces;
  std::vector<PieceSide> border;
  std::vector<std::pair<Tip, Tip>> diagonals;
  int partner = -1;     ///< the region of the other operand with the same border
  bool isClear = true;  ///< each side of the border has just one counterpart, and all are of one region
};

/// Returns the triangles that only one of the operands has, near places where tips have been joined.
std::vector<Piece> CollectOddPieces(const QORPolyBodyOverlay& overlay) {
  std::vector<Piece> pieces;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    for (const QORPolyOverlayFace* face : operand->faces) {
      if (face->IsUntouched()) continue;
      for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
        int vertices[3];
        Piece piece{{}, operand->index, Triangle(face, triangle)};
        // These names refer to the corners themselves, which are filled only by the third
        // condition below. The comparisons must therefore stay behind it. They drop triangles of
        // which two corners have been joined into one place.
        auto& [a, b, c] = piece.corners;
        if (FAILED(GetTriangleVertices(face, triangle, vertices)) ||
            std::ranges::none_of(vertices, [&](int vertex) { return face->GetTip(vertex) != nullptr; }) ||
            FAILED(GetTrianglePermanentRefKeys(face, triangle, piece.corners.data())) || a == b || b == c ||
            c == a)
          continue;
        // Rotating keeps the direction of turning. The corners 5, 9, 2 become 2, 5, 9, while the
        // reversed triangle 9, 5, 2 becomes 2, 9, 5, so triangles that face opposite ways do not
        // count as equal.
        std::rotate(piece.corners.begin(), std::min_element(piece.corners.begin(), piece.corners.end()),
                    piece.corners.end());
        pieces.push_back(piece);
      }
    }
  std::sort(pieces.begin(), pieces.end());
  std::vector<Piece> odd;
  for (auto first = pieces.begin(), end = first; first != pieces.end(); first = end) {
    end = std::find_if(first, pieces.end(),
                       [&](const Piece& piece) { return piece.corners != first->corners; });
    // The group is ordered by operand, so equal operands at both ends mean that no other operand
    // has this triangle. Operands 1 and 2 in one group mean a common triangle, which is left out.
    if (first->operand == std::prev(end)->operand) odd.insert(odd.end(), first, end);
  }
  return odd;
}

class DiagonalUnifier {
 public:
  DiagonalUnifier(QORPolyBodyOverlay& overlay, double distance)
      : _overlay(overlay), _squareDistance(distance * distance) {}

  HRESULT Run();

 private:
  void FindRegions();
  bool AreClose(const PieceRegion& a, const PieceRegion& b, const std::map<Tip, int>& places) const;
  bool AreOnePolygon(const PieceRegion& a, const PieceRegion& b) const;
  bool IsInOneFace(const PieceRegion& region) const;
  HRESULT Replace(const PieceRegion& region, const PieceRegion& model);

  QORPolyBodyOverlay& _overlay;
  double _squareDistance;
  std::vector<Piece> _pieces;
  std::vector<PieceRegion> _regions;  ///< the entry of its smallest piece is that of a region
  KeySet<QORPolyOverlayTip*> _tips;   ///< around the triangles that are new
};

// Take a square A, B, C, D that one operand cuts along AC and the other along BD. Its four pieces
// form two regions of two pieces, each with one diagonal and a border of four sides. On each outer
// side both operands have a piece, so the regions become partners of each other.
void DiagonalUnifier::FindRegions() {
  std::vector<PieceSide> sides;
  for (int i = 0; i < std::ssize(_pieces); ++i)
    for (int k = 0; k < 3; ++k) {
      const Tip &from = _pieces[i].corners[k], &to = _pieces[i].corners[(k + 1) % 3];
      sides.push_back({std::min(from, to), std::max(from, to), from < to, _pieces[i].operand, i});
    }
  std::sort(sides.begin(), sides.end());
  using Bar = std::span<const PieceSide>;
  // The bars are views into the sorted sides, which must not change from here on.
  std::vector<Bar> bars;
  for (auto first = sides.begin(), end = first; first != sides.end(); first = end) {
    end = std::find_if(first, sides.end(), [&](const PieceSide& side) {
      return side.low != first->low || side.high != first->high;
    });
    bars.emplace_back(first, end);
  }
  // A diagonal has just two sides, both of one operand and running in opposite directions, as
  // between two neighbours that turn the same way. All other bars belong to borders.
  const auto isDiagonal = [](Bar bar) {
    return bar.size() == 2 && bar[0].operand == bar[1].operand && bar[0].isForward != bar[1].isForward;
  };
  Poly::DisjointSets sets(static_cast<int>(_pieces.size()));
  for (const Bar bar : bars)
    if (isDiagonal(bar)) sets.Unite(bar[0].piece, bar[1].piece);

  // There is an entry for each piece, but only the entry that Find returns for a set is filled.
  // The others keep an empty list of pieces, and Run skips them.
  _regions.resize(_pieces.size());
  for (int i = 0; i < std::ssize(_pieces); ++i) _regions[sets.Find(i)].pieces.push_back(i);
  for (const Bar bar : bars) {
    if (isDiagonal(bar)) {
      _regions[sets.Find(bar[0].piece)].diagonals.emplace_back(bar[0].low, bar[0].high);
      continue;
    }
    for (const PieceSide& side : bar) {
      // A counterpart runs in the same direction, so that its piece lies on the same side of the
      // bar and turns the same way.
      const auto isCounterpart = [&](const PieceSide& other) {
        return other.isForward == side.isForward && other.operand != side.operand;
      };
      const auto counterpart = std::ranges::find_if(bar, isCounterpart);
      const int partner = counterpart == bar.end() ? -1 : sets.Find(counterpart->piece);
      PieceRegion& region = _regions[sets.Find(side.piece)];
      region.border.push_back(side);
      // This must be worked out before the partner is overwritten, since it compares the new
      // partner with that of the side before. Once false, it stays false, even if later sides
      // agree again.
      region.isClear = region.isClear && partner >= 0 && std::ranges::count_if(bar, isCounterpart) == 1 &&
                       (region.partner < 0 || region.partner == partner);
      region.partner = partner;
    }
  }
}

/// Returns true if the diagonals come close to each other wherever they cross. The places count the corners
/// along the border.
bool DiagonalUnifier::AreClose(const PieceRegion& a, const PieceRegion& b,
                               const std::map<Tip, int>& places) const {
  const auto at = [&](const Tip& tip) { return GetTipHandlePosition(_overlay, tip); };
  const auto doCross = [&](const std::pair<Tip, Tip>& p, const std::pair<Tip, Tip>& q) {
    const auto [low, high] = std::minmax({places.at(p.first), places.at(p.second)});
    const auto [first, last] = std::minmax({places.at(q.first), places.at(q.second)});
    // Two diagonals cross when their ends alternate along the border. The places 0, 2 and 1, 3
    // cross; 0, 2 and 0, 3 share a corner and do not.
    return (low < first && first < high && high < last) || (first < low && low < last && last < high);
  };
  return std::ranges::all_of(a.diagonals, [&](const auto& p) {
    return std::ranges::all_of(b.diagonals, [&](const auto& q) {
      return !doCross(p, q) ||
             QORPolyMathGeoDistanceUtil::SqDistanceMin_SegmentSegment(
                 {at(p.first), at(p.second)}, {at(q.first), at(q.second)}) <= _squareDistance;
    });
  });
}

/// Returns true if both are the same polygon without vertices inside, and lie close to each other.
bool DiagonalUnifier::AreOnePolygon(const PieceRegion& a, const PieceRegion& b) const {
  constexpr std::size_t MostCorners = 500;  // each diagonal is compared with all others
  // A polygon with n corners and no vertices inside consists of n - 2 triangles, so 5 corners need
  // 3 pieces. Only the border of the first region is walked below: Run has checked that both
  // regions are clear and partners of each other, so equal counts mean equal borders.
  const std::size_t nbCorners = a.border.size();
  if (b.border.size() != nbCorners || nbCorners > MostCorners || a.pieces.size() + 2 != nbCorners ||
      b.pieces.size() + 2 != nbCorners)
    return false;
  std::map<Tip, Tip> next;
  for (const PieceSide& side : a.border)
    next.emplace(side.isForward ? side.low : side.high, side.isForward ? side.high : side.low);
  // A second side that starts at the same corner is not inserted, so a smaller map reveals a
  // border that touches itself.
  if (next.size() != nbCorners) return false;
  std::map<Tip, int> places;
  // Follows the border and numbers the corners 0, 1, 2 and so on until one comes up again. If that
  // happens before all have been reached, the border has more than one loop, and the last check
  // refuses it.
  for (Tip corner = next.begin()->first; places.emplace(corner, static_cast<int>(places.size())).second;) {
    const auto found = next.find(corner);
    if (found == next.end()) return false;
    corner = found->second;
  }
  return places.size() == nbCorners && AreClose(a, b, places);
}

bool DiagonalUnifier::IsInOneFace(const PieceRegion& region) const {
  // Replace writes all new triangles into the face of the first piece, so a region that spreads
  // over several faces cannot be rebuilt.
  const unsigned face = _pieces[region.pieces[0]].triangle.cellId;
  return std::ranges::all_of(region.pieces,
                             [&](int piece) { return _pieces[piece].triangle.cellId == face; });
}

HRESULT DiagonalUnifier::Replace(const PieceRegion& region, const PieceRegion& model) {
  QORPolyOverlayFace* const face = _overlay.GetFace(_pieces[region.pieces[0]].triangle.cellId);
  // Maps each place to the vertex that the face has there. If the face has two different vertices
  // at one place, the choice would be ambiguous, and the region is left alone. Nothing has been
  // changed up to then, so there is nothing to undo.
  std::map<Tip, int> vertexAt;
  for (const int piece : region.pieces) {
    int vertices[3];
    if (FAILED(GetTriangleVertices(face, _pieces[piece].triangle.triangle, vertices))) return E_FAIL;
    for (const int vertex : vertices)
      if (vertexAt.emplace(GetPermanentRefKey(_overlay, Tip(face, vertex)), vertex).first->second != vertex)
        return S_FALSE;
  }
  for (const int piece : model.pieces) {
    const std::array<Tip, 3>& corners = _pieces[piece].corners;
    const auto countCommon = [&](int other) {
      return std::ranges::count_if(_pieces[other].corners,
                                   [&](const Tip& tip) { return std::ranges::count(corners, tip) > 0; });
    };
    // The new triangle becomes a child of the old one with which it shares the most corners; on a
    // tie the first wins. In the square, A, B, D shares two corners with both A, B, C and A, C, D,
    // and goes to the first.
    const int parent = *std::ranges::max_element(region.pieces, {}, countCommon);
    ChildWriter writer(face, _pieces[parent].triangle.triangle);
    int child = 0;
    const HRESULT code =
        writer.AddChild({vertexAt.at(corners[0]), vertexAt.at(corners[1]), vertexAt.at(corners[2])}, child);
    if (FAILED(code)) return code;
  }
  // The old triangles serve as parents above, so they are removed only after all new ones have
  // been written.
  for (const int piece : region.pieces)
    if (const HRESULT code = face->mesh->RemoveTriangle(_pieces[piece].triangle.triangle); FAILED(code))
      return code;
  for (const auto& [corner, vertex] : vertexAt) _tips.Insert(GetOrCreateTip(_overlay, corner));
  return S_OK;
}

HRESULT DiagonalUnifier::Run() {
  _pieces = CollectOddPieces(_overlay);
  FindRegions();
  for (int i = 0; i < std::ssize(_regions); ++i) {
    const PieceRegion& region = _regions[i];
    // Of two partners the one with the smaller index handles the pair, so it is treated once. A
    // region without a partner has -1 and is skipped by the same test.
    if (region.pieces.empty() || !region.isClear || region.partner < i) continue;
    const PieceRegion& partner = _regions[region.partner];
    if (!partner.isClear || partner.partner != i || !AreOnePolygon(region, partner)) continue;
    // S_FALSE is no failure: if neither region lies in one face, the pair keeps its different
    // diagonals and the loop goes on.
    HRESULT code = S_FALSE;
    if (IsInOneFace(partner))
      code = Replace(partner, region);
    else if (IsInOneFace(region))
      code = Replace(region, partner);
    if (FAILED(code)) return code;
  }
  return _tips.IsEmpty() ? S_FALSE : AddImplicitElementsOnTips(_overlay, {_tips.begin(), _tips.end()});
}

}  // namespace

// Returns S_FALSE if nothing had to be changed or could be. The distance limits how far apart
// crossing diagonals may lie.
HRESULT UnifyDiagonals(QORPolyBodyOverlay& overlay, double distance) {
  return DiagonalUnifier(overlay, distance).Run();
}

}  // namespace PolyOverlay
