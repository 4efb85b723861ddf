/*
 * Decides whether two overlay triangles are in contact by intersecting the prisms that their
 * offsets span. While collecting, pairs are tested and the hits recorded, also from several
 * threads; after EndCollection the recorded pairs alone give the answer. Reset starts a new
 * collection with other patches and positions.
 */
#include "PolyHWOTolerantContactFilter.h"

#include <algorithm>

#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

TolerantContactFilter::TolerantContactFilter(const QORPolyBodyOverlay& overlay,
                                             std::shared_ptr<const IPatchInfo> patches,
                                             PositionProvider provider)
    : _overlay(overlay), _patches(std::move(patches)), _provider(std::move(provider)) {}

void TolerantContactFilter::Reset(std::shared_ptr<const IPatchInfo> patches, PositionProvider provider) {
  _patches = std::move(patches);
  _provider = std::move(provider);
  // Prisms built with the former provider would be wrong for the new one, so they go along with
  // the pairs.
  _pairs.clear();
  for (Prisms& prisms : _prisms) prisms.ofTriangle.clear();
  _isCollecting = true;
}

void TolerantContactFilter::EndCollection() {
  // The binary search in AreTrianglesInContact relies on this order.
  std::sort(_pairs.begin(), _pairs.end());
  _isCollecting = false;
  for (Prisms& prisms : _prisms) prisms.ofTriangle.clear();
}

bool TolerantContactFilter::AreTrianglesInContact(const PolyOverlay::Triangle& a,
                                                  const PolyOverlay::Triangle& b) const {
  // Puts the smaller triangle first, so that (a, b) and (b, a) are the same pair.
  const std::pair<PolyOverlay::Triangle, PolyOverlay::Triangle> pair = std::minmax(a, b);
  if (!_isCollecting) return std::binary_search(_pairs.begin(), _pairs.end(), pair);
  if (a == b || !Test(pair.first, pair.second)) return false;
  // The costly test runs outside the lock. A pair asked for twice is stored twice, which the
  // search tolerates.
  const std::lock_guard lock(_mutex);
  _pairs.push_back(pair);
  return true;
}

bool TolerantContactFilter::Test(const PolyOverlay::Triangle& a, const PolyOverlay::Triangle& b) const {
  Tip tips[2][3];
  if (FAILED(GetTriangleTipHandles(_overlay, a, tips[0])) ||
      FAILED(GetTriangleTipHandles(_overlay, b, tips[1])))
    return false;
  // Triangles on the same three tips are in contact, even within one patch, so this comes before
  // the patch test.
  if (std::is_permutation(tips[0], tips[0] + 3, tips[1])) return true;
  if (_patches) {
    const int patch = _patches->GetPatchId({a.cellId, a.triangle});
    if (patch >= 0 && patch == _patches->GetPatchId({b.cellId, b.triangle})) return false;
  }
  return GetPrism(a).HasIntersectionWith(*_overlay.GetArithmetic(), GetPrism(b));
}

const TriangleOffsetTetrahedra& TolerantContactFilter::GetPrism(const PolyOverlay::Triangle& triangle) const {
  // Spreads the triangles over several maps, so that threads seldom wait for the same mutex.
  Prisms& prisms = _prisms[static_cast<unsigned>(triangle.triangle) % _prisms.size()];
  const std::lock_guard lock(prisms.mutex);
  const int sign = _offsetSign * GetTriangleFirstWNOfOwnOperand(_overlay, triangle);
  // Built on the first request and then reused. Each prism reaches half the tolerance: with 0.1,
  // facing triangles 0.08 apart meet and those 0.12 apart do not.
  return prisms.ofTriangle
      .try_emplace(triangle, _overlay, triangle, _overlay.GetOptions().GetOverlayingTolerance() / 2, sign,
                   _provider)
      .first->second;
}

// One touching pair of triangles around the two tips is enough.
bool TolerantContactFilter::AreTipsInContact(const Tip& a, const Tip& b) const {
  const TipTriangleIterator aroundB(_overlay, b);
  for (const OrientedTriangle& first : TipTriangleIterator(_overlay, a))
    for (const OrientedTriangle& second : aroundB)
      if (AreTrianglesInContact(first.GetKey(), second.GetKey())) return true;
  return false;
}

}  // namespace Poly::HWO
