#pragma once

#include <memory>

#include "PolyOverlayKeys.h"
#include "PolyOverlaySearchIndexes.h"
#include "QORPolyVertexKDTree.h"

/// Finds the vertices of an overlay's operands, with or without a tip record, that lie within a ball. It
/// follows every edit at once. Searches may run on several threads while nobody edits.
class QORPolyOverlayTipKDTree final : public PolyOverlay::ITipIndex {
 public:
  using Tip = PolyOverlay::Tip;

  /// The overlay must outlive the tree.
  explicit QORPolyOverlayTipKDTree(QORPolyBodyOverlay& overlay);
  ~QORPolyOverlayTipKDTree() override;

  void SetThreadMode(Poly::ThreadMode mode) { _tree.SetThreadMode(mode); }

  /// Builds the tree over all vertices and begins to follow the edits. Without a vertex the answer is
  /// S_FALSE, and the tree stays empty for good.
  HRESULT Build();
  /// The same for some vertices only. Those that edits bring join them.
  HRESULT Build(const std::vector<Tip>& tips);
  /// Adds a vertex that no edit has announced.
  void AddTip(const Tip& tip);
  HRESULT FindTipsInRadius(const QORMathPoint& point, double radius,
                           std::vector<std::pair<Tip, double>>& found) const override {
    return _tree.FindInRadius(point, radius, found);
  }

 private:
  class Observer;

  QORPolyBodyOverlay& _overlay;
  QORPolyVertexKDTree<Tip> _tree;
  std::unique_ptr<Observer> _observer;
};
