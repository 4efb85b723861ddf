/*
 * Builds records that list the inner and crossing triangles of both bodies, grouped by mesh where
 * that pays off. For an inclusion without any crossing the surfaces are empty, and so are the
 * lists.
 */
#include "QORPolyACMInterfBuilder.h"

std::unique_ptr<QORIPolyInterference> QORPolyACMInterfBuilder::MakeRecord(bool isInclusion) {
  auto record = NewRecord<QORPolyACMInterf>();
  record->SetIsInclusionCollision(isInclusion);
  FillRecord(0, *record);
  FillRecord(1, *record);
  return record;
}

bool QORPolyACMInterfBuilder::NeedsGroups(int side, unsigned nbTriangles) const {
  constexpr double FewestMeshesWorth = 10;
  double sum = 0.0;
  for (const Mesh* const mesh : _meshes[side]) sum += mesh->GetNbTriangles();
  // Groups need ten times as many triangles as an average mesh has: 40 meshes with 1000 triangles
  // average 25, so 250 are required. The test of the sum also prevents a division by zero without
  // meshes.
  return sum > 0 && nbTriangles >= FewestMeshesWorth * sum / _meshes[side].Size();
}

void QORPolyACMInterfBuilder::FillRecord(int side, QORPolyACMInterf& record) const {
  const auto &inner = _surfaces[side].GetInnerTriangles(), &crossing = _surfaces[side].GetCrossingTriangles();
  const bool needsGroups = NeedsGroups(side, inner.Size() + crossing.Size());
  Poly::Map<const Mesh*, int> groups;
  for (const bool isCrossing : {false, true})
    for (const Triangle* const triangle : isCrossing ? crossing : inner) {
      int group = -1;
      if (needsGroups && !groups.Locate(triangle->mesh, group)) {
        // The index is the number of groups so far, so each map entry must be matched by exactly
        // one added group. Ungrouped triangles keep -1.
        group = static_cast<int>(groups.Size());
        groups.Insert(triangle->mesh, group);
        const QORPolyBoxf& box = triangle->mesh->GetBoundingBoxf();
        side == 0 ? record.AddGroupFirstObject(box) : record.AddGroupSecondObject(box);
      }
      const std::array<QORMathPoint, 3> p = triangle->mesh->GetCorners(*triangle);
      const QORPolyACMInterf::Triangle made{
          {p[0], p[1], p[2]}, ((p[1] - p[0]) ^ (p[2] - p[0])).Norm() / 2, isCrossing, group};
      side == 0 ? record.AddTriangleFirstObject(made) : record.AddTriangleSecondObject(made);
    }
}
