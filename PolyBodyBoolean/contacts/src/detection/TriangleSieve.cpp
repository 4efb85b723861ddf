#include "TriangleSieve.h"

#include <algorithm>
#include <cmath>

#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTriangleKDTree.h"

// A plane proves two triangles to be apart if one of them lies on one side and the other one strictly on the
// other side, but for common corners in the plane. The planes tried are those of both triangles, and those
// that stand upright on their edges when one looks along an axis. Last come the sections of each triangle
// with the plane of the other one, which lie on one line. All is computed in doubles with a bound on the
// error.

namespace PolyOverlay {

namespace {

constexpr int AllCorners = 7;

constexpr int NextOfThree(int k) { return k == 2 ? 0 : k + 1; }
double LeastHeight(const double (&values)[3]) { return std::min(std::min(values[0], values[1]), values[2]); }
double MostHeight(const double (&values)[3]) { return std::max(std::max(values[0], values[1]), values[2]); }

}  // namespace

struct SievedTriangle::Pair {
  bool dropsKnownContacts;
  bool hasCommonCorner = false;
  bool hasContact = false;  ///< one that the detector has to look at
};

struct SievedTriangle::Heights {
  double of[3];
  double slack;
};

void SievedTriangle::Load(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  Poly::ThrowIfFailed(FillGeometryRecord(overlay, triangle, static_cast<TriangleGeometryRecord&>(*this)));
  const QORMathVector first = positions[1] - positions[0], second = positions[2] - positions[0];
  const QORMathVector normal = first ^ second;
  constexpr double Bound = 0x1p-46, Smallest = 1e-180, Largest = 1e100;
  double longest[2] = {};
  _size = 0;
  int along = 0;
  for (int axis = 0; axis < 3; ++axis) {
    _normal[axis] = normal[axis];
    longest[0] = std::max(longest[0], std::fabs(first[axis]));
    longest[1] = std::max(longest[1], std::fabs(second[axis]));
    _size = std::max(_size, box.GetHigh()[axis] - box.GetLow()[axis]);
    if (std::fabs(normal[axis]) > std::fabs(normal[along])) along = axis;
  }
  _u = NextOfThree(along), _v = NextOfThree(_u);
  if (_normal[along] < 0) std::swap(_u, _v);
  if (_size > Largest) _size = HUGE_VAL;
  // A height above the plane sums up six products of three differences, so that its rounding errors add up to
  // 48 units in the last place, or twice that while rounding is directed; for an edge it is much less. Where
  // products may leave the range of doubles, and for a needle that may turn either way, nothing is proven.
  const double product = longest[0] * longest[1];
  _planeError = product > Smallest ? Bound * product : HUGE_VAL;
  _edgeError = std::fabs(_normal[along]) > _planeError ? Bound * _size : HUGE_VAL;
}

SievedTriangle::Heights SievedTriangle::GetHeights(const SievedTriangle& other) const {
  Heights heights;
  heights.slack = _planeError * (_size + other._size);
  const QORMathPoint& origin = positions[0];
  for (int k = 0; k < 3; ++k) {
    const QORMathPoint& p = other.positions[k];
    heights.of[k] =
        _normal[0] * (p.x - origin.x) + _normal[1] * (p.y - origin.y) + _normal[2] * (p.z - origin.z);
  }
  return heights;
}

bool SievedTriangle::IsApartFrom(const SievedTriangle& other, bool dropsKnownContacts) const {
  Pair pair = {dropsKnownContacts};
  const Heights others = GetHeights(other);
  if (IsBesidePlane(other, others, pair)) return true;
  const Heights own = other.GetHeights(*this);
  return other.IsBesidePlane(*this, own, pair) || IsBesideEdge(other, pair) ||
         other.IsBesideEdge(*this, pair) || (!pair.hasCommonCorner && AreSectionsApart(other, own, others));
}

/// Returns true if the other triangle lies on one side of the plane of this one, but for known corners.
bool SievedTriangle::IsBesidePlane(const SievedTriangle& other, const Heights& heights, Pair& pair) const {
  const double slack = heights.slack, least = LeastHeight(heights.of), most = MostHeight(heights.of);
  if (least > slack || most < -slack) return true;
  if ((least < -slack) == (most > slack)) return false;  // on both sides, or in the plane
  return HasOnlyKnownContact(other, heights, AllCorners, pair);
}

/// Returns true if the other triangle lies beyond an edge of this one, but for known corners.
bool SievedTriangle::IsBesideEdge(const SievedTriangle& other, Pair& pair) const {
  Heights turns;
  turns.slack = _edgeError * (_size + other._size);
  for (int e = 0; e < 3; ++e) {
    const QORMathPoint &from = positions[e], &to = positions[NextOfThree(e)];
    const double u = to[_u] - from[_u], v = to[_v] - from[_v];
    for (int k = 0; k < 3; ++k) {
      const QORMathPoint& p = other.positions[k];
      turns.of[k] = u * (p[_v] - from[_v]) - v * (p[_u] - from[_u]);
    }
    const double most = MostHeight(turns.of);
    if (most < -turns.slack) return true;
    if (most <= turns.slack && LeastHeight(turns.of) < -turns.slack &&
        HasOnlyKnownContact(other, turns, 1 << e | 1 << NextOfThree(e), pair))
      return true;
  }
  return false;
}

/// Returns true if those corners of the other triangle that have no height are common with some of
/// `ownCorners`, and this is no new contact.
bool SievedTriangle::HasOnlyKnownContact(const SievedTriangle& other, const Heights& heights, int ownCorners,
                                         Pair& pair) const {
  if (pair.hasContact) return false;
  int own[2], others[2], count = 0;
  for (int k = 0; k < 3; ++k) {
    if (std::fabs(heights.of[k]) > heights.slack) continue;
    int i = 0;
    while (i < 3 && !(ownCorners >> i & 1 && positions[i] == other.positions[k])) ++i;
    if (i == 3) return false;
    own[count] = i;
    others[count++] = k;
  }
  pair.hasCommonCorner = true;
  pair.hasContact = !(cell->operand == other.cell->operand
                          ? AreSharedCorners(other, own, others, count)
                          : pair.dropsKnownContacts && AreJoinedCorners(other, own, others, count));
  return !pair.hasContact;
}

/// Returns true if one or two pairs of corners at one place are vertices of both triangles.
bool SievedTriangle::AreSharedCorners(const SievedTriangle& other, const int own[], const int others[],
                                      int count) const {
  for (int i = 0; i < count; ++i) {
    const int vertex = vertices[own[i]], otherVertex = other.vertices[others[i]];
    if ((cell != other.cell || vertex != otherVertex) &&
        MakeTipKey(cell, vertex) != MakeTipKey(other.cell, otherVertex))
      return false;
  }
  return count == 1 || !(HasTwoBodyVertices() || other.HasTwoBodyVertices());
}

/// Returns true if the overlay has joined one or two pairs of corners, and the edges between them.
bool SievedTriangle::AreJoinedCorners(const SievedTriangle& other, const int own[], const int others[],
                                      int count) const {
  const QORPolyBodyOverlay& overlay = cell->GetOverlay();
  const QORPolyOverlayPoint* points[2];
  for (int i = 0; i < count; ++i) {
    const QORPolyOverlayTip* first = cell->GetTip(vertices[own[i]]);
    const QORPolyOverlayTip* second = other.cell->GetTip(other.vertices[others[i]]);
    if (!first || !second || !(points[i] = overlay.FindPoint(first, second))) return false;
  }
  if (count == 1) return true;
  const QORPolyOverlayBar* bar = cell->GetBar(vertices[own[0]], vertices[own[1]]);
  const QORPolyOverlayBar* otherBar =
      other.cell->GetBar(other.vertices[others[0]], other.vertices[others[1]]);
  return bar && otherBar && QORPolyOverlayContactDetector::HasSegment(points[0], points[1], bar, otherBar);
}

/// Several edges of the body may join such vertices, and a bar that looks shared then need not be.
bool SievedTriangle::HasTwoBodyVertices() const {
  int count = 0;
  for (int vertex : vertices) {
    const QORPolyOverlayCell* const owner = GetOverlayCellOfVertex(cell, vertex);
    count += owner && owner->AsVertex();
  }
  return count >= 2;
}

/// Writes bounds along an axis for the part of this triangle that lies in the plane above which its corners
/// have these heights.
void SievedTriangle::GetSection(const Heights& heights, int axis, double& low, double& high) const {
  low = HUGE_VAL, high = -HUGE_VAL;
  for (int k = 0; k < 3; ++k) {
    const double from = heights.of[k], to = heights.of[NextOfThree(k)], slack = heights.slack;
    if ((from > slack && to > slack) || (from < -slack && to < -slack)) continue;
    const double start = positions[k][axis], end = positions[NextOfThree(k)][axis];
    // The place on the edge where the height is 0, as a share of its length.
    const double difference = from - to, sure = std::fabs(difference) - 2 * slack;
    double least = 0, most = 1;
    if (sure > 8 * slack) {
      const double place = from / difference, error = 4 * slack / sure;
      least = std::max(least, place - error);
      most = std::min(most, place + error);
    }
    const double first = start + least * (end - start), last = start + most * (end - start);
    low = std::min({low, first, last});
    high = std::max({high, first, last});
  }
}

/// Returns true if the parts of the two that lie in the plane of the other one are apart.
bool SievedTriangle::AreSectionsApart(const SievedTriangle& other, const Heights& own,
                                      const Heights& others) const {
  int axis = 0;
  double longest = -1;
  for (int k = 0; k < 3; ++k) {
    const int u = NextOfThree(k), v = NextOfThree(u);
    const double length = std::fabs(_normal[u] * other._normal[v] - _normal[v] * other._normal[u]);
    if (length > longest) longest = length, axis = k;
  }
  double low, high, otherLow, otherHigh;
  GetSection(own, axis, low, high);
  other.GetSection(others, axis, otherLow, otherHigh);
  const double rounding = 0x1p-48 * std::max(std::fabs(box.GetLow()[axis]), std::fabs(box.GetHigh()[axis]));
  return high + rounding < otherLow || otherHigh + rounding < low;
}

Triangle SievedTriangle::GetKey() const { return {cell->id, number}; }

TriangleSieve::TriangleSieve(const QORPolyBodyOverlay& overlay, const QORPolyOverlayTriangleKDTree& tree,
                             std::span<const Triangle> elements, bool dropsKnownContacts)
    : _dropsKnownContacts(dropsKnownContacts),
      _hasOneGroupForEachOperand(overlay.GetNbOperands() <= NbGroups),
      _nbElements(static_cast<int>(elements.size())) {
  const QORPolyTriangleKDTree<Triangle>& keys = tree.GetTree();
  if (!keys.IsUpToDate()) Poly::ThrowExceptionHR(E_FAIL);
  std::vector<int> items(elements.size());
  Poly::ForEachIndex(elements.size(), overlay.GetThreadMode(),
                     [&](int i) { items[i] = keys.FindItem(elements[i]); });
  _neighbours = std::make_unique<PieceTree::Neighbours>(keys.GetPieces(), items);

  const std::vector<int>& near = _neighbours->GetItems();
  _triangles = Poly::LargeUnsetArray<SievedTriangle>(near.size(), overlay.GetThreadMode());
  Poly::ForEachIndex(near.size(), Poly::GeometryGrain, overlay.GetThreadMode(), [&](int i) {
    std::construct_at(&_triangles[i]);
    if (near[i] >= 0) _triangles[i].Load(overlay, keys.GetKey(near[i]));
  });
}

void TriangleSieve::FindNear(std::size_t element, bool skipsOwnOperand, Found& found) const {
  const SievedTriangle& own = _triangles[element];
  const GroupMask groups =
      skipsOwnOperand && _hasOneGroupForEachOperand ? ~MaskOfGroup(own.cell->operand->index) : AllGroups;
  _neighbours->Find(static_cast<int>(element), groups, found.items);
  found.triangles.clear();
  for (const int number : found.items.numbers) {
    const SievedTriangle& other = _triangles[number];
    if (own.box.IsIntersecting(other.box, 0) && !own.IsApartFrom(other, _dropsKnownContacts))
      found.triangles.push_back({&other, number < _nbElements});
  }
}

}  // namespace PolyOverlay
