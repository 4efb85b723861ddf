#pragma once

#include "PolyOverlayRecords.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyBodyNaryObserver;
class QORPolyOverlayBodyBuilder;
class QORPolyOverlayDebug;

namespace PolyOverlay {

/// Builds the boolean of the two operands of an overlay that was cut in one run, from their winding numbers:
/// whole faces where these are the same all over, else regions of triangles.
class BooleanFaceClassifier {
 public:
  /// The operation is a `QORPolyBoolean::BooleanOperation`. The debug context may be null.
  BooleanFaceClassifier(int operation, QORPolyOverlayDebug* debug) : _operation(operation), _debug(debug) {}

  /// The caller releases the result, which is null when it is empty. E_FAIL unless both operands are solids,
  /// or one is a surface that is intersected with a solid or from which a solid is subtracted.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyBodyNaryObserver* observer, QORPolyBody*& result, bool& hasSeam);

 private:
  /// What decides whether two triangles belong to one region.
  struct Standing {
    int back[2] = {}, front[2] = {};
    QORPolyOverlayFace* faces[2] = {};
  };

  static HRESULT GetStanding(QORPolyOverlayFace* face, int triangle, Standing& standing);
  /// +1 when the result lies in front, -1 when it lies at the back, 0 when the triangle is no part of its
  /// surface.
  int GetOrientation(const Standing& standing) const;
  bool IsSameRegion(const QORPolyOverlayFace* face, Standing neighbour, bool consistent,
                    const Standing& seed) const;
  HRESULT ClassifyFaces(QORPolyBodyOverlay& overlay, QORPolyOverlayBodyBuilder& builder) const;
  HRESULT AddRegion(QORPolyOverlayBodyBuilder& builder, QORPolyOverlayFace* face, int seed,
                    const Standing& standing) const;

  static constexpr int NoSurface = 2;

  int _operation;
  QORPolyOverlayDebug* _debug;
  int _surface = NoSurface;  ///< the index of the operand that is a surface
};

}  // namespace PolyOverlay
