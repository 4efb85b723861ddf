#pragma once

#include <map>
#include <memory>
#include <shared_mutex>

#include "PolyHWOTriangleOffsetTetrahedra.h"
#include "PolyOverlayKeySet.h"

namespace Poly::HWO {

/// Gives the position of a tip and its normal from the triangles of its operand. Where faces meet at an angle
/// the normal is longer than 1, so that an offset along it keeps its distance from each.
HRESULT GetTipPositionAndNormal(const QORPolyBodyOverlay& overlay, const PolyOverlay::Tip& tip,
                                QORMathPoint& position, QORMathVector& normal);

/// Says from where and in which direction a corner of a triangle is offset. Only the *region* of the triangle
/// has a say: the fan around the tip to which it belongs. Where that fan ends in a border, the corner first
/// moves outwards within the surface, so that the offsets of two sheets close the gap between them.
///
/// Any number of threads may ask, as long as nobody edits the overlay. After an edit make a new layer.
class NormalGeoLayer {
 public:
  explicit NormalGeoLayer(const QORPolyBodyOverlay& overlay) : _overlay(overlay) {}
  /// Also ties the bars and triangles whose tips coincide, on which the fans rely.
  static std::shared_ptr<NormalGeoLayer> Create(QORPolyBodyOverlay& overlay);

  /// Computes the normals of the meshes at these tips anew. From now on no corner moves outwards.
  HRESULT Update(QORPolyBodyOverlay& overlay, const PolyOverlay::KeySet<PolyOverlay::Tip>& tips);
  HRESULT GetOffsetPosition(const PolyOverlay::Triangle& triangle, const PolyOverlay::Tip& tip,
                            double distance, QORMathPoint& position, QORMathVector& normal) const;

 private:
  /// What the triangles of one fan have in common.
  struct Offset {
    QORMathVector normal;
    QORMathVector outwards;  ///< for each unit of distance
  };
  /// The offsets of larger fans are kept, so that these are walked once and not for each of their triangles.
  static constexpr std::size_t LeastLargeFan = 32;

  bool FindOffset(const PolyOverlay::Tip& tip, const PolyOverlay::Triangle& triangle, Offset& offset) const;
  bool ComputeOffset(const PolyOverlay::Tip& tip, const PolyOverlay::Triangle& triangle,
                     Offset& offset) const;

  const QORPolyBodyOverlay& _overlay;
  bool _isUpdated = false;
  mutable std::shared_mutex _mutex;
  mutable std::map<std::pair<PolyOverlay::Tip, PolyOverlay::Triangle>, Offset> _inLargeFans;
};

}  // namespace Poly::HWO
