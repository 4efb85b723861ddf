#pragma once

#include "QORMathDirection.h"
#include "QORMathPoint.h"
#include "QORPolyRefCounted.h"
#include "QORResult.h"

class QORIPolyFastMesh;
class QORIPolyMesh;
class QORPolyBody;

/// Walk over the faces of a body that a ray may cross, for whoever counts crossings. It also says in which
/// directions to look.
class QOR_EXPORT QORIPolyBodyRayFaceIntersectionIterator : public QORPolyRefCounted {
 public:
  ~QORIPolyBodyRayFaceIntersectionIterator() override = default;
  virtual void Begin(const QORMathPoint& origin, const QORMathDirection& direction,
                     const QORPolyBody* body) = 0;
  virtual QORIPolyBodyRayFaceIntersectionIterator& operator++() = 0;
  virtual bool End() = 0;
  /// The triangles of the current face.
  virtual const QORIPolyMesh* GetCandidate() = 0;
  /// The same in a form that answers quicker, where the iterator keeps one; no reference is added.
  virtual const QORIPolyFastMesh* GetOptimizedCandidate() { return nullptr; }

  /// The direction of the ray with this number, from 0: the same one every time. S_FALSE, with the direction
  /// as it was, when there is none. By default there are 40 directions, all different and oblique to the
  /// axes.
  virtual HRESULT GetRayDirection(const QORMathPoint& point, const QORPolyBody* body, int index,
                                  QORMathDirection& direction);
};
