#pragma once

#include "PolyBarTriangles.h"

/// Steps that the builders have in common, each one pass over a decorated mesh.
namespace QORPolyBodyBuilderCommun {

/// Cosine of the angle by which a surface turns at an edge at least, 35 degrees.
inline constexpr double CosSharp = 0.819152;

/// For each vertex the first one at the same position, as seen from `center` in single precision. Different
/// normals and texture coordinates only keep vertices apart if asked for.
std::vector<int> FindFirstOfSame(const QORPolyDecoMeshBars& mesh, const QORMathPoint& center,
                                 bool withAttributes = false);
/// From the middle of a model, details stay apart that are far from the origin.
QORMathPoint GetMiddle(const QORPolyDecoMeshBars& mesh);

/// Triangles go over to the first of the same vertices, normals and coordinates included.
void MergeIdenticalVertices(QORPolyDecoMeshBars& mesh);
/// Triangles whose vertices only share their points go over to common vertices, unless the surface has an
/// edge there.
void MergeSmoothVertices(QORPolyDecoMeshBars& mesh);
/// Vertices at the same position get the same point. Everything else here takes points as they are.
void JoinSamePositions(QORPolyDecoMeshBars& mesh);
/// Each vertex goes to the closest point within the tolerance that an earlier one made.
void JoinWithin(QORPolyDecoMeshBars& mesh, double tolerance);

// These tell how many triangles went.
int RemoveCollapsedTriangles(QORPolyDecoMeshBars& mesh);  ///< two corners are one point
int MergeIdenticalTriangles(QORPolyDecoMeshBars& mesh);   ///< the same points in the same turn, in one face

/// Of the bars between the same two points the first one stays.
void RemoveRedundantBars(QORPolyDecoMeshBars& mesh);

/// Of four triangles on a bar, two of which are the back sides of the others: with which one the first goes
/// on. 0 when they lie otherwise.
int FindMateOfFirst(const QORPolyDecoMeshBars& mesh, std::span<const PolyBarTriangles::Side> sides);
/// `act(a, b)` for the triangles on a bar that go on in each other: both, if there are two; the front sides
/// and the back sides of a sheet with two. Elsewhere nobody can tell.
template <class Act>
void ForEachPair(const QORPolyDecoMeshBars& mesh, std::span<const PolyBarTriangles::Side> sides, Act act) {
  if (sides.size() == 2) act(sides[0], sides[1]);
  if (sides.size() != 4) return;
  if (const int mate = FindMateOfFirst(mesh, sides)) {
    act(sides[0], sides[mate]);
    act(sides[mate == 1 ? 2 : 1], sides[mate == 3 ? 2 : 3]);
  }
}

/// Makes a face of each part of a face that hangs together by sides without a bar. Faces are numbered from 1;
/// the result tells the old number of each, at its new one.
std::vector<int> FlagConnectedFaces(QORPolyDecoMeshBars& mesh);

}  // namespace QORPolyBodyBuilderCommun
