#pragma once

#include "PolyOverlayElementWalks.h"
#include "PolyOverlayKeySet.h"

namespace PolyOverlay {

// Sweeps over the elements between two stages.

/// Returns true if a triangle has no area: as its state says when that is known, else by an exact test.
bool IsTriangleDegenerated(QORPolyOverlayFace* face, int triangle);
bool IsOverlayTriangleDegenerated(const QORPolyOverlayTriangle* triangle);
/// Returns true for a bar without length and for a triangle without area.
bool IsElementDegenerated(const QORPolyOverlayElement* element);
/// Inserts all triangles without area that are not forced out of play, in the order of faces and numbers.
HRESULT FindDegeneratedTriangles(QORPolyBodyOverlay& overlay, KeySet<Triangle>& triangles);

/// Removes the records of the elements on which no contact lies.
void RemoveUselessElements(QORPolyBodyOverlay& overlay);
/// The same; then, unless the overlay is conformal, bars and triangles that are added get their tips at once.
void RemoveBareElements(QORPolyBodyOverlay& overlay);
/// Gives every bar its tips and every triangle its tips and bars, now and from now on.
HRESULT CompleteElementIncidences(QORPolyBodyOverlay& overlay);
/// Give a record to every triangle around the accepted bars.
HRESULT AddTrianglesIncidentToBars(QORPolyBodyOverlay& overlay, BarFilter filter);
HRESULT AddTrianglesIncidentToBars(QORPolyOverlayOperand* operand, BarFilter filter);

}  // namespace PolyOverlay
