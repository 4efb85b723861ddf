#pragma once

#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "PolyHWOIPatchInfo.h"
#include "PolyHWOTriangleOffsetTetrahedra.h"

namespace Poly::HWO {

/// Takes two triangles for touching when their prisms of half the overlaying tolerance overlap. So neighbours
/// on one smooth sheet never touch, however small they are.
///
/// At first it *collects*: it tests the pairs that it is asked about, from any thread, and notes those that
/// touch. After `EndCollection` it knows only these.
class TolerantContactFilter {
 public:
  /// Patches and provider may be empty.
  TolerantContactFilter(const QORPolyBodyOverlay& overlay, std::shared_ptr<const IPatchInfo> patches,
                        PositionProvider provider);

  /// Starts to collect anew.
  void Reset(std::shared_ptr<const IPatchInfo> patches, PositionProvider provider);
  /// With +1 or -1 the prisms reach only out of or into the material.
  void SetOffsetSign(int sign) { _offsetSign = sign; }
  void EndCollection();

  bool AreTrianglesInContact(const PolyOverlay::Triangle& a, const PolyOverlay::Triangle& b) const;
  /// Returns true if a triangle at one of them touches one at the other.
  bool AreTipsInContact(const PolyOverlay::Tip& a, const PolyOverlay::Tip& b) const;

 private:
  /// The prisms that have been made during a collection, in several lists so that threads seldom wait.
  struct Prisms {
    std::mutex mutex;
    std::map<PolyOverlay::Triangle, TriangleOffsetTetrahedra> ofTriangle;
  };
  static constexpr int NbPrismLists = 64;

  const TriangleOffsetTetrahedra& GetPrism(const PolyOverlay::Triangle& triangle) const;
  bool Test(const PolyOverlay::Triangle& a, const PolyOverlay::Triangle& b) const;

  const QORPolyBodyOverlay& _overlay;
  int _offsetSign = 0;
  std::shared_ptr<const IPatchInfo> _patches;
  PositionProvider _provider;
  bool _isCollecting = true;
  mutable std::array<Prisms, NbPrismLists> _prisms;
  mutable std::mutex _mutex;
  /// The smaller key first.
  mutable std::vector<std::pair<PolyOverlay::Triangle, PolyOverlay::Triangle>> _pairs;
};

}  // namespace Poly::HWO
