#pragma once

#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBoolean.h"
#include "QORUnicodeString.h"

class QORPolyBodyBooleanOptions;
class QORechExt;

/// What a recorder of runs (see `QORechHandle`) attaches to a `QORPolyBodyBoolean` to capture one attempt. It
/// hears the filiation in place of the caller's observer, and has to pass it on.
class QOR_EXPORT QORPolyBodyBooleanObserver : public QORPolyBodyNaryObserver {
 public:
  virtual void ReactToRun(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
                          const QORPolyBody& second, const QORMathTransformation* secondTransformation,
                          const QORPolyBodyBooleanOptions& options) = 0;
  /// `observer` is the caller's and may be null.
  virtual void ReactToGetResult(QORPolyBoolean::BooleanOperation operation,
                                QORPolyBodyNaryObserver* observer) = 0;

  /// The name and the context under which the recorder is told that the capture is over.
  virtual QORString GetHandle() const = 0;
  virtual QORechExt* GetContext() const = 0;
};
