#pragma once

#include <functional>
#include <span>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"

class QORPolyOverlayTriangleKDTree;

namespace Poly::Overlay {

/// Tells a pass which triangles and tips it has to look at: those of some given triangles that have another
/// one in range, which means that their boxes come that near. It exists for two PolyOverlay::Triangle.
template <class Element, class Other>
class ElementsInRangeOperator {
 public:
  /// Gets a given triangle and a candidate, from several threads at once; false leaves the pair out.
  using Filter = std::function<bool(const Element&, const Other&)>;

  explicit ElementsInRangeOperator(const QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// The first filter is asked before the boxes are compared, the second one after.
  void SetFilter(Filter filter) { _firstFilter = std::move(filter); }
  void SetSecondFilter(Filter filter) { _secondFilter = std::move(filter); }
  /// Says that a filter refuses all pairs within one operand, which then need not be looked for.
  void SkipOwnOperand(bool on) { _skipsOwnOperand = on; }
  /// Where to add the triangles that were found, each in the order of the keys; null: nowhere.
  void SetFound(PolyOverlay::KeySet<Other>* found) { _found = found; }

  /// Adds, each in the order of the keys: the given triangles that have one in range, the tips of the
  /// triangles found, and the tips of the former. Triangles that are not within range of `box`, if there is
  /// one, are passed over. Returns S_FALSE when a set had one of the keys already.
  HRESULT GetElementsInRange(const QORPolyOverlayTriangleKDTree& tree, const QORMathBox* box,
                             std::span<const Element> triangles, double range,
                             PolyOverlay::KeySet<Element>& withHits,
                             PolyOverlay::KeySet<PolyOverlay::Tip>& tipsOfFound,
                             PolyOverlay::KeySet<PolyOverlay::Tip>& tipsOfGiven) const;
  /// The same with one set for the tips of both kinds.
  HRESULT GetElementsInRange(const QORPolyOverlayTriangleKDTree& tree, const QORMathBox* box,
                             std::span<const Element> triangles, double range,
                             PolyOverlay::KeySet<Element>& withHits,
                             PolyOverlay::KeySet<PolyOverlay::Tip>& tips) const {
    return GetElementsInRange(tree, box, triangles, range, withHits, tips, tips);
  }

 private:
  struct Query;

  void RunQuery(const QORPolyOverlayTriangleKDTree& tree, const QORMathBox* box, const Element& triangle,
                double range, Query& query) const;

  const QORPolyBodyOverlay& _overlay;
  Filter _firstFilter, _secondFilter;  ///< empty: every pair passes
  bool _skipsOwnOperand = false;
  PolyOverlay::KeySet<Other>* _found = nullptr;
};

}  // namespace Poly::Overlay
