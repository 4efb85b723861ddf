#pragma once

#include <cstdint>
#include <vector>

#include "PolyPlacedBody.h"
#include "PolyThreadMode.h"
#include "PolyTriangleClashes.h"

namespace Poly::Clashes {

/// Leaves of two bodies that clash, and the segments in which their triangles cross.
struct PolyFaceClashes {
  struct Couple {
    const QORBVHNodeConst *first, *second;
    std::size_t nbSegments;  ///< the next ones in the list
  };
  using Segment = PolyTriangleClashes::Segment;

  std::vector<Couple> couples;
  std::vector<Segment> segments;
  std::int64_t nbVolumeTests = 0, nbCouples = 0, nbTrianglePairs = 0;  ///< what was tested

  enum Detail {
    AnyClash,  ///< ends with the first one
    AllSegments,
    BoxesOnly,  ///< all couples whose boxes overlap
  };
  /// Read one after the other, the parts have the same content in the same order on any number of threads,
  /// but for `AnyClash`. Both trees have to be trees of faces, and not empty. E_INVALIDARG when a placement
  /// is not finite or flattens space.
  static HRESULT Find(const PolyPlacedBody& first, const PolyPlacedBody& second, Detail detail,
                      Poly::ThreadMode mode, std::vector<PolyFaceClashes>& parts);
};

}  // namespace Poly::Clashes
