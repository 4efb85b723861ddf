#pragma once

#include "PolyOverlayRecords.h"

// The corners, edges and measures of triangle records. Edge i runs from corner i to corner i+1. "Find"
// returns null for what has no record; "GetOrCreate" makes the record.

namespace PolyOverlay {

QORPolyOverlayTip* FindTriangleTip(const QORPolyOverlayTriangle* triangle, int corner);
QORPolyOverlayTip* GetOrCreateTriangleTip(const QORPolyOverlayTriangle* triangle, int corner);
void FindTriangleTips(const QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* tips[3]);
void GetOrCreateTriangleTips(const QORPolyOverlayTriangle* triangle, QORPolyOverlayTip* tips[3]);
/// Writes the two corners that follow `tip`, in the triangle's order; corners 0 and 1 when `tip` is none.
HRESULT GetOtherTriangleTips(const QORPolyOverlayTriangle* triangle, const QORPolyOverlayTip* tip,
                             QORPolyOverlayTip*& a, QORPolyOverlayTip*& b);  // spare

QORPolyOverlayBar* FindTriangleBar(const QORPolyOverlayTriangle* triangle, int edge);
QORPolyOverlayBar* GetOrCreateTriangleBar(const QORPolyOverlayTriangle* triangle, int edge);
/// `orientation` becomes +1 when the bar runs as the edge does, -1 when it runs against it, 0 without a bar.
QORPolyOverlayBar* FindTriangleBarAndOrientation(const QORPolyOverlayTriangle* triangle, int edge,
                                                 int& orientation);
/// Finds the bar opposite to a corner. `u` and `w`, the weights of the two following corners, become those of
/// the bar's first and second end, and sum to 1.
QORPolyOverlayBar* GetOppositeBarAndParameters(const QORPolyOverlayTriangle* triangle, int corner, double& u,
                                               double& w);  // spare

/// Returns the bar that the two triangles share, which is created when it has no record; null when they share
/// none.
QORPolyOverlayBar* FindCommonBar(const QORPolyOverlayTriangle* a, const QORPolyOverlayTriangle* b);
/// Returns the cell that owns the edge that two triangles share, and writes its ends as numbered there.
QORPolyOverlayCell* FindCommonBarVertices(const QORPolyOverlayFace* faceA, int triangleA,
                                          const QORPolyOverlayFace* faceB, int triangleB, int& first,
                                          int& second);

/// Returns the axis along which the normal is longest (1 x, 2 y, 3 z), with the exact sign of the normal
/// along it; 0 only for three points on one line.
int GetMainTriangleDirection(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c);
/// The same, cached in the record.
inline int GetMainTriangleDirection(QORPolyOverlayTriangle* triangle) { return triangle->GetDirection(); }
HRESULT ComputeFaceTriangleNormal(const QORPolyOverlayFace* face, int triangle, QORMathVector& normal);

/// 0 when there is no such triangle.
double GetTriangleArea(const QORPolyBodyOverlay& overlay, const Triangle& triangle);
double GetTriangleArea(const QORPolyOverlayFace* face, int triangle);
double GetTriangleArea(const QORPolyOverlayTriangle* triangle);
double GetPointTriangleSquareDistance(const QORMathPoint& point, const QORPolyOverlayTriangle* triangle,
                                      QORMathPoint& closest);
double GetTrianglesSquareDistance(const QORPolyOverlayTriangle* a, const QORPolyOverlayTriangle* b);  // spare
/// Returns the squared cosine of the smallest angle: 0.25 for an equilateral triangle, near 1 for a needle,
/// and 1 when the squared length of an edge is below `threshold`.
double GetTriangleMaxSquaredCosine(const QORMathPoint& p0, const QORMathPoint& p1, const QORMathPoint& p2,
                                   double threshold);
/// The first three points are one triangle, the last three the other.
bool AreTrianglesWithinDistance(const QORMathPoint points[6], double distance);

/// Returns the number of corners that the triangle will have once it is cut: its own three, and the explicit
/// links on it and on its bars.
int CountTriangleExplicitContacts(const QORPolyOverlayTriangle* triangle);
/// For an overlay of two operands: writes, by operand, the triangle's face and the face across its first
/// patch, or null.
HRESULT GetOperandFacePair(QORPolyOverlayFace* face, int triangle, QORPolyOverlayFace* faces[2]);
/// Sets or clears the flag Opposite of a patch whose border is the three edges of both its triangles.
HRESULT ComputePatchOrientation(QORPolyOverlayPatch* patch);

}  // namespace PolyOverlay
