/*
 * Tells whether a closed surface of a placed body parts two points. The constructor welds the
 * corners of the triangles into one mesh, splits it into shells and puts the triangles of closed
 * shells into `_depths`. `Separate` then looks along a vertical line through each point and
 * compares, shell by shell, how often the two are enclosed.
 */
#include "PolyPathPlanningSkins.h"

#include <map>

#include "PolyExceptionHR.h"
#include "PolyMeshShells.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"

namespace Poly::Planning {

namespace {

const QORMathVector Upwards{0, 0, 1};

}  // namespace

ClosedSkins::ClosedSkins(const QORPolyBody& body, const QORMathTransformation& placement) {
  std::vector<QORMathPoint> points;
  for (const QORPolyFace* face : body.GetFaces())
    if (const QORIPolyMesh* const mesh = face->GetMesh())
      for (const int triangle : QORIPolyMeshTriangleIterator(*mesh)) {
        QORMathPoint corners[3];
        ThrowIfFailed(mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]));
        for (const QORMathPoint& corner : corners) points.push_back(placement * corner);
      }
  const std::vector<int> pointOf = WeldPoints(points);
  std::vector<std::array<int, 3>> triangles;
  for (std::size_t i = 0; i < pointOf.size(); i += 3) {
    // Mesh points count from 1. Triangles that welding has shrunk to a line or a point are
    // dropped.
    const int a = pointOf[i] + 1, b = pointOf[i + 1] + 1, c = pointOf[i + 2] + 1;
    if (a != b && b != c && c != a) triangles.push_back({a, b, c});
  }
  const auto mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New());
  ThrowIfFailed(mesh->Fill(std::move(points), std::move(triangles)));

  const MeshShells shells(*mesh);
  for (int triangle = 1; triangle <= mesh->GetNbTriangles(); ++triangle) {
    const MeshShells::Shell& shell = shells.Get(triangle);
    if (!shell.isClosed) continue;
    std::array<QORMathPoint, 3> corners;
    ThrowIfFailed(mesh->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]));
    _depths.Add(corners, 1);
    // Must stay in step with `_depths.Add`, as the triangle number of a crossing is the index
    // here.
    _skinOf.push_back(static_cast<int>(&shell - shells.GetAll().data()));
  }
  _depths.Build(AllThreads, &Upwards);
}

bool ClosedSkins::Separate(const QORMathPoint& a, const QORMathPoint& b) const {
  std::map<int, int> difference;  // by skin, between how often it encloses a and b
  bool areClear = true;
  const auto count = [&](const QORMathPoint& point, int sign) {
    _depths.ForEachCrossing(point, Upwards, [&](const LineDepths<int>::Crossing& crossing) {
      // Tested before the height, so a doubtful crossing below the point also makes the answer
      // false.
      areClear &= _depths.IsClear(crossing);
      // With a inside a skin and b outside, a sum other than 0 remains; with both inside, 1 - 1
      // cancels out.
      if (crossing.height > 0) difference[_skinOf[crossing.triangle]] += sign * crossing.change;
    });
  };
  count(a, 1);
  count(b, -1);
  return areClear && std::ranges::any_of(difference, [](const auto& ofSkin) { return ofSkin.second != 0; });
}

}  // namespace Poly::Planning
