#include "PolyHWOFolds.h"

#include <algorithm>
#include <array>

#include "PolyOverlayTrianglePairOperators.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

using Distance = QORPolyMathGeoDistanceUtil;
using Corners = std::array<QORMathPoint, 3>;

/// Returns the way from `origin` to `point` without the part that runs along the direction.
QORMathVector GetPerpendicular(const QORMathPoint& origin, const QORMathVector& direction,
                               const QORMathPoint& point) {
  const QORMathVector way = point - origin;
  const double square = direction.SquareNorm();
  return square > 0 ? way - direction * ((way * direction) / square) : way;
}

/// Returns true if one of two neighbours lies folded onto the other, at most the tolerance above it, whose
/// square is given. Both triangles begin with their common edge.
bool IsFoldedAlongEdge(const Corners& a, const Corners& b, double square) {
  const QORMathVector edge = a[1] - a[0];
  if (GetPerpendicular(a[0], edge, a[2]) * GetPerpendicular(a[0], edge, b[2]) < 0) return false;
  // They also lie on each other where their sides, which leave the edge from different ends, cross.
  const auto meetsOther = [square](const Corners& own, const Corners& other) {
    return Distance::SqDistanceMin_SegmentSegment({own[0], own[2]}, {other[1], other[2]}, nullptr) <= square;
  };
  return meetsOther(a, b) || meetsOther(b, a) ||
         Distance::SqDistanceMin_PointTriangle(a[2], b.data()) <= square ||
         Distance::SqDistanceMin_PointTriangle(b[2], a.data()) <= square;
}

/// Returns true if a piece of the segment lies over the triangle, seen along the triangle's normal.
bool RunsOver(const QORMathPoint& from, const QORMathPoint& to, const Corners& triangle) {
  const QORMathVector normal = (triangle[1] - triangle[0]) ^ (triangle[2] - triangle[0]);
  double start = 0, end = 1;
  for (int i = 0; i < 3; ++i) {
    const QORMathVector inwards = normal ^ (triangle[(i + 1) % 3] - triangle[i]);
    const double atFrom = (from - triangle[i]) * inwards, atTo = (to - triangle[i]) * inwards;
    if (atFrom < 0 && atTo < 0) return false;
    if (atFrom < 0) start = std::max(start, atFrom / (atFrom - atTo));
    if (atTo < 0) end = std::min(end, atFrom / (atFrom - atTo));
  }
  return start < end;
}

/// Returns the same for two triangles that have one corner in common, with which both begin.
bool IsFoldedAroundCorner(const Corners& a, const Corners& b, double square) {
  const auto liesOn = [square](const Corners& own, const Corners& other) {
    return Distance::SqDistanceMin_SegmentTriangle({own[1], own[2]}, other.data()) <= square &&
           RunsOver(own[1], own[2], other);
  };
  return liesOn(a, b) || liesOn(b, a);
}

}  // namespace

HRESULT AddPatchesOfFolds(QORPolyOverlayFace* face) {
  if (!face || !face->mesh) return E_FAIL;
  const QORIPolyMesh& mesh = *face->mesh;
  const QORPolyBodyOverlayOptions& options = face->GetOverlay().GetOptions();
  const double square = options.GetOverlayingTolerance() * options.GetOverlayingTolerance();
  CoplanarPatchOperator patches(options);
  HRESULT result = S_OK;
  QORRawCollint around;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    std::array<int, 3> own;
    mesh.GetTriangle(triangle, own.data());
    std::vector<int> neighbours;
    for (const int vertex : own) {
      mesh.GetTriangleNeighborsOfVertex(vertex, around);
      for (const int other : around)
        if (other > triangle) neighbours.push_back(other);
    }
    std::sort(neighbours.begin(), neighbours.end());
    neighbours.erase(std::unique(neighbours.begin(), neighbours.end()), neighbours.end());

    for (const int neighbour : neighbours) {
      std::array<int, 3> vertices[2] = {own, {}};
      mesh.GetTriangle(neighbour, vertices[1].data());
      // Move the common vertices to the front of both lists, in the same order.
      int nbShared = 0;
      for (int i = 0; i < 3; ++i) {
        const auto found = std::find(vertices[1].begin() + nbShared, vertices[1].end(), vertices[0][i]);
        if (found == vertices[1].end()) continue;
        std::swap(*found, vertices[1][nbShared]);
        std::swap(vertices[0][i], vertices[0][nbShared++]);
      }
      if (nbShared == 3) {
        result = E_FAIL;
        continue;
      }
      Corners corners[2];
      for (const int side : {0, 1})
        for (int i = 0; i < 3; ++i) mesh.GetVertexPosition(vertices[side][i], corners[side][i]);
      const bool isFolded = nbShared == 2 ? IsFoldedAlongEdge(corners[0], corners[1], square)
                                          : IsFoldedAroundCorner(corners[0], corners[1], square);
      if (!isFolded) continue;
      QORPolyOverlayFace* const faces[2] = {face, face};
      const int triangles[2] = {triangle, neighbour};
      result = FirstFailure(result, IntersectFaceTriangles(patches, faces, triangles));
    }
  }
  return FAILED(result) ? result : S_OK;
}

}  // namespace Poly::HWO
