/*
 * Welds a set of bars to each other within a tolerance. StitchBars collects the end tips of the
 * bars and runs the bar stitcher on them, while two observers keep both sets in step with the
 * splitting and merging of the overlay. The caller's set is input and output: afterwards it holds
 * the bars between the tracked tips that are still free, or nothing if stitching failed.
 */
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayKeySetWithIterator.h"
#include "PolyOverlayMinBars.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlayTrackers.h"
#include "PolyOverlayVoxels.h"
#include "QORPolyBodyJoinOptions.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayBarStitcher.h"

namespace PolyOverlay {

namespace {

/// Lets a set of bars follow their splitting.
class StitchedBarsObserver final : public ScopedObserver {
 public:
  StitchedBarsObserver(QORPolyBodyOverlay& overlay, KeySet<Bar>& bars)
      : ScopedObserver(overlay), _bars(bars) {}

  // A piece of a split bar first appears as an implicit bar linked to its host. The host is noted
  // here under the serial number of the piece; BarMadeExplicit then swaps the piece in, and
  // RemoveBar takes the host out.
  void AddSegment(QORPolyOverlaySegment* segment) override {
    // The link to the bar on which a piece lies is gone by the time that the piece has its key.
    for (const QORPolyCosegment& side : segment->side) {
      const QORPolyOverlayBar* const host = side.GetMate()->support->AsBar();
      if (segment->IsExplicitLink() && side.support->IsImplicit() && host && _bars.Contains(Bar(host)))
        _hosts.Update(side.support->serial, Bar(host));
    }
  }
  void BarMadeExplicit(QORPolyOverlayBar* bar, bool) override {
    const Bar* const host = _hosts.Find(bar->serial);
    if (!host) return;
    _bars.Insert(Bar(bar));
    _replaced.Insert(*host);
  }
  // Only a host with at least one recorded piece leaves the set; other removed bars keep their key
  // in it.
  void RemoveBar(QORPolyOverlayBar* bar) override {
    if (!bar->IsImplicit() && _replaced.Remove(Bar(bar)) == S_OK) _bars.Remove(Bar(bar));
  }

 private:
  KeySet<Bar>& _bars;
  KeySet<Bar> _replaced;
  Poly::Map<unsigned, Bar> _hosts;  ///< by the serial number of an implicit bar
};

/// Puts new vertices into a set of tips, and takes removed ones out.
class StitchedTipsObserver final : public ScopedObserver {
 public:
  StitchedTipsObserver(QORPolyBodyOverlay& overlay, KeySet<Tip>& tips)
      : ScopedObserver(overlay), _tips(tips) {}

  void TipMadeExplicit(QORPolyOverlayTip* tip, QORPolyOverlayElement*) override { _tips.Insert(Tip(tip)); }
  void PrepareToRemoveVertex(QORPolyOverlayCell* cell, int vertex) override {
    _tips.Remove(Tip(cell, vertex));
  }
  void PrepareToMergeVertices(QORPolyOverlayCell* cell, int, int removed) override {
    _tips.Remove(Tip(cell, removed));
  }

 private:
  KeySet<Tip>& _tips;
};

// A bar without a record has no segments, so the triangles around it decide alone.
bool IsFree(const QORPolyBodyOverlay& overlay, const Bar& key) {
  if (const QORPolyOverlayBar* const bar = FindBar(overlay, key))
    for (const QORPolyCosegment* side : bar->Segments())
      if (!side->GetSegment()->IsSingleSided()) return false;
  return HasFewerThanTwoUnkeptTrianglesAround(overlay, key);
}

// Both ends must be tracked tips. A bar reached from either end has the same key, so the set holds
// it once.
void GetRemainingFreeBars(const QORPolyBodyOverlay& overlay, const KeySet<Tip>& tips, KeySet<Bar>& bars) {
  const auto insertIfFree = [&](const Bar& bar) { return IsFree(overlay, bar) ? bars.Insert(bar) : S_OK; };
  for (const Tip& tip : tips)
    for (const Tip& neighbour : KeySetWithIterator(overlay, tip))
      if (tips.Contains(neighbour))
        IterateThroughMinBars(overlay, tip, neighbour, BarKeyVisitor(insertIfFree));
}

HRESULT RunStitcher(QORPolyBodyOverlay& overlay, KeySet<Bar>& bars, double tolerance) {
  const StitchedBarsObserver observer(overlay, bars);
  QORMathBox box = overlay.GetBox();
  const double voxelSize = GetVoxelSizeOfBars(overlay, bars, box);
  QORPolyOverlayBarStitcher stitcher(overlay);
  // The tolerance must be set before InitPartition, which derives the margin and the smallest
  // voxel from it.
  stitcher.tolerance = tolerance;
  stitcher.InitPartition(voxelSize, box);
  // The filter reads the live set, so pieces added by the observer can be paired in later passes
  // too.
  stitcher.SetPairFilter(
      [&](const Bar& a, const Bar& b) { return a != b && bars.Contains(a) && bars.Contains(b); });
  const HRESULT code = stitcher.StitchInPartition(std::vector(bars.begin(), bars.end()), true);
  return FAILED(code) ? code : stitcher.MakeOverlayConformal(nullptr);
}

}  // namespace

HRESULT StitchBars(QORPolyBodyOverlay& overlay, KeySet<Bar>& bars, double tolerance) {
  KeySet<Tip> tips;
  for (const Bar& bar : bars) {
    Tip first, second;
    if (FAILED(GetBarTipHandles(overlay, bar, first, second))) continue;
    tips.Insert(first);
    tips.Insert(second);
  }
  const StitchedTipsObserver observer(overlay, tips);
  HRESULT code = S_OK;
  // A single bar gives two tips and has nothing to join; two bars that share an end give three.
  if (tips.Size() > 2) {
    const bool hasJoinOptions = overlay.GetOptions().IsFromClassID(QORPolyBodyJoinOptions::GetClassID());
    if (!hasJoinOptions) overlay.PushOptions(std::make_shared<QORPolyBodyJoinOptions>(overlay.GetOptions()));
    code = RunStitcher(overlay, bars, tolerance);
    // The same flag guards push and pop, and the code is examined only afterwards, so a failed run
    // also restores the options.
    if (!hasJoinOptions) overlay.PopOptions();
  }
  bars.RemoveAll();
  if (SUCCEEDED(code)) GetRemainingFreeBars(overlay, tips, bars);
  return code;
}

}  // namespace PolyOverlay
