#pragma once

#include "QORPolyBody.h"
#include "QORPolyBodyOperandInfo.h"

class QORPolyBodyNaryObserverConcatenator;
class QORProgressCallback;

namespace Poly::HWO {

/// Closes the gaps of a body whose borders lie within the tolerance of each other, and leaves the rest as it
/// is: holes stay open, and no triangle is turned over. Each piece that hangs together becomes a face. Null
/// if the tolerance is too large for the triangles.
///
/// `origins`, which may be null, hears of this as of a step.
zul::SharedPtr<QORPolyBody> SewGaps(const QORPolyBodyOperandInfo& operand, double tolerance,
                                    QORPolyBodyNaryObserverConcatenator* origins);

/// Adds one face of all triangles that close holes whose rims tell what is missing. Other holes stay open, and
/// so do sheets; but then the body stays as it is if triangles would join pieces. `joinsPieces` gets whether
/// some would.
HRESULT AddMissingFaces(QORPolyBody& body, QORProgressCallback* progress, bool& joinsPieces);

}  // namespace Poly::HWO
