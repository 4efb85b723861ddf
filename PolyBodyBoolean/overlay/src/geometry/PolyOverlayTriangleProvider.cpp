/*
 * Walks through a provider's triangles until one is not covered by the accepted triangles near it.
 * The test of one triangle answers with S_OK, S_FALSE or a failure, and the search goes on only
 * after S_OK.
 */
#include "PolyOverlayTriangleProvider.h"

#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlaySearchIndexes.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyMathGeoDistanceUtil.h"

namespace PolyOverlay {

namespace {

/// Takes the provider's next triangle. Returns S_OK when it is covered and S_FALSE when it is not.
HRESULT TestNextTriangle(TriangleProvider& provider, const QORPolyBodyOverlay& overlay) {
  // The distance test reads both triangles from one array, so each candidate overwrites the last
  // three places.
  QORMathPoint corners[6];  // the triangle, then a candidate
  QORMathPoint* const candidate = corners + 3;
  KeySet<Triangle> near;
  HRESULT result = provider.Next(corners);
  if (SUCCEEDED(result)) result = provider.GetTree()->GetElementsInRange(corners, provider.distance, near);
  if (FAILED(result)) return result;

  // Nearness alone would let a neighbour that touches just an edge cover a large triangle, so its
  // centroid must be near a candidate too.
  const QORMathPoint centroid = corners[0] + ((corners[1] - corners[0]) + (corners[2] - corners[0])) / 3;
  bool isNear = false, isCentroidNear = false;
  for (const Triangle& key : near) {
    if (!provider.Accept(key)) continue;
    if (result = GetTrianglePositions(overlay, key, candidate); FAILED(result)) return result;
    isNear = isNear || AreTrianglesWithinDistance(corners, provider.distance);
    isCentroidNear = isCentroidNear || QORPolyMathGeoDistanceUtil::SqDistanceMin_PointTriangle(
                                           centroid, candidate) <= provider.distance * provider.distance;
    // The two conditions may be met by different candidates.
    if (isNear && isCentroidNear) return S_OK;
  }
  return S_FALSE;
}

}  // namespace

bool FindUncoveredTriangle(TriangleProvider& provider, const QORPolyBodyOverlay& overlay, HRESULT* status) {
  HRESULT result = provider.GetTree() ? S_OK : E_FAIL;
  while (result == S_OK && !provider.IsDone()) result = TestNextTriangle(provider, overlay);
  // A failure also makes the function return false, so only the status tells it from full
  // coverage.
  if (status) *status = FAILED(result) ? result : S_OK;
  return result == S_FALSE;
}

}  // namespace PolyOverlay
