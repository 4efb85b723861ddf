#pragma once

#include <variant>
#include <vector>

#include "PolyOverlayElementObserver.h"
#include "PolyOverlayRecords.h"

namespace PolyOverlay {

/// Brings back the contacts that an edit of an operand has taken away.
///
/// While it is attached it keeps a copy of every record that the overlay removes. Right after removing an
/// element, the edit writes a *marker* that names what will take its place. The replay then walks from the
/// newest entry to the oldest. That way it meets a marker before its element, an element before the points on
/// it, and a point before its segments and their patches, so that each can be rebuilt on what already stands
/// for the others.
class EditJournal final : public ElementObserver {
 public:
  explicit EditJournal(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}
  EditJournal(const EditJournal&) = delete;
  EditJournal& operator=(const EditJournal&) = delete;
  ~EditJournal() override { Detach(); }

  /// Starts recording, as the overlay's journal. Only one may be attached at a time.
  void Attach();
  /// Stops recording and forgets all.
  void Detach();
  /// Stops recording and rebuilds the records. It ends at the first failure; what is rebuilt by then stays.
  HRESULT Replay();

  // ---- markers. Numbers are looked up at the replay, when the edit is complete. ----

  void RecordTip(QORPolyOverlayTip* tip);
  void RecordTipKey(QORPolyOverlayCell* cell, int vertex);
  /// `rotation` is the corner of the removed element that becomes the first one of the marker. With
  /// `reversed` that is the next corner instead, and the two change places.
  void RecordBarKey(QORPolyOverlayCell* cell, int first, int second, int rotation, bool reversed);
  void RecordTriangleKey(QORPolyOverlayFace* face, int triangle, int rotation, bool reversed);

  void RemoveCell(QORPolyOverlayCell* cell) override;
  void RemoveTip(QORPolyOverlayTip* tip) override;
  void RemoveBar(QORPolyOverlayBar* bar) override;
  void RemoveTriangle(QORPolyOverlayTriangle* triangle) override;
  void RemovePoint(QORPolyOverlayPoint* point) override;
  void RemoveSegment(QORPolyOverlaySegment* segment) override;
  void RemovePatch(QORPolyOverlayPatch* patch) override;

 private:
  class Replayer;

  struct Marker {
    int dimension = 0;
    QORPolyOverlayTip* tip = nullptr;  ///< an implicit tip, which has no number
    QORPolyOverlayCell* cell = nullptr;
    int number[2] = {0, 0};
    int rotation = 0;
    bool reversed = false;
  };
  /// A record as it was. `former` only tells it from others: the overlay may have used the place again.
  template <class Kind>
  struct Removed {
    Kind* former;
    Kind copy;
  };
  struct RemovedBar : Removed<QORPolyOverlayBar> {
    QORPolyOverlayTip* tips[2];  ///< null for an end without a record
  };
  struct RemovedPatch {
    QORPolyOverlayElement* supports[2];
    std::vector<QORPolyOverlaySegment*> border;
    unsigned flags;
  };
  using Record = std::variant<Marker, QORPolyOverlayCell*, Removed<QORPolyOverlayTip>, RemovedBar,
                              QORPolyOverlayTriangle*, Removed<QORPolyOverlayPoint>,
                              Removed<QORPolyOverlaySegment>, RemovedPatch>;

  void Append(Record record) { _records.push_back(std::move(record)); }
  void StopRecording();

  QORPolyBodyOverlay& _overlay;
  std::vector<Record> _records;
  bool _attached = false;
};

}  // namespace PolyOverlay
