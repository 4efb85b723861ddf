#pragma once

/// Two places, one in each tree, that wait for their turn in the descent of a `QORPolyBVHMeasureBetween`.
struct BVHMeasureBetweenLocal_NodePair {
  /// At least as good as anything that the measure can find between the two.
  double key;
};
