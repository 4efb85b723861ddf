/*
 * Finds the nearest place on a mesh for a point, as a triangle's vertices and weights, and uses it
 * to pull the vertices of another mesh onto the surface. Vertices whose fan is not closed, or for
 * which no foot is found, stay where they are.
 */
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
  QORPolyPointMeshDistance::Result nearest;
  if (!_accelerator || FAILED(QORPolyPointMeshDistance().Run(point, *_accelerator, nearest)))
    return std::nullopt;
  return Foot{VerticesOf(_mesh, nearest.triangle),
              {nearest.weights[0], nearest.weights[1], nearest.weights[2]}};
}

void Surface::Project(QORIPolyMesh& moved, const QORIPolyMesh* image) const {
  if (&moved == &_mesh && !image) return;
  Fan fan;
  for (const int vertex : QORIPolySurfaceVertexIterator(moved)) {
    if (!fan.ReadClosed(moved, vertex)) continue;
    const std::optional<Foot> foot = FindFoot(PositionOf(moved, vertex));
    if (!foot) continue;
    // The foot's vertex numbers come from _mesh but are looked up in the image, so both must
    // number their vertices alike.
    moved.SetVertexPosition(vertex,
                            Combine(CornersOf(image ? *image : _mesh, foot->vertices), foot->weights));
  }
}

}  // namespace Poly::Remeshing
