#pragma once

#include "PolyOverlayRecords.h"

// Weights on bars and triangles, the positions and vectors that they give, and distances between elements.

namespace PolyOverlay {

/// The bounds of a clamped weight: the doubles next to 0 and to 1.
inline constexpr double SmallestWeight = 0x1p-1074;
inline constexpr double LargestWeight = 1 - 0x1p-53;

/// Makes both weights lie strictly between 0 and 1 and sum to exactly 1. The larger one is kept where it can
/// be.
void ClampBarParameters(double& p0, double& p1);
/// Makes all weights lie strictly between 0 and 1, and any two of them sum to less than 1.
void ClampTriangleParameters(double& p0, double& p1, double& p2);

/// The weights need not sum to 1. Returns S_FALSE, and writes nothing, unless their sum is positive.
HRESULT InterpolateOnSegment(double w0, double w1, const QORMathPoint& a, const QORMathPoint& b,
                             QORMathPoint& position);
HRESULT InterpolateOnTriangle(double w0, double w1, double w2, const QORMathPoint& a, const QORMathPoint& b,
                              const QORMathPoint& c, QORMathPoint& position);
/// The sum of the element's vertices with the weights as they are; the origin for null.
QORMathPoint WeightedVertexSum(const QORPolyOverlayElement* element, const double weights[3]);

/// The unit normal of the face at the side's place. Returns S_FALSE when the face has no normals there.
HRESULT InterpolateFaceLayerVector(const QORPolyCopoint* copoint, const QORPolyOverlayFace* face,
                                   QORMathVector& normal);
/// The unit tangent of the edge at the side's place. Returns S_FALSE when the edge has no tangents there.
HRESULT InterpolateEdgeLayerVector(const QORPolyCopoint* copoint, const QORPolyOverlayEdge* edge,
                                   QORMathVector& tangent);
/// Stores the length along the edge's curve up to the side as its third weight. A side on a bar that lies at
/// or beyond an end of the bar moves onto that tip. Fails unless the support is a tip or a bar of the edge.
HRESULT SetCopointCurveParameter(QORPolyOverlayEdge* edge, QORPolyCopoint* copoint);

/// Writes the nearest points of two elements and their squared distance. Returns S_FALSE for two triangles.
HRESULT GetElementsSquareDistance(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b,
                                  QORMathPoint& onA, QORMathPoint& onB, double& squareDistance);
/// The distance between the positions of the point's two sides.
double GetCopointDistance(const QORPolyOverlayPoint* point);
/// The squared length of the bar on which the side lies, else of the way between its two ends.
double GetCosegmentSquareLength(const QORPolyCosegment* side);
/// Returns +1 when the side runs as its bar does, -1 when it runs against it, and 0 when it has no length
/// there or lies on no bar.
int CompareCosegmentAlongBar(const QORPolyCosegment* side);  // spare

}  // namespace PolyOverlay
