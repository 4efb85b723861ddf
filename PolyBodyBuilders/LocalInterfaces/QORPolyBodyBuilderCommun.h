#pragma once

#include "QORPolyDecoMeshBars.h"

/// Steps that the builders have in common, each one pass over a decorated mesh.
namespace QORPolyBodyBuilderCommun {

/// What has to be equal for two vertices to be one, each number in single precision. Positions count from the
/// middle of the model, so that details far from the origin stay apart.
enum Sameness { Position, PositionAndAttributes };
/// For each vertex the first one that is the same.
std::vector<int> FindFirstOfSame(const QORPolyDecoMeshBars& mesh, Sameness sameness);

/// Triangles and bars go over to the first of the same vertices, normals and coordinates included.
void MergeIdenticalVertices(QORPolyDecoMeshBars& mesh);
/// Vertices at the same position get the same point.
void JoinSamePositions(QORPolyDecoMeshBars& mesh);

// These tell how many triangles went.
int RemoveCollapsedTriangles(QORPolyDecoMeshBars& mesh);  ///< two corners are one point
int MergeIdenticalTriangles(QORPolyDecoMeshBars& mesh);   ///< the same points in the same turn

/// Makes a face of each part of a face that hangs together by sides without a bar. Faces are numbered from 1;
/// the result tells the old number of each, at its new one.
std::vector<int> FlagConnectedFaces(QORPolyDecoMeshBars& mesh);

}  // namespace QORPolyBodyBuilderCommun
