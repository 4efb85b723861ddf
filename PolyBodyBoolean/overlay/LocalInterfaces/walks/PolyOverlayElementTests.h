#pragma once

#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"

namespace PolyOverlay {

// Local questions about an element and what lies around it.

/// Returns true if a is an end or a corner of b, or a side of it.
bool IsSubElementOf(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b);
/// Returns true if a is not null and b is null, is a, or has a as a sub-element.
bool IsSameOrSubElement(const QORPolyOverlayElement* a, const QORPolyOverlayElement* b);

/// Returns true if a bar of some face joins two tips.
bool AreTipsJoinedInCommonFace(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b);
/// Returns true if fewer than two triangles of their operand have the two tips as a side.
bool HasFewerThanTwoFaceSides(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b);  // spare
/// Returns true if fewer than two triangles in play lie around a bar and those that coincide with it.
bool HasFewerThanTwoUnkeptTrianglesAround(const QORPolyBodyOverlay& overlay, const Bar& key);
/// Returns true if the operand is not manifold along the bar.
bool HasMoreThanTwoTrianglesAround(const QORPolyOverlayBar* bar);
/// Returns true if the bar has no length and the first triangle around it is marked as flat.
bool IsZeroLengthBarOnOneSidedTriangle(const QORPolyBodyOverlay& overlay, const Bar& key);
/// Return true if two tips are at exactly one place. Where the faces carry exact points, these decide.
bool AreTipsAtOnePlace(const QORPolyOverlayTip* a, const QORPolyOverlayTip* b);
bool AreVerticesAtOnePlace(const QORPolyBodyOverlay& overlay, const Tip& a, const Tip& b);
/// Returns true if the two ends of the bar are at one place.
bool IsBarDegenerated(const QORPolyOverlayBar* bar);
bool AreAllTrianglesAroundTipForced(const QORPolyBodyOverlay& overlay, const Tip& key);

/// Returns true if a tip or a bar lies on the free border of its operand. A solid has none.
bool IsOnOperandBoundary(const QORPolyOverlayElement* element);
bool IsOnEdgeCell(const QORPolyBodyOverlay& overlay, const Tip& key);
bool IsOnEdgeCell(const QORPolyBodyOverlay& overlay, const Bar& key);
/// Returns true if the element lies in the face or on its border.
bool IsElementOnFace(const QORPolyOverlayFace* face, const QORPolyOverlayElement* element);
/// Returns true if the face is editable and had the triangle before its first edit.
bool IsInitialFaceTriangle(const QORPolyOverlayFace* face, int triangle);

}  // namespace PolyOverlay
