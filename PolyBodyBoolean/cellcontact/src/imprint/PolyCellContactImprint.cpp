#include "QORPolyBodyCellContactOperatorImpl.h"

HRESULT QORPolyBodyCellContactOperator::Impl::ComputeImprint(zul::SharedPtr<QORPolyBody>&,
                                                             QORPolyBodyNaryObserver*) {
  return E_NOTIMPL;
}
