/*
 * Expresses one transformation in the frame of another, where null stands for no transformation.
 */
#include "PolyOverlayRelativeTransformation.h"

#include <limits>

namespace PolyOverlay {

// Two nulls are equal, but null and an explicit identity count as different.
bool TransformationsDiffer(const QORMathTransformation* a, const QORMathTransformation* b) {
  return a && b ? *a != *b : a != b;
}

// When it returns false, `relative` has not been written.
bool ComputeRelativeTransformation(const QORMathTransformation* a, const QORMathTransformation* b,
                                   QORMathTransformation& relative) {
  if (!TransformationsDiffer(a, b)) return false;
  relative = b ? *b : QORMathTransformation();
  if (!a) return true;
  constexpr double NaN = std::numeric_limits<double>::quiet_NaN();
  // Filled with NaN so that an inverse that is not computed shows up as not finite.
  QORMathTransformation inverse(QORMathVector(NaN, NaN, NaN));
  a->ComputeInverse(inverse);
  relative = inverse * relative;
  return true;
}

// Returns null if the two do not differ.
std::unique_ptr<QORMathTransformation> NewRelativeTransformation(const QORMathTransformation* a,
                                                                 const QORMathTransformation* b) {
  QORMathTransformation relative;
  return ComputeRelativeTransformation(a, b, relative) ? std::make_unique<QORMathTransformation>(relative)
                                                       : nullptr;
}

}  // namespace PolyOverlay
