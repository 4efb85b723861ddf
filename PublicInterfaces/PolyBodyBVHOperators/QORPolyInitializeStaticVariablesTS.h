#pragma once

#include "QORExport.h"
#include "QORResult.h"

/// Sets up now what the library would set up at its first use, so that the first query is as quick as the
/// others. Nobody has to.
class QOR_EXPORT QORPolyInitializeStaticVariablesTS {
 public:
  virtual ~QORPolyInitializeStaticVariablesTS() = default;
  /// Any thread may call it at any time; only the first call does something. Always S_OK.
  virtual HRESULT InitializeStaticVariables();
};
