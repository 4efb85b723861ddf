#pragma once

#include <functional>

class QORIPolyMesh;

namespace Poly::Remeshing {

/// How much better the worse triangle of a nearly flat quadrilateral has to become for its bar to be flipped.
enum class FlipGain {
  Double,  ///< more than twice as good
  Any,     ///< better by more than rounding; triangles smaller than the resolution are left alone
};

/// Flips bars, pass after pass, until none is worth it. The bars of one pass share no triangle. `isKept`, if
/// there is one, names bars that have to stay.
void FlipUntilStable(QORIPolyMesh& mesh, FlipGain gain, const std::function<bool(int a, int b)>& isKept = {});

}  // namespace Poly::Remeshing
