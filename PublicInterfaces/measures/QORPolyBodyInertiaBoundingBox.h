#pragma once

#include "QORMathBox.h"
#include "QORResult.h"

class QORPolyBody;

/// The extent of a body along three axes of the caller's, such as its principal axes of inertia.
class QOR_EXPORT QORPolyBodyInertiaBoundingBox {
 public:
  /// Adds to `box` the extent of the body's faces in the frame of the axes and the origin.
  ///
  /// With `inModelFrame`, the low and the high corner of that extent are taken back to the model, and the box
  /// gets what they span there. That is not a box around the body, unless the axes are the model's own.
  ///
  /// Axes that lie in one plane leave the box as it was, as does a failure: a face without triangle mesh.
  static HRESULT Compute(const QORPolyBody& body, const QORMathVector (&axes)[3], const QORMathPoint& origin,
                         QORMathBox& box, bool inModelFrame = false);
};
