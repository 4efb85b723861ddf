#pragma once

#include <functional>
#include <vector>

#include "PolyOverlayForward.h"
#include "QORResult.h"

// Winding numbers for a body that cannot give them itself, because it is open, crosses itself or is turned in
// places. They are found volume by volume, so the volumes must be known.
namespace Poly::HWO {

/// Makes every bounded volume solid for operand 0.
HRESULT SetWNForAllSpacePartition(QORPolyBodyOverlay& overlay);
/// Runs the builder for operand 0.
HRESULT ComputeSolidWN(QORPolyBodyOverlay& overlay);
/// Starts from nothing: numbers the volumes that the triangles of one operand bound, makes its patches turn
/// one way, and runs the builder on these triangles.
HRESULT HealSolidMultAndComputeWN(QORPolyBodyOverlay& overlay, int operand);

/// Makes those volumes solid that can be reached from the outer one on a way along which the jumps of an
/// operand always add up to a positive number. Then it rewrites the operand's jumps, so that the winding
/// number is 1 there and 0 elsewhere.
class WNBuilder {
 public:
  static HRESULT Run(QORPolyBodyOverlay& overlay, int operand);

 private:
  friend HRESULT HealSolidMultAndComputeWN(QORPolyBodyOverlay& overlay, int operand);

  struct Patch {
    unsigned back, front;  ///< the volumes on its sides
    int jump;
  };
  struct Volume {
    std::vector<std::size_t> patches;
    int value = 0;
  };

  WNBuilder(QORPolyBodyOverlay& overlay, int operand) : _overlay(overlay), _operand(operand) {}
  HRESULT Initialize();
  void PropagateVolumeValues();
  void Apply();

  QORPolyBodyOverlay& _overlay;
  int _operand;
  std::function<bool(const QORPolyOverlayFace&, int)> _filter;  ///< empty: all triangles in play
  std::vector<Patch> _patches;
  std::vector<Volume> _volumes;  ///< by number
};

}  // namespace Poly::HWO
