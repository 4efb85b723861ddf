/*
 * Visits the pairs of objects from two scenes that the closeness test accepts, and hands both
 * trees with their transformations to the processor. Pairs with an object that is not activated
 * are skipped, and any answer but S_OK becomes S_FALSE.
 */
#include "QORBVHTreeSetPairDescent.h"

#include "PolyMeetingObjects.h"

HRESULT QORBVHTreeSetPairDescent::Descend(BVHTreePairProcessor& processor) const {
  const auto first = zul::SharedPtr<QORBVHTree>::Attach(_first.GetTree());
  const auto second = zul::SharedPtr<QORBVHTree>::Attach(_second.GetTree());
  if (!first || !second) return E_FAIL;
  return PolyVisitMeetingObjects(
      _first, &_second, _areClose, [&](const QORBVHNodeConst& a, const QORBVHNodeConst& b) -> HRESULT {
        if (!_first.IsActivated(a) || !_second.IsActivated(b)) return S_OK;
        const HRESULT code = processor.ProcessTreePair(_first.GetTree(a), _first.GetTransformation(a),
                                                       _second.GetTree(b), _second.GetTransformation(b));
        return code == S_OK ? S_OK : S_FALSE;
      });
}
