#include "PolyOverlayTipPlaces.h"

#include <cmath>

#include "PolyOverlayRecords.h"

namespace PolyOverlay {
namespace {

/// Two sides on one support are at the same place when their first two weights are nearer than this.
constexpr double ReuseDistance = 1e-15, SquareReuseDistance = 1e-30;
/// Places are filed by cells of this many to the length of a side, which are far larger than that distance.
constexpr double NbCells = 1 << 20;
/// A list of up to so many points is searched as it stands.
constexpr int LongestPlainList = 32;

bool IsAtSamePlace(const QORPolyCopoint& other, const QORPolyCopoint& side) {
  const double du = other.weight[0] - side.weight[0], dv = other.weight[1] - side.weight[1];
  return &other != &side && du * du + dv * dv < SquareReuseDistance && other.GetPoint()->IsExplicitLink();
}

double GetCell(double weight) { return std::floor(weight * NbCells); }

/// Different places may have the same key.
std::uint64_t MakeKey(const QORPolyOverlayElement* support, double cellU, double cellV) {
  constexpr std::uint64_t Spread = 0x9e3779b97f4a7c15u;
  std::uint64_t key = support->serial;
  for (const double cell : {cellU, cellV}) key = (key + static_cast<std::int64_t>(cell)) * Spread;
  return key;
}

std::uint64_t MakeKey(const QORPolyCopoint& side) {
  return MakeKey(side.support, GetCell(side.weight[0]), GetCell(side.weight[1]));
}

}  // namespace

QORPolyOverlayTip* TipPlaces::FindInList(const QORPolyCopoint& side) {
  for (const QORPolyCopoint* other : side.support->Points())
    if (IsAtSamePlace(*other, side)) return other->GetMate()->support->AsTip();
  return nullptr;
}

QORPolyOverlayTip* TipPlaces::Find(const QORPolyCopoint& side) {
  int nbSeen = 0;
  for (const QORPolyCopoint* other : side.support->Points()) {
    if (IsAtSamePlace(*other, side)) return other->GetMate()->support->AsTip();
    if (++nbSeen == LongestPlainList) break;
  }
  if (nbSeen < LongestPlainList) return nullptr;
  if (_filed.Insert(side.support) == S_OK)
    for (const QORPolyCopoint* other : side.support->Points()) File(*other);

  const QORPolyCopoint* found = nullptr;
  const double u[2] = {GetCell(side.weight[0] - ReuseDistance), GetCell(side.weight[0] + ReuseDistance)},
               v[2] = {GetCell(side.weight[1] - ReuseDistance), GetCell(side.weight[1] + ReuseDistance)};
  for (int i = 0; i <= (u[0] != u[1]); ++i)
    for (int j = 0; j <= (v[0] != v[1]); ++j) {
      const auto [begin, end] = _places.equal_range(MakeKey(side.support, u[i], v[j]));
      for (auto place = begin; place != end; ++place) {
        const QORPolyCopoint* const other = place->second;
        if (other->support != side.support || other == found || !IsAtSamePlace(*other, side)) continue;
        if (found) return FindInList(side);  // Only the list tells which one is the first.
        found = other;
      }
    }
  return found ? found->GetMate()->support->AsTip() : nullptr;
}

void TipPlaces::File(const QORPolyCopoint& side) { _places.emplace(MakeKey(side), &side); }

void TipPlaces::AddPoint(QORPolyOverlayPoint* point) {
  if (_filed.IsEmpty()) return;
  for (const QORPolyCopoint& side : point->side)
    if (_filed.Contains(side.support)) File(side);
}

void TipPlaces::RemovePoint(QORPolyOverlayPoint* point) {
  if (_filed.IsEmpty()) return;
  for (const QORPolyCopoint& side : point->side) {
    if (!_filed.Contains(side.support)) continue;
    const auto [begin, end] = _places.equal_range(MakeKey(side));
    for (auto place = begin; place != end;) place = place->second == &side ? _places.erase(place) : ++place;
  }
}

void TipPlaces::PrepareUpdatePoint(QORPolyCopoint* side, QORPolyOverlayElement*) {
  RemovePoint(side->GetPoint());
}

}  // namespace PolyOverlay
