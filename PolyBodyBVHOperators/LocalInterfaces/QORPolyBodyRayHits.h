#pragma once

#include <vector>

#include "PolySmallVector.h"
#include "QORPolyBodyProjectedPoint.h"
#include "QORPolyCellId.h"

/// A place where a ray crosses a body, in the world.
struct QORPolyBodyRayHit {
  QORMathPoint point;
  QORMathVector normal;       ///< unit vector, out of the solid
  QORCellId* face = nullptr;  ///< held by whoever holds the hit
  int object = -1;            ///< its number in the scene
  int faceIndex = -1;         ///< in the body
  int triangle = -1;          ///< its number in the face's mesh
  int projected = -1;         ///< position of its QORPolyBodyProjectedPoint; -1 without one
};

namespace Poly::Rays {

/// The hits of one ray after the other: one block of memory for many of them, and for the few of a single
/// ray.
struct QORPolyBodyRayHits {
  QORPolyBodyRayHits() {}  // "= default" would clear the room for all hits first
  QORPolyBodyRayHits(const QORPolyBodyRayHits&) = delete;
  QORPolyBodyRayHits& operator=(const QORPolyBodyRayHits&) = delete;
  ~QORPolyBodyRayHits() {
    for (const QORPolyRefCounted* const owner : _owners) owner->Release();
  }

  /// Appends a hit in that face, whose other values are left to the caller. The face and the triangle may be
  /// null. A face that lives as long as something else is held by that.
  QORPolyBodyRayHit& Add(QORCellId* face, const QORPolyBodyProjectedPoint* triangle,
                         const QORPolyRefCounted* ownerOfFace = nullptr) {
    Hold(ownerOfFace ? ownerOfFace : face);
    hits.push_back({});
    QORPolyBodyRayHit& hit = hits[hits.size() - 1];
    hit.face = face;
    if (triangle) {
      hit.projected = static_cast<int>(projected.size());
      projected.push_back(*triangle);
    }
    return hit;
  }

  SmallVector<QORPolyBodyRayHit, 4> hits;
  std::vector<QORPolyBodyProjectedPoint> projected;

 private:
  /// Hits with one owner mostly follow each other; a reference too many does no harm.
  void Hold(const QORPolyRefCounted* owner) {
    if (!owner || (!_owners.empty() && _owners.back() == owner)) return;
    _owners.push_back(owner);
    owner->AddRef();
  }

  SmallVector<const QORPolyRefCounted*, 4> _owners;  ///< one reference for each entry
};

}  // namespace Poly::Rays
