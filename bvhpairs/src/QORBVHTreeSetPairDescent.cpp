#include "QORBVHTreeSetPairDescent.h"

#include "PolyMeetingObjects.h"

HRESULT QORBVHTreeSetPairDescent::Descend(BVHTreePairProcessor& processor) const {
  const auto first = zul::SharedPtr<QORBVHTree>::Attach(_first.GetTree());
  const auto second = zul::SharedPtr<QORBVHTree>::Attach(_second.GetTree());
  if (!first || !second) return E_FAIL;
  for (const auto& [a, b] : PolyFindMeetingObjects(*first, second.get(), _areClose))
    if (_first.IsActivated(*a) && _second.IsActivated(*b) &&
        processor.ProcessTreePair(_first.GetTree(*a), _first.GetTransformation(*a), _second.GetTree(*b),
                                  _second.GetTransformation(*b)) != S_OK)
      return S_FALSE;
  return S_OK;
}
