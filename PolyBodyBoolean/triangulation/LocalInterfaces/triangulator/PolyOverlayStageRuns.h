#pragma once

#include "QORPolyOverlayTriangulatorN.h"

/// The tail that all operations share once the contacts of their overlay are found: `Triangulate`, then
/// `PostProcessContacts`. Callbacks and debug contexts may be null.
namespace PolyOverlay {

/// Cuts the triangles along the contacts in one run. Returns S_FALSE when all points join tips already. With
/// `resolvesCrossings`, contacts may cross each other inside a triangle. Otherwise they must not.
HRESULT Triangulate(QORPolyBodyOverlay& overlay, const QORPolyOverlayTriangulatorN::TipPosition* tipPosition,
                    QORPolyOverlayDebug* debug, bool resolvesCrossings = false);
/// Cuts the triangles of one operand only.
HRESULT Triangulate(QORPolyOverlayOperand& operand,
                    const QORPolyOverlayTriangulatorN::TipPosition* tipPosition, QORPolyOverlayDebug* debug,
                    bool resolvesCrossings = false);

/// Brings the tips that are in contact to one position and merges those of one cell, unless the options ask
/// for conformal regularisation.
HRESULT PostProcessContacts(QORPolyBodyOverlay& overlay,
                            const QORPolyOverlayTriangulatorN::ClusterPosition* position,
                            QORPolyOverlayDebug* debug);
HRESULT PostProcessContacts(QORPolyOverlayOperand& operand,
                            const QORPolyOverlayTriangulatorN::ClusterPosition* position,
                            QORPolyOverlayDebug* debug);

/// What `CompleteTipContacts` adds after it has joined all tips of each cluster with each other.
enum TipCompletion : unsigned {
  CloseBarContacts = 1,  ///< the segments that follow from those that are there
  AddImplicitSegmentsAndPatches =
      2  ///< segments and patches wherever bars and triangles have the same clusters as corners
};
HRESULT CompleteTipContacts(QORPolyBodyOverlay& overlay, unsigned mode);
/// Works on the whole overlay of the operand.
HRESULT CompleteTipContacts(QORPolyOverlayOperand& operand, unsigned mode);
inline HRESULT CompleteImplicitElementsDefault(QORPolyBodyOverlay& overlay) {
  return CompleteTipContacts(overlay, CloseBarContacts);
}

/// The value of the environment variable "QORPolyBodyOverlayWithEditableBody", read once; 0 without it.
int IsEditableBodyMode();

/// Frees the boxes and normals that the faces keep for their triangles. They come back when they are needed.
void ReleaseFaceCaches(QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
