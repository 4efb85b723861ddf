#pragma once

#include <iosfwd>
#include <string>

#include "PolyOverlayForward.h"
#include "QORResult.h"

class QORTolerance;

namespace PolyOverlay {

/// Prints what kind of body an operand is, whether it is valid and closed, and how large it is: to the
/// standard output if asked, and to the side log if there is one. With a tolerance it also says whether the
/// body could be converted. Returns E_FAIL for a body that is not valid. The body is left as it is.
HRESULT CheckBody(const QORPolyBody& body, unsigned operand, const QORTolerance* tolerance,
                  bool printToConsole, std::ostream* sideLog);
/// The same for a result.
HRESULT CheckResult(const QORPolyBody& body, const QORTolerance* tolerance, std::ostream* sideLog);

/// Writes the working body of operand k to the file `prefix` + "_" + k + ".poly".
void StreamOperandBodies(const std::string& prefix, const QORPolyBodyOverlay& overlay);  // spare

}  // namespace PolyOverlay
