#pragma once

#include <set>

#include "QORPolyBody.h"
#include "QORPolyPPRobotChecker.h"
#include "QORPolyPPRobotServices.h"

/// Those of the robot services that need the interference engine or the sweep.
namespace QORPolyPPRobotServices {

/// Returns the settings of an operator, and its "type" if it is one of the four kinds of clash.
QOR_EXPORT JUVSysJSONValue ToJson(QORPolyInterferenceOper& oper);
/// Returns a new operator, which the caller deletes, or null unless the document names one of those kinds.
QOR_EXPORT QORPolyInterferenceOper* FromJson(const JUVSysJSONValue& document);

/// Returns the space that bodies of the robot need along a path, with a face for each body by increasing id.
/// The bodies are those with the ids given or, with `exclude`, all others. Returns null if none could be
/// swept.
QOR_EXPORT zul::SharedPtr<QORPolyBody> Sweep(const QORPolyPPPath& path, QORPolyPPRobotChecker& checker,
                                             std::set<int> ids, bool exclude);

}  // namespace QORPolyPPRobotServices
