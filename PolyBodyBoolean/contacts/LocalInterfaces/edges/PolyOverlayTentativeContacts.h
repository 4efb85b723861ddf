#pragma once

#include <vector>

#include "PolyOverlayMarks.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

/// Points and segments that were put on edges on trial. Within a tolerance an edge meets the other operand in
/// several ways that compete; `SelectChains` keeps one chain for each stretch of the edge.
class TentativeContacts {
 public:
  /// Which of two chains between the same points is the better one.
  enum Preference {
    AlongEdges,  ///< the one with long segments on edges of the other operand, then the one with the smaller
                 ///< gaps
    SmallGaps,  ///< the one with the smaller gaps and fewer points inside bars; other segments are not looked
                ///< at
  };

  explicit TentativeContacts(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// This and the next throw `ExceptionHR`.
  QORPolyOverlayPoint* AddPoint(const QORPolyOverlayPoint& prototype);
  /// Nothing happens for equal points, or when no element holds both.
  void AddSegment(QORPolyOverlayPoint* p, QORPolyOverlayPoint* q);
  bool IsTentative(const QORPolyOverlayContact* contact) const { return _tentative.Has(contact); }
  bool IsEmpty() const { return _touched.empty(); }

  /// Keeps the chain that spans most of the edge, then the same in what is left of it. The contacts of these
  /// chains are no longer tentative.
  void SelectChains(QORPolyOverlayEdge& edge, Preference preference);
  /// Removes the contacts that were made here and are still tentative, and forgets the others.
  void RemoveRest();

 private:
  void Touch(QORPolyOverlayContact* contact, bool isNew);

  QORPolyBodyOverlay& _overlay;
  std::vector<QORPolyOverlayContact*> _touched;
  Marks _tentative, _new;
};

}  // namespace PolyOverlay
