#pragma once

#include "JUVSysJSONValue.h"

/// Reads typed members of JSON documents.
class QOR_EXPORT QORMathStreamJSONServices {
 public:
  static const QORMathStreamJSONServices& Default();

  /// True when the document has such a member of the target's kind, which the target then holds. Otherwise
  /// the target is as it was. The kinds are those of `JUVSysJSONValue::Get`.
  template <class T>
  bool CheckAndGet(const JUVSysJSONValue& document, const QORUnicodeString& key, T& target) const {
    JUVSysJSONValue member;
    return document.GetMember(key, member) && member.Get(target);
  }
  /// A vector that is not empty asks for exactly so many numbers.
  bool CheckAndGet(const JUVSysJSONValue& document, const QORUnicodeString& key,
                   std::vector<double>& target) const;
};
