// How the context adds, removes and changes tips, bars and triangles.

#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTables.h"
#include "PolyOverlaySideLists.h"
#include "PolyOverlayTipBarMap.h"
#include "PolySmallVector.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"

using PolyOverlay::ElementObserver;

namespace {

/// Removes the contacts of a list of sides that `select` names. Observers may remove others on the way, so
/// the contacts are gathered first.
template <class Select>
HRESULT RemoveContactsOfList(QORPolyBodyOverlay& overlay, QORPolyOverlayCoelement* head, Select select) {
  Poly::SmallVector<QORPolyOverlayContact*, 16> contacts;
  for (QORPolyOverlayCoelement* side = head; side; side = side->next)
    if (select(side->owner)) contacts.push_back(side->owner);
  // A failure does not stop the loop. The remaining contacts are still removed and the first
  // failure is reported.
  HRESULT result = S_OK;
  for (QORPolyOverlayContact* contact : contacts)
    if (const HRESULT code = overlay.RemoveContact(contact); FAILED(code))
      result = FirstFailure(result, code);
  return result;
}

}  // namespace

// ---- Adding

HRESULT QORPolyBodyOverlay::AddTip(const QORPolyOverlayTip& prototype, QORPolyOverlayTip*& tip) {
  tip = nullptr;
  if (!prototype.cell) return S_FALSE;
  QORPolyOverlayTip* const record = _tables->tips.Acquire(prototype, prototype.cell->operand->index);
  // An implicit tip is counted but not attached to its cell. An explicit one must be accepted by
  // the cell; any answer but S_OK gives the record back to the table, and `tip` stays null.
  if (record->IsImplicit()) {
    ++_nbImplicitTips;
  } else if (const HRESULT refusal = record->cell->AttachTip(record); refusal != S_OK) {
    _tables->tips.Release(record);
    return refusal;
  }
  ++_nbTips;
  tip = record;
  NotifyObservers(&ElementObserver::AddTip, record);
  return S_OK;
}

HRESULT QORPolyBodyOverlay::AddTipFromCell(QORPolyOverlayCell* cell, int vertex, QORPolyOverlayTip*& tip) {
  // If the cell has no position for the vertex, the constructor leaves the prototype without a
  // cell, and AddTip answers S_FALSE.
  return AddTip(QORPolyOverlayTip(cell, vertex), tip);
}

HRESULT QORPolyBodyOverlay::AddBar(const QORPolyOverlayBar& prototype, QORPolyOverlayBar*& bar) {
  bar = nullptr;
  if (!prototype.cell) return S_FALSE;
  if (prototype.IsImplicit()) {
    // There is one implicit bar for two given tips on a cell. A second request hands back the
    // first with S_FALSE.
    bar = FindImplicitBar(prototype.tip[0], prototype.tip[1], prototype.cell);
    if (bar) return S_FALSE;
  } else if (HasState(IncidencesComplete)) {
    // Called for its effect: GetTip adds the tips that the cell does not have yet, so that each
    // new explicit bar has both end tips stored.
    for (int i = 0; i < 2; ++i) prototype.GetTip(i);
  }

  QORPolyOverlayBar* const record = _tables->bars.Acquire(prototype, prototype.cell->operand->index);
  if (record->IsImplicit()) {
    ++_nbImplicitBars;
  } else if (const HRESULT refusal = record->cell->AttachBar(record); refusal != S_OK) {
    _tables->bars.Release(record);
    return refusal;
  }
  ++_nbBars;
  bar = record;
  // The map is built on demand. Once it exists, additions and removals have to be entered in it,
  // or FindImplicitBar would give outdated answers.
  if (_implicitBars) _implicitBars->AddBar(record);
  NotifyObservers(&ElementObserver::AddBar, record);
  return S_OK;
}

HRESULT QORPolyBodyOverlay::AddBarFromCell(QORPolyOverlayCell* cell, int barIndex, QORPolyOverlayBar*& bar) {
  // A bar number that the cell refuses yields a prototype without a cell, hence S_FALSE.
  return AddBar(QORPolyOverlayBar(cell, barIndex), bar);
}

HRESULT QORPolyBodyOverlay::AddTriangle(QORPolyOverlayFace* face, int triangleIndex,
                                        QORPolyOverlayTriangle*& triangle) {
  triangle = nullptr;
  const QORPolyOverlayTriangle prototype(face, triangleIndex);
  // A null face or a refused number leaves the prototype without a cell. Number 0 needs its own
  // test, because binding accepts it without asking the mesh.
  if (!prototype.cell || triangleIndex == 0) return S_FALSE;
  // As for bars, the corner tips are created before the triangle when incidences are to be
  // complete.
  if (HasState(IncidencesComplete))
    for (const int vertex : prototype.vertex) face->GetOrAddTip(vertex);

  QORPolyOverlayTriangle* const record = _tables->triangles.Acquire(prototype, face->operand->index);
  if (const HRESULT refusal = face->AttachTriangle(record); refusal != S_OK) {
    _tables->triangles.Release(record);
    return refusal;
  }
  ++_nbTriangles;
  triangle = record;
  NotifyObservers(&ElementObserver::AddTriangle, record);
  return S_OK;
}

// ---- Removing

HRESULT QORPolyBodyOverlay::RemoveElementContacts(QORPolyOverlayElement* element, int pass) {
  // Pass 0 takes all patches, the segments of a triangle, the foreign segments of a bar and the
  // foreign points of a tip. Any other pass takes everything. Thus single-sided contacts and
  // explicit links outlast the foreign ones, unless a cascade takes them along.
  if (!element->HasContacts()) return S_OK;
  const auto isForeign = [](const QORPolyOverlayContact* contact) {
    return !contact->IsSingleSided() && !contact->IsExplicitLink();
  };
  // Patches go before segments and segments before points, so dependent contacts are mostly gone
  // before those they rest on. All three lists are worked through even if one fails.
  const HRESULT ofPatches = RemoveContactsOfList(*this, element->patches, [](const auto*) { return true; });
  const HRESULT ofSegments = RemoveContactsOfList(*this, element->segments, [&](const auto* segment) {
    return pass != 0 || element->IsTriangle() || (element->IsBar() && isForeign(segment));
  });
  const HRESULT ofPoints = RemoveContactsOfList(*this, element->points, [&](const auto* point) {
    return pass != 0 || (element->IsTip() && isForeign(point));
  });
  return FirstFailure(ofPatches, FirstFailure(ofSegments, ofPoints));
}

void QORPolyBodyOverlay::RemoveImplicitBarsAtTip(QORPolyOverlayTip* tip) {
  // Leaves early so that the map is not built just to find nothing.
  if (_nbImplicitBars == 0) return;
  // Copied out because RemoveBar takes bars out of the map that is being read.
  Poly::SmallVector<QORPolyOverlayBar*, 8> bars;
  for (QORPolyOverlayBar* bar : GetTipBarMap()->GetBars(tip)) bars.push_back(bar);
  for (QORPolyOverlayBar* bar : bars)
    if (bar->IsImplicit()) RemoveBar(bar);
}

HRESULT QORPolyBodyOverlay::RemoveTip(QORPolyOverlayTip* tip) {
  // A serial of 0 is treated as a record that is not in use, so removing it again changes nothing.
  if (!tip || tip->serial == 0) return S_FALSE;
  // Foreign contacts go first, then the implicit bars that end in this tip, then whatever contacts
  // are left. The bars must go before the tip, since they point to it.
  RemoveElementContacts(tip, 0);
  RemoveImplicitBarsAtTip(tip);
  RemoveElementContacts(tip, 1);
  NotifyObserversBackwards(&ElementObserver::RemoveTip, tip);
  // Observers must not add contacts to a tip that is about to be released.
  QOR_ASSERT(!tip->HasContacts());
  if (_implicitBars) _implicitBars->RemoveTip(tip);
  // Mirrors AddTip: an implicit tip was never attached to its cell, so just its count is taken
  // back.
  if (tip->IsImplicit())
    --_nbImplicitTips;
  else
    tip->cell->DetachTip(tip);
  --_nbTips;
  _tables->tips.Release(tip);
  return S_OK;
}

HRESULT QORPolyBodyOverlay::RemoveBar(QORPolyOverlayBar* bar) {
  if (!bar || bar->serial == 0) return S_FALSE;
  // Two passes, so that foreign segments disappear before the contacts that link the bar to itself
  // or to its explicit counterpart.
  RemoveElementContacts(bar, 0);
  RemoveElementContacts(bar, 1);
  NotifyObserversBackwards(&ElementObserver::RemoveBar, bar);
  QOR_ASSERT(!bar->HasContacts());
  if (_implicitBars) _implicitBars->RemoveBar(bar);
  if (bar->IsImplicit())
    --_nbImplicitBars;
  else
    bar->cell->DetachBar(bar);
  --_nbBars;
  _tables->bars.Release(bar);
  return S_OK;
}

HRESULT QORPolyBodyOverlay::RemoveTriangle(QORPolyOverlayTriangle* triangle) {
  if (!triangle || triangle->serial == 0) return S_FALSE;
  // One pass is enough: a triangle would lose its patches and segments in pass 0 anyway, and this
  // one takes its points as well.
  RemoveElementContacts(triangle, 1);
  NotifyObserversBackwards(&ElementObserver::RemoveTriangle, triangle);
  QOR_ASSERT(!triangle->HasContacts());
  triangle->GetFace()->DetachTriangle(triangle);
  --_nbTriangles;
  _tables->triangles.Release(triangle);
  return S_OK;
}

HRESULT QORPolyBodyOverlay::RemoveElement(QORPolyOverlayElement* element) {
  // Null counts as done and gives S_OK, whereas the removers for the single kinds answer S_FALSE.
  if (!element) return S_OK;
  if (element->IsTip()) return RemoveTip(element->AsTip());
  return element->IsBar() ? RemoveBar(element->AsBar()) : RemoveTriangle(element->AsTriangle());
}

// ---- Changing

HRESULT QORPolyBodyOverlay::MakeTipExplicit(QORPolyOverlayTip* tip, int vertex) {
  if (!tip || !tip->IsImplicit() || vertex == 0) return S_FALSE;
  // An implicit tip can become explicit only if an explicit counterpart is found. It is looked up
  // before the flag changes and handed to the observers at the end.
  QORPolyOverlayElement* const counterpart = PolyOverlay::GetExplicitTip(tip);
  if (!counterpart) return E_FAIL;
  // The tip must carry its vertex number and no longer count as implicit before the cell attaches
  // it.
  tip->flags &= ~QORPolyOverlayElement::Implicit;
  tip->index = vertex;
  tip->cellPoint = nullptr;
  // The answer is kept for the caller; the count, the position and the observers are brought up to
  // date whatever it is.
  const HRESULT answer = tip->cell->AttachTip(tip);
  --_nbImplicitTips;
  // On a grid the vertex may have come to lie beside the tip.
  if (QORMathPoint position;
      SUCCEEDED(tip->cell->GetVertexPosition(vertex, position)) && position != tip->position)
    tip->RefreshPosition();
  PolyOverlay::MoveOwnContactFirst(tip);
  NotifyObservers(&ElementObserver::TipMadeExplicit, tip, counterpart);
  return answer;
}

HRESULT QORPolyBodyOverlay::MakeBarExplicit(QORPolyOverlayBar* bar, int barIndex) {
  if (!bar || !bar->IsImplicit() || barIndex == 0) return S_FALSE;
  if (!PolyOverlay::GetExplicitBar(bar)) return E_FAIL;
  // MakeExplicit clears the tips, so the first one is remembered to tell later whether the bar has
  // turned round.
  const QORPolyOverlayTip* const formerFirstTip = bar->tip[0];
  // Taken out of the map while the bar still has the tips under which it was entered.
  if (_implicitBars) _implicitBars->RemoveBar(bar);
  bar->MakeExplicit(barIndex);
  // MakeExplicit leaves the bar implicit if the cell refuses the number. It then goes back into
  // the map and the call fails.
  if (bar->IsImplicit()) {
    if (_implicitBars) _implicitBars->AddBar(bar);
    return E_FAIL;
  }
  const HRESULT answer = bar->cell->AttachBar(bar);
  --_nbImplicitBars;
  // The last argument is true when the tip at the first vertex is not the former first tip. That
  // includes the case that no tip is stored there, since FindTip creates none.
  NotifyObservers(&ElementObserver::BarMadeExplicit, bar, bar->FindTip(0) != formerFirstTip);
  return answer;
}

HRESULT QORPolyBodyOverlay::SetTipPosition(QORPolyOverlayTip* tip, const QORMathPoint& position) {
  if (!tip || !tip->cell) return S_FALSE;
  const QORMathPoint target = position;  // the caller's may lie in a record that the move changes
  NotifyObserversBackwards(&ElementObserver::PrepareTipMove, tip);
  HRESULT answer = S_OK;
  // An implicit tip holds its position itself. That of an explicit one belongs to a vertex of the
  // operand, so the editor has to move the vertex.
  if (tip->IsImplicit())
    tip->position = target;
  else
    answer = QORPolyOverlayOperandEditor::SetVertexPosition(tip->cell, tip->index, target);
  NotifyObservers(&ElementObserver::ReactTipMove, tip);
  return answer;
}

// ---- Implicit bars

PolyOverlay::TipBarMap* QORPolyBodyOverlay::GetTipBarMap() {
  // Built on the first request that finds an implicit tip or bar. Until then the result is null,
  // and callers have to allow for that.
  if (!_implicitBars && (_nbImplicitTips > 0 || _nbImplicitBars > 0))
    _implicitBars = std::make_unique<PolyOverlay::TipBarMap>(*this);
  return _implicitBars.get();
}

// Harmless to the records: the next GetTipBarMap builds the map again from the context if it is
// needed.
void QORPolyBodyOverlay::ReleaseTipBarMap() { _implicitBars.reset(); }

QORPolyOverlayBar* QORPolyBodyOverlay::FindImplicitBar(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b,
                                                       const QORPolyOverlayCell* cell) {
  const PolyOverlay::TipBarMap* const map = GetTipBarMap();
  return map ? map->FindBar(a, b, cell) : nullptr;
}
