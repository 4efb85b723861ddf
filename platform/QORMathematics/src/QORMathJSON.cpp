/*
 * Turns geometry into JSON values and writes such values to disk. Points, vectors and matrices all
 * pass through one helper that copies a run of doubles into an array; transformations and frames
 * become objects built from those arrays.
 */
#include "QORMathJSON.h"

#include <fstream>
#include <span>

namespace {

JUVSysJSONValue Numbers(std::span<const double> numbers) {
  JUVSysJSONArray array;
  for (const double number : numbers) array.Push(number);
  return array;
}

}  // namespace

// The span of 3 relies on x, y and z lying side by side in the object.
JUVSysJSONValue QORMathJSON::json(const QORMathPoint& point) { return Numbers({point.data(), 3}); }
JUVSysJSONValue QORMathJSON::json(const QORMathVector& vector) { return Numbers({vector.data(), 3}); }

JUVSysJSONValue QORMathJSON::json(const QORMathTransformation& transformation) {
  JUVSysJSONObject object;
  object.Push({"Matrix", Numbers({transformation.GetMatrix().data(), 9})});
  object.Push({"Vector", json(transformation.GetVector())});
  return object;
}

JUVSysJSONValue QORMathJSON::json(const QORMathAxis& axis) {
  JUVSysJSONObject object;
  object.Push({"Origin", json(axis.GetOrigin())});
  object.Push({"First", json(axis.GetFirstDirection())});
  object.Push({"Second", json(axis.GetSecondDirection())});
  object.Push({"Third", json(axis.GetThirdDirection())});
  return object;
}

HRESULT QORMathJSON::writeToFile(const JUVSysJSONValue& value, const QORUnicodeString& fileName) {
  QORUnicodeString text;
  value.Stringify(text, true, "");
  std::ofstream file(fileName.ToString());
  file << text.ToString() << '\n';
  // Closing flushes the buffer, so a write error that appears only now still reaches the test
  // below. A file that could not be opened fails the same test.
  file.close();
  return file ? S_OK : E_FAIL;
}
