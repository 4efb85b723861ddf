#pragma once

#include <array>
#include <map>
#include <vector>

#include "PolyOverlayContactRecord.h"
#include "PolyOverlayElementObserver.h"
#include "PolyOverlayGapChains.h"
#include "PolyOverlayGapCurves.h"
#include "QORPolyBody.h"

namespace Poly::HWO {

/// Finds the borders of the areas where the sheets of an overlay come near each other, without tolerant
/// geometry: the sheets are thickened, the shells are intersected exactly, and each closed curve of that is
/// carried back to the two sheets and cut into them. One object serves one run.
class OffsetContactBorderDetector final : PolyOverlay::ElementObserver {
 public:
  /// Each sheet is thickened by the distance to both sides.
  HRESULT Run(QORPolyBodyOverlay& overlay, double distance, std::vector<PolyOverlay::GapCurve>& curves);

 private:
  /// The triangle of the overlay under a triangle of the shell, and the corner of it under each corner.
  struct Origin {
    PolyOverlay::Triangle triangle;
    std::array<int, 3> corners;
  };
  /// Tells a point of the shells' intersection: for each side the vertices, ascending and filled up with 0,
  /// of the smallest element of the shell that holds it.
  using PointId = std::array<std::array<int, 3>, 2>;

  zul::SharedPtr<QORPolyBody> BuildOffsetShells(QORPolyBodyOverlay& overlay, double distance);
  HRESULT GetContacts(QORPolyBody& shells);
  void AddShellContact(const PolyOverlay::ContactRecord& contact);
  std::vector<PolyOverlay::GapChain> GetClosedChains() const;
  static void FilterShortCurves(const QORPolyBodyOverlay& overlay, std::vector<PolyOverlay::GapChain>& chains,
                                double distance);
  HRESULT GetConformalCurves(QORPolyBodyOverlay& overlay, const std::vector<PolyOverlay::GapChain>& chains);
  HRESULT BuildBorderCurves(const QORPolyBodyOverlay& overlay, std::vector<PolyOverlay::GapCurve>& curves);

  // The curves follow the tips that the triangulator merges, and keep the keys of those that it drops.
  void PrepareMergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* mergedAway) override;
  void RemoveTip(QORPolyOverlayTip* tip) override;

  std::vector<Origin> _origins;  ///< by triangle of the shell, from 0
  std::map<PointId, std::map<PointId, PolyOverlay::GapSegment>>
      _segments;  ///< by start and end; each both ways and with either side first
  std::vector<PolyOverlay::GapCurve> _curves;
  std::multimap<const QORPolyOverlayTip*, PolyOverlay::Tip*> _placesOfTips;  ///< in the curves
};

}  // namespace Poly::HWO
