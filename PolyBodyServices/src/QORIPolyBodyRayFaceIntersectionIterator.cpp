#include "QORIPolyBodyRayFaceIntersectionIterator.h"

HRESULT QORIPolyBodyRayFaceIntersectionIterator::GetRayDirection(const QORMathPoint&, const QORPolyBody*,
                                                                 int index, QORMathDirection& direction) {
  if (index >= 40) return S_FALSE;
  // Whole numbers shifted by odd fractions: no component is 0, and no two directions are the same.
  direction = QORMathDirection(index % 10 - 4.158, index % 20 - 9.164, index % 40 - 18.15);
  return S_OK;
}
