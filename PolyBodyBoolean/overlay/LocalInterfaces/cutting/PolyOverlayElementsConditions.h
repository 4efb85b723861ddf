#pragma once

#include <functional>

#include "PolyOverlayForward.h"

namespace Poly::Overlay {

/// Tells the passes of an overlay which pairs of elements they are to examine.
///
/// A caller replaces the conditions that it cares about. They are asked from several threads at once.
class ElementsConditions {
 public:
  template <class First, class Second>
  using Condition = std::function<bool(const First&, const Second&)>;
  using TrianglePairCondition = Condition<PolyOverlay::Triangle, PolyOverlay::Triangle>;
  using TipPairCondition = Condition<PolyOverlay::Tip, PolyOverlay::Tip>;

  explicit ElementsConditions(bool verdict) : defaultVerdict(verdict) {
    const auto answerDefault = [this](const auto&, const auto&) { return defaultVerdict; };
    tipPair = answerDefault;
    tipAndBar = answerDefault;
    tipAndTriangle = answerDefault;
    barPair = answerDefault;
    barAndTriangle = answerDefault;
    trianglePair = answerDefault;
  }
  ElementsConditions(const ElementsConditions&) = delete;
  ElementsConditions& operator=(const ElementsConditions&) = delete;

  TrianglePairCondition& GetTrianglePairCondition() { return trianglePair; }

  TipPairCondition tipPair;
  Condition<PolyOverlay::Tip, PolyOverlay::Bar> tipAndBar;
  Condition<PolyOverlay::Tip, PolyOverlay::Triangle> tipAndTriangle;
  Condition<PolyOverlay::Bar, PolyOverlay::Bar> barPair;
  Condition<PolyOverlay::Bar, PolyOverlay::Triangle> barAndTriangle;
  TrianglePairCondition trianglePair;
  bool defaultVerdict;  ///< what the conditions answer that nobody has replaced
};

}  // namespace Poly::Overlay
