#pragma once

#include <memory>

#include "PolyOverlayKeys.h"
#include "PolyOverlaySearchIndexes.h"
#include "QORPolyTriangleKDTree.h"

namespace PolyOverlay {

/// Finds the bars of an overlay's edge cells that lie near a point.
///
/// The tree notes every edit of the edges, and `Update` applies what it has noted. In between, searches
/// answer E_FAIL. They may name bars that are a little too far, and may run on several threads at once.
class EdgeBarKDTree final : public IBarIndex {
 public:
  /// The overlay must outlive the tree. Every search reaches `tolerance` farther than it is asked to.
  explicit EdgeBarKDTree(QORPolyBodyOverlay& overlay, double tolerance = 0);
  ~EdgeBarKDTree() override;

  double GetTolerance() const { return _tolerance; }

  /// Builds the tree over all bars of edges and begins to follow the edits.
  HRESULT Build();
  HRESULT Update(unsigned mode) override;
  HRESULT GetElementsInRange(const QORMathPoint& point, double distance, KeySet<Bar>& found) const override;

 private:
  class Observer;

  int GetBarPosition(const Bar& bar, QORMathPoint corners[3]) const;

  QORPolyBodyOverlay& _overlay;
  QORPolyTriangleKDTree<Bar> _tree;
  std::unique_ptr<Observer> _observer;
  double _tolerance;
};

}  // namespace PolyOverlay
