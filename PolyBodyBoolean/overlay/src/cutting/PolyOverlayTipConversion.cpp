/*
 * Turns contacts that lie on bars or triangles into contacts between tips, adding tips and bars
 * where needed. CheckCopoints verifies the points and then runs a Conversion, which replaces
 * points, then segments, then patches, as each stage needs the replacements made by the one
 * before. Two maps from old to new objects carry these results along. An operand limits the work
 * to the sides that lie on it, while null covers both sides. The old contacts are removed at the
 * very end.
 */
#include "PolyOverlayTipConversion.h"

#include <algorithm>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayTipPlaces.h"
#include "PolyOverlayTipPoints.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {
namespace {

bool IsOnOperand(const QORPolyOverlayElement* element, const QORPolyOverlayOperand* operand) {
  return !operand || element->GetOperand() == operand;
}

// A side without support also counts as needing a tip, which lets MakeTipTipPoint reject it with
// E_FAIL.
bool NeedsTip(const QORPolyCopoint& side, const QORPolyOverlayOperand* operand) {
  return !side.support || (!side.support->IsTip() && IsOnOperand(side.support, operand));
}

// A weight of 0 or 1 means that the contact really lies on a smaller element, so (0.5, 0.5, 0) on
// a triangle is refused. A tip has no interior and passes without weights.
bool IsStrictlyInside(const QORPolyCopoint& side) {
  if (!side.support) return false;
  if (side.support->IsTip()) return true;
  return (side.known & QORPolyCopoint::WeightsKnown) &&
         std::all_of(side.weight, side.weight + side.support->GetDimension() + 1,
                     [](double weight) { return 0 < weight && weight < 1; });
}

// Creates the tip in the support's cell, then links it to the support at the same weights, so that
// the tip's place on that element stays known. A null tip is a failure even if AddTip reported
// success.
HRESULT AddTipAt(QORPolyBodyOverlay& overlay, const QORPolyCopoint& side, QORPolyOverlayTip*& tip) {
  const HRESULT code = overlay.AddTip(QORPolyOverlayTip(side.support->cell, side.GetPosition()), tip);
  if (!tip) return FirstFailure(code, E_FAIL);
  QORPolyOverlayPoint* link = nullptr;
  return AddPointOnElement(overlay, tip, side.support, true, side.weight, link);
}

/// Adds a point like `source` whose sides lie on these tips; a side without a tip stays as it is. The others
/// move to the places of their tips, or keep their own.
HRESULT AddPointLike(QORPolyBodyOverlay& overlay, const QORPolyOverlayPoint& source,
                     QORPolyOverlayTip* const tips[2], bool movesToTips, QORPolyOverlayPoint*& point) {
  QORPolyOverlayPoint prototype;
  // The position is passed on just when the source holds one of its own.
  if (source.flags & QORPolyOverlayPoint::OwnPosition) prototype.SetPosition(source.position);
  for (const int i : {0, 1}) {
    if (!tips[i] || tips[i] == source.side[i].support) {
      prototype.side[i].CopyFrom(source.side[i]);
      continue;
    }
    prototype.side[i].SetSupport(tips[i]);
    prototype.side[i].SetPosition(movesToTips ? tips[i]->position : source.side[i].GetPosition());
  }
  return overlay.AddPoint(prototype, point);
}

/// The tip that stands for one end of a side of a segment, once the point there has been replaced.
QORPolyOverlayTip* GetEndTip(const QORPolyCopoint* end, const QORPolyOverlayPoint* replacement) {
  // An end that was on a tip already keeps it. Otherwise the replacement point has the new tip on
  // the same side, 0 or 1, as the old copoint.
  if (end->support->IsTip()) return end->support->AsTip();
  return replacement->side[end->IsSecondSide()].support->AsTip();
}

HRESULT ConvertSupport(QORPolyBodyOverlay& overlay, const QORPolyCosegment& side,
                       const QORPolyOverlayPoint* begin, const QORPolyOverlayPoint* end,
                       QORPolyOverlayElement*& support) {
  const QORPolyCopoint *from = side.GetBeginCopoint(), *to = side.GetEndCopoint();
  if (!from || !to) return E_FAIL;
  // A side that already ran between two tips needs no new bar and keeps its support.
  if (from->support->IsTip() && to->support->IsTip()) return S_OK;
  QORPolyOverlayTip *first = GetEndTip(from, begin), *second = GetEndTip(to, end);
  if (!first || !second) return E_FAIL;
  // Both ends have come down to one tip, so this side of the segment shrinks to that tip, as a bar
  // needs two different ends.
  if (first == second) {
    support = first;
    return S_OK;
  }
  QORPolyOverlayBar* bar = nullptr;
  const HRESULT code = AddSegmentBetweenTips(overlay, first, second, bar, side.support->cell, true);
  support = bar;
  return bar ? code : E_FAIL;
}

/// The contacts that are being replaced, each with its replacement.
class Conversion {
 public:
  Conversion(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand)
      : _overlay(overlay), _operand(operand) {}

  // Stops at the first failure without undoing what has been added, so the overlay is then partly
  // converted.
  HRESULT Run() {
    // The lists are copied before anything is added, because the conversion puts new segments and
    // patches into the same overlay and those must not be converted again.
    const std::vector<QORPolyOverlaySegment*> segments = _overlay.Segments().ToVector();
    const std::vector<QORPolyOverlayPatch*> patches = _overlay.Patches().ToVector();
    for (QORPolyOverlayPoint* point : _overlay.Points().ToVector())
      if (const HRESULT code = Convert(point); FAILED(code)) return code;
    for (QORPolyOverlaySegment* segment : segments)
      if (const HRESULT code = Convert(segment); FAILED(code)) return code;
    for (const QORPolyOverlayPatch* patch : patches)
      if (const HRESULT code = Convert(patch); FAILED(code)) return code;
    // The old segments and patches go with their points.
    for (unsigned i = 0; i < _points.Size(); ++i)
      if (const HRESULT code = _overlay.RemovePoint(_points.GetKey(i)); FAILED(code)) return code;
    return S_OK;
  }

 private:
  HRESULT Convert(QORPolyOverlayPoint* point) {
    // Points left alone get no entry in _points, and that is how the segment stage recognises
    // unchanged ends.
    if (!NeedsTipConversion(point, _operand)) return S_OK;
    QORPolyOverlayPoint* replacement = nullptr;
    const HRESULT code = MakeTipTipPoint(_overlay, _operand, *point, replacement, false);
    return replacement ? _points.Insert(point, replacement) : FirstFailure(code, E_FAIL);
  }

  HRESULT Convert(QORPolyOverlaySegment* segment) {
    QORPolyOverlayPoint *begin = segment->begin, *end = segment->end;
    // Both variables start as the old points and keep that value when the map has no entry, which
    // the comparison below relies on.
    _points.Locate(segment->begin, begin);
    _points.Locate(segment->end, end);
    if (begin == segment->begin && end == segment->end) return S_OK;
    QORPolyOverlaySegment* replacement = nullptr;
    const HRESULT code = MakeTipTipSegment(_overlay, _operand, *segment, begin, end, replacement);
    // A null replacement is stored as well. The patch stage then takes the old segment out of the
    // border and puts nothing in its place.
    return FAILED(code) ? code : _segments.Insert(segment, replacement);
  }

  HRESULT Convert(const QORPolyOverlayPatch* patch) {
    // Edits go to a copy, so the border being iterated stays intact and the old patch survives
    // until its points are removed.
    QORPolyOverlayPatch prototype = *patch;
    bool isChanged = false;
    for (QORPolyOverlaySegment* segment : patch->border)
      if (QORPolyOverlaySegment** replacement = _segments.Find(segment)) {
        prototype.EraseSegment(segment);
        if (*replacement) prototype.InsertSegment(*replacement);
        isChanged = true;
      }
    QORPolyOverlayPatch* stored = nullptr;
    return isChanged ? _overlay.AddPatch(prototype, stored) : S_OK;
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayOperand* _operand;
  Poly::Map<QORPolyOverlayPoint*, QORPolyOverlayPoint*> _points;
  Poly::Map<QORPolyOverlaySegment*, QORPolyOverlaySegment*> _segments;
};

}  // namespace

HRESULT CheckCopoints(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand) {
  // The whole overlay is checked before the first change, so an unsuitable contact is reported
  // with nothing modified.
  for (const QORPolyOverlayPoint* point : overlay.Points())
    if (!IsStrictlyInside(point->side[0]) || !IsStrictlyInside(point->side[1])) return E_FAIL;
  return Conversion(overlay, operand).Run();
}

bool NeedsTipConversion(const QORPolyOverlayPoint* point, const QORPolyOverlayOperand* operand) {
  // An explicit link is what a conversion leaves behind.
  return !point->IsExplicitLink() && (NeedsTip(point->side[0], operand) || NeedsTip(point->side[1], operand));
}

// Looks for an existing tip at the same place when reuse is set, in places if given and else in
// the side's own list. Conversion passes false and so asks for a new tip per side. A side that
// needs no tip keeps a null entry, which AddPointLike takes as a sign to copy that side.
HRESULT MakeTipTipPoint(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                        const QORPolyOverlayPoint& source, QORPolyOverlayPoint*& point, bool reuse,
                        TipPlaces* places) {
  point = nullptr;
  QORPolyOverlayTip* tips[2] = {};
  for (const int i : {0, 1}) {
    const QORPolyCopoint& side = source.side[i];
    if (!side.support) return E_FAIL;
    if (!NeedsTip(side, operand)) continue;
    if (reuse) tips[i] = places ? places->Find(side) : TipPlaces::FindInList(side);
    if (tips[i]) continue;
    if (const HRESULT code = AddTipAt(overlay, side, tips[i]); FAILED(code)) return code;
  }
  const HRESULT code = AddPointLike(overlay, source, tips, /*movesToTips=*/true, point);
  if (point) point->UpdateFlags(&source);
  return code;
}

// The sides are moved onto a and b but keep the positions they have in the source, unlike in
// MakeTipTipPoint. A null tip leaves its side as it was.
HRESULT AddTipTipPoint(QORPolyBodyOverlay& overlay, const QORPolyOverlayPoint& source, QORPolyOverlayTip* a,
                       QORPolyOverlayTip* b, QORPolyOverlayPoint*& point) {
  QORPolyOverlayTip* const tips[2] = {a, b};
  return AddPointLike(overlay, source, tips, /*movesToTips=*/false, point);
}

HRESULT MakeTipTipSegment(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                          QORPolyOverlaySegment& source, QORPolyOverlayPoint* begin, QORPolyOverlayPoint* end,
                          QORPolyOverlaySegment*& segment) {
  segment = nullptr;
  // Works on copies of the supports, so a side outside the operand goes into the new segment with
  // its old support, and the source keeps both of its own.
  QORPolyOverlayElement* supports[2] = {source.side[0].support, source.side[1].support};
  for (const int i : {0, 1}) {
    if (!supports[i]) return E_FAIL;
    if (!IsOnOperand(supports[i], operand)) continue;
    if (const HRESULT code = ConvertSupport(overlay, source.side[i], begin, end, supports[i]); FAILED(code))
      return code;
  }
  const HRESULT code =
      overlay.AddSegmentWithMultiplicity(supports[0], supports[1], begin, end, source.multiplicity, segment);
  // The segment may be null even when the code is a success, so the flags are copied only after a
  // check.
  if (segment) segment->UpdateFlags(&source);
  return code;
}

}  // namespace PolyOverlay
