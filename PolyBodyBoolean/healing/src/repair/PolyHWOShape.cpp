/*
 * Measures and tests the shape of a body from its triangles: size, orientation, enclosed volume,
 * closedness and contact with itself. The queries give a definite answer even where a computation
 * fails, and then choose the cautious one, such as a size of 0, no closed hull or a body that
 * meets itself. TurnOutwards alone edits the mesh.
 */
#include "PolyHWOShape.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "PolyBarTriangles.h"
#include "PolyMeshShells.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyBodySelfClearance.h"
#include "QORPolyBodyToPolyMeshConverter.h"
#include "QORPolyMeshImpl.h"

namespace Poly::HWO {

namespace {

using Corners = std::array<QORMathPoint, 3>;

/// Calls `act(mesh, triangle)` until it fails.
template <class Act>
HRESULT ForEachTriangle(const QORPolyBody& body, const Act& act) {
  HRESULT code = S_OK;
  for (const QORPolyFace* face : body.GetFaces())
    for (const int triangle : QORIPolyMeshTriangleIterator(face->GetMesh()))
      if (SUCCEEDED(code)) code = act(*face->GetMesh(), triangle);
  return code;
}

HRESULT GetTriangles(const QORPolyBody& body, std::vector<Corners>& triangles) {
  return ForEachTriangle(body, [&](const QORIPolyMesh& mesh, int triangle) {
    auto& [a, b, c] = triangles.emplace_back();
    return mesh.GetTrianglePoints(triangle, a, b, c);
  });
}

}  // namespace

double GetSize(const QORPolyBody& body) {
  QORMathBox box;
  return SUCCEEDED(QORPolyGetBoundingBox(body, nullptr, box)) ? box.GetDiagonal().Norm() : 0;
}

// The flags from FindTurnedTriangles have no keys and are matched by position. Both walks must
// therefore visit the triangles in the same order, and the substitution must not change it.
HRESULT TurnOutwards(QORPolyBody& body) {
  if (body.GetNbVolumes() > 0) return S_OK;
  std::vector<Corners> triangles;
  HRESULT code = GetTriangles(body, triangles);
  if (FAILED(code)) return code;
  const std::vector<char> isTurned = FindTurnedTriangles(triangles);
  // Leaving here spares an unturned body the substitution of its geometry.
  if (std::ranges::count(isTurned, true) == 0) return S_OK;
  SubstitutedFaces substituted;
  code = SubstituteWithEditableGeometry(body, &substituted);
  auto next = isTurned.begin();
  if (SUCCEEDED(code))
    code = ForEachTriangle(body, [&](QORIPolyMesh& mesh, int triangle) {
      return *next++ ? mesh.InvertTriangle(triangle) : S_OK;
    });
  return FAILED(code) ? code : SubstituteWithNonEditableGeometry(body, substituted);
}

// Compares the change in volume with a layer of the given width over the second body's area:
// volumes of 10 and 12, an area of 24 and a width of 0.1 give 2 against 2.4, which is no
// difference. A body that is empty or cannot be read counts as different.
bool HaveOtherVolumes(const QORPolyBody& first, const QORPolyBody& second, double width) {
  double difference = 0, area = 0;
  for (const QORPolyBody* body : {&first, &second}) {
    std::vector<Corners> triangles;
    if (FAILED(GetTriangles(*body, triangles)) || triangles.empty()) return true;
    const QORMathPoint origin = triangles[0][0];
    area = 0;
    double volume = 0;
    for (const auto& [a, b, c] : triangles) {
      const QORMathVector normal = (b - a) ^ (c - a);
      area += normal.Norm() / 2;
      // Each triangle spans a signed tetrahedron with the origin. Taking a corner of the body as
      // origin keeps the terms small far from zero.
      volume += (a - origin) * normal / 6;
    }
    // The first round leaves the first volume here, the second turns it into second minus first.
    difference = volume - difference;
  }
  return std::abs(difference) > width * area;
}

bool HasClosedHull(const QORPolyBody& body, bool hasRooms) {
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  if (FAILED(QORPolyBodyToPolyMeshConverter().Run(body, *mesh))) return false;
  bool hasBorder = false;
  const TriangleList triangles = ReadCorners(*mesh);
  BarTriangles(triangles, mesh->GetMaxVertexIndex()).ForEachBar([&](int, int, const auto& sides) {
    // An even number of sides can pair up around a bar, an odd number leaves one open.
    hasBorder |= sides.size() % 2 == 1;
  });
  // With rooms, an open piece inside is tolerated as long as the piece of largest area is closed.
  if (!hasBorder || !hasRooms) return !hasBorder;
  const MeshShells pieces(*mesh);
  const auto largest = std::ranges::max_element(pieces.GetAll(), {}, &MeshShells::Shell::area);
  return largest != pieces.GetAll().end() && largest->isClosed;
}

bool MeetsItself(QORPolyBody& body, double width) {
  QORPolyBodySelfClearance check(body);
  if (body.GetNbVolumes() > 1) check.ComputeCurvesAndTriangles();  // Otherwise it passes over the width.
  unsigned char findings = 0;
  return FAILED(check.Check(width, findings)) || findings != 0;
}

}  // namespace Poly::HWO
