#pragma once

#include <vector>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"

namespace PolyOverlay {

// Questions about cells. A vertex on the border of a face also lies on an edge or on a body vertex, and has a
// number in each. The lowest of these cells *owns* it; a vertex cell numbers its only vertex 0. Likewise an
// edge owns the bars along it. Keys and records always name the owner.

/// Returns the body cell that owns a vertex of a cell, and writes the vertex's number there.
QORPolyCell* GetBodyCellOfVertex(const QORPolyOverlayCell* cell, int vertex, int& number);  // spare
/// Returns the overlay cell that owns a vertex of a cell, and renumbers the vertex for it.
QORPolyOverlayCell* GetOverlayCellOfVertex(const QORPolyOverlayCell* cell, int& vertex);

/// Returns the edge that carries the bar (a, b) of a face and writes the two numbers on it; null and nothing
/// written when the bar lies inside the face.
QORPolyOverlayEdge* FindEdgeOfBar(const QORPolyOverlayFace* face, int a, int b, int& edgeA, int& edgeB);
/// Returns the body cell that owns the bar (a, b) of a cell, and writes the two numbers there.
QORPolyCell* GetBodyCellOfBar(const QORPolyOverlayCell* cell, int a, int b, int& ownerA,
                              int& ownerB);  // spare
/// Returns the overlay cell that owns the bar (a, b) of a cell, and renumbers both vertices for it.
QORPolyOverlayCell* GetOverlayCellOfBar(const QORPolyOverlayCell* cell, int& a, int& b);
Bar GetBarKeyOfCell(const QORPolyOverlayCell* cell, int a, int b);

/// Returns true if a bar joins two vertices of a face or an edge.
bool AreAdjacentVertices(const QORPolyOverlayCell* cell, int a, int b);
/// Returns true if b follows or precedes a on the edge.
bool IsNextVertexOnEdge(const QORPolyOverlayEdge* edge, int a, int b);
/// Turns the corners so that they begin with the vertex, and returns where it stood before. A vertex that is
/// no corner counts as the last one.
int RotateTriangleToVertex(int vertex, int corners[3]);

/// Returns the face itself, or the first face around an edge or a vertex; null when there is none.
QORPolyOverlayFace* GetIncidentFaceCell(QORPolyOverlayCell* cell);
/// Inserts the face itself, or all faces around an edge or a vertex.
void CollectIncidentFaceCells(QORPolyOverlayCell* cell, KeySet<QORPolyOverlayFace*>& faces);
/// Appends the faces that are incident to both cells, in the order of the first one's.
void CollectCommonFaceCells(QORPolyOverlayCell* a, QORPolyOverlayCell* b,
                            std::vector<QORPolyOverlayFace*>& faces);
/// Returns true if a is b or lies on the border of b.
bool IsSubCellOf(const QORPolyOverlayCell* a, const QORPolyOverlayCell* b);
/// Returns the number of edges that end at both vertices.
int CountCommonEdgeCells(const QORPolyOverlayVertex* a, const QORPolyOverlayVertex* b);

/// Returns the largest sag of the cells with these ids, -1 when none has one.
double GetMaxSagOfCells(const QORPolyBodyOverlay& overlay, const KeySet<unsigned>& cellIds);  // spare
/// Returns 3 if an operand has volumes, else 2 if one has free faces, 1 for free edges, and 0 otherwise.
int GetMaxOperandDimension(const QORPolyBodyOverlay& overlay);
bool HasOperandWithVolumeList(const QORPolyBodyOverlay& overlay);
/// Returns the number of faces that a propagation has reached.
int CountProcessedFaces(const QORPolyBodyOverlay& overlay);
int CountProcessedFaces(const QORPolyOverlayOperand* operand);
int CountFaceTriangles(const QORPolyBodyOverlay& overlay);
int CountFaceTriangles(const QORPolyOverlayFace* face);

}  // namespace PolyOverlay
