#pragma once

#include "PolySet.h"

class QORPolyBody;

namespace PolyOverlay {

/// Gives each face one mesh vertex for each point of the body's edges and vertices.
///
/// A face that meets itself along a seam has such points twice. They have one tip, though, and the stages go
/// from a tip to *the* vertex in a face: the pieces of a triangle beside the seam could get the vertices of
/// its other side. So the later images are merged into the first, whose normal holds for both sides from then
/// on, and the two lines of a seam become one that has the face on both sides. The face loses its texture.
/// Triangles keep their numbers. `weldedFaces` gets the tags of the faces that have changed.
HRESULT WeldSeams(QORPolyBody& body, QORSetOfInt& weldedFaces);
/// Returns true if that would change something.
bool HasSeams(const QORPolyBody& body);

}  // namespace PolyOverlay
