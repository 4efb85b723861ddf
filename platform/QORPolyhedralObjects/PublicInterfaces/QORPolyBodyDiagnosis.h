#pragma once

#include <vector>

#include "QORPolyBody.h"

/// What checks found wrong with a body, one record each. It hangs on the body; copies start without.
class QOR_EXPORT QORPolyBodyDiagnosis final : public QORIPolyLayer {
 public:
  struct Error {
    int code;
    int nbCells;        ///< up to two cells are named
    int dimensions[2];  ///< with the tag they name a cell also after others were deleted
    unsigned tags[2];
  };
  explicit QORPolyBodyDiagnosis(const QORPolyClassId& id) : _id(id) {}
  QORPolyClassId GetClassId() const override { return _id; }

  void LogError(int code, const QORPolyCell* first = nullptr, const QORPolyCell* second = nullptr);
  void Clear() { _errors.clear(); }
  std::span<const Error> GetErrors() const { return _errors; }
  /// Some code has bit 1.
  bool HasFatalErrors() const;

  double tolerance = -1;  ///< that of the last check; negative: none

 private:
  QORPolyClassId _id;
  std::vector<Error> _errors;
};
using QORPolyBodyGeoDiagnosis = QORPolyBodyDiagnosis;

namespace Poly {
/// What is wrong with the cells of the body and how they hang together. Made when it is first asked for.
QOR_EXPORT QORPolyBodyDiagnosis* GetDiagnosis(QORPolyBody& body);
/// What is wrong with its shape.
QOR_EXPORT QORPolyBodyGeoDiagnosis* GetGeoDiagnosis(QORPolyBody& body);
/// The same, but null as long as nobody has asked for it.
QOR_EXPORT QORPolyBodyGeoDiagnosis* FindGeoDiagnosis(const QORPolyBody& body);
/// Answers from what `QORPolyBodyChecker` has logged, without a new check: S_OK when that is nothing, S_FALSE
/// for anomalies, and E_FAIL for fatal errors. A sheet is valid, though other checks may have logged that it
/// is open.
QOR_EXPORT HRESULT IsValid(const QORPolyBody& body);
}  // namespace Poly
