#pragma once

#include <functional>
#include <vector>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayMarks.h"

class QORPolyOverlayTipKDTree;

namespace Poly::Overlay {

/// Joins by a point each two vertices of an overlay that lie within a distance of each other.
///
/// The search runs on several threads; the points are made afterwards, in the order of their keys.
class ConformalPointOperator {
 public:
  using TipKeys = PolyOverlay::KeySet<PolyOverlay::Tip>;
  using Filter = std::function<bool(const PolyOverlay::Tip&, const PolyOverlay::Tip&)>;

  /// The search starts from `tipsToProcess`. Both sets must outlive the operator.
  ConformalPointOperator(QORPolyBodyOverlay& overlay, const TipKeys& givenTips, TipKeys& tipsToProcess,
                         double distance)
      : _overlay(overlay), _givenTips(givenTips), _tipsToProcess(tipsToProcess), _distance(distance) {}

  /// Only pairs for which it answers true are joined. It is asked from several threads at once.
  void SetFilter(Filter filter) { _filter = std::move(filter); }
  /// Fills the tips to process by `GetTipsToProcess` first. Of tips that are joined already, only one takes
  /// part then.
  void SetSelectTips(bool on) { _selectsTips = on; }
  /// Also lists the points that were there, with both tips at the same position.
  void SetKeepExistingPoints(bool on) { _keepsExistingPoints = on; }

  /// Appends the points to the list.
  HRESULT GetConformalPoints(const QORPolyOverlayTipKDTree& tree, std::vector<QORPolyOverlayPoint*>& points);

  /// Inserts one tip of each group that points join, and the given vertices that have no point. `chosen`, if
  /// given, marks the one tip of each group.
  static void GetTipsToProcess(QORPolyBodyOverlay& overlay, const TipKeys& givenTips, TipKeys& tipsToProcess,
                               PolyOverlay::Marks* chosen = nullptr);

 private:
  using Pair = std::pair<PolyOverlay::Tip, PolyOverlay::Tip>;

  // These three throw `ExceptionHR`.
  std::vector<Pair> FindAllPairs(const QORPolyOverlayTipKDTree& tree) const;
  void FindPairs(const QORPolyOverlayTipKDTree& tree, std::size_t begin, std::size_t end,
                 std::vector<Pair>& pairs) const;
  void MakePoint(const Pair& pair, std::vector<QORPolyOverlayPoint*>& points);

  QORPolyBodyOverlay& _overlay;
  const TipKeys& _givenTips;
  TipKeys& _tipsToProcess;
  double _distance;
  bool _selectsTips = false;
  bool _keepsExistingPoints = false;
  Filter _filter;  ///< empty: every pair passes
  PolyOverlay::Marks _chosen;
};

}  // namespace Poly::Overlay
