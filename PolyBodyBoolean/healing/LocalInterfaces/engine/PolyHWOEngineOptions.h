#pragma once

#include <memory>

#include "PolyOverlayForward.h"
#include "QORPolyBodyHealingWithOverlayOptions.h"

namespace Poly::HWO {

/// The options that an overlay has while it is being healed. They lead the stages to the options of healing,
/// which they share with the engine, since the overlay may outlive that.
class EngineOptions final : public QORPolyBodyOverlayOptions {
 public:
  explicit EngineOptions(std::shared_ptr<QORPolyBodyHealingWithOverlayOptions> healingOptions);

  QORPolyBodyHealingWithOverlayOptions& GetHealingOptions() const { return *_healingOptions; }
  bool IsHealingChangeActive(PolyOverlay::HWOLevel change) const {
    return (_healingLevel >> static_cast<int>(change)) & 1;
  }
  /// Makes the run tolerant, with this length for all its tolerances.
  void SetAllTolerances(double tolerance);

 private:
  void UpdateLevel() override;

  std::shared_ptr<QORPolyBodyHealingWithOverlayOptions> _healingOptions;
  std::uint32_t _healingLevel = 0;
};

/// Null for an overlay that no healing engine has made.
QORPolyBodyHealingWithOverlayOptions* GetHealingOptions(const QORPolyBodyOverlay& overlay);
/// False for such an overlay.
bool IsHealingChangeActive(const QORPolyBodyOverlay& overlay, PolyOverlay::HWOLevel change);

/// How far the points of a body may be off, as a share of its size: many files give six digits, and those
/// that hold floats at least seven.
inline constexpr double RoundingOfFiles = 1e-5, RoundingOfFloats = 1e-7;
/// Films that are left in sewn cracks are a smaller share of the solid that they touch, and no thicker than
/// rounding explains. With this very ratio of volumes, healing removes them, and no other solid.
inline constexpr double VolumeOfFilm = 1e-9;
/// How far a computed point may be off, as a share of its largest coordinate.
inline constexpr double RoundingOfDoubles = 1e-15;

/// The distance within which the basic contact mode takes two points for one.
double GetLengthTolerance(const QORPolyBodyOverlayOptions& options);
/// That of the tolerance object, or of the default one.
double GetResolution(const QORPolyBodyOverlayOptions& options);
/// The width of a part that nobody misses: the resolution, but no more than a hundredth of the whole size.
double GetLeastDetail(const QORPolyBodyOverlay& overlay);

}  // namespace Poly::HWO
