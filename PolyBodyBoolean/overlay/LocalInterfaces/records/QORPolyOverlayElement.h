#pragma once

#include "PolyOverlayContactLinkIterator.h"
#include "PolyOverlayForward.h"

/// What tips, bars and triangles have in common: a cell, and the sides of the contacts that lie on them.
/// A copy has the cell, flags and numbers of its source, but no id and empty lists.
class QORPolyOverlayElement {
 public:
  enum Flag : unsigned {
    Live = 0x1,  ///< built on a cell and not released
    TipKind = 0x2,
    BarKind = 0x4,
    TriangleKind = 0x8,
    KindMask = 0xE,
    Implicit = 0x10,               ///< the overlay knows it, the cell's mesh or curve does not have it yet
    HasPatches = 0x100,            ///< `patches` is not null
    InsertionOrder = 0x200,        ///< new sides go to the end of their list
    PermanentGroupOrder = 0x400,   ///< the sides of permanent contacts stand together behind `mark`
    MadeByTransfer = 0x800,        ///< made while the cuts of one triangle were carried across a patch
    LookAmongNeighbors = 0x1000,   ///< the search for crossings has to look at the neighbouring triangles too
    MainDirectionMask = 0x1F8000,  ///< cache of a bar's or triangle's main direction
    SecondaryDirectionMask = 0x7E00000,  ///< cache of a bar's secondary direction
  };

  QORPolyOverlayCell* cell = nullptr;    ///< the lowest cell that carries the vertex, bar or triangle
  QORPolyCopoint* points = nullptr;      ///< first side of a point; on a bar they ascend from its first end
  QORPolyCosegment* segments = nullptr;  ///< first side of a segment
  QORPolyCopatch* patches = nullptr;     ///< first side of a patch
  /// The last side of each of the three lists, by the dimension of the contacts.
  QORPolyOverlayCoelement* lastSide[3] = {};
  /// With PermanentGroupOrder: the last side that is not permanent in the list of the element's own
  /// dimension.
  QORPolyOverlayCoelement* mark = nullptr;
  unsigned flags = 0;
  unsigned id = 0;      ///< 2, 4, 6... in operands of even index, else 3, 5, 7...; a reused record keeps it
  unsigned serial = 0;  ///< differs for every record that the overlay ever stored; 0 when not stored
  int index = 0;        ///< number of the vertex, bar or triangle in `cell`; 0 while implicit

  unsigned GetKind() const { return flags & KindMask; }
  /// 0 for a tip, 1 for a bar, 2 for a triangle.
  int GetDimension() const { return static_cast<int>(GetKind() >> 2); }
  bool IsTip() const { return flags & TipKind; }
  bool IsBar() const { return flags & BarKind; }
  bool IsTriangle() const { return flags & TriangleKind; }
  bool IsLive() const { return flags & Live; }
  bool IsImplicit() const { return flags & Implicit; }

  // Each returns null when the element is of another kind. They are defined with the class that they return.
  inline QORPolyOverlayTip* AsTip();
  inline const QORPolyOverlayTip* AsTip() const;
  inline QORPolyOverlayBar* AsBar();
  inline const QORPolyOverlayBar* AsBar() const;
  inline QORPolyOverlayTriangle* AsTriangle();
  inline const QORPolyOverlayTriangle* AsTriangle() const;

  PolyOverlay::ContactLinkIterator<QORPolyCopoint> Points() const {
    return PolyOverlay::ContactLinkIterator(points);
  }
  PolyOverlay::ContactLinkIterator<QORPolyCosegment> Segments() const {
    return PolyOverlay::ContactLinkIterator(segments);
  }
  PolyOverlay::ContactLinkIterator<QORPolyCopatch> Patches() const {
    return PolyOverlay::ContactLinkIterator(patches);
  }
  bool HasContacts() const { return points || segments || patches; }

  /// Null for an element without a cell.
  QORPolyOverlayOperand* GetOperand() const;
  /// Null for an element without a cell.
  QORPolyBodyOverlay* GetOverlay() const;

 protected:
  explicit QORPolyOverlayElement(unsigned kind) : flags(kind) {}
  QORPolyOverlayElement(const QORPolyOverlayElement& other) { *this = other; }
  /// Keeps `id` and `serial`, and leaves the lists empty.
  QORPolyOverlayElement& operator=(const QORPolyOverlayElement& other);
  ~QORPolyOverlayElement() = default;

  /// The direction, one of -3 to 3, that is cached in the group of flags `mask`; 0 when there is none.
  int GetCachedDirection(unsigned mask) const;
  void CacheDirection(unsigned mask, int direction);
};
