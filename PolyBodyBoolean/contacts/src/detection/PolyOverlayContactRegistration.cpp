/*
 * Enters one contact record into the overlay: its points first, then the segment between two
 * points, or the patch that three or more enclose. Each step uses the registered points which the
 * one before has stored in the record. The element that carries a segment or patch comes from the
 * bits common to the codes of its points. In permanent mode points are made on tips and segments
 * on bars between them. Errors are thrown within and become a code in RegisterContact.
 */
#include "PolyOverlayContactRegistration.h"

#include "PolyExceptionHR.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayTipConversion.h"
#include "PolyOverlayTipPoints.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORAssert.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {

using Poly::IsDone;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;

namespace {

using Supports = std::array<QORPolyOverlayElement*, 2>;

// Serves a single record and alters it: the registered points stay in it afterwards.
class Registration {
 public:
  Registration(ContactRecord& record, QORPolyBodyOverlay& overlay, bool permanent, TipPlaces* places)
      : _record(record), _points(record.points), _overlay(overlay), _permanent(permanent), _places(places) {}

  /// Returns false if the overlay had the segment or patch, or there is none to add.
  bool Run() {
    // Both cells are checked before anything is added, since all supports are looked up through
    // them.
    for (const ContactSide& side : _record.sides)
      if (!_overlay.GetCell(side.cellId)) ThrowExceptionHR(E_FAIL);
    // Must come before the points are registered, because RegisterPoint clears the marks this test
    // reads. It counts as success although nothing is added.
    if (IsOrdinarySharedBar()) return true;
    for (const ContactSide& side : _record.sides)
      if (QORPolyOverlayFace* face = _overlay.GetFace(side.cellId);
          side.nbVertices == 3 && face && face->states)
        face->states->SetSided(side.number, false);
    for (ContactPointRecord& point : _points)
      if (!point.registered) RegisterPoint(point);
    // A lone point ends here with false even if it was new, so RegisterContact then gives S_FALSE.
    if (_points.size() < 2) return false;
    QORPolyOverlaySegment* segment = nullptr;
    return _points.size() == 2 ? RegisterSegment(_points[0], _points[1], segment) : RegisterPatch();
  }

 private:
  /// Finds the smallest elements that hold all points which have these bits of their codes in common.
  bool FindSupports(int commonCode, Supports& supports) const {
    // Two points within the same edge have its bit in common and yield that bar; points within
    // different edges have none and yield the triangle. Although const, this may add the elements
    // to the overlay.
    const QORPolyIntersectionPoint place{static_cast<std::uint8_t>(commonCode)};
    for (int side = 0; side < 2; ++side)
      supports[side] = GetOrAddSupport(_overlay, _record.sides[side], place.GetEdges(side));
    return supports[0] && supports[1];
  }

  // True for neighbours that merely meet in elements they share, which is no contact to record.
  // Both points must be shared vertices and both sides must lead to the same element.
  bool IsOrdinarySharedBar() const {
    if (_points.size() != 2 || !_points[0].isSharedVertex || !_points[1].isSharedVertex) return false;
    Supports supports;
    if (!FindSupports(_points[0].place.code & _points[1].place.code, supports) || supports[0] != supports[1])
      return false;
    // A bar with more than two triangles around it is not ordinary and goes on to be registered.
    return !supports[0]->IsBar() || !HasMoreThanTwoTrianglesAround(supports[0]->AsBar());
  }

  /// Puts one side of a prototype on its support.
  void PlaceCopoint(const ContactPointRecord& point, int side, QORPolyOverlayElement* support,
                    QORPolyCopoint& copoint) const {
    // A tip has a position of its own, so no weights are needed.
    if (const QORPolyOverlayTip* tip = support->AsTip()) {
      copoint.SetSupport(support);
      copoint.SetPosition(tip->position);
      return;
    }
    double weights[3] = {};
    if (support->IsBar()) {
      const ContactSide& own = _record.sides[side];
      const Tip start = MakeTipKey(_overlay.GetCell(own.cellId), own.vertices[point.place.GetNumber(side)]);
      // The weights follow the direction of the record's edge, but the bar may run the other way.
      // Weights 0.25 and 0.75 then go in as 0.75 and 0.25. A start that is neither end of the bar
      // is an error.
      const bool isReversed = start != GetVertexKey(support, 0);
      if (isReversed && start != GetVertexKey(support, 1)) ThrowExceptionHR(E_FAIL);
      ThrowIfFailed(point.GetEdgeCoordinates(side, weights[isReversed], weights[!isReversed]));
    } else {
      ThrowIfFailed(point.GetTriangleCoordinates(side, weights));
    }
    copoint.SetSupportAndCoordinates(support, weights, true);
  }

  void RegisterPoint(ContactPointRecord& point) {
    Supports supports;
    if (!FindSupports(point.place.code, supports)) ThrowExceptionHR(E_FAIL);
    QORPolyOverlayPoint prototype;
    for (int side = 0; side < 2; ++side) PlaceCopoint(point, side, supports[side], prototype.side[side]);
    // A shared vertex gets no position here; its copoints have taken theirs from the tips.
    if (!point.isSharedVertex) prototype.SetPosition(point.position);
    point.isSharedVertex = false;
    // Either call fills in point.registered, which the segments rely on. From then on the point no
    // longer gives out its weights.
    ThrowIfFailed(
        _permanent ? MakeTipTipPoint(_overlay, nullptr, prototype, point.registered, /*reuse=*/true, _places)
                   : _overlay.AddPoint(prototype, point.registered));
  }

  /// Returns true if the segment is new.
  bool RegisterSegment(const ContactPointRecord& from, const ContactPointRecord& to,
                       QORPolyOverlaySegment*& segment) {
    // An end without a registered point gives no segment, and the caller's pointer stays null.
    if (!from.registered || !to.registered) return false;
    Supports supports;
    if (!FindSupports(from.place.code & to.place.code, supports)) ThrowExceptionHR(E_FAIL);
    if (_permanent) return AddSegmentOnTips(from.registered, to.registered, supports, segment);
    return IsDone(_overlay.AddSegmentBetweenPoints(from.registered, to.registered, supports[0], supports[1],
                                                   false, segment));
  }

  /// A side with an implicit end lies on the bar between its two tips, which is made.
  bool AddSegmentOnTips(QORPolyOverlayPoint* from, QORPolyOverlayPoint* to, const Supports& supports,
                        QORPolyOverlaySegment*& segment) {
    // The overlay may hold the two sides of a point in the opposite order to the record. The
    // explicit elements tell which is which, so that index 0 belongs to supports[0] at both ends.
    const auto inOrderOfSides = [&](const QORPolyOverlayPoint* point) {
      const Supports explicitOnes = {GetExplicitElement(point->GetSupport(0)),
                                     GetExplicitElement(point->GetSupport(1))};
      const int first = GetSideIndexOfElement(explicitOnes, supports[0], supports[1]);
      return Supports{point->GetSupport(first), point->GetSupport(1 - first)};
    };
    const Supports starts = inOrderOfSides(from), ends = inOrderOfSides(to);
    Supports elements = supports;
    bool isNew = true;
    for (int side = 0; side < 2; ++side) {
      QORPolyOverlayTip *start = starts[side]->AsTip(), *end = ends[side]->AsTip();
      if (!start || !end) ThrowExceptionHR(E_FAIL);
      // Between two explicit tips the support already found is used as it is.
      if (GetExplicitElement(start)->IsTip() && GetExplicitElement(end)->IsTip()) continue;
      QORPolyOverlayBar* bar = nullptr;
      if (start != end)
        isNew = IsDone(AddSegmentBetweenTips(_overlay, start, end, bar, supports[side]->cell, true));
      // If both ends are the same tip, the side shrinks to it and no bar is made.
      elements[side] = bar ? static_cast<QORPolyOverlayElement*>(bar) : start;
    }
    // With no bar on either side there is nothing to carry a segment, so none is added and the
    // pointer stays null.
    if (!elements[0]->IsBar() && !elements[1]->IsBar()) return isNew;
    return IsDone(_overlay.AddSegmentOnElements(elements[0], elements[1], from, to, segment));
  }

  bool RegisterPatch() {
    // Without a reliable order the points cannot be joined into an outline, so just the points
    // remain.
    if (!_record.IsOrderReliable()) return false;
    QORPolyOverlayPatch prototype;
    bool isNew = true;
    // All bits are set, so the first point leaves exactly its own code and later ones can only
    // remove bits.
    int commonCode = ~0;
    // Starting from the last point closes the outline: three points give the segments 2-0, 0-1 and
    // 1-2.
    for (std::size_t i = 0, previous = _points.size() - 1; i < _points.size(); previous = i++) {
      QORPolyOverlaySegment* segment = nullptr;
      isNew = RegisterSegment(_points[previous], _points[i], segment);
      if (segment) prototype.InsertSegment(segment);
      commonCode &= _points[i].place.code;
    }
    Supports supports;
    if (!FindSupports(commonCode, supports)) ThrowExceptionHR(E_FAIL);
    // If neither side is a triangle, all points lie on a bar or tip of both sides and enclose no
    // area.
    if (!supports[0]->IsTriangle() && !supports[1]->IsTriangle()) return isNew;
    for (int side = 0; side < 2; ++side) prototype.side[side].SetSupport(supports[side]);
    if (_record.flags & ContactRecord::OppositeOrientation) prototype.flags |= QORPolyOverlayPatch::Opposite;
    QORPolyOverlayPatch* patch = nullptr;
    return IsDone(_overlay.AddPatch(prototype, patch));
  }

  ContactRecord& _record;
  std::vector<ContactPointRecord>& _points;
  QORPolyBodyOverlay& _overlay;
  bool _permanent;
  TipPlaces* _places;
};

}  // namespace

// S_OK means something new, S_FALSE that no segment or patch was added, and a failure passes
// through. Points registered before a failure are not taken back here.
HRESULT RegisterContact(ContactRecord& record, QORPolyBodyOverlay& overlay, bool permanent,
                        TipPlaces* places) {
  QOR_ASSERT(!record.points.empty());
  bool isNew = false;
  const HRESULT code = Poly::CodeOf([&] { isNew = Registration(record, overlay, permanent, places).Run(); });
  return code == S_OK && !isNew ? S_FALSE : code;
}

}  // namespace PolyOverlay
