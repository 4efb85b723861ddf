// Which faces of a triangle's drawing each patch covers.
//
// No patch covers the outside of the triangle. The walk comes in from there and goes on from face to face; a
// patch begins or ends wherever it crosses a bar of that patch's border. Every other bar that it crosses
// under a patch lies inside that patch and needs an image.

#include "QORPolyOverlayTriangulatorTransferElement.h"

#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "QORPolyBarIter2D.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonTools2D.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using TransferElement = QORPolyOverlayTriangulatorN::TransferElement;

namespace {

/// Returns false for a transfer that finds no place on the other side.
template <class Transfer>
bool FindsPlace(Transfer&& transfer) {
  const HRESULT code = Poly::CodeOf(transfer);
  // Only E_FAIL means that no place was found; other failures are thrown on to the caller.
  if (code != E_FAIL) Poly::ThrowIfFailed(code);
  return code != E_FAIL;
}

}  // namespace

// Walks the faces breadth first. Each bar is crossed at most once, and each face gets its covering
// sides from the first bar that leads into it. An object serves for one Run, which moves the map
// out.
class TransferElement::FaceWalk {
 public:
  // The arrays are indexed directly by face and bar index, so they need one entry more than the
  // highest index; entry 0 of the face map is the outside.
  FaceWalk(QORPolyBodyOverlay& overlay, QORPolyOverlayTriangle* triangle, const QORPolyPolygon2D& polygon,
           TransferOperation* operation, PatchFilter filter)
      : _overlay(overlay),
        _triangle(triangle),
        _polygon(polygon),
        _operation(operation),
        _faceMap(polygon.GetMaxFaceIndex() + 1),
        _filter(filter),
        _isFaceReached(polygon.GetMaxFaceIndex() + 1),
        _isBarCrossed(polygon.GetMaxBarIndex() + 1) {}

  // The queue grows while it is read, hence the loop by index. Failed patches are removed only
  // after the walk, because the face map and the patch lists of the segments are in use until
  // then.
  FaceMap Run() {
    EnterFromOutside();
    for (std::size_t next = 0; next < _queue.size(); ++next) LeaveFace(_polygon.GetFace(_queue[next]));
    for (QORPolyOverlayPatch* patch : _failedPatches) _overlay.RemovePatch(patch);
    return std::move(_faceMap);
  }

 private:
  /// Stands for the outside in the face map.
  static constexpr int Outside = 0;

  static int FaceOnLeft(const QORPolyVertex2D* start, const QORPolyBar2D* bar) {
    const QORPolyFace2D* face = QORPolyPolygonTools2D::GetFace(start, bar);
    return face ? face->index : Outside;
  }

  // Crosses each bar that has the outside on exactly one side. As all of them are crossed before
  // any face is left, LeaveFace never walks back outside.
  void EnterFromOutside() {
    for (QORPolyBarIter2D bars(_polygon); !bars.End(); ++bars) {
      const int left = FaceOnLeft(Poly::StartVertex(*bars), *bars),
                right = FaceOnLeft(Poly::EndVertex(*bars), *bars);
      if ((left == Outside) == (right == Outside)) continue;
      Cross(*bars, Outside, left == Outside ? right : left);
    }
  }

  void LeaveFace(const QORPolyFace2D* face) {
    for (QORPolyFaceLoopIter2D loops(face); !loops.End(); ++loops) {
      // A vertex index of 0 means that the loop is not a lone vertex.
      if (const int vertex = (*loops)->vertex) TransferLoneTip(_polygon.GetVertex(vertex), face->index);
      for (QORPolyLoopBarIter2D bars(*loops); !bars.End(); ++bars) {
        const QORPolyBar2D* bar = *bars;
        // A bar is met from both its faces, or twice by one loop when the same face lies on both
        // sides. Crossing it again would repeat its transfers.
        if (_isBarCrossed[bar->index]) continue;
        // Seen from the opposite end, the left side is the face across the bar. For a bar that
        // hangs inside the face this is the same face, so Cross transfers the bar but queues
        // nothing.
        const QORPolyVertex2D* end =
            bars.GetVertex() == Poly::StartVertex(bar) ? Poly::EndVertex(bar) : Poly::StartVertex(bar);
        Cross(bar, face->index, FaceOnLeft(end, bar));
      }
    }
  }

  // Computes the sides beyond the bar from those before it. If P and Q cover the face and the
  // border of Q and R runs along the bar, Q ends, R begins, the bar is transferred for P alone,
  // and the next face gets P and R.
  void Cross(const QORPolyBar2D* drawn, int from, int into) {
    _isBarCrossed[drawn->index] = true;
    QORPolyOverlayBar* bar = Poly::GetAttribute<QORPolyOverlayBar>(drawn);
    if (!bar) ThrowExceptionHR(E_FAIL);

    KeySet<QORPolyCopatch*> bounded = GetSidesBoundedBy(bar);
    std::vector<QORPolyCopatch*> covering;
    for (QORPolyCopatch* side : _faceMap[from]) {
      // S_OK says that the side was in the set, so its patch ends here. What remains in the set
      // after the loop are the patches that begin.
      if (bounded.Remove(side) == S_OK) continue;
      covering.push_back(side);
      if (_operation && _filter(side->GetPatch()))
        Attempt(side, [&] { _operation->TransferToBar(bar, side); });
    }
    // Checked only after the transfers, since a bar between two faces already reached still needs
    // its images.
    if (_isFaceReached[into]) return;
    covering.insert(covering.end(), bounded.begin(), bounded.end());
    _faceMap[into] = std::move(covering);
    _isFaceReached[into] = true;
    _queue.push_back(into);
  }

  // A patch that the filter rejects is not skipped here, as it is for bars, but is limited to
  // images already known.
  void TransferLoneTip(const QORPolyVertex2D* vertex, int face) {
    if (!_operation) return;
    QORPolyOverlayTip* tip = Poly::GetAttribute<QORPolyOverlayTip>(vertex);
    if (!tip) ThrowExceptionHR(E_FAIL);
    for (QORPolyCopatch* side : _faceMap[face])
      Attempt(side, [&] { _operation->TransferToTip(tip, side, !_filter(side->GetPatch())); });
  }

  /// A patch that cannot be carried over is given up; the search of the next pass finds what is left of it.
  template <class Transfer>
  void Attempt(QORPolyCopatch* side, Transfer&& transfer) {
    if (!FindsPlace(transfer)) _failedPatches.Insert(side->GetPatch());
  }

  /// The sides on the triangle of those patches whose border runs along the bar an odd number of times.
  KeySet<QORPolyCopatch*> GetSidesBoundedBy(const QORPolyOverlayBar* bar) const {
    // Inserting and removing in turn keeps the parity. A border that runs along the bar twice
    // cancels out, so the patch goes on across the bar, which then counts as inside it.
    KeySet<QORPolyCopatch*> sides;
    for (const QORPolyCosegment* stretch : bar->Segments()) {
      const QORPolyOverlaySegment* segment = stretch->GetSegment();
      for (QORPolyOverlayPatch* patch = segment->firstPatch; patch; patch = patch->GetNextPatch(segment)) {
        // Picks side 1 whenever side 0 is not on the triangle; the next test drops the patch if
        // side 1 is not on it either.
        QORPolyCopatch* side = &patch->side[patch->side[0].support != _triangle];
        if (side->support != _triangle || GetSupportOnTriangle(segment, side->GetMate()->support) != bar)
          continue;
        if (sides.Insert(side) != S_OK) sides.Remove(side);
      }
    }
    return sides;
  }

  /// The support of that side of a patch's segment which belongs to the triangle rather than to its mate.
  const QORPolyOverlayElement* GetSupportOnTriangle(const QORPolyOverlaySegment* segment,
                                                    const QORPolyOverlayElement* mate) const {
    const auto liesOn = [&](int side, const QORPolyOverlayElement* element) {
      return IsSameOrSubElement(GetExplicitElement(segment->side[side].support), element);
    };
    // Both sides can lie on the triangle when it shares an element with its mate. The second is
    // then taken only if the first alone lies on the mate as well; for instance, side 0 is a
    // common edge and side 1 a bar inside the triangle. Otherwise the first is taken.
    const bool isSecond =
        liesOn(1, _triangle) && (!liesOn(0, _triangle) || (liesOn(0, mate) && !liesOn(1, mate)));
    return segment->side[isSecond].support;
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayTriangle* _triangle;
  const QORPolyPolygon2D& _polygon;
  TransferOperation* _operation;  ///< null when nothing is to be transferred
  // The sides that cover each face, by face index.
  FaceMap _faceMap;
  PatchFilter _filter;
  std::vector<bool> _isFaceReached, _isBarCrossed;
  // Faces in the order they were reached, each entered once.
  std::vector<int> _queue;
  KeySet<QORPolyOverlayPatch*> _failedPatches;
};

// Here the transfers are the result and the face map is dropped.
void TransferElement::TransferThroughPolygon(QORPolyOverlayTriangle* triangle,
                                             const QORPolyPolygon2D& polygon, TransferOperation& operation,
                                             PatchFilter filter) {
  FaceWalk(_overlay, triangle, polygon, &operation, filter).Run();
}

// With a null operation nothing is transferred and no patch can fail, so the overlay keeps its
// patches and the filter is never asked.
TransferElement::FaceMap TransferElement::CollectPatchSidesByFace(QORPolyOverlayTriangle* triangle,
                                                                  const QORPolyPolygon2D& polygon) {
  return FaceWalk(_overlay, triangle, polygon, nullptr, [](const QORPolyOverlayPatch*) { return false; })
      .Run();
}

// A record that finds no place is passed over and its patch stays, unlike in the walk. The
// recorded tips, bars and sides must still exist.
void TransferElement::ReplayRecords(std::span<const TransferRecord> records) {
  TipSet images;
  for (const TransferRecord& record : records)
    FindsPlace([&] {
      if (record.target->IsTip())
        TransferToTip(record.target->AsTip(), record.side, images, record.onlyKnownImages);
      else
        TransferToBar(record.target->AsBar(), record.side);
    });
}

void TransferElement::DirectTransfer::TransferToBar(QORPolyOverlayBar* bar, QORPolyOverlayCoelement* side) {
  _transfer.TransferToBar(bar, side);
}

void TransferElement::DirectTransfer::TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side,
                                                    bool onlyKnownImages) {
  _transfer.TransferToTip(tip, side, _images, onlyKnownImages);
}

// Recording does not try the transfer, so a missing place shows up only in the replay. When bars
// are split, one bar gives two tip records and none of its own.
void TransferElement::RecordingTransfer::TransferToBar(QORPolyOverlayBar* bar,
                                                       QORPolyOverlayCoelement* side) {
  if (_splitBars)
    for (const int end : {0, 1}) TransferToTip(bar->FindTip(end), side, false);
  else
    _records.push_back({bar, side, false});
}

void TransferElement::RecordingTransfer::TransferToTip(QORPolyOverlayTip* tip, QORPolyOverlayCoelement* side,
                                                       bool onlyKnownImages) {
  _records.push_back({tip, side, onlyKnownImages});
}

// A null set means that only triangles are collected.
void TransferElement::AffectedElementsObserver::AddBar(QORPolyOverlayBar* bar) {
  if (_bars) _bars->Insert(bar);
}

// The supports are ordered by dimension first, so it does not matter on which side of the point
// the larger one lies.
void TransferElement::AffectedElementsObserver::AddPoint(QORPolyOverlayPoint* point) {
  QORPolyOverlayElement *lower = point->side[0].support, *higher = point->side[1].support;
  if (lower->GetDimension() > higher->GetDimension()) std::swap(lower, higher);
  // Implicit links count only when a tip meets a bar.
  if (!point->IsExplicitLink() && !(lower->IsTip() && higher->IsBar())) return;
  if (_bars && higher->IsBar()) _bars->Insert(higher->AsBar());
  // The higher support may have no explicit element, and then no triangles are added.
  if (QORPolyOverlayElement* host = GetExplicitElement(higher)) CollectIncidentTriangles(host, _triangles);
}

// Collects no bars, and passes over implicit links altogether.
void TransferElement::AffectedElementsObserver::AddSegment(QORPolyOverlaySegment* segment) {
  if (segment->IsExplicitLink()) CollectIncidentTriangles(segment->side[1].support, _triangles);
}
