#pragma once

#include <vector>

#include "PolyDisjointSets.h"
#include "QORPolyBody.h"

class QORIPolyMesh;

namespace Poly::HWO {

/// Returns the pieces of a mesh that hang together by their corners, as sets of vertices.
DisjointSets FindPieces(const QORIPolyMesh& mesh);

/// Pieces of a body that enclose nothing, though lids could make solids of them: they are bent, lie loose
/// beside a solid, and either show one side only when seen from somewhere, or are strips without a vertex
/// inside. A piece with a flat border is none, since it may lack just one face.
struct BentSheets {
  std::vector<QORPolyFace*> faces;  ///< all that have a triangle of one, in the order of the body
  bool isAllElseClosed = false;
};

BentSheets FindBentSheets(const QORPolyBody& body);

}  // namespace Poly::HWO
