/*
 * Supplies the measurements and mesh queries that the remeshing code shares: positions and
 * corners, lengths, angles and shape, barycentric weights, and checks on whether meshes can be
 * worked on. The functions keep no state between calls. Those that read a vertex or triangle by
 * number assert that it exists, so callers must pass live numbers. WeightsOfFoot and Combine
 * belong together: the first expresses a point in the corners of a triangle, the second turns such
 * weights back into a point.
 */
#include "PolyRemeshingGeometry.h"

#include <algorithm>
#include <cmath>

#include "QORAssert.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyFacePlaces.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshNormalComputer.h"

namespace Poly::Remeshing {

// Each level multiplies the triangles by 4, hence the shift by twice the level. With 1 << 20
// triangles, level 3 just reaches the limit and passes, while level 4 is refused. The test against
// MaxLevel comes first and bounds the shift.
HRESULT CheckGrowth(long long nbTriangles, int level) {
  constexpr long long MostTriangles = 1 << 26;
  if (level > MaxLevel) return E_INVALIDARG;
  return level > 0 && nbTriangles << 2 * level > MostTriangles ? E_OUTOFMEMORY : S_OK;
}

QORMathPoint PositionOf(const QORIPolyMesh& mesh, int vertex) {
  QORMathPoint position;
  const HRESULT result = mesh.GetVertexPosition(vertex, position);
  QOR_ASSERT(SUCCEEDED(result));
  return position;
}

Triple VerticesOf(const QORIPolyMesh& mesh, int triangle) {
  Triple vertices{};
  const HRESULT result = mesh.GetTriangle(triangle, vertices.data());
  QOR_ASSERT(SUCCEEDED(result));
  return vertices;
}

Corners CornersOf(const QORIPolyMesh& mesh, const Triple& vertices) {
  return {PositionOf(mesh, vertices[0]), PositionOf(mesh, vertices[1]), PositionOf(mesh, vertices[2])};
}

Corners CornersOf(const QORIPolyMesh& mesh, int triangle) {
  Corners corners;
  const HRESULT result = mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
  QOR_ASSERT(SUCCEEDED(result));
  return corners;
}

double LongestSide(const Corners& c) {
  return std::max({c[0].DistanceTo(c[1]), c[1].DistanceTo(c[2]), c[2].DistanceTo(c[0])});
}

// Gives 1 for an equilateral triangle and 0 for a flat one, whatever the size. A right triangle
// with two sides of 1 has squares of 4 and a normal of length 1, which gives about 0.87.
double ShapeQuality(const Corners& c) {
  const double squares =
      c[0].SquareDistanceTo(c[1]) + c[1].SquareDistanceTo(c[2]) + c[2].SquareDistanceTo(c[0]);
  return squares > 0 ? 2 * QORSQRT3 * NormalOf(c).Norm() / squares : 0.0;
}

// Compares squares to avoid the roots, so a negative product has to be caught first and the cosine
// must not be negative. A vector of length 0 counts as not turned.
bool TurnsFrom(const QORMathVector& a, const QORMathVector& b, double cosine) {
  const double product = a * b;
  return product < 0 || product * product < cosine * cosine * a.SquareNorm() * b.SquareNorm();
}

// The weights must add up to 1, since the heaviest corner enters with the weight that the other
// two leave.
QORMathPoint Combine(const Corners& corners, const Weights& weights) {
  // Measured from the heaviest corner, so that nothing is lost far from the origin.
  const auto heaviest = std::max_element(weights.begin(), weights.end()) - weights.begin();
  QORMathVector offset;
  for (int k = 0; k < 3; ++k) offset += (corners[k] - corners[heaviest]) * weights[k];
  return corners[heaviest] + offset;
}

// Each weight is the share of the triangle spanned by the point and the opposite side, seen along
// the normal. It is negative when the foot lies beyond that side.
std::optional<Weights> WeightsOfFoot(const QORMathPoint& point, const Corners& corners) {
  const QORMathVector normal = NormalOf(corners);
  Weights weights;
  for (int k = 0; k < 3; ++k)
    weights[k] = ((corners[(k + 1) % 3] - point) ^ (corners[(k + 2) % 3] - point)) * normal;
  const double sum = weights[0] + weights[1] + weights[2];
  for (double& weight : weights) {
    weight /= sum;
    // A triangle without area has a sum of 0, and the division yields no finite weight.
    if (!std::isfinite(weight)) return std::nullopt;
  }
  return weights;
}

// The foot may lie beyond either end of the segment. If the ends coincide, it is the start.
QORMathPoint FootOnLine(const QORMathPoint& point, const QORMathPoint& start, const QORMathPoint& end) {
  const QORMathVector along = end - start;
  const double square = along.SquareNorm();
  return square > 0 ? start + along * ((point - start) * along / square) : start;
}

std::vector<double> GetArcLengths(std::span<const QORMathPoint> points) {
  std::vector<double> lengths(points.size());
  for (std::size_t k = 1; k < points.size(); ++k)
    lengths[k] = lengths[k - 1] + points[k].DistanceTo(points[k - 1]);
  return lengths;
}

bool AreEditableTwins(const QORIPolyMesh* first, const QORIPolyMesh* second) {
  for (const QORIPolyMesh* mesh : {first, second})
    if (!mesh || !Poly::IsFullyEditable(mesh) || CarriesCells(*mesh)) return false;
  if (first == second || first->GetMaxVertexIndex() != second->GetMaxVertexIndex() ||
      first->GetNbVertices() != second->GetNbVertices() ||
      first->GetNbTriangles() != second->GetNbTriangles())
    return false;
  // The numbers of triangles are equal by now, so finding each one of the first mesh in the second
  // leaves no extra ones there.
  for (const int triangle : QORIPolyMeshTriangleIterator(first))
    if (!second->IsTriangle(triangle) || VerticesOf(*first, triangle) != VerticesOf(*second, triangle))
      return false;
  return true;
}

bool CarriesCells(const QORIPolyMesh& mesh) {
  const auto places = mesh.GetLayer(QORPolyFacePlaces::ClassId);
  return places && !static_cast<const QORPolyFacePlaces&>(*places).IsEmpty();
}

void RenewNormals(QORIPolyMesh& mesh) {
  // The layer has to exist before the normals are computed into it.
  if (auto* const own = dynamic_cast<QORPolyMeshImpl*>(&mesh); own && !own->GetVertexNormalLayer())
    own->AddVertexNormalLayer();
  QORPolyMeshNormalComputer::ComputeVertexNormals(mesh);
}

}  // namespace Poly::Remeshing
