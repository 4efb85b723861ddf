// Rounding and cutting leave triangles that are nearly flat: *needles*, of which two corners lie close
// together, and *caps*, whose apex lies close to the opposite side. A needle loses its short side. A cap gets
// a new vertex on its long side, under the apex, and the two become one.
//
// The cut through the long side also divides the triangle beyond it, which may be thin in turn, so all
// triangles that an edit changes are looked at again. Three limits keep that from feeding itself: how often
// one bar may be split, how many steps each triangle of the set may cause, and how far the set may grow.
// `Optimize` is for triangles that are thin but not flat, and improves them by flips and by Delaunay
// refinement.

#include "PolyOverlayRegularizeOperator.h"

#include <algorithm>

#include "PolyExceptionHR.h"
#include "PolyOverlayBarFlips.h"
#include "PolyOverlayDelaunayRefiner.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipClusters.h"
#include "PolyOverlayTipInsertion.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyTriangleUtil.h"
#include "QORTolerance.h"

namespace Poly::Overlay {

using namespace PolyOverlay;

namespace {

/// That of an angle of about 0.0256 degrees.
constexpr double LeastSquareCosine = 0.9999999 * 0.9999999;
constexpr double CircumradiusInResolutions = 10;
constexpr int MaxSplitsOfBar = 6;
/// Splits make new bars, which the limit above does not stop. So many steps for each triangle of the set do.
constexpr std::size_t MaxStepsPerTriangle = 100;
/// A split of a bar also cuts all other triangles there. Where many cross, these become more thin ones than
/// go, and cutting on would only feed itself. A few neighbours more mean nothing.
constexpr std::size_t MaxGrowth = 2, FewTriangles = 100;
constexpr double FlipAngle = 1;
constexpr int NbPasses = 10;
/// Each pass halves a thin triangle at best. One whose squared aspect is larger is still too thin after all
/// of them, and would only leave a thousand others behind.
constexpr double MostSquareAspect = (1 << 2 * NbPasses) / (1 - LeastSquareCosine);

}  // namespace

RegularizeOperator::RegularizeOperator(QORPolyBodyOverlay& overlay) : _overlay(overlay) {
  const QORTolerance* given = overlay.GetOptions().GetGMTolerance();
  const QORTolerance& tolerance = given ? *given : QORGetDefaultTolerance();
  const double circumradius = CircumradiusInResolutions * overlay.GetOptions().GetGMResolution();
  _leastSquareCircumradius = circumradius * circumradius;
  _squareThinness = tolerance.GetLengthEpsilon() * tolerance.GetLengthEpsilon();
  _mergeDistance = tolerance.GetResolution();
}

void RegularizeOperator::SetThinness(double thinness, double mergeDistance) {
  _squareThinness = thinness * thinness;
  _mergeDistance = mergeDistance;
}

HRESULT RegularizeOperator::RemoveThinTriangles(const Triangles& triangles) {
  ElementsList edits(_overlay);
  edits.changedTriangles = triangles;
  std::map<Bar, int> nbSplits;
  const std::size_t most = MaxGrowth * std::max<std::size_t>(triangles.Size(), FewTriangles);
  std::size_t stepsLeft = MaxStepsPerTriangle * triangles.Size();
  return CodeOf([&] {
    for (Triangle key; stepsLeft > 0 && edits.changedTriangles.Size() <= most &&
                       edits.changedTriangles.GetOneElement(key) == S_OK;
         --stepsLeft) {
      edits.changedTriangles.Remove(key);
      RemoveIfThin(key, nbSplits);
    }
  });
}

void RegularizeOperator::RemoveIfThin(const Triangle& triangle, std::map<Bar, int>& nbSplits) {
  if (IsTriangleOneSided(_overlay, triangle)) return;
  int vertices[3], start = 0;
  QORMathPoint p[3];
  ThrowIfFailed(GetTriangleVerticesAndPositions(_overlay, triangle, vertices, p));
  if (!(QORPolyTriangleUtil::GetTriangleSqThickness(p[0], p[1], p[2], start) < _squareThinness)) return;

  QORPolyOverlayFace* face = _overlay.GetFace(triangle.cellId);
  const int end = (start + 1) % 3, apex = (start + 2) % 3;
  for (const int corner : {start, end})
    if (p[apex].DistanceTo(p[corner]) < _mergeDistance) {
      QORPolyOverlayTip* kept = face->GetOrAddTip(vertices[corner]);
      return ReconcileAndTryToMerge(_overlay, kept, face->GetOrAddTip(vertices[apex]));
    }

  int orientation = 0;
  const Bar base = MakeBarKey(face, vertices[start], vertices[end], &orientation);
  if (++nbSplits[base] > MaxSplitsOfBar) return;
  const QORMathVector along = p[end] - p[start];
  const double share = (p[apex] - p[start]) * along / along.SquareNorm();
  if (!(0 < share && share < 1)) ThrowExceptionHR(E_FAIL);
  const double weights[2] = {orientation > 0 ? 1 - share : share, orientation > 0 ? share : 1 - share};
  QORPolyOverlayTip* foot = InsertTipOnBar(_overlay, base, weights);
  ReconcileAndTryToMerge(_overlay, foot, face->GetOrAddTip(vertices[apex]));
}

HRESULT RegularizeOperator::Optimize(const Triangles& triangles) {
  ElementsList edits(_overlay);
  edits.changedTriangles = triangles;
  DelaunayRefiner refiner(_overlay);
  refiner.SetCostFunction([&](const Triangle&, const TriangleAnalysis& analysis) {
    const QORMathPoint* p = analysis.positions;
    const bool isBad = GetTriangleMaxSquaredCosine(p[0], p[1], p[2], _squareThinness) > LeastSquareCosine &&
                       analysis.squareSize > _leastSquareCircumradius;
    const double aspect = DelaunayRefiner::GetAspectCost(analysis);
    return isBad && aspect <= MostSquareAspect ? aspect : -1;
  });
  return CodeOf([&] {
    TryFlip(_overlay, edits.changedTriangles, _mergeDistance, FlipAngle, NbPasses);
    refiner.Run(edits.changedTriangles, NbPasses);
  });
}

}  // namespace Poly::Overlay
