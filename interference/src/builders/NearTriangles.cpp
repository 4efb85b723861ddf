/*
 * Collects what two objects have near each other, as triangles and as refined areas, and writes it
 * to a contact record at the end. Single pairs arrive through Add and meshes that are near as a
 * whole through AddWhole, and _wishes decides which of the two kinds of data is kept.
 */
#include "NearTriangles.h"

#include "QORPolyInterferenceDecoratedMesh.h"

namespace Poly::Interferences {

void NearTriangles::Add(const Triangle& first, const Triangle& second) {
  if (WantsTriangles()) {
    _triangles[0].Insert(&first);
    _triangles[1].Insert(&second);
  }
  if (_wishes.refinedAreas) _areas.ComputeAreas(first, second);
}

void NearTriangles::AddWhole(QORPolyInterferenceDecoratedMesh& first,
                             QORPolyInterferenceDecoratedMesh& second) {
  const bool wantsTriangles = WantsTriangles();
  for (int side = 0; side < 2; ++side)
    for (const Triangle& triangle : (side == 0 ? first : second).GetTriangles()) {
      // Without the wish for the whole, one triangle per side is enough, so the test is repeated
      // for each triangle and fails after the first insertion.
      if (wantsTriangles && (_wishes.isWhole || _triangles[side].IsEmpty()))
        _triangles[side].Insert(&triangle);
      if (_wishes.refinedAreas) _areas.MarkWholeTriangle(side, triangle);
    }
}

void NearTriangles::Fill(QORPolyContactInterf& record) {
  for (const Triangle* const triangle : _triangles[0])
    record.AddFirstObjectTriangle(triangle->mesh->GetCorners(*triangle).data());
  for (const Triangle* const triangle : _triangles[1])
    record.AddSecondObjectTriangle(triangle->mesh->GetCorners(*triangle).data());
  if (const auto area = _areas.MakeAreaMesh(0)) record.SetFirstObjectRefinedMesh(*area);
  if (const auto area = _areas.MakeAreaMesh(1)) record.SetSecondObjectRefinedMesh(*area);
}

}  // namespace Poly::Interferences
