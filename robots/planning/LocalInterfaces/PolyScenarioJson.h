#pragma once

#include "JUVSysJSONValue.h"

class QORPolyInterferenceOper;

/// Pieces that the scenarios of robots and of assemblies share.
namespace Poly::Planning {

/// The settings of an operator, as an object that can take more members.
JUVSysJSONObject GetOperatorSettings(QORPolyInterferenceOper& oper);

template <class Range>
JUVSysJSONArray ToJsonArray(const Range& values) {
  JUVSysJSONArray array;
  for (const auto& value : values) array.Push(value);
  return array;
}

inline JUVSysJSONObject ToJsonObject(std::initializer_list<JUVSysJSONPair> members) {
  JUVSysJSONObject object;
  for (const JUVSysJSONPair& member : members) object.Push(member);
  return object;
}

}  // namespace Poly::Planning
