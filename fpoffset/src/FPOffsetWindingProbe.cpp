/*
 * Finds the winding pairs in front of and behind a piece of surface by adding up the label changes
 * that a line through its middle, along its normal, crosses above it.
 */
#include "FPOffsetWindingProbe.h"

namespace Poly::FPOffset {

WindingProbe::WindingProbe(const BlockMesh& mesh, WindingPair outside, ThreadMode mode) : _outside(outside) {
  for (int t = 1; t < std::ssize(mesh.triangles); ++t)
    if (mesh.triangles[t][0] != 0) _depths.Add(mesh.GetPoints(t), mesh.labels.Get(t));
  _depths.Build(mode);
}

WindingProbe::Answer WindingProbe::Ask(const Triangle& piece, WindingPair label) const {
  const QORMathVector normal = (piece[1] - piece[0]) ^ (piece[2] - piece[0]);
  WindingPair front = _outside, near, losses;
  _depths.ForEachCrossing(GetMiddle(piece), normal, [&](const LineDepths<WindingPair>::Crossing& crossing) {
    // A crossing that is not clear counts neither as above nor as below; it goes into near and
    // losses, which decide the last two parts of the answer.
    if (!_depths.IsClear(crossing)) {
      near = near + crossing.change;
      losses = losses + GetLosses(crossing.change);
    } else if (crossing.height > 0) {
      front = front + crossing.change;
    }
  });
  // Alone at its place, the piece is all that changes there.
  const bool isClear = near == label;
  if (!isClear) losses = losses + GetLosses(label) + GetLosses(label * -1);  // it may not be among them
  return {front, front + label, isClear, !HoldsNothing(front + losses)};
}

}  // namespace Poly::FPOffset
