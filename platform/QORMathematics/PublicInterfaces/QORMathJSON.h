#pragma once

#include "JUVSysJSONValue.h"
#include "QORMathTransformation.h"

/// Writes values of geometry as JSON: points and vectors as three numbers, transformations and frames as
/// objects.
class QOR_EXPORT QORMathJSON {
 public:
  static JUVSysJSONValue json(const QORMathPoint& point);
  static JUVSysJSONValue json(const QORMathVector& vector);
  /// "Matrix": nine numbers, row by row; "Vector": three.
  static JUVSysJSONValue json(const QORMathTransformation& transformation);
  /// "Origin", "First", "Second" and "Third".
  static JUVSysJSONValue json(const QORMathAxis& axis);

  /// Writes the document as a text file; fails when the file cannot be written to its end.
  static HRESULT writeToFile(const JUVSysJSONValue& value, const QORUnicodeString& fileName);
};
