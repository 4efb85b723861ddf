/*
 * Tells which pairs of triangles meet at vertices that were captured onto each other.
 * AppendCapture records for a couple of faces which vertex of one belongs to which vertex of the
 * other, and Filter looks up the faces of two triangles and compares their corners with these
 * records. A face is known by input id, body and surface together, so captures have to be appended
 * with the same pointers that the decorated meshes give later.
 */
#include "QORPolyInterfCaptureFilter.h"

#include <algorithm>
#include <vector>

#include "QORPolyInterfDecoratedTree.h"
#include "QORPolyInterferenceDecoratedMesh.h"
#include "QORZULOutput.h"

void QORPolyInterfCaptureFilter::AppendCapture(int firstId, const QORPolyBody& firstBody,
                                               const QORIPolySurface& firstSurface,
                                               const QORRawCollint& firstVertices, int secondId,
                                               const QORPolyBody& secondBody,
                                               const QORIPolySurface& secondSurface,
                                               const QORRawCollint& secondVertices) {
  // The couple is ordered: faces A and B make another key than B and A.
  const std::pair faces(Face(firstId, &firstBody, &firstSurface),
                        Face(secondId, &secondBody, &secondSurface));
  // The rank is the number of couples known before, and Dump uses it as an index. When the same
  // faces come again, their entry keeps its rank and takes in the further vertices.
  Captures& captures = _captures.try_emplace(faces, Captures{_captures.size(), {}}).first->second;
  // Positions start at 1, and the shorter list sets the end: of 3 and 2 vertices only the first
  // two couples are kept.
  for (int i = 1; i <= std::min(firstVertices.Size(), secondVertices.Size()); ++i)
    captures.vertices.emplace(firstVertices[i], secondVertices[i]);
}

bool QORPolyInterfCaptureFilter::Filter(QORPolyInterfDecoratedTriangle& first,
                                        QORPolyInterfDecoratedTriangle& second) {
  if (!first.mesh || !second.mesh) return false;
  // Within one set the triangles can come in the other order than the faces were appended, so the
  // swapped couple is tried too.
  return IsCaptured(first, second) || (GetMode() == OneSet && IsCaptured(second, first));
}

bool QORPolyInterfCaptureFilter::IsCaptured(const QORPolyInterfDecoratedTriangle& first,
                                            const QORPolyInterfDecoratedTriangle& second) const {
  const auto getFace = [](const QORPolyInterferenceDecoratedMesh& mesh) {
    return Face(mesh.GetBody().GetTree().GetInputId(), mesh.GetBody().GetPolyBody(),
                mesh.GetFace()->GetSurface());
  };
  const auto captures = _captures.find({getFace(*first.mesh), getFace(*second.mesh)});
  if (captures == _captures.end()) return false;
  for (const int a : first.vertices)
    for (const int b : second.vertices)
      if (captures->second.vertices.contains(
              {first.mesh->GetVertexOriginIndex(a), second.mesh->GetVertexOriginIndex(b)}))
        return true;
  return false;
}

void QORPolyInterfCaptureFilter::Dump(QORZULOutput& out) const {
  // Sorting by rank prints the couples in the order they were appended. The order of the container
  // depends on keys with pointers in them, which can differ from run to run.
  std::vector<const decltype(_captures)::value_type*> ordered(_captures.size());
  for (const auto& entry : _captures) ordered[entry.second.rank] = &entry;
  for (const auto* const entry : ordered) {
    out << "CaptureFilter = " << std::get<int>(entry->first.first) << " "
        << std::get<int>(entry->first.second) << "\n";
    out << "CaptureFilter1 = ";
    for (const std::pair<int, int>& couple : entry->second.vertices) out << couple.first << " ";
    out << "\n";
    out << "CaptureFilter2 = ";
    for (const std::pair<int, int>& couple : entry->second.vertices) out << couple.second << " ";
    out << "\n";
  }
}
