#pragma once

#include <span>
#include <vector>

#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayResultAssembly.h"

class QORPolyBodyNaryObserver;
class QORPolyMeshImpl;
class QORPolySurfaceVertexLine;

/// Small services for all who build a body from an overlay.
namespace PolyOverlay {

// ---- filiation ----

/// An overlay cell from which a cell of a result comes.
struct Origin {
  const QORPolyOverlayCell* cell;
  int orientation;  ///< -1 when the result is turned over against it, 0 when that differs from place to place
};

/// Returns the cells as origins with the orientation +1, in the order of their ids.
std::vector<Origin> CollectOperandCellsFromSet(std::span<QORPolyOverlayCell* const> cells);
/// Ends the report of a vertex, edge, face or volume. Origins that the caller's bodies do not have are left
/// out.
void NotifyCellEnd(QORPolyBodyNaryObserver& observer, QORPolyCell* result, std::span<const Origin> origins);

/// Goes from triangle to triangle as long as that leads nearer to the target, or until one holds it up to
/// rounding.
int WalkTowards(const QORIPolyMesh& mesh, int triangle, const QORMathPoint& target);

/// Inserts the indices of all operands.
void CollectOperandIds(const QORPolyBodyOverlay& overlay, QORSetOfInt& indices);
/// Returns a tag that is positive and higher than those of all operands.
int GetNextOperandTag(const QORPolyBodyOverlay& overlay);
/// Gives the two sides of a point as points on cells of the callers' bodies. A side gets no cell when it has
/// no support, or when that lies on a cell that has been edited: the caller's cell lacks its vertices.
HRESULT GetCellPoints(const QORPolyOverlayPoint* point, QORPolyCellPoint cellPoints[2]);

// ---- the parts of a new body ----

/// Returns an empty body with the largest sag of these operands and the given dimensions. It can have volumes
/// when it is a solid and they are asked for, here or by the options.
zul::SharedPtr<QORPolyBody> NewResultBody(const QORPolyBodyOverlay& overlay, const QORSetOfInt& operands,
                                          const bool dimensions[4], bool native, bool keepVolumes);
/// Returns an empty mesh with room for so many elements. Freeze it when it is full, unless it is to stay
/// editable.
zul::SharedPtr<QORPolyMeshImpl> NewResultEditableMesh(int nbVertices, int nbTriangles, bool withNormals,
                                                      bool withTextureCoordinates = false);
/// Returns a line through these vertices of the surface, or null. There is a tangent for each, or none at
/// all.
zul::SharedPtr<QORPolySurfaceVertexLine> NewSurfaceVertexLine(QORIPolySurface* surface,
                                                              std::span<const int> vertices,
                                                              std::span<const QORMathVector> tangents);

// ---- what lies around an element ----

/// Returns false if `isActive` accepts a triangle around the tip or one of its permanent mates. Otherwise it
/// gives the winding number of each operand and the overlay volume at the tip. These are looked up in the
/// overlay's index of triangles; without one they stay as they are.
bool IsNotOnActiveFace(const QORPolyBodyOverlay& overlay, const Tip& tip, FaceTriangleFilter isActive,
                       std::vector<int>& windingNumbers, int& volume);
/// The same for the first end of the bar that lies on no active triangle.
bool IsBarNotOnActiveFace(const QORPolyBodyOverlay& overlay, const Bar& bar, FaceTriangleFilter isActive,
                          std::vector<int>& windingNumbers, int& volume);

/// Fill the set with the result faces around an element and those that coincide with it, and return how many
/// triangles of the result lie there.
int GetResultFacesAroundBar(QORPolyOverlayBar* bar, ResultFaces& faces);
int GetResultFacesAroundTip(QORPolyOverlayTip* tip, ResultFaces& faces);
/// The same for any triangles.
int GetResultFaces(std::span<const OrientedTriangle> triangles, ResultFaces& faces);

/// Returns true for an edge of the caller along which a face meets itself, and whose sides differ in their
/// texture alone. An overlay has joined them and taken the texture away, so that the edge says nothing any
/// more. Where normals differ it is a crease, and where nothing does, somebody wanted it.
bool WasSeamOfTexture(const QORPolyEdge& edge);

/// Inserts the cell of an element, and those of all that its points and segments touch.
void CollectContactCells(const QORPolyOverlayElement* element, OriginCells& cells);

}  // namespace PolyOverlay
