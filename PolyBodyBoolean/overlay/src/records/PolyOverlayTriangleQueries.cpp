/*
 * Answers questions about overlay triangles: their tips and bars, what two triangles share, their
 * direction, area and distances, and their contacts. A triangle on a cell gets its tips and bars
 * through the vertex numbers of its face, while an implicit one or one without a cell uses the
 * tips stored in its record. The `Find` functions for a triangle's tips and bars may return null
 * for a missing record; the `GetOrCreate` ones can add it to the face.
 */
#include "PolyOverlayTriangleQueries.h"

#include <algorithm>
#include <cmath>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMeshUtilities.h"
#include "PolyOverlayPredicates.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyComputeTriangleNormal.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

using Distances = QORPolyMathGeoDistanceUtil;

constexpr int NoCorner = -1;
// Steps around the triangle: 0, 1, 2 and back to 0.
constexpr int Next(int corner) { return (corner + 1) % 3; }

int FindCorner(const QORPolyOverlayTriangle* triangle, const QORPolyOverlayElement* tip) {
  // The test for null matters, since a corner without a tip record gives null and would otherwise
  // match a null `tip`.
  for (int corner = 0; tip && corner < 3; ++corner)
    if (FindTriangleTip(triangle, corner) == tip) return corner;
  return NoCorner;
}

/// Writes the corners of both triangles at which a point lies, one side on each. False when there are none.
bool FindCornersOfPoint(const QORPolyOverlayPoint* point, const QORPolyOverlayTriangle* a,
                        const QORPolyOverlayTriangle* b, int& cornerOfA, int& cornerOfB) {
  for (int sideOfA = 0; sideOfA < 2; ++sideOfA) {
    cornerOfA = FindCorner(a, point->side[sideOfA].support);
    cornerOfB = FindCorner(b, point->side[1 - sideOfA].support);
    if (cornerOfA != NoCorner && cornerOfB != NoCorner) return true;
  }
  return false;
}

}  // namespace

// ---- Corners

QORPolyOverlayTip* FindTriangleTip(const QORPolyOverlayTriangle* triangle, int corner) {
  if (triangle->IsImplicit() || !triangle->cell) return triangle->tip[corner];
  return triangle->GetFace()->GetTip(triangle->vertex[corner]);
}

// Although the triangle is const, this can add a tip record to the overlay through the face.
QORPolyOverlayTip* GetOrCreateTriangleTip(const QORPolyOverlayTriangle* triangle, int corner) {
  if (triangle->IsImplicit() || !triangle->cell) return triangle->tip[corner];
  return triangle->GetFace()->GetOrAddTip(triangle->vertex[corner]);
}

void FindTriangleTips(const QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* tips[3]) {
  for (int corner = 0; corner < 3; ++corner) tips[corner] = FindTriangleTip(triangle, corner);
}

void GetOrCreateTriangleTips(const QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* tips[3]) {
  for (int corner = 0; corner < 3; ++corner) tips[corner] = GetOrCreateTriangleTip(triangle, corner);
}

// Gives the other two tips in the order of the triangle: for the tip at corner 1, `a` is at corner
// 2 and `b` at corner 0. The tip must belong to the triangle, because one that matches neither of
// the first two corners is taken for the third.
HRESULT GetOtherTriangleTips(const QORPolyOverlayTriangle* triangle, const QORPolyOverlayTip* tip,
                             QORPolyOverlayTip*& a, QORPolyOverlayTip*& b) {
  QORPolyOverlayTip* tips[3];
  GetOrCreateTriangleTips(triangle, tips);
  if (!tips[0] || !tips[1] || !tips[2]) return E_FAIL;
  const int corner = tip == tips[0] ? 0 : tip == tips[1] ? 1 : 2;
  a = tips[Next(corner)];
  b = tips[Next(Next(corner))];
  return S_OK;
}

// ---- Edges

QORPolyOverlayBar* FindTriangleBar(const QORPolyOverlayTriangle* triangle, int edge) {
  if (!triangle->cell) return nullptr;
  return triangle->GetFace()->GetBar(triangle->vertex[edge], triangle->vertex[Next(edge)]);
}

QORPolyOverlayBar* GetOrCreateTriangleBar(const QORPolyOverlayTriangle* triangle, int edge) {
  if (!triangle->cell || triangle->IsImplicit()) return nullptr;
  return triangle->GetFace()->GetOrAddBar(triangle->vertex[edge], triangle->vertex[Next(edge)]);
}

// The orientation is 1 if the bar runs the same way as the edge, -1 if it runs against it, and 0
// without a bar.
QORPolyOverlayBar* FindTriangleBarAndOrientation(const QORPolyOverlayTriangle* triangle, int edge,
                                                 int& orientation) {
  orientation = 0;
  QORPolyOverlayBar* const bar = FindTriangleBar(triangle, edge);
  if (!bar) return nullptr;
  // From the face down to the bar's cell: the other way is not unique at a seam.
  int from = triangle->vertex[edge];
  int to = triangle->vertex[Next(edge)];
  // The bar may be stored on another cell with its own vertex numbers. `from` and `to` are
  // translated into them before the comparison.
  if (bar->cell != triangle->cell) GetOverlayCellOfBar(triangle->cell, from, to);
  if (bar->vertex[0] == from) orientation = 1;
  if (bar->vertex[0] == to) orientation = -1;
  return bar;
}

QORPolyOverlayBar* GetOppositeBarAndParameters(const QORPolyOverlayTriangle* triangle, int corner, double& u,
                                               double& w) {
  int orientation = 0;
  // The edge opposite a corner starts at the next corner: for corner 0 it is edge 1, from corner 1
  // to corner 2.
  QORPolyOverlayBar* const bar = FindTriangleBarAndOrientation(triangle, Next(corner), orientation);
  // The weights come in along the edge and go out along the bar, scaled to a sum of 1. For 0.2 and
  // 0.6 on a bar that runs the other way, the swap gives 0.6 and 0.2, then 0.75 and 0.25. A sum of
  // zero is left unscaled.
  if (orientation < 0) std::swap(u, w);
  if (const double sum = u + w; sum > 0) {
    u /= sum;
    w /= sum;
  }
  return bar;
}

QORPolyOverlayBar* FindCommonBar(const QORPolyOverlayTriangle* a, const QORPolyOverlayTriangle* b) {
  int first = 0, second = 0;
  QORPolyOverlayCell* const owner =
      FindCommonBarVertices(a->GetFace(), a->index, b->GetFace(), b->index, first, second);
  return owner ? owner->GetOrAddBar(first, second) : nullptr;
}

// The edges are compared as bars of the cell that owns them, because two faces may number the same
// vertices differently. On success `first` and `second` are vertex numbers of the returned owner,
// not necessarily of `faceA`. Without a common edge both are 0 and the result is null.
QORPolyOverlayCell* FindCommonBarVertices(const QORPolyOverlayFace* faceA, int triangleA,
                                          const QORPolyOverlayFace* faceB, int triangleB, int& first,
                                          int& second) {
  int cornersOfA[3];
  Bar edgesOfB[3];
  if (SUCCEEDED(GetTriangleVertices(faceA, triangleA, cornersOfA)) &&
      SUCCEEDED(GetTriangleBarHandles(faceB, triangleB, edgesOfB))) {
    for (int i = 0; i < 3; ++i) {
      first = cornersOfA[i];
      second = cornersOfA[Next(i)];
      QORPolyOverlayCell* const owner = GetOverlayCellOfBar(faceA, first, second);
      if (std::count(edgesOfB, edgesOfB + 3, Bar(owner, first, second)) > 0) return owner;
    }
  }
  first = second = 0;
  return nullptr;
}

// ---- Directions and measures

int GetMainTriangleDirection(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c) {
  static constexpr ProjectionAxis alongAxis[3] = {ProjectionYZ, ProjectionZX, ProjectionXY};
  const QORMathVector normal = (b - a) ^ (c - a);
  int longest = 0;
  for (int axis = 1; axis < 3; ++axis)
    if (std::abs(normal[axis]) > std::abs(normal[longest])) longest = axis;
  // The rounded normal only proposes an axis: for a sliver it may be one along which nothing is left of it.
  for (const int axis : {normal[longest] != 0 ? longest : 2, 2, 0, 1})
    if (const int sign = ProjectedOrientation(a, b, c, alongAxis[axis])) return sign * (axis + 1);
  return 0;
}

HRESULT ComputeFaceTriangleNormal(const QORPolyOverlayFace* face, int triangle, QORMathVector& normal) {
  QORMathPoint a, b, c;
  if (!face || FAILED(face->mesh->GetTrianglePoints(triangle, a, b, c))) return E_FAIL;
  normal = QORPolyComputeTriangleNormal(a, b, c);
  return S_OK;
}

double GetTriangleArea(const QORPolyBodyOverlay& overlay, const Triangle& triangle) {
  return GetTriangleArea(overlay.GetFace(triangle.cellId), triangle.triangle);
}

// A null face has an area of 0, so the callers that look up a face need no test of their own.
double GetTriangleArea(const QORPolyOverlayFace* face, int triangle) {
  return face ? ComputeTriangleArea(*face->mesh, triangle) : 0;
}

double GetTriangleArea(const QORPolyOverlayTriangle* triangle) {
  return GetTriangleArea(triangle->GetFace(), triangle->index);
}

// Works on the corner coordinates in the record. The second point of the nearest pair is the one
// on the triangle.
double GetPointTriangleSquareDistance(const QORMathPoint& point, const QORPolyOverlayTriangle* triangle,
                                      QORMathPoint& closest) {
  Distances::Points nearest;
  const double square =
      Distances::SqDistanceMin_PointTriangle(point, Distances::Triangle(triangle->corner), &nearest);
  closest = nearest.second;
  return square;
}

double GetTrianglesSquareDistance(const QORPolyOverlayTriangle* a, const QORPolyOverlayTriangle* b) {
  return Distances::SqDistanceMin_TriangleTriangle(a->corner, b->corner);
}

// Returns the largest cosine of the three angles, squared but with its sign kept, which saves the
// square roots and still ranks the angles. An equilateral triangle gives 0.25; a right one with
// equal legs gives 0.5 from its 45 degree corners. `threshold` is compared with squared edge
// lengths, and an edge below it gives 1, the value of a zero angle.
double GetTriangleMaxSquaredCosine(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2,
                                   double threshold) {
  const QORMathVector edges[3] = {p1 - p0, p2 - p1, p0 - p2};
  double largest = -1;
  for (int i = 0; i < 3; ++i) {
    const QORMathVector& in = edges[i];
    const QORMathVector& out = edges[Next(i)];
    const double squares = in.SquareNorm() * out.SquareNorm();
    if (in.SquareNorm() < threshold || squares == 0) return 1;
    // Consecutive edges run into and out of the corner, so the product is negated to get the angle
    // inside the triangle.
    const double product = -(in * out);
    largest = std::max(largest, product * std::abs(product) / squares);
  }
  return largest;
}

// The first three points form one triangle and the last three the other. A distance exactly equal
// to the limit counts as within.
bool AreTrianglesWithinDistance(const QORMathPoint points[6], double distance) {
  return Distances::SqDistanceMin_TriangleTriangle(points, points + 3) <= distance * distance;
}

// ---- Contacts

int CountTriangleExplicitContacts(const QORPolyOverlayTriangle* triangle) {
  int count = 3 + CountExplicitContacts(triangle);
  for (int edge = 0; edge < 3; ++edge)
    if (const QORPolyOverlayBar* const bar = FindTriangleBar(triangle, edge))
      count += CountExplicitContacts(bar);
  return count;
}

// Each face goes into the slot of its operand, whose index must be 0 or 1. The partner comes from
// the first patch of the triangle and may be null although the call succeeds.
HRESULT GetOperandFacePair(QORPolyOverlayFace* face, int triangle, QORPolyOverlayFace* faces[2]) {
  if (!face || face->operand->index > 1) return E_FAIL;
  const QORPolyOverlayTriangle* const record = face->GetTriangle(triangle);
  QORPolyOverlayCell* const across =
      record && record->patches ? record->patches->GetMate()->support->cell : nullptr;
  faces[face->operand->index] = face;
  faces[1 - face->operand->index] = across ? across->AsFace() : nullptr;
  return S_OK;
}

// Decides whether the two triangles of a patch run in opposite directions, by following one border
// segment in both. The flag is rewritten after all checks, so a failed call leaves it as it was.
HRESULT ComputePatchOrientation(QORPolyOverlayPatch* patch) {
  if (patch->border.Size() != 3 || !patch->IsAttached()) return E_FAIL;
  const QORPolyOverlayTriangle* const a = patch->side[0].support->AsTriangle();
  const QORPolyOverlayTriangle* const b = patch->side[1].support->AsTriangle();
  if (!a || !b) return E_FAIL;

  // Both triangles are needed at the segment's ends, so a first border segment that is
  // single-sided is passed over for the second.
  const QORPolyOverlaySegment* const segment = patch->border[patch->border[0]->IsSingleSided() ? 1 : 0];
  int beginInA = 0, beginInB = 0, endInA = 0, endInB = 0;
  if (!FindCornersOfPoint(segment->begin, a, b, beginInA, beginInB) ||
      !FindCornersOfPoint(segment->end, a, b, endInA, endInB))
    return E_FAIL;
  patch->flags &= ~QORPolyOverlayPatch::Opposite;
  // Each comparison tells whether the segment runs against its triangle. From corner 0 to 1 in `a`
  // it runs along, from corner 2 to 1 in `b` it runs against, so the patch is marked `Opposite`.
  if ((beginInA == Next(endInA)) != (beginInB == Next(endInB))) patch->flags |= QORPolyOverlayPatch::Opposite;
  return S_OK;
}

}  // namespace PolyOverlay
