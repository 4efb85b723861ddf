#pragma once

#include "JUVSysJSONValue.h"
#include "QORResult.h"

/// Reads JSON texts.
class QOR_EXPORT JUVSysJSON {
 public:
  /// A text that is no JSON, or is nested deeper than any sound document, fails and leaves the value null.
  HRESULT Load(JUVSysJSONValue& value, const QORUnicodeString& text) const;
};
