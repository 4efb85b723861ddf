#pragma once

#include <array>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "QORPolyIndexLinkedList.h"
#include "QORPolyPointMeshDistance.h"
#include "QORPolyPointMeshDistanceAccelerator.h"

// Closed curves along which two sheets of an overlay face each other, and the triangles beside them.
namespace PolyOverlay {

/// A tip on the first sheet and the one that faces it on the second.
using GapNode = std::array<Tip, 2>;
/// The last node is followed by the first. On each sheet, the tips of neighbours are the same or share a bar.
using GapCurve = std::vector<GapNode>;
using Region = std::set<Triangle>;
/// Bars by their two tips, the smaller first.
using Barrier = std::set<std::pair<Tip, Tip>>;
/// By sheet, then the triangles that run forwards along the curve and those that run backwards.
using SideRegions = std::array<std::array<Region, 2>, 2>;

/// From a curve whose nodes lie on points between tips.
GapCurve MakeGapCurve(const QORPolyIndexLinkedList& curve);

inline const GapNode& GetSuccessor(const GapCurve& curve, std::size_t node) {
  return curve[(node + 1) % curve.size()];
}

std::vector<Triangle> GetTrianglesOnBar(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b);
/// The first triangle whose corners run from a to b.
std::optional<Triangle> GetTriangleOnBar(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b);

/// Returns true if the sheet of the triangle ends at one of its bars.
bool HasFreeBar(const QORPolyBodyOverlay& overlay, const Triangle& triangle);

/// The length of the longer of the two bars that leave the node.
double segmentLength(const QORPolyBodyOverlay& overlay, const GapCurve& curve, std::size_t node);
double meanSegmentLength(const QORPolyBodyOverlay& overlay, const GapCurve& curve);
/// The tips at which bars have been split, by the ends of the bar, the smaller first.
using SplitBars = std::map<std::pair<Tip, Tip>, Tip>;
/// Returns true if one of the bars that leave the node has been split, which another curve along it may do.
bool isSegmentSplit(const SplitBars& splits, const GapCurve& curve, std::size_t node);
/// Splits the two bars that leave the node in the middle, and puts the new node behind it.
HRESULT splitSegment(QORPolyBodyOverlay& overlay, GapCurve& curve, std::size_t node, SplitBars& splits);
/// Cuts a curve at the nodes that it passes twice, and appends the loops, each of them reversed.
void splitIntoSimpleLoops(const GapCurve& curve, std::vector<GapCurve>& loops);

Barrier collectCurveBars(const QORPolyBodyOverlay& overlay, const GapCurve& curve);
SideRegions collectSideTriangles(const QORPolyBodyOverlay& overlay, const GapCurve& curve);
/// Adds neighbours, the nearest first and none across the barrier, until the region has so many triangles.
void growRegion(const QORPolyBodyOverlay& overlay, Region& region, const Barrier& barrier, std::size_t count);
/// The barrier has to hold the bars of the curve. E_FAIL for a curve with fewer than six.
HRESULT buildSideRegions(const QORPolyBodyOverlay& overlay, const GapCurve& curve, const Barrier& barrier,
                         SideRegions& regions, std::size_t count);

/// Returns true if all bars between the region and the rest of its sheets belong to the barrier.
bool isEnclosed(const QORPolyBodyOverlay& overlay, const Region& region, const Barrier& barrier);

double triangleSetArea(const QORPolyBodyOverlay& overlay, const Region& region);
/// How far the middle of a triangle of one region lies from the other region at most, but no more than the
/// radius.
double triangleSetHausdorffDistance(const QORPolyBodyOverlay& overlay, const Region& a, const Region& b,
                                    double radius);
inline bool containsFirstElement(const Region& a, const Region& b) {
  return !a.empty() && b.contains(*a.begin());
}
bool haveCommonElement(const Region& a, const Region& b);

/// Finds the nearest points on the triangles of a region, as they were when it was made.
class MeshDistanceQuery {
 public:
  MeshDistanceQuery(const QORPolyBodyOverlay& overlay, const Region& region, double fillTolerance);
  /// Nothing for an empty region. `triangle` gets the place of its triangle in the region, counted from 1.
  std::optional<QORMathPoint> ClosestPoint(const QORMathPoint& point, int* triangle = nullptr) const;

 private:
  QORPolyPointMeshDistance _distance;
  std::unique_ptr<QORPolyPointMeshDistanceAccelerator> _accelerator;
};

}  // namespace PolyOverlay
