/*
 * Records the contacts that a flat triangle has with itself, where its sides cover one another.
 * AddDegenerateTriangleContacts fetches the vertices, marks the triangle and hands it to
 * FlatTriangle, which sorts the corners along one axis and tells three cases apart: all corners
 * coincide, two coincide, or the middle one lies inside the long side. Points are added before the
 * segments that end at them. That the corners lie on one line is taken for granted, not tested.
 */
#include "PolyOverlayFlatTriangles.h"

#include <algorithm>
#include <utility>

#include "PolyOverlayCoordinates.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"

namespace PolyOverlay {
namespace {

/// The contacts within one flat triangle, whose corners are sorted along their line.
class FlatTriangle {
 public:
  FlatTriangle(QORPolyBodyOverlay& overlay, QORPolyOverlayFace* face, const int vertices[3], bool snap)
      : _overlay(overlay), _face(face), _snap(snap) {
    for (int i = 0; i < 3; ++i) _corners[i] = {vertices[i], face->GetOrAddTip(vertices[i])};
  }

  HRESULT AddContacts() {
    if (!_corners[0].tip || !_corners[1].tip || !_corners[2].tip) return E_FAIL;
    const auto differs = [&](int axis) {
      return Along(0, axis) != Along(1, axis) || Along(0, axis) != Along(2, axis);
    };
    // Corners on one line keep their order when projected on an axis where they differ. Axis 2 is
    // also the fallback, so the next line has to test it before concluding that the corners
    // coincide.
    const int axis = differs(0) ? 0 : differs(1) ? 1 : 2;
    if (!differs(axis)) return JoinAllCorners();
    std::stable_sort(_corners, _corners + 3, [axis](const Corner& a, const Corner& b) {
      return a.tip->position[axis] < b.tip->position[axis];
    });

    if (Along(Middle, axis) == Along(Low, axis)) return AddNeedleContacts(Low, High);
    if (Along(Middle, axis) == Along(High, axis)) return AddNeedleContacts(High, Low);
    // With Low at 0, Middle at 1 and High at 4, Low weighs (4 - 1) / (4 - 0) = 0.75. The divisor
    // cannot be 0, since equal corners were handled above.
    return AddCapContacts((Along(High, axis) - Along(Middle, axis)) / (Along(High, axis) - Along(Low, axis)));
  }

 private:
  static constexpr int Low = 0, Middle = 1, High = 2;
  struct Corner {
    int vertex;
    QORPolyOverlayTip* tip;
  };

  double Along(int corner, int axis) const { return _corners[corner].tip->position[axis]; }
  QORPolyOverlayBar* GetSide(int from, int to) const {
    return GetOrCreateBarOfVertexPair(_face, _corners[from].vertex, _corners[to].vertex);
  }

  HRESULT JoinAllCorners() {
    HRESULT code = S_OK;
    for (int i = 0; i < 3 && SUCCEEDED(code); ++i) {
      QORPolyOverlayPoint* point = nullptr;
      code = _overlay.AddPointOnElements(_corners[i].tip, _corners[(i + 1) % 3].tip, point);
    }
    return code;
  }

  /// The segment from a point at the middle corner to an end, along which the long side covers a short one.
  HRESULT AddSegmentToEnd(QORPolyOverlayPoint* atMiddle, int end) {
    QORPolyOverlayPoint* atEnd = nullptr;
    // The result code is not needed, as a failure shows as a null point in the check below.
    _overlay.GetOrAddPointOfElement(_corners[end].tip, atEnd);
    QORPolyOverlayBar *shortSide = GetSide(Middle, end), *longSide = GetSide(Low, High);
    if (!atMiddle || !atEnd || !shortSide || !longSide) return E_FAIL;
    QORPolyOverlaySegment* segment = nullptr;
    if (atMiddle->IsBetweenTips() && !_snap)
      return _overlay.AddSegmentOnElements(shortSide, longSide, atMiddle, atEnd, segment);
    return _overlay.AddSegmentBetweenPoints(atMiddle, atEnd, shortSide, longSide, _snap, segment);
  }

  // Middle coincides with the near end, so the short side to the far end spans the whole long side
  // and one segment is enough.
  HRESULT AddNeedleContacts(int nearEnd, int farEnd) {
    QORPolyOverlayPoint* point = nullptr;
    const HRESULT code = _overlay.AddPointOnElements(_corners[Middle].tip, _corners[nearEnd].tip, point);
    return FAILED(code) ? code : AddSegmentToEnd(point, farEnd);
  }

  HRESULT AddCapContacts(double weightOfLow) {
    QORPolyOverlayBar* longSide = GetSide(Low, High);
    if (!longSide) return E_FAIL;
    double weights[3] = {weightOfLow, 1 - weightOfLow, 0};
    ClampBarParameters(weights[0], weights[1]);
    // The weights were computed from Low to High, but must follow the bar's own direction, which
    // may start at High.
    if (longSide->GetTip(0) != _corners[Low].tip) std::swap(weights[0], weights[1]);

    QORPolyOverlayTip* middle = _corners[Middle].tip;
    QORPolyOverlayPoint prototype;
    prototype.side[0].SetSupport(middle);
    prototype.side[1].SetSupportAndCoordinates(longSide, weights, false);
    // Both sides take the middle tip's exact position instead of one interpolated on the long
    // side, so the contact has no gap.
    for (QORPolyCopoint& side : prototype.side) side.SetPosition(middle->position);
    prototype.SetPosition(middle->position);
    QORPolyOverlayPoint* point = nullptr;
    HRESULT code = _overlay.AddPointWithTipSnapping(prototype, _snap, point);
    if (SUCCEEDED(code)) code = AddSegmentToEnd(point, Low);
    return FAILED(code) ? code : AddSegmentToEnd(point, High);
  }

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayFace* _face;
  bool _snap;
  Corner _corners[3];
};

}  // namespace

HRESULT AddDegenerateTriangleContacts(QORPolyBodyOverlay& overlay, const Triangle& key, bool snap) {
  QORPolyOverlayFace* face = overlay.GetFace(key.cellId);
  int vertices[3];
  if (!face || FAILED(GetTriangleVertices(face, key.triangle, vertices))) return E_FAIL;
  SetTriangleSided(face, key.triangle);
  return FlatTriangle(overlay, face, vertices, snap).AddContacts();
}

}  // namespace PolyOverlay
