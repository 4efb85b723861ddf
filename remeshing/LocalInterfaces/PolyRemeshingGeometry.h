#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "QORIPolyMesh.h"
#include "QORMathPoint2D.h"

/// The small geometry that all remeshing operators share.
namespace Poly::Remeshing {

using Corners = std::array<QORMathPoint, 3>;
using Weights = std::array<double, 3>;
/// Three vertices of a mesh, or three places in a ring.
using Triple = std::array<int, 3>;

/// Levels of subdivision above this one are refused: a single triangle would become 67 million.
inline constexpr int MaxLevel = 12;

/// By which share of the length of its bars a remeshed edge may leave the line that it had.
inline constexpr double LargestCut = 0.01;

/// Returns S_OK when so many triangles can be split in four `level` times, E_INVALIDARG for a level above
/// `MaxLevel`, and E_OUTOFMEMORY when the result would take gigabytes.
HRESULT CheckGrowth(long long nbTriangles, int level);

/// These expect a vertex or triangle that exists.
QORMathPoint PositionOf(const QORIPolyMesh& mesh, int vertex);
Triple VerticesOf(const QORIPolyMesh& mesh, int triangle);
Corners CornersOf(const QORIPolyMesh& mesh, const Triple& vertices);
Corners CornersOf(const QORIPolyMesh& mesh, int triangle);

/// Its length is twice the area.
inline QORMathVector NormalOf(const Corners& c) { return (c[1] - c[0]) ^ (c[2] - c[0]); }
/// Returns the length of the longest side of a triangle.
double LongestSide(const Corners& corners);
/// Returns 1 for an equilateral triangle and 0 for one without area.
double ShapeQuality(const Corners& corners);
/// Whether the angle between two vectors exceeds the one of that cosine, which is not negative. The zero
/// vector turns from nothing.
bool TurnsFrom(const QORMathVector& a, const QORMathVector& b, double cosine);

/// Gives a corner exactly when it has all the weight.
QORMathPoint Combine(const Corners& corners, const Weights& weights);
/// Returns the weights of the point's foot on the plane of the triangle; they are negative beyond its sides.
/// There are none for a triangle without area.
std::optional<Weights> WeightsOfFoot(const QORMathPoint& point, const Corners& corners);
/// The foot of a point on the line through two others; the first of them when they coincide.
QORMathPoint FootOnLine(const QORMathPoint& point, const QORMathPoint& start, const QORMathPoint& end);

/// The distance along a polyline to each of its points.
std::vector<double> GetArcLengths(std::span<const QORMathPoint> points);

/// Whether these are two meshes with the same vertex numbers and triangles that can both be edited by
/// themselves: neither is frozen, and no edge or vertex of a body lies on them.
bool AreEditableTwins(const QORIPolyMesh* first, const QORIPolyMesh* second);
/// Whether an edge or a vertex of a body lies on the mesh.
bool CarriesCells(const QORIPolyMesh& mesh);

/// Computes the vertex normals of an editable mesh, which gets a layer for them if it has none.
void RenewNormals(QORIPolyMesh& mesh);

}  // namespace Poly::Remeshing
