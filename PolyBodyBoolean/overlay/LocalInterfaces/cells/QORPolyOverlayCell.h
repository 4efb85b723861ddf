#pragma once

#include "PolyOverlayForward.h"
#include "QORMathPoint.h"
#include "QORResult.h"

class QORPolyCell;

/// The overlay's image of one volume, face, edge or vertex of an operand. It numbers the tips and bars that
/// lie on it and finds their records.
///
/// Each cell has vertex numbers of its own: a face those of its mesh, an edge those of its curve, and the
/// only vertex of a vertex cell is 0. A record belongs to the lowest cell that carries it, and the higher
/// cells around that one find it under their own numbers too.
class QORPolyOverlayCell {
 public:
  enum Flag : unsigned {
    Editable = 0x1,         ///< the geometry may be edited, and the overlay follows the edits
    Modified = 0x2,         ///< the geometry is no longer that of the placed operand
    HasEditableBody = 0x4,  ///< the operand's working body has been handed out for edits of its cells
    Touched = 0x80000       ///< a contact lies on the cell or on its border, or did so
  };

  QORPolyOverlayCell(QORPolyOverlayOperand* operand, QORPolyCell* cell, QORPolyCell* origin, unsigned id);
  QORPolyOverlayCell(const QORPolyOverlayCell&) = delete;
  QORPolyOverlayCell& operator=(const QORPolyOverlayCell&) = delete;
  /// Leaves the records alone: `DetachAll` removes them.
  virtual ~QORPolyOverlayCell() = default;

  QORPolyBodyOverlay& GetOverlay() const;
  int GetDimension() const { return _dimension; }

  // ---- numbers ----

  /// The number here of a vertex of another cell of the same operand, or 0 when it does not lie on this one.
  /// A face knows the vertices of its border cells, an edge also those of its faces.
  virtual int GetVertexIndex(const QORPolyOverlayCell* other, int vertex) const;
  /// The same for an explicit tip.
  int GetVertexIndexOfElement(const QORPolyOverlayElement* tip) const;
  /// The same for the two ends of a bar. An edge that is a loop has its vertex twice, and takes the number
  /// beside the other end.
  virtual void GetVertexIndicesOfEnds(const QORPolyOverlayElement* first, const QORPolyOverlayElement* second,
                                      int& a, int& b) const;
  /// The number of the bar between two vertices, in either order, or 0 when it has not got one. Bars are
  /// numbered on demand, and nobody checks that the two vertices are neighbours.
  virtual int GetBarIndex(int a, int b) const;
  virtual int GetOrAddBarIndex(int a, int b);
  /// A face gives the smaller vertex first, an edge the one that comes first along its curve.
  virtual HRESULT GetBarVertices(int bar, int& a, int& b) const;
  virtual HRESULT GetVertexPosition(int vertex, QORMathPoint& position) const;

  /// The lowest cell that carries a vertex or a bar of this one. The numbers become those of that cell.
  virtual QORPolyOverlayCell* GetOwnerOfVertex(int& vertex) const;
  virtual QORPolyOverlayCell* GetOwnerOfBar(int& a, int& b) const;

  // ---- records; null when there is none or none can be made ----

  virtual QORPolyOverlayTip* GetTip(int vertex) const;
  virtual QORPolyOverlayBar* GetBar(int bar) const;
  virtual QORPolyOverlayTip* GetOrAddTip(int vertex);
  virtual QORPolyOverlayBar* GetOrAddBar(int bar);
  QORPolyOverlayBar* GetBar(int a, int b) const { return GetBar(GetBarIndex(a, b)); }
  QORPolyOverlayBar* GetOrAddBar(int a, int b) { return GetOrAddBar(GetOrAddBarIndex(a, b)); }

  /// The overlay calls these when it adds and removes a record. Any answer but S_OK is a refusal.
  virtual HRESULT AttachTip(QORPolyOverlayTip* tip);
  virtual HRESULT DetachTip(QORPolyOverlayTip* tip);
  virtual HRESULT AttachBar(QORPolyOverlayBar* bar);
  virtual HRESULT DetachBar(QORPolyOverlayBar* bar);
  /// Removes the cell's own explicit records from the overlay, with their contacts.
  virtual HRESULT DetachAll();

  // ---- the cell itself, or null when it is of another kind ----

  QORPolyOverlayVolume* AsVolume();
  QORPolyOverlayFace* AsFace();
  QORPolyOverlayEdge* AsEdge();
  QORPolyOverlayVertex* AsVertex();
  const QORPolyOverlayVolume* AsVolume() const { return const_cast<QORPolyOverlayCell*>(this)->AsVolume(); }
  const QORPolyOverlayFace* AsFace() const { return const_cast<QORPolyOverlayCell*>(this)->AsFace(); }
  const QORPolyOverlayEdge* AsEdge() const { return const_cast<QORPolyOverlayCell*>(this)->AsEdge(); }
  const QORPolyOverlayVertex* AsVertex() const { return const_cast<QORPolyOverlayCell*>(this)->AsVertex(); }

  // ---- state ----

  /// Says that a contact lies here. Edges and vertices pass it on to the cells around them.
  virtual void MarkTouched() { flags |= Touched; }
  virtual bool IsUntouched() const { return !(flags & Touched); }
  /// Marks the cell and its operand.
  void SetModified();
  bool IsModified() const { return flags & Modified; }
  bool IsEditable() const { return flags & Editable; }

  QORPolyOverlayOperand* const operand;
  QORPolyCell* const cell;    ///< in the operand's working body
  QORPolyCell* const origin;  ///< in the caller's body; may be null for a cell that an edit has made
  const unsigned id;          ///< the place in the overlay's list of cells, from 1
  unsigned flags;             ///< `Flag`, and further bits of each kind of cell

 private:
  const int _dimension;
};
