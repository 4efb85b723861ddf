#pragma once

#include <vector>

#include "QORIPolyMesh.h"
#include "QORPolyCellPoint.h"
#include "QORSharedPtr.h"

/// What `QORPolyBodyCellContactOperator` tells about the places where cells of bodies touch.
///
/// All are plain values. Copies are deep, except that they share the meshes. Each contact has two sides, 0
/// and 1, one for each of its cells, with a geometry of its own: that of side 0 lies on the first cell.
class QOR_EXPORT QORPolyBodyCellContact {
 public:
  struct CellInfo {
    const QORPolyCell* Cell = nullptr;  ///< of the caller's body, which must still be there
    int Tag = 0;                        ///< the caller's number for the body
  };

  struct ContactInfo {
    double Ratio = 0;  ///< the part of the cell that is in contact, from 0 to 1
    /// The contact nowhere reaches farther than the tolerance from the cell's border.
    bool BelowTolerance = false;
    /// On a face: every curve runs along the face's border. On an edge: the same as `BelowTolerance`.
    bool Flag = false;
  };

  /// A polyline.
  struct CurveGeo {
    std::vector<int> Indices;  ///< places in the list `Points` of the same side, from 0
    bool Closed = false;       ///< the last point is joined to the first
  };

  /// A connected piece of a face that is in contact.
  struct OverlapGeo {
    zul::SharedPtr<QORIPolyMesh> Mesh;  ///< in the frame in which the caller has placed the first body
    std::vector<CurveGeo> Borders;      ///< closed, with the piece on their left
  };

  struct ContactGeo {
    std::vector<QORPolyCellPoint> Points;  ///< on the caller's body
    std::vector<OverlapGeo> Overlaps;
    std::vector<CurveGeo> Curves;  ///< where the cells touch along a line only
  };

  struct CellContact {
    CellContact() = default;
    CellContact(const QORPolyCell* first, int firstTag, const QORPolyCell* second, int secondTag)
        : Cells{{first, firstTag}, {second, secondTag}} {}

    CellInfo Cells[2];
    ContactInfo Infos[2];
    ContactGeo Geos[2];
  };
};
