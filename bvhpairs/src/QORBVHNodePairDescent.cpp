/*
 * Walks two trees together, splitting one node of the pair at each step until the processor takes
 * the pair as it is. The constructor folds both placements into one, from second to first, for the
 * box overlap test.
 */
#include "QORBVHNodePairDescent.h"

#include "QORPolyBVProperties.h"

QORBVHNodePairDescent::QORBVHNodePairDescent(const QORMathTransformation* placeFirst,
                                             const QORMathTransformation* placeSecond, double tolerance) {
  if (placeFirst) _placeFirst = *placeFirst;
  if (placeSecond) _placeSecond = *placeSecond;
  QORMathTransformation secondToFirst = _placeSecond.value_or(QORMathTransformation());
  if (_placeFirst) {
    QORMathTransformation inverse;
    // Without an inverse the test is not built and _overlap stays empty.
    if (FAILED(_placeFirst->ComputeInverse(inverse))) return;
    secondToFirst = inverse * secondToFirst;
  }
  _overlap.emplace(tolerance, &secondToFirst);
}

HRESULT QORBVHNodePairDescent::Walk(const QORBVHNodeConst& first, const QORBVHNodeConst& second,
                                    BVHNodePairProcessor& processor, bool noClashTest, Choice split) const {
  if (!processor.MustDescend(first, second)) {
    const HRESULT result = processor.ProcessNodePair(first, _placeFirst ? &*_placeFirst : nullptr, second,
                                                     _placeSecond ? &*_placeSecond : nullptr);
    // Failures and S_FALSE alike become S_FALSE, which ends the whole walk.
    return result == S_OK ? S_OK : S_FALSE;
  }
  const auto volume = [](const QORBVHNodeConst& node) {
    return QORPolyBVProperties::GetVolume(*node.GetBoundingVolume());
  };
  // With Larger, a leaf is not split while the other node has children, and equal volumes split
  // the first: 8 against an inner 27 splits the second.
  const bool splitSecond = split == Second || (split == Larger && !second.IsLeaf() &&
                                               (first.IsLeaf() || volume(second) > volume(first)));
  for (const QORBVHNodeConst& child : (splitSecond ? second : first).GetChildren()) {
    const QORBVHNodeConst &a = splitSecond ? first : child, &b = splitSecond ? child : second;
    // Only child pairs are tested here, not the pair the caller starts with.
    if ((noClashTest || Clash(a, b)) && Walk(a, b, processor, noClashTest, split) != S_OK) return S_FALSE;
  }
  return S_OK;
}
