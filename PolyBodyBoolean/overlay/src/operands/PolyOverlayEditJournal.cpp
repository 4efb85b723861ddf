// Brings back the contacts that an edit of an operand has taken away. The journal is read backwards, and each
// removed record gets its *heir*: what now stands at its place. An element that was not removed is its own
// heir, and one whose place is gone has none. A contact is put back onto the heirs of its two sides. It may
// have shrunk by then: a segment whose ends have one heir becomes that point, and a patch with fewer than
// three sides left is dropped. The cost grows with the number of removed records.
//
// Where a triangle takes the place of another one, its corners may have another order. `rotation` and
// `reversed` tell it, and the weights of a contact follow.

#include "PolyOverlayEditJournal.h"

#include <optional>

#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayPatchCycles.h"
#include "PolyOverlayTipPoints.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

/// Takes the entries of a journal from the newest to the oldest. A record that has not been met yet stands
/// for itself.
class EditJournal::Replayer {
 public:
  explicit Replayer(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  HRESULT operator()(const Marker& marker);
  HRESULT operator()(QORPolyOverlayCell* cell) { return _removedCells.Insert(cell); }
  HRESULT operator()(const Removed<QORPolyOverlayTip>& tip);
  HRESULT operator()(const RemovedBar& bar);
  HRESULT operator()(QORPolyOverlayTriangle* triangle) {
    return BindToMarker(triangle) ? S_OK : Bind(triangle, {});
  }
  HRESULT operator()(const Removed<QORPolyOverlayPoint>& point);
  HRESULT operator()(const Removed<QORPolyOverlaySegment>& segment);
  HRESULT operator()(const RemovedPatch& patch);

 private:
  /// What stands for a removed element, and how their corners correspond.
  struct Heir {
    QORPolyOverlayElement* element = nullptr;  ///< null: nothing
    int rotation = 0;                          ///< these two as in the marker
    bool reversed = false;
    bool flipped = false;  ///< a bar runs against its marker
    bool isOther = true;   ///< false for an element that was not removed, or has come back as it was
  };

  Heir GetHeir(QORPolyOverlayElement* element) const {
    const Heir* const heir = _elements.Find(element);
    return heir ? *heir : Heir{.element = element, .isOther = false};
  }
  /// Null when it is gone. A segment that has shrunk gives a point.
  QORPolyOverlayContact* GetHeir(QORPolyOverlayContact* contact) const {
    _contacts.Locate(contact, contact);
    return contact;
  }
  HRESULT Bind(const QORPolyOverlayElement* former, const Heir& heir) {
    return _elements.Update(former, heir);
  }
  HRESULT Bind(const QORPolyOverlayContact* former, QORPolyOverlayContact* heir) {
    return _contacts.Update(former, heir);
  }
  /// Returns false when no marker followed the removal.
  bool BindToMarker(const QORPolyOverlayElement* former);
  static void MoveOnto(QORPolyCopoint& side, const Heir& heir);
  /// Returns true if `element` lies in the mesh where `other` is, or on the border of that.
  static bool LiesOn(const QORPolyOverlayElement* element, const QORPolyOverlayElement* other);

  QORPolyBodyOverlay& _overlay;
  Poly::Map<const void*, Heir> _elements;
  Poly::Map<const void*, QORPolyOverlayContact*> _contacts;
  Poly::Set<const void*> _removedCells;
  std::optional<Heir> _marker;
};

// ---- elements ----

HRESULT EditJournal::Replayer::operator()(const Marker& marker) {
  Heir heir{.rotation = marker.rotation, .reversed = marker.reversed};
  const int first = marker.number[0], second = marker.number[1];
  if (marker.dimension == 0) {
    heir.element = marker.tip ? GetHeir(marker.tip).element : marker.cell->GetOrAddTip(first);
  } else if (marker.dimension == 2) {
    heir.element = marker.cell->AsFace()->GetOrAddTriangle(first);
  } else if (first != second && AreAdjacentVertices(marker.cell, first, second)) {
    QORPolyOverlayBar* const bar = marker.cell->GetOrAddBar(first, second);
    heir.element = bar;
    heir.flipped = bar && bar->GetTip(0) != marker.cell->GetOrAddTip(first);
  }
  _marker = heir;
  return S_OK;
}

bool EditJournal::Replayer::BindToMarker(const QORPolyOverlayElement* former) {
  if (!_marker) return false;
  Bind(former, *_marker);
  _marker.reset();
  return true;
}

HRESULT EditJournal::Replayer::operator()(const Removed<QORPolyOverlayTip>& tip) {
  if (BindToMarker(tip.former)) return S_OK;
  if (_removedCells.Contains(tip.copy.cell)) return Bind(tip.former, {});
  QORPolyOverlayTip* added = nullptr;
  _overlay.AddTip(tip.copy, added);
  return added ? Bind(tip.former, {.element = added, .isOther = false}) : E_FAIL;
}

HRESULT EditJournal::Replayer::operator()(const RemovedBar& bar) {
  if (BindToMarker(bar.former)) return S_OK;
  if (_removedCells.Contains(bar.copy.cell)) return Bind(bar.former, {});
  const Heir ends[2] = {GetHeir(bar.tips[0]), GetHeir(bar.tips[1])};
  if (ends[0].element && ends[0].element == ends[1].element)
    return Bind(bar.former, {.element = ends[0].element});

  QORPolyOverlayBar* added = nullptr;
  if (!bar.copy.IsImplicit()) {
    if (ends[0].isOther || ends[1].isOther) return E_FAIL;
    added = bar.copy.cell->GetOrAddBar(bar.copy.vertex[0], bar.copy.vertex[1]);
    return Bind(bar.former, {.element = added, .isOther = false});
  }
  if (ends[0].element && ends[1].element)
    AddSegmentBetweenTips(_overlay, ends[0].element->AsTip(), ends[1].element->AsTip(), added, bar.copy.cell,
                          true);
  return Bind(bar.former, {.element = added, .flipped = added && added->GetTip(0) != ends[0].element});
}

// ---- contacts ----

bool EditJournal::Replayer::LiesOn(const QORPolyOverlayElement* element, const QORPolyOverlayElement* other) {
  if (element == other) return true;
  if (other->IsTip() || element->GetOperand() != other->GetOperand()) return false;
  if (!other->IsImplicit()) return IsSameOrSubElement(GetExplicitElement(element), other);
  return element == FindTip(other, 0) || element == FindTip(other, 1);
}

void EditJournal::Replayer::MoveOnto(QORPolyCopoint& side, const Heir& heir) {
  if (!heir.isOther) {
    side.support = heir.element;
    return;
  }
  if (const QORPolyOverlayTip* const tip = heir.element->AsTip()) {
    constexpr double OnTip[3] = {1, 0, 0};
    side.SetSupportAndCoordinates(heir.element, OnTip, false);
    side.position = tip->position;
    side.known |= QORPolyCopoint::PositionKnown;
    return;
  }
  const double* const old = side.weight;
  double weights[3] = {old[heir.rotation], old[(heir.rotation + 1) % 3], old[(heir.rotation + 2) % 3]};
  if (heir.reversed) std::swap(weights[0], weights[1]);
  if (heir.element->IsBar()) {
    // Where a triangle has collapsed, its third corner has gone into the marker's second end.
    weights[1] = 1 - weights[0];
    weights[2] = 0;
    if (heir.flipped) std::swap(weights[0], weights[1]);
    ClampBarParameters(weights[0], weights[1]);
  }
  side.support = heir.element;
  std::copy_n(weights, 3, side.weight);
}

HRESULT EditJournal::Replayer::operator()(const Removed<QORPolyOverlayPoint>& point) {
  const Heir heirs[2] = {GetHeir(point.copy.side[0].support), GetHeir(point.copy.side[1].support)};
  if (!heirs[0].element || !heirs[1].element) return Bind(point.former, nullptr);
  const bool hasChanged = heirs[0].isOther || heirs[1].isOther;
  for (int i = 0; i < 2 && hasChanged; ++i)
    if (LiesOn(heirs[i].element, heirs[1 - i].element)) {
      QORPolyOverlayTip* const tip = heirs[i].element->AsTip();
      return Bind(point.former, tip ? GetTipPoint(tip) : nullptr);
    }

  QORPolyOverlayPoint prototype = point.copy;
  for (int i = 0; i < 2; ++i) MoveOnto(prototype.side[i], heirs[i]);
  prototype.flags &= ~QORPolyOverlayContact::Permanent;
  if (hasChanged) prototype.flags &= ~QORPolyOverlayContact::ExplicitLink;
  QORPolyOverlayPoint* added = nullptr;
  if (FAILED(_overlay.AddPoint(prototype, added)) || !added) return E_FAIL;
  if (point.copy.IsPermanent() && !added->IsPermanent()) added->SetPermanent();
  return Bind(point.former, added);
}

HRESULT EditJournal::Replayer::operator()(const Removed<QORPolyOverlaySegment>& segment) {
  QORPolyOverlayContact* const begin = GetHeir(segment.copy.begin);
  QORPolyOverlayContact* const end = GetHeir(segment.copy.end);
  const Heir heirs[2] = {GetHeir(segment.copy.side[0].support), GetHeir(segment.copy.side[1].support)};
  if (begin && begin == end) return Bind(segment.former, begin);
  if (!begin || !end || !heirs[0].element || !heirs[1].element) return Bind(segment.former, nullptr);
  const int nbTips = heirs[0].element->IsTip() + heirs[1].element->IsTip();
  if (nbTips == 2 || (nbTips == 1 && segment.copy.IsPermanent())) return Bind(segment.former, begin);

  // A bar that meets nothing but the element on which it lies has its own segment for that.
  for (int i = 0; i < 2; ++i) {
    QORPolyOverlayBar* const bar = heirs[i].element->AsBar();
    if (!bar || !LiesOn(bar, heirs[1 - i].element)) continue;
    if (QORPolyOverlaySegment* const own = GetBarSegment(bar)) return Bind(segment.former, own);
  }

  QORPolyOverlaySegment prototype = segment.copy;
  prototype.begin = begin->AsPoint();
  prototype.end = end->AsPoint();
  for (int i = 0; i < 2; ++i) prototype.side[i].support = heirs[i].element;
  prototype.flags &= ~QORPolyOverlayContact::Permanent;
  if (heirs[0].isOther || heirs[1].isOther) prototype.flags &= ~QORPolyOverlayContact::ExplicitLink;
  QORPolyOverlaySegment* added = nullptr;
  if (FAILED(_overlay.AddSegment(prototype, added)) || !added) return E_FAIL;
  if (segment.copy.IsPermanent() && !added->IsPermanent()) added->SetPermanent();
  return Bind(segment.former, added);
}

HRESULT EditJournal::Replayer::operator()(const RemovedPatch& patch) {
  const Heir heirs[2] = {GetHeir(patch.supports[0]), GetHeir(patch.supports[1])};
  // What has lost its area covers nothing any more.
  for (const Heir& heir : heirs)
    if (!heir.element || !heir.element->IsTriangle()) return S_OK;
  if (heirs[0].element == heirs[1].element && patch.supports[0] != patch.supports[1]) return S_OK;

  QORPolyOverlayPatch prototype;
  prototype.flags = patch.flags & ~QORPolyOverlayContact::Permanent;
  if (heirs[0].reversed != heirs[1].reversed) prototype.flags ^= QORPolyOverlayPatch::Opposite;
  for (int i = 0; i < 2; ++i) prototype.side[i].support = heirs[i].element;
  for (QORPolyOverlaySegment* const former : patch.border) {
    QORPolyOverlayContact* const heir = GetHeir(former);
    if (!heir) return S_OK;
    if (heir->IsSegment()) prototype.InsertSegment(heir->AsSegment());
  }
  if (prototype.border.Size() < 3) return S_OK;

  // A patch that was there before is no new one, so frozen patches do not stand against it.
  const bool areFrozen = _overlay.HasState(QORPolyBodyOverlay::PatchesFrozen);
  _overlay.SetState(QORPolyBodyOverlay::PatchesFrozen, false);
  QORPolyOverlayPatch* added = nullptr;
  const bool touchesItself = GetPatchPointValenceRange(prototype).most > 2;
  const HRESULT result =
      touchesItself ? SplitPatchIntoCycles(_overlay, prototype) : _overlay.AddPatch(prototype, added);
  _overlay.SetState(QORPolyBodyOverlay::PatchesFrozen, areFrozen);
  if (added && (patch.flags & QORPolyOverlayContact::Permanent) && !added->IsPermanent())
    added->SetPermanent();
  return result;
}

// ---- recording ----

void EditJournal::Attach() {
  QOR_ASSERT(!_overlay.GetEditJournal());
  _overlay.AddObserver(this);
  _overlay.SetEditJournal(this);
  _attached = true;
}

void EditJournal::StopRecording() {
  if (!_attached) return;
  _overlay.RemoveObserver(this);
  _overlay.SetEditJournal(nullptr);
  _attached = false;
}

void EditJournal::Detach() {
  StopRecording();
  _records.clear();
}

HRESULT EditJournal::Replay() {
  StopRecording();
  Replayer replayer(_overlay);
  for (auto record = _records.rbegin(); record != _records.rend(); ++record)
    if (FAILED(std::visit(replayer, *record))) return E_FAIL;
  return S_OK;
}

void EditJournal::RecordTip(QORPolyOverlayTip* tip) {
  if (tip->IsImplicit())
    Append(Marker{.tip = tip});
  else
    RecordTipKey(tip->cell, tip->index);
}

void EditJournal::RecordTipKey(QORPolyOverlayCell* cell, int vertex) {
  Append(Marker{0, nullptr, cell, {vertex, 0}});
}

void EditJournal::RecordBarKey(QORPolyOverlayCell* cell, int first, int second, int rotation, bool reversed) {
  Append(Marker{1, nullptr, cell, {first, second}, rotation, reversed});
}

void EditJournal::RecordTriangleKey(QORPolyOverlayFace* face, int triangle, int rotation, bool reversed) {
  Append(Marker{2, nullptr, face, {triangle, 0}, rotation, reversed});
}

void EditJournal::RemoveCell(QORPolyOverlayCell* cell) { Append(cell); }
void EditJournal::RemoveTip(QORPolyOverlayTip* tip) { Append(Removed<QORPolyOverlayTip>{tip, *tip}); }
void EditJournal::RemoveBar(QORPolyOverlayBar* bar) {
  Append(RemovedBar{{bar, *bar}, {bar->FindTip(0), bar->FindTip(1)}});
}
void EditJournal::RemoveTriangle(QORPolyOverlayTriangle* triangle) { Append(triangle); }
void EditJournal::RemovePoint(QORPolyOverlayPoint* point) {
  Append(Removed<QORPolyOverlayPoint>{point, *point});
}
void EditJournal::RemoveSegment(QORPolyOverlaySegment* segment) {
  Append(Removed<QORPolyOverlaySegment>{segment, *segment});
}

void EditJournal::RemovePatch(QORPolyOverlayPatch* patch) {
  Append(RemovedPatch{{patch->side[0].support, patch->side[1].support},
                      {patch->border.begin(), patch->border.end()},
                      patch->flags});
}

}  // namespace PolyOverlay
