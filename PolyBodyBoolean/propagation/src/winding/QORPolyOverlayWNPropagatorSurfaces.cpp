// The winding numbers of a surface, in an overlay of two operands. The *lower* side of one of its triangles
// is that with the smaller number: the back when the jump is positive. A seed gets 0 there, and the walks
// around bars do the rest, except at the border of the surface, where its two sides meet.

#include <algorithm>

#include "PolyOverlayElementTests.h"
#include "PolyOverlayFloodScope.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayWNQueries.h"
#include "PolyOverlayWholeFaces.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayWNPropagator.h"

using namespace PolyOverlay;

HRESULT QORPolyOverlayWNPropagator::SeedSurfaceWindingNumbers(int surface) {
  _surface = surface;
  _selected = {surface};
  _numbersVolumes = false;
  const int other = 1 - surface;
  // The volumes of a solid tell nothing about its outside, so they serve only where that is not wanted.
  const bool asksVolumes = GetDimension(other) == 3 && _sides[other] <= 0 &&
                           _overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::SplitVolumeKeepRemove);
  HRESULT code = S_OK;
  if (asksVolumes) {
    std::map<int, SideInfo> sides;
    const auto accepts = [this](Face* face, int triangle) { return Accepts(face, triangle); };
    code = GetVolumesSurfaceSideInfo(_overlay, surface, accepts, _volumeIdMap, sides);
    const auto apply = [&](Face* face, int triangle) { return ApplyWN(sides, face, triangle); };
    if (SUCCEEDED(code)) code = ForEachTriangleOrWhole(_overlay, apply);
  } else {
    const FloodScope marks(_overlay);
    FindSheets();
    code = SeedSurfaceWindingNumbersFromTriangles();
    if (SUCCEEDED(code)) code = ProcessDeferredTriangles();
    if (SUCCEEDED(code) && GetDimension(other) == 3) code = SeedSurfaceWindingNumbersFromShells();
  }
  _surface = -1;
  if (FAILED(code)) return code;
  _overlay.SetOperandDone(surface, true);
  return S_OK;
}

/// A volume inside the other operand has the number 1 when it lies on the upper side of the surface. Sides
/// in a volume that the surface does not bound are excluded.
HRESULT QORPolyOverlayWNPropagator::ApplyWN(const std::map<int, SideInfo>& sides, Face* face, int triangle) {
  if (!Accepts(face, triangle)) return S_OK;
  unsigned volumes[2];
  GetTriangleSideVolumes(face, triangle, volumes[Back], volumes[Front]);
  int values[2] = {0, 0};
  bool isFound[2];
  for (const Side side : {Back, Front}) {
    const auto found = sides.find(static_cast<int>(_volumeIdMap(volumes[side])));
    isFound[side] = found != sides.end();
    if (!isFound[side]) continue;
    const SideInfo& counts = found->second;
    if (!IsTolerated(_surface) && counts.first > 0 && counts.second > 0) return E_ABORT;
    values[side] = IsTolerated(_surface) || counts.second > 0;
  }
  StoreJump(face, triangle, _surface, values[Front] - values[Back]);
  StoreBackWN(face, triangle, _surface, values[Back]);
  if (triangle == 0) {
    face->SetBackSideExcluded(_surface, !isFound[Back]);
    face->SetFrontSideExcluded(_surface, !isFound[Front]);
  } else {
    SetTriangleSecondSideExcluded(face, triangle, _surface, !isFound[Back]);
    SetTriangleFirstSideExcluded(face, triangle, _surface, !isFound[Front]);
  }
  return S_OK;
}

// ---- Seeds

/// Does nothing for a triangle that an earlier seed has reached.
HRESULT QORPolyOverlayWNPropagator::Seed(Face* face, int triangle, Side side, int value) {
  if (IsResolved(face, triangle) || !Accepts(face, triangle)) return S_FALSE;
  Region region;
  region.Set(_surface, value);
  const HRESULT code = SetTriangleWindingNumbers(face, triangle, side, region);
  return FAILED(code) ? code : ProcessPendingElements();
}

HRESULT QORPolyOverlayWNPropagator::SeedAtLowerSide(Face* face, int triangle) {
  const int jump = GetTriangleFirstWN(face, triangle, _surface);
  return jump == 0 ? S_FALSE : Seed(face, triangle, jump > 0 ? Back : Front, 0);
}

/// The farther from the contacts, the safer the seed. So whole faces go first, then triangles without a tip,
/// then those with one. Those that an edit of their face has left alone come last. Of each kind slivers come
/// last: one that is folded over has its lower side where all the others have the upper one.
HRESULT QORPolyOverlayWNPropagator::SeedSurfaceWindingNumbersFromTriangles() {
  constexpr double LargestSliver = 1e-3;  // of the largest triangle
  struct Start {
    Triangle key;
    double area;
  };
  std::vector<Start> turns[4];
  double largest = 0;
  ForEachTriangleOrWhole(_overlay, [&](Face* face, int triangle) {
    if (GetTriangleFirstWN(face, triangle, _surface) == 0) return S_OK;
    const auto hasTip = [&] {
      int corners[3];
      face->mesh->GetTriangle(triangle, corners);
      return face->GetTip(corners[0]) || face->GetTip(corners[1]) || face->GetTip(corners[2]);
    };
    const Triangle key(face, triangle);
    const double area = triangle == 0 ? 0 : GetTriangleArea(_overlay, key);
    largest = std::max(largest, area);
    turns[triangle == 0                           ? 0
          : IsInitialFaceTriangle(face, triangle) ? 3
          : hasTip()                              ? 2
                                                  : 1]
        .push_back({key, area});
    return S_OK;
  });
  for (std::vector<Start>& turn : turns) {
    std::stable_partition(turn.begin(), turn.end(),
                          [&](const Start& start) { return start.area > LargestSliver * largest; });
    for (const Start& start : turn)
      if (const HRESULT code = SeedAtLowerSide(_overlay.GetFace(start.key.cellId), start.key.triangle);
          FAILED(code))
        return code;
  }
  return S_OK;
}

/// What is still without a number counts as lying on the wanted side.
HRESULT QORPolyOverlayWNPropagator::ProcessDeferredTriangles() {
  HRESULT code = S_OK;
  for (std::vector<Triangle>* list : {&_deferred, &_flipped}) {
    _flips = list == &_flipped;
    for (std::size_t i = 0; i < list->size() && SUCCEEDED(code); ++i) {
      const Triangle key = (*list)[i];
      code = Seed(_overlay.GetFace(key.cellId), key.triangle, Back, _sides[_surface] == -1);
    }
    list->clear();
  }
  _flips = false;
  return code;
}

/// Carries the numbers through the volumes of the solid to the shells that hang together with nothing.
HRESULT QORPolyOverlayWNPropagator::SeedSurfaceWindingNumbersFromShells() {
  std::map<unsigned, int> shells;  // the number of the surface in each volume inside the solid
  const auto record = [&](Face* face, int triangle) {
    if (!IsResolved(face, triangle)) return S_OK;
    unsigned volumes[2];
    int ofSolid[2] = {0, 0}, ofSurface[2] = {0, 0};
    GetTriangleSideVolumes(face, triangle, volumes[Back], volumes[Front]);
    GetTriangleSecondAndTotalWN(face, triangle, 1 - _surface, ofSolid[Back], ofSolid[Front]);
    GetTriangleSecondAndTotalWN(face, triangle, _surface, ofSurface[Back], ofSurface[Front]);
    for (const Side side : {Back, Front}) {
      if (ofSolid[side] < 1 || volumes[side] == 0) continue;
      int& value = shells.try_emplace(volumes[side], ofSurface[side]).first->second;
      if (std::exchange(value, ofSurface[side]) != ofSurface[side] && !IsTolerated(_surface)) return E_ABORT;
    }
    return S_OK;
  };
  const auto seed = [&](Face* face, int triangle) { return SeedFromShellMap(shells, face, triangle); };
  for (;;) {
    const std::size_t nbResolvedBefore = _nbResolved;
    HRESULT code = ForEachTriangleOrWhole(_overlay, record);
    if (SUCCEEDED(code)) code = ForEachTriangleOrWhole(_overlay, seed);
    if (FAILED(code) || _nbResolved == nbResolvedBefore) return code;
  }
}

HRESULT QORPolyOverlayWNPropagator::SeedFromShellMap(const std::map<unsigned, int>& shells, Face* face,
                                                     int triangle) {
  if (IsResolved(face, triangle)) return S_FALSE;
  const auto back = shells.find(GetTriangleBackVolume(face, triangle));
  const auto front = shells.find(GetTriangleFrontVolume(face, triangle));
  if (back == shells.end())
    return front == shells.end() ? S_FALSE : Seed(face, triangle, Front, front->second);
  const int jump = GetTriangleFirstWN(face, triangle, _surface);
  if (front != shells.end() && back->second + jump != front->second && !IsTolerated(_surface)) return E_FAIL;
  return Seed(face, triangle, Back, back->second);
}

// ---- The border of the surface

/// No walk can close around a bar on which the surface ends. Such a bar is handled here, and only when the
/// numbers come from the surface's own triangle. The bar list holds the other triangles.
HRESULT QORPolyOverlayWNPropagator::ProcessBarOfSurface(const OrientedTriangle& reference, const Region& back,
                                                        const Region& front, bool& isHandled) {
  const auto isOfSurface = [&](const OrientedTriangle& around) {
    return GetTriangleFirstWN(around.face, around.triangle, _surface) != 0;
  };
  isHandled = isOfSurface(reference) + std::count_if(_barList.begin(), _barList.end(), isOfSurface) == 1;
  if (!isHandled || !isOfSurface(reference) || _barList.empty()) return S_FALSE;
  return SeedAroundSurfaceBar(reference, back.Get(_surface), front.Get(_surface));
}

void QORPolyOverlayWNPropagator::Defer(const OrientedTriangle& triangle, std::vector<Triangle>& list) {
  list.push_back(GetKeyOrWhole(triangle.face, triangle.triangle));
}

/// `start` and `end` are the numbers at the back of the surface's triangle and in front of it.
HRESULT QORPolyOverlayWNPropagator::SeedAroundSurfaceBar(const OrientedTriangle& reference, int start,
                                                         int end) {
  const int other = 1 - _surface;
  const TrianglesAroundBarOrder order(_barList, reference.GetExactPosition(0), reference.GetExactPosition(1),
                                      reference.GetExactPosition(2));
  const int count = order.GetCount();
  const auto getJumpOfOther = [&](int i) {
    return GetTriangleFirstWN(order[i].face, order[i].triangle, other);
  };

  if (GetDimension(other) != 3) {
    // Two surfaces that end on each other become one, and the second has to turn as the first does.
    const bool mayFlip = _surface == 0 && _sides[other] != 0;
    int nbOfOther = 0;
    for (int i = 0; i < count; ++i) nbOfOther += getJumpOfOther(i) != 0;
    const int jump = _sides[0] * _sides[1] == -1 ? start - end : end - start;
    for (int i = 0; i < count; ++i) {
      const bool isOpposed = order[i].GetOrientation() * jump * getJumpOfOther(i) > 0;
      Defer(order[i], mayFlip && nbOfOther == 1 && isOpposed ? _flipped : _deferred);
    }
    return S_OK;
  }

  // From each side of the surface the number is carried as far as the solid reaches.
  int atStart = 0, atEnd = 0;
  GetTriangleSecondAndTotalWN(reference.face, reference.triangle, other, atStart, atEnd);
  int first = 0, last = count;
  for (; first < count && atStart > 0; ++first)
    atStart -= order[first].GetOrientation() * getJumpOfOther(first);
  for (; last > 0 && atEnd > 0; --last) atEnd += order[last - 1].GetOrientation() * getJumpOfOther(last - 1);
  if (first > last) {  // the surface ends inside the solid
    first = 0;
    last = count;
  }
  for (int i = 0; i < count; ++i) {
    if (i >= first && i < last) {
      Defer(order[i], _deferred);
    } else if (!IsResolved(order[i].face, order[i].triangle)) {
      Region region;
      region.Set(_surface, i < first ? start : end);
      if (const HRESULT code = SetTriangleWindingNumbers(order[i].face, order[i].triangle, Back, region);
          FAILED(code))
        return code;
    }
  }
  return S_OK;
}

/// Exchanges the two sides of the other operand at the triangle.
void QORPolyOverlayWNPropagator::FlipOtherOperand(Face* face, int triangle) {
  const int other = 1 - _surface;
  int back = 0, front = 0;
  GetTriangleSecondAndTotalWN(face, triangle, other, back, front);
  StoreJump(face, triangle, other, -GetTriangleFirstWN(face, triangle, other));
  if (GetTriangleSideFlag(face, triangle, other)) StoreBackWN(face, triangle, other, front, /*replace=*/true);
}
