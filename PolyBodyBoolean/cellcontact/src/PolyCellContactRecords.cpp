/*
 * Gives contact points their position, their place in the caller's body and their order. A point
 * is either a tip of the overlay or a place inside a triangle with the weights U and V. Face cells
 * number vertices in their own way, so these numbers are translated back to the origin before they
 * leave.
 */
#include "PolyCellContactRecords.h"

#include <tuple>

#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementQueries.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay::CellContact {

namespace {

/// The number of a vertex of a cell in the caller's body.
int GetOriginVertex(const QORPolyOverlayCell* cell, int vertex) {
  const QORPolyOverlayFace* const face = cell->AsFace();
  return face ? face->GetOriginVertex(vertex) : vertex;
}

QORPolyCellPoint MakePoint(const QORPolyOverlayTriangle* triangle, double w0, double w1, double w2) {
  const QORPolyOverlayFace* const face = triangle->GetFace();
  const int* const v = triangle->vertex;
  return {face->origin,
          {face->GetOriginTriangle(triangle->index), face->GetOriginVertex(v[0]), face->GetOriginVertex(v[1]),
           face->GetOriginVertex(v[2]), w0, w1, w2}};
}

// Comparing doubles directly yields a partial order, which the weak order of ContactPoint could
// not return.
std::weak_ordering Compare(double a, double b) {
  return a < b   ? std::weak_ordering::less
         : b < a ? std::weak_ordering::greater
                 : std::weak_ordering::equivalent;
}

}  // namespace

// Needs a point with a tip.
int ContactPoint::GetDimensionOfTip() const { return Tip->cell->GetDimension(); }

QORMathPoint ContactPoint::GetPosition() const {
  // U and V are the weights of the second and third corner; U = 0.25 and V = 0.5 leave 0.25 for
  // the first.
  if (Triangle) {
    const double weights[3] = {1 - U - V, U, V};
    return WeightedVertexSum(Triangle, weights);
  }
  return Tip ? Tip->position : QORMathPoint();
}

QORPolyCellPoint ContactPoint::GetCellPoint() const {
  if (!Tip) return Triangle ? MakePoint(Triangle, 1 - U - V, U, V) : QORPolyCellPoint();
  if (!Tip->IsImplicit())
    return {Tip->cell->origin, QORPolyMeshPointDef(GetOriginVertex(Tip->cell, Tip->index))};

  // An implicit tip is no vertex of the body, so it is given by weights on the triangle or bar
  // that carries it.
  const QORPolyCopoint* const place = GetReferenceCopoint(Tip);
  if (!place) return {Tip->cell->origin, {}};
  double weights[3];
  place->GetBarycentricCoordinates(weights[0], weights[1], weights[2]);
  if (const QORPolyOverlayTriangle* const triangle = place->support->AsTriangle())
    return MakePoint(triangle, weights[0], weights[1], weights[2]);
  if (const QORPolyOverlayBar* const bar = place->support->AsBar())
    return {bar->cell->origin,
            {GetOriginVertex(bar->cell, bar->vertex[0]), GetOriginVertex(bar->cell, bar->vertex[1]),
             weights[0], weights[1]}};
  return {Tip->cell->origin, {}};
}

std::weak_ordering ContactPoint::operator<=>(const ContactPoint& other) const {
  // Tips come first, by id alone, so the same tip found by several queries counts as one point.
  // Places in triangles follow, and empty points come last.
  if (Tip || other.Tip) {
    if (Tip && other.Tip) return Tip->id <=> other.Tip->id;
    return Tip ? std::weak_ordering::less : std::weak_ordering::greater;
  }
  if (!Triangle || !other.Triangle) return !Triangle <=> !other.Triangle;
  if (const std::weak_ordering order = Triangle->id <=> other.Triangle->id; order != 0) return order;
  // Compared without tolerance: places that differ by rounding stay two points.
  if (const std::weak_ordering order = Compare(U, other.U); order != 0) return order;
  return Compare(V, other.V);
}

}  // namespace PolyOverlay::CellContact
