#pragma once

#include "QORPolyBody.h"
#include "QORPolyBodyOperandInfo.h"

class QORPolyBodyNaryObserverConcatenator;
class QORProgressCallback;

namespace Poly::HWO {

/// Closes the gaps of a body whose borders lie within the tolerance of each other, and leaves the rest as it
/// is: holes stay open, and no triangle is turned over. Where the tolerance is wider than details at the
/// borders, only the narrower gaps are closed. Null after a failure.
///
/// `origins`, which may be null, hears of this as of a step.
zul::SharedPtr<QORPolyBody> SewGaps(const QORPolyBodyOperandInfo& operand, double tolerance,
                                    QORPolyBodyNaryObserverConcatenator* origins);

/// Adds one face of all triangles that close holes whose rims tell what is missing. A piece of the body that
/// would stay open all the same gets none, so that its holes are all closed in one way, by who comes next.
/// `joinsPieces` gets whether some triangles join pieces. If so, and if anything stays open, nothing is
/// added: a wall between two pieces may stand in the place of a third.
HRESULT AddMissingFaces(QORPolyBody& body, QORProgressCallback* progress, bool& joinsPieces);

}  // namespace Poly::HWO
