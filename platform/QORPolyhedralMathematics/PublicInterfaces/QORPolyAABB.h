#pragma once

#include "QORPolyBoundingVolume.h"
#include "QORPolyBoxf.h"

/// A box along the axes, in single precision and rounded outwards: the volume of every tree node.
class QOR_EXPORT QORPolyAABB : public QORPolyBoundingVolume {
 public:
  QORPolyAABB() : QORPolyBoundingVolume(AABB) {}
  explicit QORPolyAABB(const QORPolyBoxf& box) : QORPolyBoundingVolume(AABB), _box(box) {}
  explicit QORPolyAABB(const QORMathBox& box) : QORPolyAABB(QORPolyBoxf(box)) {}

  const QORPolyBoxf& GetBox() const { return _box; }

 private:
  QORPolyBoxf _box;
};
