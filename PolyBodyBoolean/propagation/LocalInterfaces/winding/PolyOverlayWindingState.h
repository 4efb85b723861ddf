#pragma once

#include "PolyOverlayForward.h"
#include "QORResult.h"

// Forgetting, seeding and reading what a propagation has stored in the faces. Jumps are never forgotten.

namespace PolyOverlay {

/// Forgets the volumes on both sides of all triangles.
void ClearVolume(QORPolyBodyOverlay& overlay);
/// Forgets the winding numbers with respect to one operand, or to all for a negative index, so that the next
/// propagation computes them again.
void ResetWindingNumbers(QORPolyBodyOverlay& overlay, int operand);
void ClearVolumeAndWN(QORPolyBodyOverlay& overlay);

// The rest is for overlays of two operands. The "other" operand is the one to which the face does not belong.

/// What GetOtherOperandSecondWN answers for a number that is not known.
inline constexpr int UnknownWindingNumber = -1024;

/// Fixes the other operand's number at the back of the whole face, unless it is known already.
void SeedFaceWindingNumber(QORPolyOverlayFace* face, int windingNumber);
/// Fixes it at the back of one triangle. Fails when it is known to be another.
HRESULT UpdateOtherOperandWN(QORPolyOverlayFace* face, int triangle, int windingNumber);
int GetOtherOperandSecondWN(const QORPolyOverlayFace* face, int triangle);
/// The rules of tolerant booleans keep their choice in that number. Returns 1 for a triangle that they have
/// chosen for the result, -1 for one that is turned over there, and 0 for all others.
int GetChosenSide(const QORPolyOverlayFace* face, int triangle);

/// These write the numbers of operands 0 and 1: in front, at the back, and the jumps. They fail, and write
/// nothing, when the face has nowhere to keep them.
HRESULT GetTotalWNPair(const QORPolyOverlayFace* face, int triangle, int pair[2]);
HRESULT GetSecondWNPair(const QORPolyOverlayFace* face, int triangle, int pair[2]);
HRESULT GetFirstWNPair(const QORPolyOverlayFace* face, int triangle, int pair[2]);  // spare

}  // namespace PolyOverlay
