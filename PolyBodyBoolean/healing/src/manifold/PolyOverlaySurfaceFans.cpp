/*
 * Groups the triangles around each tip into fans, linked through joined sides. The constructor
 * numbers the sides, sorts them by bar and gives each at most one partner: two opposite sides are
 * joined at once, larger crowds are sorted around the bar and paired. MarkFan then follows the
 * partners around each corner, and PartCrowd exchanges partners where two pairs would share both
 * fans. FindPartedCorners lists the corners of tips where several fans meet. One number serves for
 * a corner and for the side that starts there.
 */
#include "PolyOverlaySurfaceFans.h"

#include <algorithm>
#include <tuple>

#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

SurfaceFans::SurfaceFans(std::span<QORPolyOverlayFace* const> faces, Scope scope,
                         const ITrianglesPatches& patches)
    : _scope(scope) {
  for (QORPolyOverlayFace* const face : faces)
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh))
      _triangles.emplace_back(face, triangle, /*code=*/0u);
  FindSides();

  std::vector<Crowd> crowds;
  _partners.assign(_sides.size(), None);
  for (auto first = _sides.begin(), end = first; first != _sides.end(); first = end) {
    end = std::find_if(first, _sides.end(), [&](const BarSide& side) { return side.bar != first->bar; });
    if (end - first == 2 && first[0].isReversed != first[1].isReversed)
      Join(first[0].number, first[1].number);
    else if (end - first >= 2)
      crowds.push_back(SortAroundBar({first, end}));
  }
  for (const Crowd& crowd : crowds) {
    JoinNeighbours(crowd, /*acrossMaterial=*/false);
    const int count = CountJoinedInPatches(crowd, patches);
    JoinNeighbours(crowd, /*acrossMaterial=*/true);
    // Joining across material is given up only if it keeps fewer sides within their patches; equal
    // counts leave it in place.
    if (CountJoinedInPatches(crowd, patches) < count) JoinNeighbours(crowd, /*acrossMaterial=*/false);
  }

  _fans.assign(_sides.size(), None);
  for (int corner = 0; corner < std::ssize(_fans); ++corner)
    if (_fans[corner] == None) MarkFan(corner);
  for (const Crowd& crowd : crowds) PartCrowd(crowd);
}

void SurfaceFans::FindSides() {
  _sides.reserve(3 * _triangles.size());
  for (const OrientedTriangle& triangle : _triangles)
    for (int i = 0; i < 3; ++i) {
      const int a = triangle.vertex[i], b = triangle.vertex[(i + 1) % 3];
      // Within a single face a side from 7 to 4 counts as reversed. In the other scope MakeBarKey
      // sets the orientation along the common key, so that sides from different faces can be
      // compared.
      int orientation = a < b ? 1 : -1;
      const Bar bar =
          _scope == EachFace ? Bar(triangle.face, a, b) : MakeBarKey(triangle.face, a, b, &orientation);
      // The number is 3 times the triangle's index plus i, so 7 is the second side of triangle 2.
      // Sorting changes the order of _sides but not the numbers by which _partners and _fans are
      // indexed.
      _sides.push_back({bar, static_cast<int>(_sides.size()), orientation < 0});
    }
  std::sort(_sides.begin(), _sides.end(), [](const BarSide& a, const BarSide& b) {
    return std::tie(a.bar, a.number) < std::tie(b.bar, b.number);
  });
}

SurfaceFans::Crowd SurfaceFans::SortAroundBar(std::span<const BarSide> sides) const {
  std::vector<OrientedTriangle> around;
  for (const BarSide& side : sides) {
    OrientedTriangle& triangle = around.emplace_back(_triangles[side.number / 3]);
    const int i = side.number % 3, next = (i + 1) % 3, last = (i + 2) % 3;
    side.isReversed ? triangle.Permute(next, i, last) : triangle.Permute(i, next, last);
  }
  const TrianglesAroundBarOrder order(around);
  Crowd crowd;
  for (int i = 0; i < order.GetCount(); ++i) crowd.push_back(sides[order.GetIndex(i)]);
  return crowd;
}

void SurfaceFans::Join(int side, int other) {
  if (side != None) _partners[side] = other;
  if (other != None) _partners[other] = side;
}

/// Joins sides like brackets: material begins behind a reversed side, since there the half-plane comes from
/// the side to which the normal points, and ends at one that is not.
void SurfaceFans::JoinNeighbours(const Crowd& crowd, bool acrossMaterial) {
  for (const BarSide& side : crowd) _partners[side.number] = None;
  std::vector<int> open;
  // The order around a bar is cyclic, so a side may match one that opens later in the list. If a
  // side that is not reversed comes before a reversed one and acrossMaterial is false, the first
  // turn only opens the latter and the second turn joins both. Sides left over keep None.
  for (const bool isSecondTurn : {false, true})
    for (const BarSide& side : crowd) {
      if (_partners[side.number] != None) continue;
      if (side.isReversed == acrossMaterial) {
        if (!isSecondTurn) open.push_back(side.number);
      } else if (!open.empty()) {
        Join(open.back(), side.number);
        open.pop_back();
      }
    }
}

// Both sides of a pair are counted, so a pair within one patch adds 2.
int SurfaceFans::CountJoinedInPatches(const Crowd& crowd, const ITrianglesPatches& patches) const {
  const auto getPatch = [&](int side) { return patches.GetPatchOf(_triangles[side / 3].GetKey()); };
  return static_cast<int>(std::count_if(crowd.begin(), crowd.end(), [&](const BarSide& side) {
    const int partner = _partners[side.number];
    return partner != None && getPatch(partner) == getPatch(side.number);
  }));
}

/// Two pairs that lie in the same fan at both ends of the bar would share all vertices. If they exchange
/// partners, both fans fall into two. No fan ever grows, so what has been parted stays so, and this ends.
void SurfaceFans::PartCrowd(const Crowd& crowd) {
  for (std::size_t i = 1; i < crowd.size(); ++i)
    for (std::size_t j = 0; j < i; ++j) {
      const int a = crowd[i].number, b = crowd[j].number;
      if (crowd[i].isReversed != crowd[j].isReversed || _fans[a] != _fans[b] ||
          _fans[GetNext(a)] != _fans[GetNext(b)])
        continue;
      // Saved because the first Join overwrites it. Both sides run the same way, so partners still
      // run in opposite directions after the exchange. The fans are marked anew at once, since the
      // next comparisons read them.
      const int partner = _partners[a];
      Join(a, _partners[b]);
      Join(b, partner);
      for (const int corner : {a, b, GetNext(a), GetNext(b)}) MarkFan(corner);
    }
}

// A fan bears the number of the corner from which it was marked, so just one of its corners has
// its own number. Because a partner runs the other way, the side after it starts at the same tip
// again.
void SurfaceFans::MarkFan(int corner) {
  const auto getPrevious = [](int side) { return GetNext(GetNext(side)); };
  int current = corner;
  do {
    _fans[current] = corner;
    const int across = _partners[current];
    current = across == None ? None : GetNext(across);
  } while (current != None && current != corner);
  // If the walk did not come round, it met a side without a partner, and the rest of the fan lies
  // in the other direction.
  if (current == corner) return;
  for (current = _partners[getPrevious(corner)]; current != None; current = _partners[getPrevious(current)])
    _fans[current] = corner;
}

std::span<const SurfaceFans::BarSide> SurfaceFans::GetSides(const Bar& key) const {
  return {std::ranges::lower_bound(_sides, key, {}, &BarSide::bar),
          std::ranges::upper_bound(_sides, key, {}, &BarSide::bar)};
}

// Reads the mesh as it is now, whereas GetTip goes by the vertices noted in the constructor. Once
// a corner has been given a new vertex, the two differ.
int SurfaceFans::GetVertex(int corner) const {
  int corners[3] = {0, 0, 0};
  GetFace(corner)->mesh->GetTriangle(GetTriangle(corner), corners);
  return corners[corner % 3];
}

Tip SurfaceFans::GetTip(int corner) const {
  const OrientedTriangle& triangle = _triangles[corner / 3];
  const int vertex = triangle.vertex[corner % 3];
  return _scope == EachFace ? Tip(triangle.face, vertex) : MakeTipKey(triangle.face, vertex);
}

std::vector<SurfaceFans::Corner> SurfaceFans::FindPartedCorners() const {
  KeySet<Tip> tips, parted;
  for (int corner = 0; corner < std::ssize(_fans); ++corner)
    if (_fans[corner] == corner)
      if (const Tip tip = GetTip(corner); tips.Insert(tip) == S_FALSE) parted.Insert(tip);
  std::vector<Corner> corners;
  if (parted.IsEmpty()) return corners;
  for (int corner = 0; corner < std::ssize(_fans); ++corner)
    if (const Tip tip = GetTip(corner); parted.Contains(tip)) corners.push_back({tip, _fans[corner], corner});
  // Callers rely on this order: the corners of a tip are adjacent, and within them those of a fan.
  std::sort(corners.begin(), corners.end(), [](const Corner& a, const Corner& b) {
    return std::tie(a.tip, a.fan, a.number) < std::tie(b.tip, b.fan, b.number);
  });
  return corners;
}

}  // namespace PolyOverlay
