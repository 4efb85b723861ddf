#pragma once

#include <vector>

#include "QORExport.h"
#include "QORPolyPolygonOverlayOptions2D.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"

class QORPolyPolygon2D;
class QORPolyFace2D;
class QORPolyRegularizeOper2D;

/// Cuts faces of a polygon into triangles with new bars between existing vertices.
///
/// All bars stay, and lone vertices become corners too. Triangles inherit the word and the winding numbers of
/// their face; the first one of a face takes the face's place. Where positions are known, if only roughly,
/// the new bars are chosen for well-shaped triangles.
class QOR_EXPORT QORPolyTriangulateOper2D {
 public:
  /// Hears, for each face in turn, of the face before it changes and then of each of its triangles.
  class QOR_EXPORT Observer : public QORPolyRefCounted {
   public:
    virtual void PrepareToTriangulateFace(QORPolyFace2D*) {}
    virtual void ReactToNewTriangle(QORPolyFace2D*) {}
  };

  explicit QORPolyTriangulateOper2D(const QORPolyPolygonOverlayOptions2D& options) : _options(options) {}
  explicit QORPolyTriangulateOper2D(const QORPolyExactArithmetic& arithmetic,
                                    const QORSoftwareConfiguration* = nullptr)
      : _options(arithmetic) {}

  /// The new bars are flipped by the positions and the flip function of this operator, which is not owned.
  void SetRegularizeOperator(const QORPolyRegularizeOper2D* regularizer) { _regularizer = regularizer; }
  /// Vertices without bars stay where they are and become corners of no triangle.
  void IgnoreFreeVertices(bool doIgnore) { _doIgnoreFreeVertices = doIgnore; }

  /// Cuts the faces of `only`, or without it every face that is not a hole; `made` receives the triangles.
  /// 1: impossible, nothing changed.
  HRESULT Run(QORPolyPolygon2D&, Observer* = nullptr, const std::vector<QORPolyFace2D*>* only = nullptr,
              std::vector<QORPolyFace2D*>* made = nullptr);

 private:
  QORPolyPolygonOverlayOptions2D _options;
  const QORPolyRegularizeOper2D* _regularizer = nullptr;
  bool _doIgnoreFreeVertices = false;
};
