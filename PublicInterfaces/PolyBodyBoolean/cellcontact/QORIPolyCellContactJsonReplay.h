#pragma once

#include <span>

#include "PolyJSONReplay.h"
#include "QORPolyBodyCellContact.h"
#include "QORPolyBodyOperandInfo.h"

class QORPolyBodyCellContactOptions;

/// Records the runs of `QORPolyBodyCellContactOperator`. The client's library implements it; the operator
/// does not look at the codes that it returns.
class QOR_EXPORT QORIPolyCellContactJsonReplay : public PolyJSON::IReplay {
 public:
  /// "QORPolyBodyCellContact"
  static const char* GetName();

  /// Called at the start of every `ComputeContacts`.
  virtual HRESULT RecordInputs(std::span<const QORPolyBodyOperandInfo> operands,
                               const QORPolyBodyCellContactOptions& options) = 0;
  /// Called at the end of every `GetCellContact` with all that the caller has been told.
  virtual HRESULT RecordContacts(std::span<const QORPolyBodyCellContact::CellContact> contacts) = 0;
  /// Called at the end of every `ComputeImprint` after which the caller holds a body.
  virtual HRESULT RecordImprint(const QORPolyBody* result) = 0;
};
