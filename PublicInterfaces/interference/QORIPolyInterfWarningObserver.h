#pragma once

#include "QORExport.h"

class QORPolyInterferenceWarning;

/// Hears the warnings of an interference operator while it runs. Several threads may tell it at once.
class QOR_EXPORT QORIPolyInterfWarningObserver {
 public:
  virtual ~QORIPolyInterfWarningObserver() = default;
  virtual void ProcessWarning(const QORPolyInterferenceWarning* warning) = 0;

 protected:
  QORIPolyInterfWarningObserver() = default;
  QORIPolyInterfWarningObserver(const QORIPolyInterfWarningObserver&) = default;
  QORIPolyInterfWarningObserver& operator=(const QORIPolyInterfWarningObserver&) = default;
};
