#pragma once

#include <span>

#include "QORPolyHoleFilling.h"
#include "QORPolyIndexLinkedList.h"

class QORProgressCallback;

/// Bridges the gaps that closed curves enclose: the triangles that face each other across a gap are forced
/// out of play, and a new face of the first operand takes their place. The new faces have no contacts yet.
class HealWithHoleFilling {
 public:
  /// The nodes of the curves lie on points between the two sheets. Loops that do not part a sheet, or beside
  /// which the sheets lie no nearer than the tolerance, are passed over. At the end the overlay has no
  /// points. The new triangles keep near the sheets, whose distance is measured with the fill tolerance;
  /// the search for triangles reaches farther by the resolution. Observer and callback may be null. Returns
  /// S_FALSE if there was no gap, and E_FAIL if none could be filled.
  HRESULT Run(std::span<const QORPolyIndexLinkedList> borders, QORPolyBodyOverlay& overlay,
              double fillTolerance, double overlayingTolerance, double resolution,
              QORPolyHoleFilling::Observer* observer, QORProgressCallback* progress);

  bool leavesGap = false;  ///< the last run could not fill one, and has left the sheets there as they were
};
