#pragma once

#include "QORIPolySurface.h"

class QORMathTransformation;
class QORPolyFace;

/// Walk over surfaces, each with its own placement and the face that it belongs to.
class QOR_EXPORT QORIPolySurfaceIterator {
 public:
  virtual ~QORIPolySurfaceIterator() = default;
  virtual void Begin() = 0;
  virtual bool End() const = 0;
  virtual QORIPolySurfaceIterator& operator++() = 0;
  virtual QORIPolySurface* GetSurface() const = 0;          ///< no reference added
  virtual QORPolyFace* GetFace() const { return nullptr; }  ///< null: a surface by itself
  virtual const QORMathTransformation* GetPositionMatrix() const { return nullptr; }  ///< null: identity
};
