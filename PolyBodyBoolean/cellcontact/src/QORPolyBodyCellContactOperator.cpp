/*
 * Passes the calls on to a shared implementation, which keeps the results between them.
 * ComputeContacts has to succeed before GetCellContact has something to show.
 */
#include "QORPolyBodyCellContactOperator.h"

#include "QORPolyBodyCellContactOperatorImpl.h"

QORPolyBodyCellContactOperator::QORPolyBodyCellContactOperator(const QORPolyBodyCellContactOptions& options)
    : _implementation(std::make_shared<Impl>(options)) {}

HRESULT QORPolyBodyCellContactOperator::ComputeContacts(std::span<const QORPolyBodyOperandInfo> operands) {
  // Without an implementation, as after a move, the calls fail or do nothing.
  return _implementation ? _implementation->ComputeContacts(operands) : E_FAIL;
}

HRESULT QORPolyBodyCellContactOperator::ComputeContacts(const QORPolyBody& body,
                                                        const QORMathTransformation* transformation,
                                                        int tag) {
  // The operand lives on the stack and the span just points to it, so it is valid during this call
  // alone.
  const QORPolyBodyOperandInfo operand = {const_cast<QORPolyBody*>(&body), transformation, tag};
  return ComputeContacts({&operand, 1});
}

void QORPolyBodyCellContactOperator::GetCellContact(const ContactVisitor& visitor) const {
  if (_implementation) _implementation->GetCellContact(visitor);
}

HRESULT QORPolyBodyCellContactOperator::ComputeImprint(zul::SharedPtr<QORPolyBody>& result,
                                                       QORPolyBodyNaryObserver* observer) {
  return _implementation ? _implementation->ComputeImprint(result, observer) : E_FAIL;
}
