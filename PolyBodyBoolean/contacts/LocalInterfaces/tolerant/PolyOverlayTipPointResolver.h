#pragma once

#include <map>
#include <span>

#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

/// Thins out new points between tips, so that clusters do not grow along chains of small gaps.
///
/// The anchor tip with the fewest points chooses the mate that has the most. That point stays, at the
/// anchor's position, and all other points of that mate are removed; and so on while an anchor has a point
/// left.
class TipPointResolver {
 public:
  /// The points and the set must outlive the resolver.
  TipPointResolver(QORPolyBodyOverlay& overlay, std::span<QORPolyOverlayPoint* const> points,
                   const KeySet<Tip>& anchorTips)
      : _overlay(overlay), _points(points), _anchorTips(anchorTips) {}

  /// Returns S_FALSE when no point was removed, and E_FAIL when an anchor is joined to something that is no
  /// tip.
  HRESULT Run();

 private:
  int GetCount(const QORPolyOverlayElement* tip) const;
  void SetCount(QORPolyOverlayElement* tip, int count);
  HRESULT Settle(QORPolyOverlayTip* anchor);

  QORPolyBodyOverlay& _overlay;
  std::span<QORPolyOverlayPoint* const> _points;
  const KeySet<Tip>& _anchorTips;
  Marks _candidates, _settled;
  std::map<unsigned, int> _counts;  ///< of the candidates on each tip, by its id
  std::map<std::pair<int, unsigned>, QORPolyOverlayTip*> _anchors;  ///< by count and id
};

}  // namespace PolyOverlay
