#pragma once

#include "QORPolyDecoMeshBars.h"

/// Steps that the builders have in common, each one pass over a decorated mesh.
namespace QORPolyBodyBuilderCommun {

/// Cosine of the angle by which a surface turns at an edge at least, 35 degrees.
inline constexpr double CosSharp = 0.819152;

/// For each vertex the first one at the same position, as seen from `center` in single precision. Other than
/// equal normals and texture coordinates are only told apart if asked for.
std::vector<int> FindFirstOfSame(const QORPolyDecoMeshBars& mesh, const QORMathPoint& center,
                                 bool withAttributes = false);
/// From the middle of a model, details stay apart that are far from the origin.
QORMathPoint GetMiddle(const QORPolyDecoMeshBars& mesh);

/// Triangles and bars go over to the first of the same vertices, normals and coordinates included.
void MergeIdenticalVertices(QORPolyDecoMeshBars& mesh);
/// Triangles whose vertices only share their points go over to common vertices, unless the surface has an
/// edge there.
void MergeSmoothVertices(QORPolyDecoMeshBars& mesh);
/// Vertices at the same position get the same point.
void JoinSamePositions(QORPolyDecoMeshBars& mesh);
/// Each vertex goes to the closest point within the tolerance that an earlier one made.
void JoinWithin(QORPolyDecoMeshBars& mesh, double tolerance);

// These tell how many triangles went.
int RemoveCollapsedTriangles(QORPolyDecoMeshBars& mesh);  ///< two corners are one point
int MergeIdenticalTriangles(QORPolyDecoMeshBars& mesh);   ///< the same points in the same turn, in one face

/// Of the bars between the same two points the first one stays.
void RemoveRedundantBars(QORPolyDecoMeshBars& mesh);

/// Makes a face of each part of a face that hangs together by sides without a bar. Faces are numbered from 1;
/// the result tells the old number of each, at its new one.
std::vector<int> FlagConnectedFaces(QORPolyDecoMeshBars& mesh);

}  // namespace QORPolyBodyBuilderCommun
