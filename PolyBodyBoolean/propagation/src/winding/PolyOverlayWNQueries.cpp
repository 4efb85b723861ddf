/*
 * Searches the triangles of an overlay for winding numbers that satisfy a predicate, and counts on
 * which side of a surface the volumes inside the other operand lie. Both go through
 * ForEachTriangleOrWhole with a caller's filter.
 */
#include "PolyOverlayWNQueries.h"

#include "PolyOverlayTriangleState.h"
#include "PolyOverlayWholeFaces.h"

namespace PolyOverlay {

bool HasWNConfig(const QORPolyBodyOverlay& overlay, const WNFaceFilter& filter,
                 const std::function<bool(const std::vector<int>&, const std::vector<int>&)>& predicate) {
  // The visitor returns this failure code to say that a match was found. Any other result of the
  // walk counts as no match.
  constexpr HRESULT EndOfWalk = E_ABORT;
  std::vector<int> back, front;
  return EndOfWalk == ForEachTriangleOrWhole(overlay, [&](QORPolyOverlayFace* face, int triangle) {
           if (!filter(face, triangle)) return S_OK;
           GetTriangleSecondWNs(face, triangle, back);
           GetTriangleTotalWNs(face, triangle, front);
           return predicate(back, front) ? EndOfWalk : S_OK;
         });
}

bool HasWNConfig(const QORPolyBodyOverlay& overlay, const WNFaceFilter& filter,
                 const std::function<bool(const std::vector<int>&)>& predicate) {
  return HasWNConfig(overlay, filter, [&](const std::vector<int>& back, const std::vector<int>& front) {
    return predicate(back) || predicate(front);
  });
}

// Adds to the counts already in sides, which are not cleared. Volumes that indexMap sends to the
// same index are counted together.
HRESULT GetVolumesSurfaceSideInfo(const QORPolyBodyOverlay& overlay, unsigned operand,
                                  const WNFaceFilter& filter,
                                  const std::function<unsigned(unsigned)>& indexMap,
                                  std::map<int, SideInfo>& sides) {
  if (overlay.GetNbOperands() != 2 || operand > 1) return E_FAIL;
  const int surface = static_cast<int>(operand);
  return ForEachTriangleOrWhole(overlay, [&](QORPolyOverlayFace* face, int triangle) {
    const int jump = GetTriangleFirstWN(face, triangle, surface);
    if (jump == 0 || !filter(face, triangle)) return S_OK;
    int windings[2] = {0, 0};
    if (FAILED(GetTriangleSecondAndTotalWN(face, triangle, 1 - surface, windings[0], windings[1])))
      return E_FAIL;
    unsigned volumes[2];
    GetTriangleSideVolumes(face, triangle, volumes[0], volumes[1]);
    for (const int side : {0, 1}) {
      // Only a side on which the other operand has a positive number counts, so one triangle may
      // add two counts, one or none.
      if (windings[side] <= 0) continue;
      SideInfo& counts = sides[static_cast<int>(indexMap(volumes[side]))];
      // A negative jump swaps the roles: with jump 1 the back goes to first and the front to
      // second, with jump -1 the other way round.
      const bool isLower = (side == 0) == (jump > 0);
      ++(isLower ? counts.first : counts.second);
    }
    return S_OK;
  });
}

}  // namespace PolyOverlay
