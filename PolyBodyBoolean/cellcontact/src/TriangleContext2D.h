#pragma once

#include <memory>
#include <vector>

#include "OverlapGeometry.h"
#include "PolyMap.h"

class QORPolyBar2D;
class QORPolyExactArithmetic;
class QORPolyPolygon2D;
class QORPolyPolygonWNBuilder2D;
class QORPolyVertex2D;

namespace PolyOverlay::CellContact {

/// Which bars of a merge result lie on which elements of the face.
struct BoundarySupports {
  struct BarOnBar {
    int bar;
    int direction;  ///< +1 when it runs as the overlay's bar does, -1 against it
  };

  Poly::Map<const QORPolyOverlayTriangle*, std::vector<int>> onTriangles;
  Poly::Map<const QORPolyOverlayBar*, std::vector<BarOnBar>> onBars;
  /// The points strictly inside an overlay's bar in which boundaries end.
  Poly::Map<const QORPolyOverlayBar*, std::vector<int>> pointsOnBars;
};

/// Cuts the covered part out of a triangle, and that part into triangles. One thread uses it for triangle
/// after triangle.
///
/// The plane is that of the triangle's weights, with the corners at (0, 0), (1, 0) and (0, 1).
class TriangleContext2D {
 public:
  TriangleContext2D(const TriangleOverlap::OverlapMergeResult& merged, const BoundarySupports& supports,
                    const QORPolyExactArithmetic& arithmetic);
  TriangleContext2D(TriangleContext2D&&) noexcept;
  ~TriangleContext2D();

  /// Appends the pieces.
  HRESULT FillTriangle(const QORPolyOverlayTriangle* triangle, std::vector<PointTriple>& pieces);

 private:
  HRESULT GetPointVertex(int point, QORPolyPolygonWNBuilder2D& builder, QORPolyVertex2D*& vertex);
  HRESULT AddEdgeBar(int bar, QORPolyPolygonWNBuilder2D& builder, int factor);
  HRESULT AddSideBars(int side, QORPolyPolygonWNBuilder2D& builder);
  bool IsInside(const QORPolyVertex2D* start, const QORPolyBar2D* bar) const;

  const TriangleOverlap::OverlapMergeResult& _merged;
  const BoundarySupports& _supports;
  const QORPolyExactArithmetic& _arithmetic;
  QORPolyOverlayTriangle* _triangle = nullptr;
  bool _hasBoundary = false;
  QORPolyVertex2D* _corners[3] = {};
  Poly::Map<int, QORPolyVertex2D*> _vertices;  ///< by point
  std::unique_ptr<QORPolyPolygon2D> _polygon;
};

}  // namespace PolyOverlay::CellContact
