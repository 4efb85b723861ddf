#pragma once

#include <array>
#include <cstdint>

#include "QORMathPoint.h"

/// The error quadric of one triangle, in the blocks that QORPolyQMSolver reads.
namespace Poly {

/// Orders the corners so that sums do not depend on how a triangle is written: first the corner opposite to
/// the longest side, then the far end of the longer side there. Entry i of `keys` belongs to the side from
/// corner i to the next, and decides between sides of equal length. Returns whether the triangle has an area.
bool OrderTriangleVertices(const QORMathPoint corners[3], const std::uint64_t keys[3], int order[3]);

/// Adds the squared distance to the plane of a triangle that has an area, without any weight, to a position
/// block of 10 numbers.
void ComputeTriangleQuadric(const QORMathPoint corners[3], double* position);

/// The same for the triangle in six dimensions whose corners have three values each, such as their normals:
/// adds the terms in which the values stand to a data block and a cross block, of 9 numbers each.
void ComputeTriangleQuadric(const QORMathPoint corners[3], const QORMathVector values[3], double* data,
                            double* cross);

/// A corner with up to five coordinates, followed by up to three values.
using QuadricCorner = std::array<double, 8>;

/// The general form of both, for n coordinates. The second takes the m values behind them.
void ComputeTriangleQuadric(const QuadricCorner corners[3], int n, double* position);
void ComputeTriangleQuadric(const QuadricCorner corners[3], int n, int m, double* data, double* cross);

}  // namespace Poly
