#pragma once

#include "QORMathPoint.h"
#include "QORPolyRefCounted.h"

/// How operators rate the triangles of a mesh. Kind 0, the only one, gives each triangle one number.
template <int Kind>
struct QORIPolyTriangleCache;

template <>
struct QORIPolyTriangleCache<0> {
  struct Triangle_Data {
    int triangle = 0;
    double value = 0;  ///< higher is better
  };

  class QOR_EXPORT TriangleDataManager : public virtual QORPolyRefCounted {
   public:
    /// The value of a triangle with these corners, which need not exist. The same corners in the same order
    /// must always give the same value.
    virtual double ComputeValue(const QORMathPoint& a, const QORMathPoint& b,
                                const QORMathPoint& c) const = 0;
  };
};

/// Rates triangles by `QORPolyComputeShapeFactor`. With one reference for the caller.
template <int Kind>
typename QORIPolyTriangleCache<Kind>::TriangleDataManager* CreateTriangleShapeFactorManager();
template <>
QOR_EXPORT QORIPolyTriangleCache<0>::TriangleDataManager* CreateTriangleShapeFactorManager<0>();
