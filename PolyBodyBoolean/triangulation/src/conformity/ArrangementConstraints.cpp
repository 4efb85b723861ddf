/*
 * Turns the contacts between mesh triangles into input for the exact arrangement: touching points
 * and crossing segments go in as they are, while overlaps in one plane either join triangles into
 * groups or are reduced to the outlines of such groups. The constructor goes through the contacts
 * twice, because a group is complete only when every overlap has been united, and its border can
 * be told only from the finished groups. Mesh triangles count from 1 and the disjoint sets from 0,
 * hence the shifts by one.
 */
#include "ArrangementConstraints.h"

#include <algorithm>

#include "PolyDisjointSets.h"
#include "PolyExceptionHR.h"
#include "QORPolyOverlayPermanentMesh.h"

namespace PolyOverlay {

namespace {

using Place = QORPolyIntersectionPoint;
using Poly::MeshElement32;

/// A contact with the numbers that its triangles have in the mesh.
struct MeshContact {
  MeshContact(const Poly::Overlay::NonTolerantContactInfo& info_, const QORPolyOverlayPermanentMesh& mesh)
      : info(info_),
        triangles{mesh.FindTriangle(info.sides[0].GetTriangle()),
                  mesh.FindTriangle(info.sides[1].GetTriangle())} {}

  Poly::MeshIntersection64 GetPoint(int i) const {
    return {GetElement(info.GetPoint(i), 0), GetElement(info.GetPoint(i), 1)};
  }
  MeshElement32 GetElement(Place place, int side) const {
    if (place.GetKind(side) == Place::Inside) return MeshElement32::Triangle(triangles[side]);
    return place.GetKind(side) == Place::Edge ? MeshElement32::Edge(triangles[side], place.GetNumber(side))
                                              : MeshElement32::Corner(triangles[side], place.GetNumber(side));
  }

  // Declared before `triangles`, whose initialiser reads it. It is a reference, so the contact has
  // to outlive this object.
  const Poly::Overlay::NonTolerantContactInfo& info;
  int triangles[2];
};

/// Returns true if, on one side, the place is a corner or an edge (`kind`) with a triangle of another group
/// on it.
bool IsOnBorderOfGroup(const MeshContact& contact, Place place, int kind,
                       const QORPolyOverlayPermanentMesh& mesh, const Poly::DisjointSets& groups) {
  QORRawCollint around;
  for (int side = 0; side < 2; ++side) {
    if (place.GetKind(side) != kind) continue;
    int corners[3];
    mesh.GetTriangle(contact.triangles[side], corners);
    const int k = place.GetNumber(side), group = groups.Find(contact.triangles[side] - 1);
    // Edge k runs from corner k to the next one, so edge 2 joins corners 2 and 0.
    if (kind == Place::Corner)
      mesh.GetTriangleNeighborsOfVertex(corners[k], around);
    else
      mesh.GetTriangleNeighborsOfBar(corners[k], corners[(k + 1) % 3], around);
    if (std::any_of(around.begin(), around.end(), [&](int t) { return groups.Find(t - 1) != group; }))
      return true;
  }
  return false;
}

void AddBorderOfOverlap(const MeshContact& contact, const QORPolyOverlayPermanentMesh& mesh,
                        const Poly::DisjointSets& groups, ArrangementConstraints& constraints) {
  const int count = contact.info.GetNbPoints();
  // `previous` trails `i` and starts at the last corner, so the closing side comes first: three
  // corners give the sides 2-0, 0-1 and 1-2.
  for (int i = 0, previous = count - 1; i < count; previous = i++) {
    if (IsOnBorderOfGroup(contact, contact.info.GetPoint(i), Place::Corner, mesh, groups))
      constraints.points.push_back(contact.GetPoint(i));
    // The bits that two successive corners have in common name the edges on which the side between
    // them lies. If none is left, the side follows no edge of either triangle, which cannot happen
    // when the corners go round the overlap in order.
    const Place side{
        static_cast<std::uint8_t>(contact.info.GetPoint(previous).code & contact.info.GetPoint(i).code)};
    if (side.code == 0) Poly::ThrowExceptionHR(E_FAIL);
    if (IsOnBorderOfGroup(contact, side, Place::Edge, mesh, groups))
      constraints.segments.emplace_back(contact.GetPoint(previous), contact.GetPoint(i));
  }
}

}  // namespace

ArrangementConstraints::ArrangementConstraints(
    std::span<const Poly::Overlay::NonTolerantContactInfo> contacts, const QORPolyOverlayPermanentMesh& mesh,
    bool bordersOnly) {
  Poly::DisjointSets coplanar(mesh.GetNbTriangles());
  for (const auto& info : contacts) {
    const MeshContact contact(info, mesh);
    if (info.GetNbPoints() == 1) points.push_back(contact.GetPoint(0));
    if (info.GetNbPoints() == 2) segments.emplace_back(contact.GetPoint(0), contact.GetPoint(1));
    if (info.GetNbPoints() > 2) coplanar.Unite(contact.triangles[0] - 1, contact.triangles[1] - 1);
  }
  for (const auto& info : contacts)
    if (bordersOnly && info.GetNbPoints() > 2)
      AddBorderOfOverlap(MeshContact(info, mesh), mesh, coplanar, *this);
  // Back to numbers from 1: if triangles 2 and 5 overlap, both get group 2, but with `bordersOnly`
  // they keep 2 and 5.
  for (int t = 0; t < coplanar.Size(); ++t) groups.push_back(1 + (bordersOnly ? t : coplanar.Find(t)));
}

}  // namespace PolyOverlay
