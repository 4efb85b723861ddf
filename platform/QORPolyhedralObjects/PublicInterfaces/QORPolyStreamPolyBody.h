#pragma once

#include <iosfwd>
#include <string>

#include "QORExport.h"
#include "QORResult.h"

class QORMathTransformation;
class QORPolyBody;

/// Writes a body as a ".poly" text, for looking into faults. Coordinates have all their digits. Cells go by
/// their tags, 0 is none; vertices and triangles keep their numbers. One record a line:
///
///     poly 1
///     face TAG                         followed by its mesh:
///       v NUMBER X Y Z
///       t NUMBER A B C
///     vertex TAG                       followed by its points:
///       on FACE VERTEX                 or, for a free point:  at X Y Z
///     edge TAG START END               followed by its curves, each "open" or "closed":
///       line FACE open NUMBER:VERTEX ...            or:  curve FACE open NUMBER:X,Y,Z ...
///     volume TAG                       followed by its faces:
///       has FACE ORIENTATION QUALIFIER
///
/// The transformation, which may be null, moves the points. E_FAIL when the text cannot be written.
QOR_EXPORT HRESULT QORPolyStreamPolyBody(std::ostream& out, const QORPolyBody& body,
                                         const QORMathTransformation* transformation = nullptr);
/// The same into a file.
QOR_EXPORT HRESULT QORPolyStreamPolyBody(const std::string& fileName, const QORPolyBody& body,
                                         const QORMathTransformation* transformation = nullptr);
