/*
 * Decorates the triangles of one leaf with positions, boxes and normals in the placed frame, while
 * the mesh itself is only read. RestorePosition loads the mesh's coordinates,
 * ActualPositionSurface moves them, and FinishPlacement then renews the corner order, the boxes
 * and, if wanted, the normals. Accurate normals bisect all faces that meet at a point; they are
 * computed in the body's own frame, shared between leaves through the body and placed afterwards.
 */
#include "QORPolyInterferenceDecoratedMesh.h"

#include <algorithm>

#include "BodyNodes.h"
#include "NormalClusters.h"
#include "QORAssert.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyInterfDecoratedPolyBody.h"

using namespace Poly::Interferences;

namespace {

/// Of length 1; zero when the mesh has none for this vertex.
QORMathVector GetGivenNormal(const QORIPolyMesh& mesh, int vertex) {
  QORMathVector normal;
  if (const auto layer = mesh.GetVertexNormalLayer()) layer->Get(vertex, normal);
  return normal.Normalized();
}

/// The accurate normal by all triangles at a point, both in the body's own frame.
QORMathVector BisectAllFaces(const QORPolyInterfDecoratedPolyBody& body, const QORMathPoint& point) {
  std::vector<QORMathVector> normals;
  ForEachTriangleAt(body.GetCorrespondingNode(), point, [&](const TriangleAtPoint& triangle) {
    const QORMathVector given = GetGivenNormal(triangle.mesh, triangle.vertex);
    // The triangle's own plane stands in where the mesh gives no normal.
    AddToCluster(given == QORMathVector() ? GetUnitNormal(triangle.corners) : given, normals);
  });
  return Bisect(normals);
}

}  // namespace

// Sets up the leaf's own numbering of vertices without reading any coordinates. The mesh is kept
// by reference and must outlive this object. computeNormals is only noted here and takes effect on
// placement.
QORPolyInterferenceDecoratedMesh::QORPolyInterferenceDecoratedMesh(QORPolyInterfDecoratedPolyBody& body,
                                                                   const QORBVHNodeConst& leaf,
                                                                   const QORIPolyMesh& mesh,
                                                                   bool computeNormals, bool normalClusters,
                                                                   QORPolyFace* face)
    : QORPolyInterferenceDecoratedSurface(body, leaf, face), _mesh(mesh), _hasNormals(computeNormals) {
  const std::span<const QORBVHItem> items = leaf.GetTree().GetItems(leaf);
  _triangles.resize(items.size());
  std::vector<int> numbers;
  numbers.reserve(3 * items.size());
  for (std::size_t i = 0; i < items.size(); ++i) {
    QORPolyInterfDecoratedTriangle& triangle = _triangles[i];
    triangle.mesh = this;
    triangle.originIndex = items[i].number;
    [[maybe_unused]] const HRESULT found = mesh.GetTriangle(triangle.originIndex, triangle.vertices);
    QOR_ASSERT(SUCCEEDED(found));
    numbers.insert(numbers.end(), triangle.vertices, triangle.vertices + 3);
  }
  // The position in this sorted list becomes the leaf's vertex number. Triangles (7,3,9) and
  // (9,3,12) give the list 3, 7, 9, 12 and become (1,0,2) and (2,0,3).
  std::sort(numbers.begin(), numbers.end());
  numbers.erase(std::unique(numbers.begin(), numbers.end()), numbers.end());

  _vertices.resize(numbers.size());
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    _vertices[i].mesh = this;
    _vertices[i].originIndex = numbers[i];
  }
  // Up to here the triangles hold numbers of the mesh, from here on indices into _vertices.
  for (QORPolyInterfDecoratedTriangle& triangle : _triangles)
    for (int& vertex : triangle.vertices)
      vertex = static_cast<int>(std::lower_bound(numbers.begin(), numbers.end(), vertex) - numbers.begin());
  if (normalClusters && GetFace()) body.InitializeNormalClusters(*GetFace());
}

// In the mesh's frame, whatever the placement, so the result can serve as a key for points shared
// between leaves.
QORMathPoint QORPolyInterferenceDecoratedMesh::GetVertexOriginCoordinate(int index) const {
  QORMathPoint position;
  _mesh.GetVertexPosition(_vertices[index].originIndex, position);
  return position;
}

void QORPolyInterferenceDecoratedMesh::RestorePosition() {
  for (QORPolyInterfDecoratedVertex& vertex : _vertices) {
    _mesh.GetVertexPosition(vertex.originIndex, vertex.position);
    // This normal was turned with the old placement. The body's _bisectedNormals are unplaced and
    // can stay.
    vertex.accurateNormal.reset();
  }
}

void QORPolyInterferenceDecoratedMesh::ActualPositionSurface(const QORMathTransformation& position) {
  for (QORPolyInterfDecoratedVertex& vertex : _vertices) vertex.position = position * vertex.position;
  FinishPlacement(position.IsReflection());
}

void QORPolyInterferenceDecoratedMesh::ActualPositionSurface(const QORMathVector& way) {
  for (QORPolyInterfDecoratedVertex& vertex : _vertices) vertex.position += way;
  // A shift never mirrors, so corners swapped by an earlier mirrored placement go back to their
  // order.
  FinishPlacement(false);
}

void QORPolyInterferenceDecoratedMesh::FinishPlacement(bool isMirrored) {
  // The corner order outlives a placement, so it is swapped only when the mirroring changes: two
  // mirrored placements in a row swap once, and a plain one after them swaps back.
  const bool turnsOver = std::exchange(_isMirrored, isMirrored) != isMirrored;
  _box = {};
  for (QORPolyInterfDecoratedTriangle& triangle : _triangles) {
    int* const corners = triangle.vertices;
    if (turnsOver) std::swap(corners[1], corners[2]);
    triangle.box = QORPolyBoxf(QORMathBox(_vertices[corners[0]].position, _vertices[corners[1]].position,
                                          _vertices[corners[2]].position));
    _box.AddInside(triangle.box);
  }
  // Has to come after the swaps, because the normal of a triangle depends on the order of its
  // corners.
  if (_hasNormals) ActualComputeNormals();
}

// Before the first placement this only sets the flag, and FinishPlacement does the work later.
void QORPolyInterferenceDecoratedMesh::ComputeNormals() {
  _hasNormals = true;
  if (_isPlaced) ActualComputeNormals();
}

void QORPolyInterferenceDecoratedMesh::ActualComputeNormals() {
  const auto layer = _mesh.GetVertexNormalLayer();
  for (QORPolyInterfDecoratedVertex& vertex : _vertices) {
    QORMathVector given;
    if (layer) layer->Get(vertex.originIndex, given);
    vertex.normal = (GetPosition() * given).Normalized();
  }
  for (const QORPolyInterfDecoratedTriangle& triangle : _triangles)
    for (const int corner : triangle.vertices) {
      // The first triangle with a usable normal decides for a vertex that the mesh gives none;
      // later triangles leave it alone.
      if (_vertices[corner].normal != QORMathVector()) continue;
      const QORMathPoint corners[3] = {_vertices[triangle.vertices[0]].position,
                                       _vertices[triangle.vertices[1]].position,
                                       _vertices[triangle.vertices[2]].position};
      _vertices[corner].normal = GetUnitNormal(corners);
    }
}

void QORPolyInterferenceDecoratedMesh::GetVertexNormal(int index, QORMathVector& normal) {
  // Placing comes first, since ComputeNormals on an unplaced mesh would leave the normals unset.
  PositionSurface();
  if (!_hasNormals) ComputeNormals();
  normal = _vertices[index].normal;
}

// Looks in the vertex first, then in the body's store by point, and bisects the faces only if both
// lack the normal. A body without permanent accurate normals falls back on the plain vertex
// normal.
void QORPolyInterferenceDecoratedMesh::GetVertexInterfNormal(int index, QORMathVector& normal) {
  PositionSurface();
  std::optional<QORMathVector>& accurate = _vertices[index].accurateNormal;
  if (!accurate && GetBody().HasPermanentAccurateNormals()) {
    // Leaves share their vertices, and the middle of a fan is in all of its leaves.
    const QORMathPoint point = GetVertexOriginCoordinate(index);
    auto& known = GetBody()._bisectedNormals;
    if (!known.Contains(point)) known.Insert(point, BisectAllFaces(GetBody(), point));
    accurate = GetBody().PlaceNormal(*known.Find(point));
  }
  if (accurate)
    normal = *accurate;
  else
    GetVertexNormal(index, normal);
}

// Merges the normals of several vertices into one placed normal. An empty list leaves the argument
// untouched, and vertices without a mesh are skipped. One vertex without a given normal settles
// the result alone, and what was gathered before it is dropped.
void QORPolyInterferenceDecoratedMesh::ComputeInterferenceNormal(
    std::span<const QORPolyInterfDecoratedVertex* const> vertices, const QORPolyInterfDecoratedPolyBody& body,
    QORMathVector& normal) {
  if (vertices.empty()) return;
  std::vector<QORMathVector> normals, placed;
  for (const QORPolyInterfDecoratedVertex* const vertex : vertices) {
    if (!vertex || !vertex->mesh) continue;
    const QORIPolyMesh& mesh = vertex->mesh->_mesh;
    const QORMathVector given = GetGivenNormal(mesh, vertex->originIndex);
    if (given == QORMathVector()) {
      // The normal of one triangle would pull a corner of a part away from that side alone.
      QORMathPoint point;
      mesh.GetVertexPosition(vertex->originIndex, point);
      normal = body.PlaceNormal(BisectAllFaces(body, point));
      return;
    }
    const QORPolyInterfDecoratedPolyBody::NormalCluster* cluster = nullptr;
    body.GetNormalCluster(vertex->mesh->GetFace()->GetSurface(), vertex->originIndex, cluster, placed);
    // A vertex with a cluster contributes each member of it in place of its single given normal.
    if (!cluster)
      AddToCluster(given, normals);
    else
      for (const QORMathVector& member : *cluster) AddToCluster(member, normals);
  }
  normal = body.PlaceNormal(Bisect(normals));
}

// Gives the direction in which a corner moves so that the planes of the triangle and of its
// neighbours at both sides all shift outwards by the same distance. It is worked out in the mesh's
// frame and placed at the end.
QORMathVector QORPolyInterferenceDecoratedMesh::GetWayOut(const QORPolyInterfDecoratedTriangle& triangle,
                                                          int corner) const {
  static const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  const QORMathPoint here = GetVertexOriginCoordinate(triangle.vertices[corner]);
  QORMathPoint p[3];
  _mesh.GetTrianglePoints(triangle.originIndex, p[0], p[1], p[2]);
  // Finds the corner by its coordinates, because mirroring may have swapped triangle.vertices but
  // not the mesh's triangle. Afterwards p[0] is here.
  std::rotate(p, std::find(p, p + 3, here), p + 3);
  const QORMathVector normal = GetUnitNormal(p);
  // In the triangle's plane, away from the sides that begin and end here.
  const QORMathVector outwards[2] = {((p[1] - here) ^ normal).Normalized(),
                                     ((here - p[2]) ^ normal).Normalized()};
  const double sine = outwards[0] * (outwards[1] ^ normal);
  // The two sides are parallel, which leaves no solution in the plane and would divide by zero
  // below.
  if (sine == 0) return GetBody().PlaceNormal(normal);

  // Through the solid, from the triangle to its neighbour at each side. A hollow side stays where it is.
  double angles[2] = {QORPI, QORPI};
  ForEachTriangleAt(GetBody().GetCorrespondingNode(), here, [&](const TriangleAtPoint& other) {
    QORMathPoint q[3] = {other.corners[0], other.corners[1], other.corners[2]};
    std::rotate(q, std::find(q, q + 3, here), q + 3);
    for (int side = 0; side < 2; ++side) {
      // Neighbours run through their common side in opposite senses.
      if (q[2 - side] != p[1 + side]) continue;
      // Side 0 runs from here to p[1], which is q[2] in the neighbour, so the apex is q[1]. At
      // side 1 the shared point p[2] is q[1] and the apex is q[2].
      const QORMathPoint& apex = q[1 + side];
      // Flat and hollow neighbours are left out and keep the angle of QORPI.
      if (arithmetic.Orientation3D(p[0], p[1], p[2], apex) >= 0) continue;
      const double angle = std::atan2(std::abs((apex - here) * normal), (here - apex) * outwards[side]);
      // If several triangles share the side, the sharpest one counts.
      angles[side] = std::min(angles[side], angle);
    }
  });
  // A straight angle gives a shift of practically 0 and a right angle gives 1. At a right-angled
  // corner of a cube the sum is the normal plus both outward directions, which is one unit along
  // each axis.
  const double shifts[2] = {1 / std::tan(angles[0] / 2), 1 / std::tan(angles[1] / 2)};
  return GetBody().PlaceNormal(
      normal + ((outwards[1] ^ normal) * shifts[0] + (normal ^ outwards[0]) * shifts[1]) / sine);
}

void QORPolyInterferenceDecoratedMesh::Accept(QORPolyInterfDecoratedObjectsVisitor& visitor) {
  visitor.Visit(*this);
  for (QORPolyInterfDecoratedTriangle& triangle : GetTriangles()) triangle.Accept(visitor);
}
