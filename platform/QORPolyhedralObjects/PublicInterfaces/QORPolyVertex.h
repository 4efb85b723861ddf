#pragma once

#include "PolyBodyInternals.h"
#include "QORPolyCell.h"

/// A corner of a body, or a free point. It has a point on the surface of each face that it belongs to.
class QOR_EXPORT QORPolyVertex final : public QORPolyCell {
 public:
  struct PointUse {
    QORPolyFace* face;  ///< null: a free point
    zul::SharedPtr<QORIPolyPoint> point;
  };
  std::span<const PointUse> GetPointUses() const { return _points; }  ///< in order of adding
  /// In order of adding; a loop stands twice in a row.
  std::span<QORPolyEdge* const> GetEdges() const { return _edges; }

 private:
  friend class Poly::Bodies::BodySurgery;
  friend class QORPolyBody;
  friend class QORPolyBodyCopier;
  using QORPolyCell::QORPolyCell;
  ~QORPolyVertex() = default;

  std::vector<PointUse> _points;
  std::vector<QORPolyEdge*> _edges;
  QORPolyVolume* _volume = nullptr;  ///< the volume in which a free vertex lies
};
