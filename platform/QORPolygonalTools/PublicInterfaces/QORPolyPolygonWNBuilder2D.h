#pragma once

#include "QORExport.h"
#include "QORMathPoint2D.h"
#include "QORPolyPolygonOverlayOptions2D.h"
#include "QORResult.h"

class QORPolyPolygon2D;
class QORPolyVertex2D;
class QORPolyBar2D;
class QORPolyFace2D;

/// Makes faces from outlines that may cross and overlap, by the winding numbers of the regions between them.
///
/// `Run` makes the graph plane, as the boolean operator does, and asks the rule which bounded faces stay.
/// There is no unbounded face. A bar that touches no face that stays goes with its refused face; bars outside
/// everything stay.
class QOR_EXPORT QORPolyPolygonWNBuilder2D {
 public:
  /// Decides which faces stay; this one keeps those that the outlines wind around.
  class QOR_EXPORT WindingRule {
   public:
    virtual ~WindingRule() = default;
    virtual bool Keep(const QORPolyFace2D*, int winding) const { return Keep(winding); }
    virtual bool Keep(int winding) const { return winding != 0; }
  };

  QORPolyPolygonWNBuilder2D(const QORPolyPolygonOverlayOptions2D& options, QORPolyPolygon2D& polygon)
      : _options(options), _polygon(polygon) {}
  QORPolyPolygonWNBuilder2D(const QORPolyExactArithmetic& arithmetic, QORPolyPolygon2D& polygon,
                            const QORPolySpatialPartition2D* partition = nullptr)
      : _options(arithmetic, partition), _polygon(polygon) {}

  HRESULT AddVertex(const QORMathPoint2D&, QORPolyVertex2D*& vertex);
  /// The winding number on the left of the bar is higher by the multiplicity than the one on its right.
  HRESULT AddBar(QORPolyVertex2D* start, QORPolyVertex2D* end, int multiplicity, QORPolyBar2D*& bar);
  HRESULT Run(const WindingRule&);

 private:
  QORPolyPolygonOverlayOptions2D _options;
  QORPolyPolygon2D& _polygon;
};
