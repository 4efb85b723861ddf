#pragma once

#include "QORMathPoint.h"

class QORPolyExactArithmetic;

/// Closest points of two elements, for the case that they are those of the lines and planes through them too.
///
/// Each function answers true when these lie within both elements, their borders included; only then does it
/// write anything. That is decided exactly, and every number written is the double nearest to its exact
/// value: a weight is 0 on a border. Distances are **squared**. An element without length or area, and two
/// elements that are parallel, give false.
namespace Poly::SqDistanceMin::In {

/// `t` runs from 0 at a to 1 at b.
QOR_EXPORT bool PointSegment(const QORPolyExactArithmetic&, const QORMathPoint& p, const QORMathPoint& a,
                             const QORMathPoint& b, double& square, double& t);
/// Also false when the squared distance exceeds `maxSquare`.
QOR_EXPORT bool PointTriangle(const QORPolyExactArithmetic&, const QORMathPoint& p, const QORMathPoint& a,
                              const QORMathPoint& b, const QORMathPoint& c, double& square, double& wa,
                              double& wb, double& wc, double maxSquare);
QOR_EXPORT bool SegmentSegment(const QORPolyExactArithmetic&, const QORMathPoint& a0, const QORMathPoint& b0,
                               const QORMathPoint& a1, const QORMathPoint& b1, double& square, double& t0,
                               double& t1);
/// Where the segment from p to q crosses the triangle.
QOR_EXPORT bool SegmentTriangle(const QORPolyExactArithmetic&, const QORMathPoint& p, const QORMathPoint& q,
                                const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c,
                                double& t, double& wa, double& wb, double& wc);

}  // namespace Poly::SqDistanceMin::In
