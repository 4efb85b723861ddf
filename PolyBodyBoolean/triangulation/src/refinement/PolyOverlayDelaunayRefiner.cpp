// Delaunay refinement after Chew and Ruppert: the worst triangle gets a vertex at the centre of its
// circumcircle, and the bars around the new vertex are flipped until the circumcircles are empty again. Where
// the centre lies outside of the triangle, its longest side is refined instead, and where it is too close to
// a side, that one: the triangle beyond gets a vertex at its own centre, or else the side one in its middle.
// All this happens on the permanent clusters of a conformal overlay, so that triangles of several operands
// that coincide are refined alike.
//
// A triangle is measured by its squared size over its squared thickness (`GetAspectCost`). Each pass sorts
// the triangles that the last one has changed by their costs, works through them, and collapses bars that
// have become very short. The number of passes is the caller's, since in a mesh that has to keep sharp angles
// the process need not come to an end.

#include "PolyOverlayDelaunayRefiner.h"

#include <algorithm>
#include <limits>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayBarFlips.h"
#include "PolyOverlayCollapseOperator.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTipInsertion.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyTriangleUtil.h"
#include "QORTolerance.h"

namespace PolyOverlay {
namespace {

constexpr double FlipAngle = 1;
constexpr int FlipPasses = 10;
/// Bars that are shorter than this many of the refiner's length are collapsed.
constexpr double ShortBarFactor = 10;
/// The refiner's length in a tolerant overlay. A longer one would fill holes that are wider than the
/// tolerance.
constexpr double ShareOfOverlayingTolerance = 0.01;

}  // namespace

DelaunayRefiner::DelaunayRefiner(QORPolyBodyOverlay& overlay)
    : _overlay(overlay),
      _cost([](const Triangle&, const TriangleAnalysis& analysis) { return GetAspectCost(analysis); }) {
  // Bars whose diagonals are farther apart than this length are not flipped. On a curved face that is most of
  // them when it is too short, and then the splits only breed triangles as thin.
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  const QORTolerance& tolerance =
      options.GetGMTolerance() ? *options.GetGMTolerance() : QORGetDefaultTolerance();
  _length = std::clamp(ShareOfOverlayingTolerance * options.GetOverlayingTolerance(),
                       tolerance.GetLengthEpsilon(), tolerance.GetResolution());
  _areaThreshold = _length * _length * _length * _length;
}

double DelaunayRefiner::GetAspectCost(const TriangleAnalysis& analysis) {
  return analysis.squareThickness == 0 ? std::numeric_limits<double>::max()
                                       : analysis.squareSize / analysis.squareThickness;
}

std::optional<TriangleAnalysis> DelaunayRefiner::AnalyseTriangle(const Triangle& triangle) const {
  TriangleAnalysis analysis;
  const QORMathPoint* p = analysis.positions;
  if (FAILED(GetTriangleVerticesAndPositions(_overlay, triangle, analysis.vertices, analysis.positions)))
    return std::nullopt;
  analysis.squareThickness = QORPolyTriangleUtil::GetTriangleSqThickness(p[0], p[1], p[2], analysis.side);

  const QORMathVector edge[3] = {p[1] - p[0], p[2] - p[1], p[0] - p[2]};
  const double divisor = 2 * (edge[2] ^ edge[1]).SquareNorm();
  double* weights = analysis.weights;
  if (analysis.squareThickness > _length * _length && divisor > _areaThreshold)
    for (int i = 0; i < 3; ++i)
      weights[i] = -(edge[(i + 2) % 3] * edge[i]) * edge[(i + 1) % 3].SquareNorm() / divisor;
  if (std::all_of(weights, weights + 3, [](double weight) { return 0 < weight && weight < 1; })) {
    const QORMathPoint centre = p[0] + edge[0] * weights[1] - edge[2] * weights[2];
    double toSide[3];
    for (int i = 0; i < 3; ++i) toSide[i] = ((centre - p[i]) ^ edge[i]).SquareNorm() / edge[i].SquareNorm();
    analysis.side = static_cast<int>(std::min_element(toSide, toSide + 3) - toSide);
    if (toSide[analysis.side] > _length * _length) {
      analysis.side = TriangleAnalysis::AtCircumcentre;
      analysis.squareSize = centre.SquareDistanceTo(p[0]);
      return analysis;
    }
  }
  for (int i = 0; i < 3; ++i) weights[i] = i == (analysis.side + 2) % 3 ? 0 : 0.5;
  analysis.squareSize = edge[analysis.side].SquareNorm();
  return analysis;
}

void DelaunayRefiner::Refine(const Triangle& triangle) {
  if (const QORPolyOverlayTip* const tip = Split(triangle)) FlipAround(tip);
}

QORPolyOverlayTip* DelaunayRefiner::Split(const Triangle& triangle) {
  const std::optional<TriangleAnalysis> own = AnalyseTriangle(triangle);
  if (!own) Poly::ThrowExceptionHR(E_FAIL);
  if (own->side == TriangleAnalysis::AtCircumcentre)
    return InsertTipInTriangle(_overlay, triangle, own->weights);

  QORPolyOverlayFace* const face = _overlay.GetFace(triangle.cellId);
  const int a = own->vertices[own->side], b = own->vertices[(own->side + 1) % 3];
  if (Triangle neighbour; GetUniqueNeighbRef(face, a, b, triangle.triangle, neighbour))
    if (const std::optional<TriangleAnalysis> other = AnalyseTriangle(neighbour);
        other && other->side == TriangleAnalysis::AtCircumcentre)
      return InsertTipInTriangle(_overlay, neighbour, other->weights);
  constexpr double Middle[2] = {0.5, 0.5};
  return InsertTipOnBar(_overlay, MakeBarKey(face, a, b), Middle);
}

void DelaunayRefiner::FlipAround(const QORPolyOverlayTip* tip) {
  KeySet<Triangle> around;
  IterateThroughRefPermanentTriangles(
      _overlay, Tip(tip),
      [&](const Triangle& triangle, const Tip&, const Tip&) { return around.Insert(triangle); });
  TryFlip(_overlay, around, _length, FlipAngle, FlipPasses);
}

void DelaunayRefiner::Run(const KeySet<Triangle>& triangles, int nbPasses) {
  Poly::Overlay::ElementsList edits(_overlay);
  KeySet<Triangle>&touched = edits.changedTriangles, &waiting = edits.trianglesToProcess;
  touched = triangles;
  for (int pass = 0; pass < nbPasses; ++pass) {
    std::vector<std::pair<double, Triangle>> order;
    waiting.RemoveAll();
    for (const Triangle& member : touched) {
      const Triangle key = GetPermanentRefKey(_overlay, member);
      if (IsTriangleOneSided(_overlay, key) || waiting.Insert(key) != S_OK) continue;
      const std::optional<TriangleAnalysis> analysis = AnalyseTriangle(key);
      const double cost = analysis ? _cost(key, *analysis) : -1;
      if (cost >= 0) order.emplace_back(-cost, key);
    }
    if (order.empty()) break;
    std::sort(order.begin(), order.end());

    // Those that go are no longer waiting, and those that change are looked at again in the next pass.
    touched.RemoveAll();
    for (const auto& entry : order)
      if (waiting.Contains(entry.second) && !touched.Contains(entry.second)) Refine(entry.second);

    KeySet<Bar> bars;
    Poly::ThrowIfFailed(
        CollectTrianglesReferenceBars(_overlay, touched, bars, [](const Bar&) { return true; }));
    CollapseOperator(_overlay, true, ShortBarFactor * ShortBarFactor * _length * _length).Run(bars);
  }
}

}  // namespace PolyOverlay
