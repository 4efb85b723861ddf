#pragma once

namespace Poly {
/// How a mesh stores its positions. Both give doubles; exact results depend on it.
enum Precision { SinglePrecision = 0, DoublePrecision = 1 };
}  // namespace Poly
