#pragma once

#include <vector>

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORResult.h"

class QORIPolyMesh;
class QORPolyCellPoint;

/// Edits the working body of an operand and keeps the overlay's cells and records in step. A pointer that is
/// passed by reference becomes null when its object has gone. S_FALSE means that there was nothing to do. An
/// operation that fails is not undone, but the body stays whole.
class QORPolyOverlayOperandEditor {
 public:
  /// Builds bodies, and so belongs to the stage of results.
  class ExportOperandBodies;

  // ---- cells ----

  /// Deletes a face, an edge, or a vertex with its edges; volumes stay. With `keepContacts` the vertices of
  /// the faces that met there are tied to each other, and to what touched them, by permanent points.
  static HRESULT DeleteCell(QORPolyOverlayCell*& cell, bool keepContacts);
  static HRESULT DeleteEdge(QORPolyOverlayEdge*& edge, bool keepContacts);
  static HRESULT DeleteVertex(QORPolyOverlayVertex*& vertex, bool keepContacts);
  /// Adds a face on an editable copy of a mesh, which lies in the overlay's frame.
  static HRESULT AddFace(QORPolyOverlayOperand* operand, const QORIPolyMesh* mesh, QORPolyOverlayFace*& face);

  // ---- new vertices: they have no triangles, and the caller replaces those around them ----

  /// Puts a vertex at `position` into the edge between its neighbouring vertices a and b, in either order,
  /// and into all its faces. `point` tells where that is on the edge, for the normals. The record of the old
  /// bar stays.
  static HRESULT SplitEdgeBar(QORPolyOverlayEdge* edge, int a, int b, const QORPolyCellPoint& point,
                              const QORMathPoint& position, int& vertex);
  /// Adds a vertex at the position of an implicit tip and makes the tip explicit there. `point` tells where
  /// that is on the face, for the normal.
  static HRESULT AddVertexInFace(QORPolyOverlayFace* face, const QORPolyCellPoint& point,
                                 QORPolyOverlayTip* tip);
  /// Adds a vertex with the position and normal of another. With `connect` its tip gets a point with the tip
  /// of the other and with all tips that touch that one.
  static HRESULT DuplicateFaceVertex(QORPolyOverlayFace* face, int vertex, int& duplicate, bool connect);
  /// Gives a new vertex of a face the normal that the face has at `point`, which lies on
  /// the face or on one of its edges.
  static HRESULT RegisterCellPointVertex(const QORPolyCellPoint& point, QORPolyOverlayFace* face, int vertex);

  // ---- moving and merging ----

  /// Moves a vertex in all cells that have it. Records and the points on them follow.
  static HRESULT SetVertexPosition(QORPolyOverlayCell* cell, int vertex, const QORMathPoint& position);
  /// Merges the second tip into the first, of the same operand, and collapses the bar between them. The
  /// contacts of all that vanishes come back on what remains. S_FALSE when the tips have no face or edge in
  /// common, E_NOTIMPL when the merge would change how the body's cells hang together.
  static HRESULT MergeTip(QORPolyOverlayTip* kept, QORPolyOverlayTip*& removed);

 private:
  /// Ties all these tips to each other.
  static HRESULT ReconnectKeys(QORPolyBodyOverlay& overlay, const std::vector<PolyOverlay::Tip>& keys);
};
