/*
 * Finds the mesh vertices that stand for the same point within one face and merges each such group
 * into the one of smallest number. The repeated uses of body vertices and edges give one map per
 * face tag, from later images to earlier ones. HasSeams only asks whether there is such a map,
 * while WeldSeams works through them face by face. In a face, triangles, lines and point uses are
 * led away from the later images before those vertices are removed.
 */
#include "WeldSeams.h"

#include <algorithm>
#include <map>

#include "QORIPolyMesh.h"
#include "QORPolyBodyEdits.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace PolyOverlay {

namespace {

constexpr int BothSides = 3;

/// Leads from each later image of a point in one face to an earlier one, that is one of a smaller number.
using Images = std::map<int, int>;

// Links may form a chain, so one lookup is not enough: with 7 to 4 and 4 to 2, vertex 7 gives 2.
// The loop ends because each link leads to a smaller number. A vertex without a link is its own
// first image.
int GetFirstImage(const Images& images, int vertex) {
  for (auto found = images.find(vertex); found != images.end(); found = images.find(vertex))
    vertex = found->second;
  return vertex;
}

/// Calls `visit(first, later)` for each use whose face has made an earlier one.
template <class Use, class Visitor>
void ForEachRepeatedUse(std::span<const Use> uses, Visitor visit) {
  for (auto later = uses.begin(); later != uses.end(); ++later) {
    // The search stops before `later`, so it returns `later` itself when the face has no earlier
    // use. Three uses in one face give the pairs (1, 2) and (1, 3), but not (2, 3).
    const auto first =
        std::find_if(uses.begin(), later, [&](const Use& use) { return use.face == later->face; });
    if (later->face && first != later) visit(*first, *later);
  }
}

/// By the tag of the face.
std::map<unsigned, Images> FindImages(const QORPolyBody& body) {
  std::map<unsigned, Images> images;
  const auto add = [&images](const QORPolyFace* face, int a, int b) {
    if (!a || !b || a == b) return;
    Images& inFace = images[face->GetTag()];
    // Both ends are followed to their first images before they are linked, since a vertex can have
    // only one entry. If 5 already leads to 2, the pair (5, 3) becomes (2, 3) and adds the link 3
    // to 2. Emplacing 5 again would do nothing and lose the pair.
    a = GetFirstImage(inFace, a);
    b = GetFirstImage(inFace, b);
    if (a != b) inFace.emplace(std::max(a, b), std::min(a, b));
  };
  for (const QORPolyVertex* const vertex : body.GetVertices())
    ForEachRepeatedUse(vertex->GetPointUses(), [&](const auto& first, const auto& later) {
      add(first.face, QORPolySurfaceVertex::Cast(first.point.get())->GetSurfaceVertex(),
          QORPolySurfaceVertex::Cast(later.point.get())->GetSurfaceVertex());
    });
  for (const QORPolyEdge* const edge : body.GetEdges())
    ForEachRepeatedUse(edge->GetUses(), [&](const auto& first, const auto& later) {
      const auto* const line = QORPolySurfaceVertexLine::Cast(first.curve.get());
      const auto* const other = QORPolySurfaceVertexLine::Cast(later.curve.get());
      if (!line || !other) return;
      // A row stands for the same point of the edge in both lines, so the two mesh vertices found
      // under it are images of one point.
      for (const int row : QORPolyCurveVertexIterator(*line))
        add(first.face, line->GetSurfaceVertex(row), other->GetSurfaceVertex(row));
    });
  return images;
}

HRESULT WeldTriangles(QORIPolyMesh& mesh, const Images& images) {
  HRESULT result = S_OK;
  QORRawCollint triangles;
  for (const auto& image : images) {
    mesh.GetTriangleNeighborsOfVertex(image.first, triangles);
    for (const int triangle : triangles) {
      int corners[3];
      mesh.GetTriangle(triangle, corners);
      // All corners are replaced at once, so a triangle that touches two later images is finished
      // at the first and is no longer a neighbour of the second. With 7 leading to 4, the corners
      // (4, 7, 9) become (4, 4, 9), and the triangle is removed.
      for (int& corner : corners) corner = GetFirstImage(images, corner);
      const bool hasCollapsed =
          corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0];
      result = FirstFailure(
          result, hasCollapsed ? mesh.RemoveTriangle(triangle) : mesh.UpdateTriangle(triangle, corners));
    }
  }
  return result;
}

HRESULT WeldLines(QORPolyBody& body, QORPolyFace& face, QORPolyEdge& edge, const Images& images) {
  // The shared pointers keep the lines alive while the face lets go of them, as the first is added
  // again at the end.
  std::vector<zul::SharedPtr<QORPolySurfaceVertexLine>> lines;
  for (const QORPolyEdge::Use& use : edge.GetUses())
    if (auto* const line = QORPolySurfaceVertexLine::Cast(use.curve.get()); line && use.face == &face)
      lines.emplace_back(line);
  HRESULT result = S_OK;
  for (const auto& line : lines)
    for (const int row : QORPolyCurveVertexIterator(*line))
      result = FirstFailure(result,
                            line->SetSurfaceVertex(row, GetFirstImage(images, line->GetSurfaceVertex(row))));
  // With a single line the edge is no seam of this face, and new numbers in its rows are enough.
  if (lines.size() < 2) return result;
  for (const auto& line : lines) result = FirstFailure(result, body.FaceRemoveEdge(&face, &edge, line.get()));
  return FirstFailure(result, body.FaceAddEdge(&face, &edge, lines.front().get(), BothSides));
}

HRESULT WeldFace(QORPolyBody& body, QORPolyFace& face, const Images& images) {
  HRESULT result = Poly::SubstituteWithEditableGeometry(body, face);
  if (FAILED(result)) return result;
  // A label that goes once around a tube would run backwards beside the seam.
  if (const auto textures = face.GetMesh()->GetVertexTextureCoordLayer())
    face.GetMesh()->RemoveLayer(textures.get());
  result = WeldTriangles(*face.GetMesh(), images);
  // Copied, because WeldLines removes edges from the face and adds them again during the loop.
  const std::vector<QORPolyEdge*> edges(face.GetEdges().begin(), face.GetEdges().end());
  for (QORPolyEdge* const edge : edges) result = FirstFailure(result, WeldLines(body, face, *edge, images));

  const std::vector<QORPolyVertex*> vertices(face.GetVertices().begin(), face.GetVertices().end());
  for (QORPolyVertex* const vertex : vertices) {
    const std::vector<QORPolyVertex::PointUse> uses(vertex->GetPointUses().begin(),
                                                    vertex->GetPointUses().end());
    // Only later images are keys of the map, so the use at the first image stays and the vertex
    // keeps its place in the face.
    for (const QORPolyVertex::PointUse& use : uses)
      if (use.face == &face && images.count(QORPolySurfaceVertex::Cast(use.point.get())->GetSurfaceVertex()))
        result = FirstFailure(result, body.FaceRemoveVertex(&face, vertex, use.point.get()));
  }
  // This has to come last, when triangles, lines and point uses no longer refer to these vertices.
  for (const auto& image : images) result = FirstFailure(result, face.GetMesh()->RemoveVertex(image.first));
  return result;
}

}  // namespace

bool HasSeams(const QORPolyBody& body) {
  return std::ranges::any_of(FindImages(body), [](const auto& entry) { return !entry.second.empty(); });
}

HRESULT WeldSeams(QORPolyBody& body, QORSetOfInt& weldedFaces) {
  for (const auto& [tag, images] : FindImages(body)) {
    if (const HRESULT result = WeldFace(body, *body.FindCell(2, tag)->CastToFace(), images); FAILED(result))
      return result;
    // A tag is entered only once its face is done. After a failure the set names the faces already
    // welded, which stay as they are.
    weldedFaces.Insert(static_cast<int>(tag));
  }
  return S_OK;
}

}  // namespace PolyOverlay
