#pragma once

#include <vector>

#include "PolyDisjointSets.h"
#include "QORPolyBodyBarGraph.h"

namespace Poly::Decimate {

/// Chooses which sheets of a graph to turn over so that they look the same way where two of them meet, on
/// equal bars or across a crack. Where more end along one line, `BalanceSheets` has turned them before. Of
/// sheets that hang together as little as possible is turned: one triangle that looks the wrong way must not
/// turn all others, else a solid would come out with its cavities as material. Of equal parts, the first one
/// stays.
///
/// Meetings may contradict each other, as on a Moebius strip. Then the longer ones are believed: a bar that
/// is shorter than its crack is wide may have been paired the wrong way round.
class SheetTurns {
 public:
  /// Takes the sheets as they are now. Bars that are made later belong to none.
  explicit SheetTurns(const QORPolyBodyBarGraph& graph);

  /// Notes that the sheets of two bars meet. They are opposed if one of them has to be turned over.
  void AddMeeting(int barA, int barB, bool areOpposed, double length);
  /// Call it after all meetings are known, and before `IsTurned`.
  void Decide();
  bool IsTurned(int bar) const { return _isTurned[_sheets.Find(bar)]; }

 private:
  struct Meeting {
    int sheets[2];
    bool areOpposed;
    double length;
  };
  DisjointSets _sheets;     ///< of bars
  std::vector<int> _sizes;  ///< triangles, by sheet
  std::vector<Meeting> _meetings;
  std::vector<char> _isTurned;  ///< by sheet
};

}  // namespace Poly::Decimate
