#pragma once

#include "PolyMap.h"
#include "PolyOverlayOperation.h"

class QORPolyBodyNaryObserver;

/// Keeps of each of two operands, solids or surfaces, the part on a chosen side of the other. The outside of
/// a surface is where its normals point.
class QORPolyOverlayCombineOperator : public PolyOverlay::OverlayOperation {
 public:
  /// A region with respect to one operand, and so the part of the OTHER operand that is wanted: in an array
  /// of two, element 0 chooses from the second operand and element 1 from the first.
  enum Side : int { Inside = -1, Nothing = 0, Outside = 1, Everywhere = 2 };
  enum Status : int { Fine = 0, Failed = 1, NotComputable = 2, EmptyResult = 3 };

  /// Modes 1 to 5 are the union, the first minus the second, the second minus the first, the intersection,
  /// and everything. The observer may be null.
  QORPolyOverlayCombineOperator(int mode, QORPolyBodyNaryObserver* observer);
  /// Keeps a part of one operand only; see `SetSide`.
  QORPolyOverlayCombineOperator(int operand, int side, QORPolyBodyNaryObserver* observer);

  /// Enters which part of the operand is wanted: -1 for that outside the other, 1 for that inside, 3 for all
  /// of it, and -2, 0 or 2 for none. Other values change nothing.
  static void SetSide(int side, int operand, Side sides[2]);
  /// What a surface does not reach within a solid counts as lying on the wanted side.
  void SetDefaultSide(bool on) { _usesDefaultSide = on; }

  /// Cuts the triangles along the contacts first. Only the observer gets the result.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override;
  /// S_OK with a body, which the caller releases. S_FALSE without one, when the result is empty or a surface
  /// does not part the other operand into two sides. The status is written only when there is no body. The
  /// overlay keeps the winding numbers that were found, and gets its jumps back.
  HRESULT BuildResult(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                      QORPolyBody*& result, Status& status, QORPolyOverlayDebug* debug);

  /// Propagates again after the thin volumes of a solid, and the scales of the surface inside it, have been
  /// removed. The overlay must be without winding numbers. S_FALSE when neither operand is a solid.
  static HRESULT RetryWithScaleClean(QORPolyBodyOverlay& overlay, const Side sides[2],
                                     QORMapOfIntToInt& merged, QORPolyOverlayDebug* debug);
  /// `firstIsVolume` is 1 when operand 0 is the solid and operand 1 the surface, else 0.
  static HRESULT RemoveScales(QORPolyBodyOverlay& overlay, int firstIsVolume, QORMapOfIntToInt& merged);
  /// For two surfaces: removes the scales of each, and forgets all winding numbers.
  static HRESULT ClearSurfacesScales(QORPolyBodyOverlay& overlay);

 private:
  Side _sides[2] = {Nothing, Nothing};
  QORPolyBodyNaryObserver* _observer;
  bool _usesDefaultSide = false;
};
