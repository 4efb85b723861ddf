#pragma once

#include <vector>

#include "QORPolyBody.h"

namespace Poly {

/// Deletes a face, and the edges and vertices that only it had.
inline void DeleteWholeFace(QORPolyBody& body, QORPolyFace* face) {
  const std::vector<QORPolyEdge*> edges(face->GetEdges().begin(), face->GetEdges().end());
  const std::vector<QORPolyVertex*> vertices(face->GetVertices().begin(), face->GetVertices().end());
  body.DeleteFace(face);
  for (QORPolyEdge* edge : edges)
    if (edge->GetUses().empty()) body.DeleteEdge(edge);
  for (QORPolyVertex* vertex : vertices)
    if (vertex->GetPointUses().empty() && vertex->GetEdges().empty()) body.DeleteVertex(vertex);
}

}  // namespace Poly
