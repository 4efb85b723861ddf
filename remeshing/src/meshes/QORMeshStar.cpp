/*
 * Judges whether a vertex may be taken out of its mesh, from the fan of triangles around it. The
 * constructor reads the fan first, because measuring and flattening both use it, and flattens
 * before the border test, which needs the flat angles. The vertex stays Blocked if the fan can't
 * be read, if it is a border corner, or if a requested sharpness check fails.
 */
#include "QORMeshStar.h"

#include <algorithm>
#include <cmath>

#include "QORMathConstants.h"

using namespace Poly::Remeshing;

QORMeshStar::QORMeshStar(int vertex_, const QORIPolyMesh* mesh_, int tag_, bool checkSharpness,
                         double maxSharpness, double maxSpread)
    : vertex(vertex_), tag(tag_), mesh(mesh_) {
  if (!mesh || !mesh->IsVertex(vertex)) return;
  centre = PositionOf(*mesh, vertex);
  state = Blocked;
  if (!fan.Read(*mesh, vertex)) return;
  Measure();
  ComputePlanarMap();
  const bool isSharp = maxNormalAngle > maxSharpness || maxNormalAngle - minNormalAngle > maxSpread;
  if (!IsBorderCorner() && !(checkSharpness && isSharp)) state = Free;
}

void QORMeshStar::Measure() {
  const QORRawCollint& triangles = fan.GetListedTriangles();
  QORMathVector area, before;
  double worst = 1;
  for (int k = 1; k <= triangles.Size(); ++k) {
    const Corners corners = CornersOf(*mesh, triangles[k]);
    const QORMathVector own = NormalOf(corners);
    area += own;
    normal += own.Normalized();
    worst = std::min(worst, ShapeQuality(corners));
    if (k > 1) {
      minNormalAngle = std::min(minNormalAngle, own.GetAngleTo(before));
      maxNormalAngle = std::max(maxNormalAngle, own.GetAngleTo(before));
    }
    before = own;
  }
  // With a worst shape of 0.5 and six neighbours, the weight is a twelfth of the summed normal's
  // length.
  weight = area.Norm() * worst / fan.GetNbNeighbours();
  normal.Normalize();
}

bool QORMeshStar::ComputePlanarMap() {
  if (fan.ring.empty()) return false;
  centre = PositionOf(*mesh, vertex);
  std::vector<QORMathPoint> neighbours;
  for (const int neighbour : fan.ring) neighbours.push_back(PositionOf(*mesh, neighbour));
  isMapValid = flat.Flatten(centre, neighbours, fan.IsClosed() ? FlatRing::FullTurn : FlatRing::TrueAngles) &&
               neighbours.size() >= 3 && (fan.IsClosed() || !flat.IsChordCrossed());
  return isMapValid;
}

bool QORMeshStar::IsBorderCorner() const {
  constexpr double LeastOpening = 2 * QORPI / 3;
  // The remainder folds the angle, so notches count as corners too: 270 degrees becomes -90, below
  // the limit of 120, while a straight border keeps its 180.
  return !fan.IsClosed() && std::abs(std::remainder(flat.angles.back(), QOR2PI)) < LeastOpening;
}

int QORMeshStar::CountOutsideTriangles(int p, int q) const {
  QORRawCollint onBar;
  if (mesh) mesh->GetTriangleNeighborsOfBar(p, q, onBar);
  return static_cast<int>(std::ranges::count_if(
      onBar, [&](int triangle) { return fan.GetListedTriangles().Locate(triangle) == 0; }));
}

// Takes vertex numbers, not places in the ring. A side with two triangles outside the fan is full,
// as a new one would be its third.
bool QORMeshStar::AcceptsTriangles(std::span<const Triple> triangles) const {
  for (const Triple& v : triangles)
    for (int k = 0; k < 3; ++k)
      if (CountOutsideTriangles(v[k], v[(k + 1) % 3]) >= 2) return false;
  return true;
}
