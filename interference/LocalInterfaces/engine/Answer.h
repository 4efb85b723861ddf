#pragma once

namespace Poly::Interferences {

/// How a builder steers the descent, and how each step of the descent ends.
enum class Answer {
  Enter,          ///< go into this pair; at the end of a pair of trees: descend them once more
  Continue,       ///< go on with the next pair
  Settled,        ///< what is wanted of these trees is known
  Stop,           ///< end the whole run
  SkipTriangles,  ///< for a pair of bodies: end it as usual, without visiting its triangles
};

}  // namespace Poly::Interferences
