#pragma once

#include <memory>

#include "QORMathPoint.h"
#include "QORPolyOverlayElement.h"
#include "QORResult.h"

/// The overlay's image of a mesh triangle. Its cell is a face cell. Edge i runs from corner i to corner i+1.
class QORPolyOverlayTriangle : public QORPolyOverlayElement {
 public:
  int vertex[3] = {0, 0, 0};       ///< numbers of the corners in the face's mesh
  QORPolyOverlayTip* tip[3] = {};  ///< set in implicit triangles only
  QORMathPoint corner[3];
  /// The planar graph of the cuts, only while the triangle is being cut. A copy does not get it.
  std::unique_ptr<QORPolyPolygon2D> polygon;

  QORPolyOverlayTriangle();
  /// The triangle with that number in the face.
  QORPolyOverlayTriangle(QORPolyOverlayFace* face, int triangle);
  /// An implicit triangle: a piece of a cut triangle of which a corner is not in the mesh yet.
  QORPolyOverlayTriangle(QORPolyOverlayFace* face, QORPolyOverlayTip* a, QORPolyOverlayTip* b,
                         QORPolyOverlayTip* c);
  QORPolyOverlayTriangle(const QORPolyOverlayTriangle& other);
  QORPolyOverlayTriangle& operator=(const QORPolyOverlayTriangle& other);
  ~QORPolyOverlayTriangle();

  /// Null while the record is bound to no face.
  QORPolyOverlayFace* GetFace() const;

  /// Makes the record stand for that triangle of the face, and reads its corners.
  void Bind(QORPolyOverlayFace* face, int triangle);
  /// Reads the positions of the corners again, and forgets the cached direction.
  void RefreshPositions();
  /// The unit normal, from the face's mesh as it is now.
  HRESULT ComputeNormal(QORMathVector& normal) const;
  /// See PolyOverlay::GetMainTriangleDirection. The answer is cached, so this is not for worker threads.
  int GetDirection();
};

inline QORPolyOverlayTriangle* QORPolyOverlayElement::AsTriangle() {
  return IsTriangle() ? static_cast<QORPolyOverlayTriangle*>(this) : nullptr;
}
inline const QORPolyOverlayTriangle* QORPolyOverlayElement::AsTriangle() const {
  return IsTriangle() ? static_cast<const QORPolyOverlayTriangle*>(this) : nullptr;
}
