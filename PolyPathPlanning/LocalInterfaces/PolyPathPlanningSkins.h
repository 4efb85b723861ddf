#pragma once

#include <vector>

#include "PolyLineDepths.h"

class QORMathTransformation;
class QORPolyBody;

namespace Poly::Planning {

/// The closed surfaces of a body. No way leads through one of them, however finely somebody searches.
class ClosedSkins {
 public:
  ClosedSkins(const QORPolyBody& body, const QORMathTransformation& placement);
  /// Returns true if one of these surfaces lies around one of the points and not around the other.
  bool Separate(const QORMathPoint& a, const QORMathPoint& b) const;

 private:
  LineDepths<int> _depths;
  std::vector<int> _skinOf;  ///< by triangle in `_depths`
};

}  // namespace Poly::Planning
