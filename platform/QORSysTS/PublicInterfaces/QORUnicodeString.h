#pragma once

#include <string>

#include "QORExport.h"

using QORString = std::string;

/// A text in UTF-8: names of layers, files and members of documents.
class QOR_EXPORT QORUnicodeString {
 public:
  QORUnicodeString() = default;
  QORUnicodeString(std::string text) : _text(std::move(text)) {}
  /// Null gives the empty text.
  QORUnicodeString(const char* text) : _text(text ? text : "") {}

  const char* ConvertToChar() const { return _text.c_str(); }
  const std::string& ToString() const { return _text; }
  bool IsEmpty() const { return _text.empty(); }
  bool operator==(const QORUnicodeString&) const = default;
  auto operator<=>(const QORUnicodeString&) const = default;

 private:
  std::string _text;
};
