#pragma once

#include <set>
#include <span>
#include <utility>

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"

namespace PolyOverlay {

/// Removes short bars from a conformal overlay by merging their tips, the shortest first.
class CollapseOperator {
 public:
  /// With `checksLink`, collapses that would fold the surface are refused.
  CollapseOperator(QORPolyBodyOverlay& overlay, bool checksLink, double squareLengthLimit)
      : _overlay(overlay), _checksLink(checksLink), _squareLengthLimit(squareLengthLimit) {}
  virtual ~CollapseOperator() = default;

  /// Begins with these bars, and goes on with those around each merged tip. Throws `Poly::ExceptionHR`.
  void Run(std::span<const Bar> bars);

  /// Returns true if the two tips have a common neighbour that is not opposite to their bar.
  bool IsLeadingToScale(const Bar& bar, const Tip& first, const Tip& second) const;

 protected:
  /// The squared length; negative for a bar that is to stay.
  virtual double GetCost(const Bar& bar) const;
  virtual bool Accepts(const Bar&, const Tip&, const Tip&) const { return true; }

  QORPolyBodyOverlay& _overlay;

 private:
  void Enqueue(const Bar& bar);
  void Collapse(const Bar& bar);

  bool _checksLink;
  double _squareLengthLimit;
  std::set<std::pair<double, Bar>> _candidates;
};

}  // namespace PolyOverlay
