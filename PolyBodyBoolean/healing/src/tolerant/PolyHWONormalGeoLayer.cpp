#include "PolyHWONormalGeoLayer.h"

#include <algorithm>
#include <cmath>

#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayCoincidentElements.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTriangleState.h"
#include "PolySmallVector.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

/// At the spikes of a body and the sharp corners of a sheet, a normal grows to at most the inverse of the
/// one, and a move outwards to at most the other factor, so that no offset shoots far out there.
constexpr double SmallestCosine = 0.2, LongestMitre = 3;
/// Two borders whose outward directions add up to less than the root of this are the sides of a needle or of
/// a slit, and give no direction.
constexpr double SmallestSquareSum = 1e-4;

/// A triangle at a tip.
struct Blade {
  PolyOverlay::Triangle key;
  Tip ends[2];              ///< the references of its other corners, in the order in which the fan turns
  QORMathVector spokes[2];  ///< from the tip to these
  bool isInFan = false;
  bool isTurned = false;  ///< against the triangle itself

  QORMathVector GetNormal() const { return (spokes[0] ^ spokes[1]).Normalized(); }
  double GetAngle() const { return std::atan2((spokes[0] ^ spokes[1]).Norm(), spokes[0] * spokes[1]); }
};
using Blades = Poly::SmallVector<Blade, 12>;

/// In the order of the keys, so that sums are the same whichever triangle asks.
Blades GetBlades(const QORPolyBodyOverlay& overlay, const TipTriangleIterator& triangles) {
  Blades blades;
  for (const OrientedTriangle& around : triangles) {
    if (!IsInPlay(around.face, around.triangle) || !IsPermanentRef(around.face, around.triangle)) continue;
    Blade blade;
    blade.key = around.GetKey();
    for (int i = 0; i < 2; ++i) {
      blade.ends[i] = GetPermanentRefKey(overlay, MakeTipKey(around.face, around.vertex[i + 1]));
      blade.spokes[i] = around.GetPosition(i + 1) - around.GetPosition(0);
    }
    blades.push_back(blade);
  }
  std::sort(blades.begin(), blades.end(), [](const Blade& a, const Blade& b) { return a.key < b.key; });
  return blades;
}

QORMathVector GetMitredNormal(const Blades& blades) {
  QORMathVector sum;
  Poly::SmallVector<QORMathVector, 4> ofFaces;
  unsigned face = 0;
  for (const Blade& blade : blades) {
    if (!blade.isInFan) continue;
    if (std::exchange(face, blade.key.cellId) != blade.key.cellId) ofFaces.push_back({});
    const QORMathVector weighted = blade.GetNormal() * blade.GetAngle();
    ofFaces[ofFaces.size() - 1] += weighted;
    sum += weighted;
  }
  if (sum.SquareNorm() == 0) return {0, 0, 1};
  sum = sum.Normalized();
  double cosine = 1;
  if (ofFaces.size() > 1)
    for (const QORMathVector& normal : ofFaces) cosine = std::min(cosine, sum * normal.Normalized());
  return sum / std::max(cosine, SmallestCosine);
}

/// The blades by the references of their other corners.
class BladeEnds {
 public:
  explicit BladeEnds(Blades& blades) {
    for (Blade& blade : blades) {
      _ends.push_back({blade.ends[0], &blade});
      if (blade.ends[1] != blade.ends[0]) _ends.push_back({blade.ends[1], &blade});
    }
    std::sort(_ends.begin(), _ends.end(), IsBefore);
  }

  /// Writes the blade that shares this side with the given one, if there is just one. Returns the number of
  /// those that do.
  int FindBeyond(const Blade& blade, int side, Blade*& next) const {
    int count = 0;
    for (const End* end = std::lower_bound(_ends.begin(), _ends.end(), End{blade.ends[side]}, IsBefore);
         end != _ends.end() && end->tip == blade.ends[side] && count < 2; ++end)
      if (end->blade != &blade) next = end->blade, ++count;
    return count;
  }

 private:
  struct End {
    Tip tip;
    Blade* blade = nullptr;
  };
  static bool IsBefore(const End& a, const End& b) { return a.tip < b.tip; }

  Poly::SmallVector<End, 24> _ends;
};

/// Adds to the fan what lies beyond one side of a blade, as far as just two blades share each bar, and turns
/// these as that one. Returns the last blade if the fan ends in a free border there.
const Blade* GrowFan(const BladeEnds& ends, const Blade* last, int side) {
  for (;;) {
    Blade* next = nullptr;
    const int count = ends.FindBeyond(*last, side, next);
    if (count != 1) return count == 0 ? last : nullptr;
    if (std::exchange(next->isInFan, true)) return nullptr;
    if (next->ends[side] == last->ends[side]) {
      std::swap(next->ends[0], next->ends[1]);
      std::swap(next->spokes[0], next->spokes[1]);
      next->isTurned = !next->isTurned;
    }
    last = next;
  }
}

QORMathVector GetOutwardMove(const Blade* const borders[2], const QORMathVector& normal) {
  QORMathVector directions[2];
  for (int side = 0; side < 2; ++side)
    if (borders[side])
      directions[side] = (borders[side]->spokes[side] ^ normal).Normalized() * (side ? -1 : 1);
  const QORMathVector sum = directions[0] + directions[1];
  if (sum.SquareNorm() <= SmallestSquareSum) return {};
  // The bisector has the same angle to both directions.
  const double cosine = sum.Normalized() * directions[borders[0] ? 0 : 1];
  return sum.Normalized() * std::clamp(1 / cosine, 1.0, LongestMitre);
}

}  // namespace

HRESULT GetTipPositionAndNormal(const QORPolyBodyOverlay& overlay, const Tip& tip, QORMathPoint& position,
                                QORMathVector& normal) {
  Blades blades = GetBlades(overlay, TipTriangleIterator(overlay, tip));
  for (Blade& blade : blades) blade.isInFan = true;
  normal = GetMitredNormal(blades);
  return GetTipPosition(overlay, tip, position);
}

std::shared_ptr<NormalGeoLayer> NormalGeoLayer::Create(QORPolyBodyOverlay& overlay) {
  CompleteTriangleFromClusterOfBars(overlay, /*addImplicitSegments=*/true);
  return std::make_shared<NormalGeoLayer>(overlay);
}

HRESULT NormalGeoLayer::Update(QORPolyBodyOverlay& overlay, const KeySet<Tip>& tips) {
  _isUpdated = true;
  _inLargeFans.clear();
  for (const Tip& tip : tips) UpdateTipNormals(overlay, tip);
  return S_OK;
}

HRESULT NormalGeoLayer::GetOffsetPosition(const PolyOverlay::Triangle& triangle, const Tip& tip,
                                          double distance, QORMathPoint& position,
                                          QORMathVector& normal) const {
  const PolyOverlay::Triangle reference = GetPermanentRefKey(_overlay, triangle);
  Offset offset;
  if (!FindOffset(tip, reference, offset) && !ComputeOffset(tip, reference, offset))
    return GetTipPositionAndNormal(_overlay, tip, position, normal);
  normal = offset.normal;
  const HRESULT code = GetTipPosition(_overlay, tip, position);
  if (!_isUpdated) position = position + offset.outwards * distance;
  return code;
}

bool NormalGeoLayer::FindOffset(const Tip& tip, const PolyOverlay::Triangle& triangle, Offset& offset) const {
  const std::shared_lock lock(_mutex);
  const auto found = _inLargeFans.find({tip, triangle});
  if (found == _inLargeFans.end()) return false;
  offset = found->second;
  return true;
}

/// Returns false if the triangle is not in play at the tip.
bool NormalGeoLayer::ComputeOffset(const Tip& tip, const PolyOverlay::Triangle& triangle,
                                   Offset& offset) const {
  Blades blades = GetBlades(_overlay, CoTipIterator(_overlay, tip));
  Blade* const start =
      std::find_if(blades.begin(), blades.end(), [&](const Blade& blade) { return blade.key == triangle; });
  if (start == blades.end()) return false;

  start->isInFan = true;
  const BladeEnds ends(blades);
  const Blade* const borders[2] = {GrowFan(ends, start, 0), GrowFan(ends, start, 1)};
  offset.normal = GetMitredNormal(blades);
  offset.outwards = GetOutwardMove(borders, offset.normal);

  if (blades.size() < LeastLargeFan) return true;
  const std::unique_lock lock(_mutex);
  for (const Blade& blade : blades)
    if (blade.isInFan)
      _inLargeFans[{tip, blade.key}] = {blade.isTurned ? -offset.normal : offset.normal, offset.outwards};
  return true;
}

}  // namespace Poly::HWO
