#include "PolyRemeshingSurface.h"

#include "PolyRemeshingFan.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyPointMeshDistance.h"
#include "QORPolyPointMeshDistanceAccelerator.h"

namespace Poly::Remeshing {

Surface::Surface(const QORIPolyMesh& mesh)
    : _mesh(mesh), _accelerator(QORPolyPointMeshDistanceAccelerator::New(mesh)) {}

Surface::~Surface() = default;

std::optional<Surface::Foot> Surface::FindFoot(const QORMathPoint& point) const {
  // The plane of a triangle that is thinner than this, for its length, is mostly rounding.
  constexpr double LeastQuality = 1e-9;
  QORPolyPointMeshDistance::Result nearest;
  if (!_accelerator || FAILED(QORPolyPointMeshDistance().Run(point, *_accelerator, nearest)))
    return std::nullopt;
  const Corners corners = CornersOf(_mesh, nearest.triangle);
  return Foot{VerticesOf(_mesh, nearest.triangle),
              ShapeQuality(corners) > LeastQuality ? WeightsOfFoot(point, corners) : std::nullopt,
              {nearest.weights[0], nearest.weights[1], nearest.weights[2]}};
}

void Surface::Project(QORIPolyMesh& moved, const QORIPolyMesh* image) const {
  if (&moved == &_mesh && !image) return;
  Fan fan;
  for (const int vertex : QORIPolySurfaceVertexIterator(moved)) {
    if (!fan.ReadClosed(moved, vertex)) continue;
    const std::optional<Foot> foot = FindFoot(PositionOf(moved, vertex));
    if (!foot) continue;
    // Beyond the sides of a thin triangle the weights are large, and would lead far away from its image.
    if (image)
      moved.SetVertexPosition(vertex, Combine(CornersOf(*image, foot->vertices), foot->nearest));
    else if (foot->weights)
      moved.SetVertexPosition(vertex, Combine(CornersOf(_mesh, foot->vertices), *foot->weights));
  }
}

}  // namespace Poly::Remeshing
