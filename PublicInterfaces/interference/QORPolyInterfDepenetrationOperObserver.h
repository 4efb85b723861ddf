#pragma once

#include "QORPolyObserver.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyInterfDepenetrationList;
class QORPolyInterfDepenetrationOper;
class QORTolerance;

/// Follows the life of a QORPolyInterfDepenetrationOper.
class QOR_EXPORT QORPolyInterfDepenetrationOperObserver
    : public QORPolyObserver<QORPolyInterfDepenetrationOperObserver> {
 public:
  ~QORPolyInterfDepenetrationOperObserver() override = default;
  /// Only an observer that a recorder of runs registers is there early enough to hear this.
  virtual void OnConstruction(const QORTolerance& tolerance) = 0;
  virtual void OnSetOperands(QORPolyBody& first, const QORMathTransformation* firstPosition, int firstTag,
                             QORPolyBody& second, const QORMathTransformation* secondPosition,
                             int secondTag) = 0;
  virtual void OnRun(HRESULT code, QORPolyInterfDepenetrationOper& oper) = 0;
  /// The list may be null.
  virtual void OnGetResult(QORPolyInterfDepenetrationList* list) = 0;
};
