#pragma once

#include <variant>

#include "PolyExactExplicitPoint.h"
#include "PolyExactLineLinePoint.h"
#include "PolyExactLinePlanePoint.h"
#include "PolyExactThreePlanesPoint.h"
#include "PolyMeshArrangementVertexKey.h"

namespace Poly::MeshArrangement {

struct MeshAccess;

/// The exact point that a key names, as a value, with caches of its own. Making one costs no more than
/// copying the input points that define it, so keys are what is stored, and whoever asks about a vertex makes
/// its point.
class VertexPoint {
 public:
  VertexPoint(const MeshAccess& mesh, const VertexKey& key);

  const Exact::Point& Get() const {
    return std::visit([](const Exact::Point& point) -> const Exact::Point& { return point; }, _point);
  }
  operator const Exact::Point&() const { return Get(); }

 private:
  using Kinds = std::variant<Exact::UncachedExplicitPoint, Exact::LineLinePoint, Exact::LinePlanePoint,
                             Exact::ThreePlanesPoint>;
  Kinds _point;
};

/// The same as a counted point without caches.
zul::SharedPtr<Exact::Point> CreatePoint(const MeshAccess& mesh, const VertexKey& key);

/// Returns +1 if a point lies on the side to which the normal of a triangle points, and 0 in its plane.
int GetSide(const MeshAccess& mesh, int triangle, const Exact::Point& point);

}  // namespace Poly::MeshArrangement
