#include "QORMathStreamJSONServices.h"

const QORMathStreamJSONServices& QORMathStreamJSONServices::Default() {
  static const QORMathStreamJSONServices services;
  return services;
}

bool QORMathStreamJSONServices::CheckAndGet(const JUVSysJSONValue& document, const QORUnicodeString& key,
                                            std::vector<double>& target) const {
  std::vector<double> numbers;
  if (!CheckAndGet<std::vector<double>>(document, key, numbers)) return false;
  if (!target.empty() && target.size() != numbers.size()) return false;
  target = std::move(numbers);
  return true;
}
