#pragma once

#include <map>
#include <memory>

#include "PolyCellContactRecords.h"
#include "QORPolyBodyCellContactOperator.h"

class QORIPolyCellContactJsonReplay;
class QORPolyCellContactTriangleOverlap;
class QORPolyOverlayDebug;

/// The state of an operator and its copies. It owns the overlay of the last run, to whose cells, tips and
/// triangles the contacts point.
class QORPolyBodyCellContactOperator::Impl {
 public:
  using ContactMap = std::map<PolyOverlay::CellContact::CellPair, PolyOverlay::CellContact::ContactEntry>;

  explicit Impl(const QORPolyBodyCellContactOptions& options);
  ~Impl();

  HRESULT ComputeContacts(std::span<const QORPolyBodyOperandInfo> operands);
  void GetCellContact(const ContactVisitor& visitor) const;
  /// Edits the overlay, and puts all points of the contacts on tips.
  HRESULT ComputeImprint(zul::SharedPtr<QORPolyBody>& result, QORPolyBodyNaryObserver* observer);

 private:
  void Clear();
  HRESULT CreateOverlay(std::span<const QORPolyBodyOperandInfo> operands);
  HRESULT DetectContacts();
  HRESULT ComputeOverlapInfo();

  const QORPolyBodyCellContactOptions _options;
  QORPolyBodyCellContactOptions _inFrame;  ///< the same with the contact tolerance in the overlay's frame
  std::shared_ptr<QORIPolyCellContactJsonReplay> _recorder;  ///< null unless runs are recorded
  std::shared_ptr<QORPolyBodyOverlayOptions> _overlayOptions;
  std::shared_ptr<QORPolyBodyOverlay> _overlay;
  const QORMathTransformation* _frame = nullptr;  ///< from the overlay's frame into the caller's; null: none
  std::unique_ptr<QORPolyOverlayDebug> _debug;    ///< null unless the environment asks for it
  std::unique_ptr<QORPolyCellContactTriangleOverlap> _overlaps;
  ContactMap _contacts;
};
