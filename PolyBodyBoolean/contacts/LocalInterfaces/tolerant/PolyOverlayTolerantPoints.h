#pragma once

#include <array>

#include "PolyOverlayRecords.h"

class QORPolyBodyOverlayOptions;

// Points between elements of two operands that come within the tolerance of each other.
//
// Each function fills prototypes, which the caller adds to the overlay. The side of the first operand is side
// 0. Sides have been moved to the borders that they are close to, and those on an edge know their length
// along it. Where the elements are too far apart, there is no point.
namespace PolyOverlay {

/// What the functions below read of the options.
struct MergeSettings {
  explicit MergeSettings(const QORPolyBodyOverlayOptions& options);

  const QORPolyBodyOverlayOptions& options;
  double squareTolerance;
  bool precisePointTriangle;  ///< a point in a triangle keeps its weights instead of being projected again
};

/// Room for the points of one call.
struct TolerantPoints {
  const QORPolyOverlayPoint* begin() const { return points.data(); }
  const QORPolyOverlayPoint* end() const { return points.data() + count; }

  std::array<QORPolyOverlayPoint, 5> points;
  int count = 0;
};

/// The side, 0 or 1, that the elements of a cell take in a contact.
int GetSideIndex(const QORPolyOverlayCell* cell);
/// The length along the edge's curve that is stored in a side on a tip or a bar; else 0.
double GetCurveParameter(const QORPolyCopoint& copoint);

/// Returns true if the point was made. Throws `ExceptionHR` when there is no such triangle.
bool MakeVertexTrianglePoint(const MergeSettings& settings, QORPolyOverlayFace* face, int triangle,
                             QORPolyOverlayVertex* vertex, QORPolyOverlayPoint& point);
/// Returns S_FALSE when no point was made.
HRESULT MakeTipElementPoint(const MergeSettings& settings, QORPolyOverlayTip* tip,
                            QORPolyOverlayElement* element, QORPolyOverlayPoint& point);  // spare
/// The tip gets the given side. Returns true if the point was made.
bool MakeTipTrianglePoint(const MergeSettings& settings, int side, QORPolyOverlayTip* tip,
                          QORPolyOverlayTriangle* triangle, QORPolyOverlayPoint& point);

/// The ends of each bar that are close to the other one; without any, the nearest points of the two.
void MakeBarBarPoints(const MergeSettings& settings, QORPolyOverlayCell* cellA, int a0, int a1,
                      QORPolyOverlayCell* cellB, int b0, int b1, TolerantPoints& found);
/// Where a bar of an edge ends near a triangle, passes its edges or pierces it, in the order of the edge's
/// curve. `distanceFirst` begins with a test of the distance, which pays when most pairs are far apart.
/// Throws `ExceptionHR` for a bar that the edge does not have.
void MakeTriangleBarPoints(const MergeSettings& settings, QORPolyOverlayFace* face, int triangle,
                           QORPolyOverlayEdge* edge, int a, int b, TolerantPoints& found, bool distanceFirst);

/// Takes the point behind the counted ones in, in the order of the curve parameters of the given side, unless
/// an equal one stands at that place.
void InsertPointByParameter(int side, TolerantPoints& found);

}  // namespace PolyOverlay
