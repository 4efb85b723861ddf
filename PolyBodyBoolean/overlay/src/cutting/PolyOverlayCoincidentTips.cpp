/*
 * Links tips that lie at the same place of a bar or triangle by adding points between them, and
 * finds the tips at a given place. Places are compared by their weights on the element, not by
 * positions in space. On a bar the sorted order lets neighbours be compared alone; on a triangle a
 * grid limits the comparisons. Both linking functions empty the caller's set and then fill it with
 * the points they obtain.
 */
#include "PolyOverlayCoincidentTips.h"

#include <cmath>
#include <vector>

#include "PolyOverlayContactQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolySpatialPartition2D.h"
#include "QORTolerance.h"

namespace PolyOverlay {
namespace {

/// Compares the first two weights, which decide the third.
bool AreAtSamePlace(const QORPolyCopoint* a, const QORPolyCopoint* b, double squareTolerance) {
  const double du = a->weight[0] - b->weight[0], dv = a->weight[1] - b->weight[1];
  return du * du + dv * dv <= squareTolerance;
}

HRESULT LinkTips(QORPolyBodyOverlay& overlay, const QORPolyCopoint* a, const QORPolyCopoint* b,
                 KeySet<QORPolyOverlayPoint*>& points) {
  QORPolyOverlayPoint* point = nullptr;
  const HRESULT code =
      overlay.AddPointOnElements(GetTipOfSide(a->GetMate()), GetTipOfSide(b->GetMate()), point);
  // The point is recorded before the caller looks at the code, so one that was handed back along
  // with a failure is still in the set.
  if (point) points.Insert(point);
  return code;
}

}  // namespace

double GetSquareWeightTolerance(const QORPolyBodyOverlay& overlay) {
  const QORTolerance* given = overlay.GetOptions().GetGMTolerance();
  const double epsilon = (given ? *given : QORGetDefaultTolerance()).GetNumericEpsilon();
  return epsilon * epsilon;
}

HRESULT LinkCoincidentTipPointsOnBars(QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand,
                                      KeySet<QORPolyOverlayPoint*>& points) {
  points.RemoveAll();
  const double squareTolerance = GetSquareWeightTolerance(overlay);
  for (const QORPolyOverlayBar* bar : overlay.Bars()) {
    if (operand && bar->GetOperand() != operand) continue;
    for (const QORPolyCopoint* place : bar->Points()) {
      // The list has to run in ascending order of the second weight, and a break in that order is
      // an error. Three places that are each within tolerance of the next are linked as two pairs,
      // even if the first and last lie further apart.
      const QORPolyCopoint* previous = place->GetPrevious();
      if (!GetTipOfSide(place->GetMate()) || (previous && previous->weight[1] > place->weight[1]))
        return E_FAIL;
      if (previous && AreAtSamePlace(previous, place, squareTolerance))
        if (const HRESULT code = LinkTips(overlay, previous, place, points); FAILED(code)) return code;
    }
  }
  return S_OK;
}

HRESULT LinkCoincidentTipPointsOnTriangles(QORPolyBodyOverlay& overlay, const QORPolyOverlayOperand* operand,
                                           const QORPolySpatialPartition2D& grid,
                                           KeySet<QORPolyOverlayPoint*>& points) {
  points.RemoveAll();
  const double squareTolerance = GetSquareWeightTolerance(overlay), tolerance = std::sqrt(squareTolerance);
  std::vector<std::vector<const QORPolyCopoint*>> placesOfCell(grid.GetNbColumns() * grid.GetNbRows());
  std::vector<int> usedCells;
  for (const QORPolyOverlayTriangle* triangle : overlay.Triangles()) {
    if (operand && triangle->GetOperand() != operand) continue;
    for (const QORPolyCopoint* place : triangle->Points()) {
      const double u = place->weight[0], v = place->weight[1];
      if (!GetTipOfSide(place->GetMate()) || !(0 < u && u < 1 && 0 < v && v < 1)) return E_FAIL;
      // A place is filed in every cell that its tolerance square touches, so two places within
      // tolerance share at least one cell even when a cell border runs between them. A pair that
      // shares several cells is linked once for each.
      for (int column = grid.GetColumn(u - tolerance); column <= grid.GetColumn(u + tolerance); ++column)
        for (int row = grid.GetRow(v - tolerance); row <= grid.GetRow(v + tolerance); ++row) {
          const int cell = row * grid.GetNbColumns() + column;
          for (const QORPolyCopoint* earlier : placesOfCell[cell])
            if (AreAtSamePlace(earlier, place, squareTolerance))
              if (const HRESULT code = LinkTips(overlay, earlier, place, points); FAILED(code)) return code;
          placesOfCell[cell].push_back(place);
          usedCells.push_back(cell);
        }
    }
    // Places of different triangles must not be compared. Emptying only the cells that were used
    // keeps the cost tied to the number of places rather than to the size of the grid.
    for (const int cell : usedCells) placesOfCell[cell].clear();
    usedCells.clear();
  }
  return S_OK;
}

HRESULT FindCoincidentMateTip(const QORPolyOverlayElement* element, const double place[3],
                              QORPolyOverlayTip*& tip, double squareTolerance) {
  KeySet<QORPolyOverlayTip*> tips;
  CollectCoincidentMateTips(element, place, tips, squareTolerance);
  // If nothing lies at the place, the tip keeps the value the caller gave it and the result is
  // still S_OK, so it should be set to null beforehand.
  if (!tips.IsEmpty()) tip = tips[0];
  return S_OK;
}

HRESULT CollectCoincidentMateTips(const QORPolyOverlayElement* element, const double place[3],
                                  KeySet<QORPolyOverlayTip*>& tips, double squareTolerance) {
  // All three weights are compared here. Tips are added to what the set already holds, so a caller
  // can gather from several elements.
  for (const QORPolyCopoint* side : element->Points()) {
    double weights[3];
    side->GetBarycentricCoordinates(weights[0], weights[1], weights[2]);
    if (QORMathVector(weights[0] - place[0], weights[1] - place[1], weights[2] - place[2]).SquareNorm() >
        squareTolerance)
      continue;
    if (QORPolyOverlayTip* tip = GetTipOfSide(side->GetMate())) tips.Insert(tip);
  }
  return S_OK;
}

}  // namespace PolyOverlay
