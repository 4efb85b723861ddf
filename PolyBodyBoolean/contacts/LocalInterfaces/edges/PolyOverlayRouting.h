#pragma once

#include <vector>

#include "PolyOverlayKeys.h"
#include "PolyOverlayRecords.h"

// Finds the way of a straight piece of a curve over the mesh of an operand: the bars that it crosses or the
// tips that it passes. Its ends A and B are sides of points, or of prototypes, on that operand.
namespace PolyOverlay {

class PointChainCollector;

/// Hands the chain from A to B to the collector, and has it committed if that is asked for. S_FALSE, and the
/// collector is empty, when there is no way.
HRESULT LinkCopoints(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector, bool commit);

/// Tries the three ways along bars that follow, in their order. All return S_FALSE when they find none.
HRESULT RouteBetweenCopoints(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector);
HRESULT RouteByPermanentPath(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector);
HRESULT RouteByGreedyWalk(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector);
HRESULT RouteByShortestPath(QORPolyCopoint& a, QORPolyCopoint& b, PointChainCollector& collector);

/// Where the straight way from A to B passes a bar.
struct BarCrossing {
  QORPolyOverlayBar* bar = nullptr;
  QORMathPoint onWay, onBar;
  double squareDistance = 0;
};

/// Of the bars between a triangle at A and one at B, finds that over which the way is shortest.
bool FindCrossingBar(const QORPolyCopoint& a, const QORPolyCopoint& b, BarCrossing& crossing);

enum class Passage { None, CommonSupport, CrossingBar };
/// Writes the crossing only when that is the answer.
Passage FindCommonOrCrossingElement(const QORPolyCopoint& a, const QORPolyCopoint& b, BarCrossing& crossing);

/// Of the same bars, finds the one nearest to the straight way and puts the side of a prototype on it.
QORPolyOverlayBar* FindNearestSharedSide(const QORPolyCopoint& a, const QORPolyCopoint& b,
                                         QORPolyCopoint& between);

Tip FindNearestVertexKey(const QORPolyOverlayElement* element, const QORMathPoint& position);
/// The triangles of the element's operand that hold it. They get their records.
std::vector<QORPolyOverlayTriangle*> CollectElementTriangles(QORPolyOverlayElement* element);
/// Returns the nearest of these, and writes its nearest point; null when there is none.
QORPolyOverlayTriangle* FindNearestTriangleAround(const QORMathPoint& position,
                                                  QORPolyOverlayElement* element, QORMathPoint& nearest);

}  // namespace PolyOverlay
