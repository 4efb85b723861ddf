#include "PolyOverlaySurfaceNumbers.h"

#include <algorithm>
#include <utility>

#include "PolyOverlayElementTests.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTrianglesAroundBarOrder.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayWNQueries.h"
#include "PolyOverlayWholeFaces.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayWNPropagator.h"

namespace PolyOverlay {

SurfaceNumbers::SurfaceNumbers(QORPolyBodyOverlay& overlay, int surface, const int sides[2],
                               bool isOtherSolid, Filter accepts)
    : _overlay(overlay),
      _surface(surface),
      _other(1 - surface),
      _sides(sides),
      _isOtherSolid(isOtherSolid),
      _accepts(std::move(accepts)) {}

bool SurfaceNumbers::IsTolerated() const { return _sides[_surface] == QORPolyOverlayWNPropagator::BothSides; }

HRESULT SurfaceNumbers::Run(const std::function<unsigned(unsigned)>& volumeIdMap) {
  // The volumes of a solid tell nothing about its outside, so they serve only where that is not wanted.
  if (_isOtherSolid && _sides[_other] <= 0 &&
      _overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::SplitVolumeKeepRemove)) {
    std::map<int, SideInfo> sides;
    const HRESULT code = GetVolumesSurfaceSideInfo(_overlay, _surface, _accepts, volumeIdMap, sides);
    return FAILED(code) ? code : ForEachTriangleOrWhole(_overlay, [&](Face* face, int triangle) {
      return ReadSides(sides, volumeIdMap, face, triangle);
    });
  }
  GatherBars();
  SeedTriangles();
  SeedDeferred();
  const HRESULT code = _isOtherSolid ? SeedInVolumes() : S_OK;
  if (SUCCEEDED(code) && _graph->HasContradiction()) return E_ABORT;
  if (SUCCEEDED(code)) Store();
  return code;
}

/// A volume inside the other operand has the number 1 when it lies on the upper side of the surface. Sides
/// in a volume that the surface does not bound are excluded.
HRESULT SurfaceNumbers::ReadSides(const std::map<int, SideInfo>& sides,
                                  const std::function<unsigned(unsigned)>& volumeIdMap, Face* face,
                                  int triangle) const {
  if (!_accepts(face, triangle)) return S_OK;
  unsigned volumes[2];
  GetTriangleSideVolumes(face, triangle, volumes[0], volumes[1]);
  int values[2] = {0, 0};
  bool isFound[2];
  for (const int side : {0, 1}) {
    const auto found = sides.find(static_cast<int>(volumeIdMap(volumes[side])));
    isFound[side] = found != sides.end();
    if (!isFound[side]) continue;
    const SideInfo& counts = found->second;
    if (!IsTolerated() && counts.first > 0 && counts.second > 0) return E_ABORT;
    values[side] = IsTolerated() || counts.second > 0;
  }
  StoreJump(face, triangle, _surface, values[1] - values[0]);
  StoreBackWN(face, triangle, _surface, values[0]);
  if (triangle == 0) {
    face->SetBackSideExcluded(_surface, !isFound[0]);
    face->SetFrontSideExcluded(_surface, !isFound[1]);
  } else {
    SetTriangleSecondSideExcluded(face, triangle, _surface, !isFound[0]);
    SetTriangleFirstSideExcluded(face, triangle, _surface, !isFound[1]);
  }
  return S_OK;
}

int SurfaceNumbers::GetJump(const OrientedTriangle& triangle, int operand) const {
  return GetTriangleFirstWN(triangle.face, triangle.triangle, operand);
}

void SurfaceNumbers::GatherBars() {
  _sheets.Build(_overlay, _accepts, false, Poly::CallingThread);
  std::vector<Windings> jumps(_sheets.GetCount());
  for (int sheet = 0; sheet < _sheets.GetCount(); ++sheet) {
    const auto [face, triangle] = _sheets.GetFirst(sheet);
    jumps[sheet].Add(_surface, GetTriangleFirstWN(face, triangle, _surface));
  }
  _graph.emplace(std::move(jumps), IsTolerated() ? 1u << _surface : 0);
  _rimsOf.resize(_sheets.GetCount());
  _sheets.ForEachBar([&](std::span<const OrientedTriangle> onBar) {
    const auto isOfSurface = [&](const OrientedTriangle& around) { return GetJump(around, _surface) != 0; };
    if (std::ranges::count_if(onBar, isOfSurface) == 1) {
      if (onBar.size() == 1) return;
      Rim rim(onBar.begin(), onBar.end());
      std::iter_swap(rim.begin(), std::ranges::find_if(rim, isOfSurface));
      if (rim[0].IsReversed())
        for (OrientedTriangle& around : rim) around.Permute(1, 0, 2);
      _rimsOf[_sheets.Find(rim[0].face, rim[0].triangle)].push_back(static_cast<int>(_rims.size()));
      _rims.push_back(std::move(rim));
      return;
    }
    const TrianglesAroundBarOrder order(onBar);
    SpaceGraph::Way turn;
    for (int i = 0; i < order.GetCount(); ++i)
      turn.push_back(
          SpaceGraph::Cross(_sheets.Find(order[i].face, order[i].triangle), !order[i].IsReversed()));
    _graph->AddTurn(turn);
  });
}

// ---- Seeds

void SurfaceNumbers::Seed(int side, int value) {
  Fix(side, value);
  while (!_openRims.empty()) {
    const int rim = _openRims.back();
    _openRims.pop_back();
    CarryAcross(_rims[rim]);
  }
}

/// Does nothing for a sheet that an earlier seed has reached.
void SurfaceNumbers::Fix(int side, int value) {
  if (_graph->IsKnown(side / 2)) return;
  Windings numbers;
  numbers.Add(_surface, value);
  std::vector<int> reached;
  _graph->Reach(side, numbers, reached);
  if (_flips) std::ranges::for_each(reached, [this](int sheet) { FlipOther(sheet); });
  for (const int sheet : reached)
    _openRims.insert(_openRims.end(), _rimsOf[sheet].begin(), _rimsOf[sheet].end());
}

/// The farther from the contacts, the safer the seed. So whole faces go first, then triangles without a tip,
/// then those with one. Those that an edit of their face has left alone come last.
void SurfaceNumbers::SeedTriangles() {
  std::vector<int> turns[4];
  ForEachTriangleOrWhole(_overlay, [&](Face* face, int triangle) {
    const int jump = GetTriangleFirstWN(face, triangle, _surface), sheet = _sheets.Find(face, triangle);
    if (jump == 0 || sheet == OverlaySheets::NoSheet) return S_OK;
    const auto hasTip = [&] {
      int corners[3];
      face->mesh->GetTriangle(triangle, corners);
      return face->GetTip(corners[0]) || face->GetTip(corners[1]) || face->GetTip(corners[2]);
    };
    turns[triangle == 0                           ? 0
          : IsInitialFaceTriangle(face, triangle) ? 3
          : hasTip()                              ? 2
                                                  : 1]
        .push_back(2 * sheet + (jump < 0));
    return S_OK;
  });
  for (const std::vector<int>& turn : turns)
    for (const int side : turn) Seed(side, 0);
}

/// What is still without a number counts as lying on the wanted side.
void SurfaceNumbers::SeedDeferred() {
  for (std::vector<int>* list : {&_deferred, &_flipped}) {
    _flips = list == &_flipped;
    for (std::size_t i = 0; i < list->size(); ++i) Seed(2 * (*list)[i], _sides[_surface] == -1);
  }
  _flips = false;
}

/// Carries the numbers through the volumes of the solid to the shells that hang together with nothing.
HRESULT SurfaceNumbers::SeedInVolumes() {
  std::map<unsigned, int> known;  // the number of the surface in each volume inside the solid
  const auto getVolume = [&](int side) {
    const auto [face, triangle] = _sheets.GetFirst(side / 2);
    return side % 2 ? GetTriangleFrontVolume(face, triangle) : GetTriangleBackVolume(face, triangle);
  };
  for (bool hasFound = true; std::exchange(hasFound, false);) {
    for (int side = 0; side < 2 * _sheets.GetCount(); ++side) {
      if (!_graph->IsKnown(side / 2)) continue;
      const auto [face, triangle] = _sheets.GetFirst(side / 2);
      int ofSolid[2] = {0, 0};
      GetTriangleSecondAndTotalWN(face, triangle, _other, ofSolid[0], ofSolid[1]);
      if (ofSolid[side % 2] < 1 || getVolume(side) == 0) continue;
      const int value = _graph->GetNumbers(side).Get(_surface);
      int& former = known.try_emplace(getVolume(side), value).first->second;
      if (std::exchange(former, value) != value && !IsTolerated()) return E_ABORT;
    }
    for (int sheet = 0; sheet < _sheets.GetCount(); ++sheet) {
      if (_graph->IsKnown(sheet)) continue;
      const auto back = known.find(getVolume(2 * sheet)), front = known.find(getVolume(2 * sheet + 1));
      if (back == known.end() && front == known.end()) continue;
      hasFound = true;
      const bool startsInFront = back == known.end();
      Seed(2 * sheet + startsInFront, (startsInFront ? front : back)->second);
      if (!startsInFront && front != known.end() && !IsTolerated() &&
          _graph->GetNumbers(2 * sheet + 1).Get(_surface) != front->second)
        return E_FAIL;
    }
  }
  return S_OK;
}

// ---- The border of the surface

/// The numbers go from the surface to the other triangles around a bar at which it ends.
void SurfaceNumbers::CarryAcross(const Rim& rim) {
  const OrientedTriangle& own = rim[0];
  const int side = 2 * _sheets.Find(own.face, own.triangle);
  const int start = _graph->GetNumbers(side).Get(_surface), end = _graph->GetNumbers(side + 1).Get(_surface);
  const std::span<const OrientedTriangle> others(rim.begin() + 1, rim.end());
  const TrianglesAroundBarOrder order(others, own.GetExactPosition(0), own.GetExactPosition(1),
                                      own.GetExactPosition(2));
  const int count = order.GetCount();
  const auto getSheet = [&](int i) { return _sheets.Find(order[i].face, order[i].triangle); };

  if (!_isOtherSolid) {
    // Two surfaces that end on each other become one, and the second has to turn as the first does.
    const bool mayFlip = _surface == 0 && _sides[_other] != 0;
    int nbOfOther = 0;
    for (int i = 0; i < count; ++i) nbOfOther += GetJump(order[i], _other) != 0;
    const int jump = _sides[0] * _sides[1] == -1 ? start - end : end - start;
    for (int i = 0; i < count; ++i) {
      const bool isOpposed = order[i].GetOrientation() * jump * GetJump(order[i], _other) > 0;
      (mayFlip && nbOfOther == 1 && isOpposed ? _flipped : _deferred).push_back(getSheet(i));
    }
    return;
  }

  // From each side of the surface the number is carried as far as the solid reaches.
  int atStart = 0, atEnd = 0;
  GetTriangleSecondAndTotalWN(own.face, own.triangle, _other, atStart, atEnd);
  int first = 0, last = count;
  for (; first < count && atStart > 0; ++first)
    atStart -= order[first].GetOrientation() * GetJump(order[first], _other);
  for (; last > 0 && atEnd > 0; --last)
    atEnd += order[last - 1].GetOrientation() * GetJump(order[last - 1], _other);
  if (first > last) {  // the surface ends inside the solid
    first = 0;
    last = count;
  }
  for (int i = 0; i < count; ++i) {
    if (i >= first && i < last)
      _deferred.push_back(getSheet(i));
    else
      Fix(2 * getSheet(i), i < first ? start : end);
  }
}

/// Exchanges the two sides of the other operand at the sheet.
void SurfaceNumbers::FlipOther(int sheet) {
  Face* const face = _sheets.GetFirst(sheet).first;
  for (const int triangle : _sheets.GetTriangles(sheet)) {
    int back = 0, front = 0;
    GetTriangleSecondAndTotalWN(face, triangle, _other, back, front);
    StoreJump(face, triangle, _other, -GetTriangleFirstWN(face, triangle, _other));
    if (GetTriangleSideFlag(face, triangle, _other))
      StoreBackWN(face, triangle, _other, front, /*replace=*/true);
  }
}

void SurfaceNumbers::Store() const {
  for (int sheet = 0; sheet < _sheets.GetCount(); ++sheet) {
    if (!_graph->IsKnown(sheet)) continue;
    const int back = _graph->GetNumbers(2 * sheet).Get(_surface);
    for (const int triangle : _sheets.GetTriangles(sheet))
      StoreBackWN(_sheets.GetFirst(sheet).first, triangle, _surface, back);
  }
}

}  // namespace PolyOverlay
