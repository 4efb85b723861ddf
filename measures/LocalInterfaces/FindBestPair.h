#pragma once

#include "MeasureGoal.h"
#include "MeasuredTree.h"

/// The pair of elements of two trees that a measure was looking for.
struct BestPair {
  struct Side {
    const QORPolyBVHAttribute* attribute = nullptr;
    MeasureGoal::Element::Kind kind = MeasureGoal::Element::IsPoint;
    MeasuredTree::Element element;
  };
  double cost;
  MeasureGoal::Util::Points at;  ///< in the common frame
  Side first, second;
  bool isFound = false;
};

/// Descends both trees at once, the most promising pair of places first, until no pair is left that could be
/// better than the best one found. Pairs that cost more than the ceiling do not count. Of equal pairs the
/// first one met stays; the order depends on the trees alone.
HRESULT FindBestPair(MeasuredTree& first, MeasuredTree& second, const MeasureGoal& goal, double ceiling,
                     BestPair& best);
