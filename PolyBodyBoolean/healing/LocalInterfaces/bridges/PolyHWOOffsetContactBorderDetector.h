#pragma once

#include <array>
#include <map>
#include <vector>

#include "PolyOverlayContactRecord.h"
#include "PolyOverlayElementObserver.h"
#include "PolyOverlayGapCurves.h"
#include "QORPolyBody.h"

namespace Poly::HWO {

/// Finds the borders of the areas where the sheets of an overlay come near each other, without tolerant
/// geometry: the sheets are thickened, the shells are intersected exactly, and each closed curve of that is
/// carried back to the two sheets and cut into them. One object serves one run.
class OffsetContactBorderDetector final : PolyOverlay::ElementObserver {
 public:
  /// Each sheet is thickened by the distance to both sides. The points that join the tips of the curves stay
  /// in the overlay.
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
  /// A piece of an intersection curve, carried back.
  struct Segment {
    std::array<PolyOverlay::Triangle, 2> triangles;
    double weights[2][2][3];  ///< by end and side
  };
  using Chain = std::vector<std::pair<PointId, Segment>>;

  zul::SharedPtr<QORPolyBody> BuildOffsetShells(QORPolyBodyOverlay& overlay, double distance);
  HRESULT GetContacts(QORPolyBody& shells);
  void AddShellContact(const PolyOverlay::ContactRecord& contact);
  std::vector<Chain> GetClosedChains() const;
  static void FilterShortCurves(const QORPolyBodyOverlay& overlay, std::vector<Chain>& chains,
                                double distance);
  static QORMathPoint GetPosition(const QORPolyBodyOverlay& overlay, const Segment& segment, int end,
                                  int side);
  HRESULT GetConformalCurves(QORPolyBodyOverlay& overlay, const std::vector<Chain>& chains);
  HRESULT BuildBorderCurves(const QORPolyBodyOverlay& overlay,
                            std::vector<PolyOverlay::GapCurve>& curves) const;

  // The chains follow the tips that the triangulator merges.
  void PrepareMergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip* mergedAway) override {
    ReplaceTip(mergedAway, kept);
  }
  void RemoveTip(QORPolyOverlayTip* tip) override { ReplaceTip(tip, nullptr); }
  void ReplaceTip(const QORPolyOverlayTip* former, QORPolyOverlayTip* tip);

  std::vector<Origin> _origins;  ///< by triangle of the shell, from 0
  std::map<PointId, std::map<PointId, Segment>>
      _segments;  ///< by start and end; each both ways and with either side first
  std::vector<std::vector<std::array<QORPolyOverlayTip*, 2>>> _conformalChains;
  std::multimap<const QORPolyOverlayTip*, QORPolyOverlayTip**> _placesOfTips;
};

}  // namespace Poly::HWO
