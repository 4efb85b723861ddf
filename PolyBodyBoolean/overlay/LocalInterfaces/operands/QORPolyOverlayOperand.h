#pragma once

#include <optional>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyBodyOperandInfo.h"

/// One body in an overlay, with the overlay cells that mirror its cells.
///
/// The caller's body is never touched. The operand works on a copy, the *working body*, which is placed in
/// the overlay's frame, lies on the grid if there is one, and shares frozen meshes with the caller until they
/// are edited. A mirroring placement has turned its triangles, so that a solid is still one. Seams are
/// welded, so that a face has each point of its border once. Cells have the same tags in both bodies, and
/// every cell of the working body has its overlay cell from `InitCells` on.
class QORPolyOverlayOperand {
 public:
  /// The kinds of cells that bound no higher cell.
  enum Dimension : unsigned { FreeVertices = 0x1, FreeEdges = 0x2, FreeFaces = 0x4, Solids = 0x8 };
  enum Flag : unsigned {
    Modified = 0x1,         ///< one of its cells is
    HasEditableBody = 0x2,  ///< the working body has been handed out for edits of its cells
    InFlood = 0x4,          ///< a `PolyOverlay::FloodScope` is open
    InContact = 0x20,
    InsideOut = 0x40  ///< some shells of the solid turn the wrong way round; their jumps make up for that
  };

  QORPolyOverlayOperand(const QORPolyBodyOperandInfo& info, int index, QORPolyBodyOverlay* overlay);
  /// For a body that was made for the overlay: it is edited itself.
  QORPolyOverlayOperand(QORPolyBody* ownBody, int tag, int index, QORPolyBodyOverlay* overlay);
  QORPolyOverlayOperand(const QORPolyOverlayOperand&) = delete;
  QORPolyOverlayOperand& operator=(const QORPolyOverlayOperand&) = delete;

  /// Returns the `Dimension` bits of a body.
  static unsigned ComputeDimensions(const QORPolyBody& body);

  /// Returns false if no working body could be made: the body is null or unreadable, or a point is not
  /// finite.
  bool IsUsable() const { return static_cast<bool>(editable); }
  /// The first call creates the cells: volumes, faces, vertices, edges. Later calls tell the faces how many
  /// operands the overlay has by now.
  HRESULT InitCells();

  const QORMathTransformation* GetTransformation() const { return placement ? &*placement : nullptr; }
  /// Says that the operand has free cells of dimension 1 or 2, or solids (3).
  void AddDimension(int dimension);

  // ---- from a cell of the working body, or of the caller's, to its overlay cell; null when it has none ----

  QORPolyOverlayCell* FindCell(const QORPolyCell* cell) const {
    if (!cell || cell->GetTag() >= _cellsByTag.size()) return nullptr;
    const QORPolyBody* const owner = cell->GetBody();
    return owner == editable.get() || owner == body.get() ? _cellsByTag[cell->GetTag()] : nullptr;
  }
  QORPolyOverlayFace* FindFace(const QORPolyFace* face) const;
  QORPolyOverlayEdge* FindEdge(const QORPolyEdge* edge) const;
  QORPolyOverlayVertex* FindVertex(const QORPolyVertex* vertex) const;

  // ---- for cells that an edit has added to the working body ----

  QORPolyOverlayCell* GetOrCreateCell(QORPolyCell* cell);
  QORPolyOverlayVertex* GetOrAddVertexCell(QORPolyVertex* vertex);
  /// Without an origin, that is the caller's cell with the same tag, if there is one.
  QORPolyOverlayFace* AddFaceCell(QORPolyFace* face);
  QORPolyOverlayEdge* AddEdgeCell(QORPolyEdge* edge, QORPolyEdge* origin = nullptr);
  QORPolyOverlayVertex* AddVertexCell(QORPolyVertex* vertex, QORPolyVertex* origin = nullptr);
  /// Removes the overlay cell with its records and makes the pointer null; the body keeps its cell. S_FALSE
  /// for null.
  HRESULT RemoveCell(QORPolyOverlayCell*& cell);

  /// Makes all cells editable and returns the working body, or null after a failure.
  QORPolyBody* BuildPolyBody();
  /// Moves a vertex of a cell in all faces and edges that have it, and brings the records and tables around
  /// it up to date.
  HRESULT PropagateReactToSetVertexPosition(QORPolyOverlayCell& cell, int vertex,
                                            const QORMathPoint& position);
  /// Returns true while that is going on, so that those who listen to meshes and curves do not start it
  /// again.
  bool IsMovingVertex() const { return _isMovingVertex; }
  /// The nearest point of the overlay's grid; without a grid the point itself.
  QORMathPoint Snap(QORMathPoint position) const;
  /// The caller's numbers of the vertices of a face that was numbered anew in the working body, else null.
  const std::vector<int>* GetFormerVertices(const QORPolyFace& face) const {
    return _formerVertices.Find(static_cast<int>(face.GetTag()));
  }

  QORPolyBodyOverlay* const overlay;
  zul::SharedPtr<QORPolyBody> body;                ///< the caller's
  zul::SharedPtr<QORPolyBody> editable;            ///< the working body
  std::optional<QORMathTransformation> placement;  ///< from the caller's body into the overlay's frame
  int tag;                                         ///< the caller's number for the operand
  int index;                                       ///< the place among the overlay's operands, from 0
  int orientation = 1;                             ///< -1 when the placement mirrors
  unsigned dimensions = 0;                         ///< `Dimension` bits
  unsigned flags = 0;                              ///< `Flag` bits

  // The cells in the order of their ids. The overlay owns them.
  std::vector<QORPolyOverlayVolume*> volumes;
  std::vector<QORPolyOverlayFace*> faces;
  std::vector<QORPolyOverlayEdge*> edges;
  std::vector<QORPolyOverlayVertex*> vertices;

 private:
  void Init();
  HRESULT CreateAllCells();
  QORPolyOverlayVolume* AddVolumeCell(QORPolyVolume* volume);
  template <class Cell>
  Cell* FindOrigin(const Cell* cell) const;
  template <class Cell>
  Cell* Register(Cell* cell, std::vector<Cell*>& list);

  std::vector<QORPolyOverlayCell*> _cellsByTag;
  Poly::Map<int, std::vector<int>> _formerVertices;  ///< by the tag of the face
  QORSetOfInt _weldedFaces;                          ///< the tags of those that had a seam
  bool _hasCells = false;
  bool _isMovingVertex = false;
};

namespace PolyOverlay {

QORPolyOverlayEdge* GetOrCreateEdgeCell(QORPolyOverlayOperand* operand, QORPolyEdge* edge);
QORPolyOverlayFace* GetOrCreateFaceCell(QORPolyOverlayOperand* operand, QORPolyFace* face);  // spare

}  // namespace PolyOverlay
