#pragma once

#include <vector>

#include "PolyOverlayOperation.h"

class QORPolyBody;
class QORPolyBodyNaryObserver;

namespace PolyOverlay {

/// Up to four requests for one side of one operand of an overlay, each with the observer that gets its body.
/// A single request for a solid that a surface splits gives a solid; all others give surfaces. Only a surface
/// closes the cut through a solid.
class SplitOperationList : public OverlayOperation {
 public:
  /// The side is a `SelectedSide`. Observers are not owned; the first one may be null.
  SplitOperationList(unsigned operand, int side, QORPolyBodyNaryObserver* observer)
      : _requests{{operand, side, observer}} {}

  /// E_FAIL, and nothing is added, when there are four already.
  HRESULT AddOperation(unsigned operand, int side, QORPolyBodyNaryObserver* observer);

  /// A lump of a solid that a surface leaves whole while it cuts others lies on both sides, not on none.
  void SetKeepWholeLumps(bool on) { _keepsWholeLumps = on; }

  /// Cuts the triangles along the contacts first. Only the observers get the results.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override;
  /// The caller releases the body of the first request, which is null when it is empty. S_FALSE when the
  /// overlay is not conformal.
  HRESULT BuildResults(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
                       QORPolyBody*& first, QORPolyOverlayDebug* debug) const;

 private:
  struct Request {
    unsigned operand;
    int side;
    QORPolyBodyNaryObserver* observer;
  };

  std::vector<Request> _requests;
  bool _keepsWholeLumps = false;
};

}  // namespace PolyOverlay
