#pragma once

#include "QORExport.h"
#include "QORMathPoint2D.h"
#include "QORPolyPolygonOverlayOptions2D.h"
#include "QORResult.h"

class QORPolyPolygon2D;
class QORPolyVertex2D;
class QORPolyBar2D;
class QORPolyFace2D;

/// Makes the planar overlay of the bars of a polygon, for two operands at once.
///
///     QORPolyPolygon2D polygon;
///     QORPolyBooleanOper2D boolean{QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)};
///     boolean.Set(polygon);
///     const QORMathPoint2D outline[] = {{0, 0}, {4, 0}, {4, 4}, {0, 4}};  // a hole runs clockwise
///     QORPolyVertex2D* corners[4];
///     QORPolyBar2D* bar;
///     for (int i = 0; i < 4; ++i) boolean.AddVertex(0, outline[i], corners[i]);
///     for (int i = 0; i < 4; ++i) boolean.AddBar(0, corners[i], corners[(i + 1) % 4], bar);
///     boolean.Run(QORPolyBooleanOper2D::Union);  // when all outlines are in
///
/// Each bar has a multiplicity for each operand: the winding number on its left minus the one on its right. A
/// counter-clockwise outline of multiplicity 1 therefore winds once around its inside; a bar of multiplicity
/// 0, such as one that was added to the polygon itself, only cuts. `Run` splits bars where they cross or
/// where a vertex lies on them, merges what coincides, tells each edit to the observers of the polygon, and
/// finds the faces. Face 1 is the unbounded one, and a face is a hole when both its winding numbers are 0. A
/// graph that is plane already is not edited.
class QOR_EXPORT QORPolyBooleanOper2D {
 public:
  enum BooleanOperation {
    Overlay = 0,  ///< all bars stay
    Union = 3     ///< only bars between covered and uncovered faces stay, and no lone vertex
  };

  explicit QORPolyBooleanOper2D(const QORPolyPolygonOverlayOptions2D& options) : _options(options) {}
  explicit QORPolyBooleanOper2D(const QORPolyExactArithmetic& arithmetic,
                                const QORPolySpatialPartition2D* partition = nullptr)
      : _options(arithmetic, partition) {}

  /// Works on this polygon, in place. Where an operator has found its faces, those that are no holes become
  /// the solid of this operand.
  HRESULT Set(QORPolyPolygon2D&, int operand = 0);

  HRESULT AddVertex(int operand, const QORMathPoint2D&, QORPolyVertex2D*& vertex);
  HRESULT AddBar(int operand, QORPolyVertex2D* start, QORPolyVertex2D* end, QORPolyBar2D*& bar,
                 int multiplicity = 1);
  /// Adds to the multiplicity of a bar, in the bar's own direction.
  HRESULT AddBar(int operand, QORPolyBar2D* bar, int multiplicity);
  int GetMultiplicity(int operand, const QORPolyBar2D*) const;
  int GetWindingNumber(int operand, const QORPolyFace2D*) const;

  /// `operation` is a BooleanOperation; others answer E_NOTIMPL.
  HRESULT Run(int operation);
  /// Only merges equal vertices and bars between the same vertices. Leaves no faces.
  HRESULT RunMerge();

 private:
  QORPolyPolygonOverlayOptions2D _options;
  QORPolyPolygon2D* _polygon = nullptr;
};
