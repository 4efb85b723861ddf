#pragma once

#include <functional>
#include <memory>
#include <span>

#include "QORPolyBody.h"
#include "QORPolyBodyCellContact.h"
#include "QORPolyBodyCellContactOptions.h"
#include "QORPolyBodyOperandInfo.h"

class QORPolyBodyNaryObserver;

/// Finds where cells of one or several bodies touch, and can build a body in which these places are faces of
/// their own.
///
///     QORPolyBodyCellContactOperator contacts(QORPolyBodyCellContactOptions(QORGetDefaultTolerance(), {}));
///     const QORPolyBodyOperandInfo operands[] = {{&a, nullptr, 0}, {&b, &placement, 1}};
///     if (SUCCEEDED(contacts.ComputeContacts(operands)))
///       contacts.GetCellContact([&](const QORPolyBodyCellContact::CellContact& contact) {
///         use(contact);
///         return S_OK;
///       });
///
/// The bodies are not changed. They and their transformations must outlive the use of the operator. Copies of
/// an operator share one state; one that was moved from answers E_FAIL. It is used from one thread, and may
/// itself use several; the result does not depend on them.
class QOR_EXPORT QORPolyBodyCellContactOperator {
 public:
  using ContactVisitor = std::function<HRESULT(const QORPolyBodyCellContact::CellContact&)>;

  explicit QORPolyBodyCellContactOperator(const QORPolyBodyCellContactOptions& options);

  /// Forgets what an earlier call has found. All tags must differ. After a failure there are no contacts.
  /// E_INVALIDARG for a contact tolerance that is negative or not finite.
  HRESULT ComputeContacts(std::span<const QORPolyBodyOperandInfo> operands);
  /// Looks for contacts between cells of one body. The transformation may be null.
  HRESULT ComputeContacts(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);

  /// Calls the visitor with each contact, always in the same order. What it returns is ignored.
  void GetCellContact(const ContactVisitor& visitor) const;

  /// Builds one body out of all operands, in which the curves and the borders of the contacts are edges. The
  /// operands have no cells in common there. Corners of contacts that lie near each other, or near a vertex
  /// of a mesh, become one: at the default resolution they may move by a third of a millimetre. To be called
  /// once after `ComputeContacts`. The observer may be null. A failure leaves `result` as it was.
  HRESULT ComputeImprint(zul::SharedPtr<QORPolyBody>& result, QORPolyBodyNaryObserver* observer);

  class Impl;

 private:
  std::shared_ptr<Impl> _implementation;
};
