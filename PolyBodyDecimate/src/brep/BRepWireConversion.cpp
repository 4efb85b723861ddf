// Wires that run along the borders of faces become edges of these faces.

#include <algorithm>
#include <array>
#include <map>
#include <span>
#include <unordered_map>
#include <vector>

#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBody.h"
#include "QORPolyBodyEdits.h"
#include "QORPolyBodyToBRep.h"
#include "QORPolyCellQueries.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace {

/// The vertices of a mesh under the points of a curve; a closed one ends where it starts.
using Chain = std::vector<int>;

/// Finds chains, and remembers for that where the vertices of each mesh lie.
class BorderFinder {
 public:
  // Points match only if their coordinates are exactly equal. After a result of false the chain
  // may be partly filled.
  bool IsCurveABorderOfSurface(const QORIPolyCurve& curve, const QORIPolyMesh& mesh, Chain& chain) {
    const auto [entry, isNew] = _vertices.try_emplace(&mesh);
    QORMathPoint p;
    // Built at the first query for a mesh; where several vertices share a position, emplace keeps
    // the first.
    if (isNew)
      for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
        if (SUCCEEDED(mesh.GetVertexPosition(vertex, p)))
          entry->second.emplace(std::array{p.x, p.y, p.z}, vertex);
    chain.clear();
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      if (FAILED(curve.GetVertexPosition(vertex, p))) return false;
      const auto found = entry->second.find({p.x, p.y, p.z});
      if (found == entry->second.end()) return false;
      chain.push_back(found->second);
    }
    if (chain.size() < 2) return false;
    if (curve.IsClosed()) chain.push_back(chain.front());
    // A triangle on the second side puts the bar inside the surface, and one such bar rules out
    // the whole curve.
    for (std::size_t i = 1; i < chain.size(); ++i)
      if (int first, second;
          FAILED(mesh.GetTriangleNeighborsOfBar(chain[i - 1], chain[i], first, second)) || second)
        return false;
    // A closed chain needs three bars: 5, 6, 7, 5 passes, but 5, 6, 5 only runs along one bar and
    // back.
    return chain.front() != chain.back() || chain.size() >= 4;
  }

 private:
  // Keyed by address, so the meshes have to stay alive and unmoved while the finder is in use.
  std::unordered_map<const QORIPolyMesh*, std::map<std::array<double, 3>, int>> _vertices;
};

// One bar that is taken already is enough for the caller to pass over the whole face.
bool IsOneBarPartOfAnEdge(const QORPolyFace& face, const Chain& chain) {
  const auto places = face.GetSurfaceVertexCellLayer();
  for (std::size_t i = 1; places && i < chain.size(); ++i) {
    QORPolyEdge* edge;
    if (int a, b; Poly::IsBarOnAnEdge(*places, chain[i - 1], chain[i], edge, a, b)) return true;
  }
  return false;
}

/// The edges that one wire gives in one body: one, or the two halves of a closed wire.
class FaceEdges {
 public:
  explicit FaceEdges(QORPolyBody& body) : _body(body) {}

  /// Returns true if the face has them afterwards.
  bool AddTo(QORPolyFace& face, const Chain& chain) {
    const bool isClosed = chain.front() == chain.back();
    // A closed chain is cut in two so that each edge gets two different ends: 4 entries put the
    // turn at 1, with halves of 1 and 2 bars. An open chain of 4 entries has it at 3, its last
    // vertex.
    const std::size_t turn = isClosed ? chain.size() / 2 - 1 : chain.size() - 1;
    return PlaceVertex(face, chain[0], _ends[0]) && PlaceVertex(face, chain[turn], _ends[1]) &&
           PlaceEdge(face, {chain.data(), turn + 1}, 0) &&
           (!isClosed || PlaceEdge(face, {chain.data() + turn, chain.size() - turn}, 1));
  }

 private:
  bool PlaceVertex(QORPolyFace& face, int surfaceVertex, QORPolyVertex*& vertex) {
    QORPolyCell* cell = nullptr;
    if (int number; const auto places = face.GetSurfaceVertexCellLayer())
      places->GetCell(surfaceVertex, cell, number);
    // A body vertex that the face already has here becomes the end, or is merged into the end that
    // an earlier face gave. It must not be the wire's other end, as merging would join the two.
    if (QORPolyVertex* const own = cell ? cell->CastToVertex() : nullptr) {
      if (!vertex) vertex = own;
      return own == vertex ||
             (own != _ends[0] && own != _ends[1] && SUCCEEDED(Poly::Merge(_body, vertex, own)));
    }
    const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
        QORPolySurfaceVertex::New(face.GetSurface(), surfaceVertex));
    if (vertex) return SUCCEEDED(_body.FaceAddVertex(&face, vertex, point.get()));
    vertex = _body.MakeFaceVertex(&face, point.get());
    return vertex;
  }

  bool PlaceEdge(QORPolyFace& face, std::span<const int> vertices, int half) {
    const auto line =
        zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(face.GetSurface()));
    for (const int vertex : vertices) line->AppendSurfaceVertex(vertex);
    if (_edges[half]) return SUCCEEDED(_body.FaceAddEdge(&face, _edges[half], line.get()));
    // The second half runs from _ends[1] back to _ends[0], so both follow the direction of the
    // chain.
    _edges[half] = _body.MakeFaceEdge(&face, _ends[half], _ends[1 - half], line.get());
    return _edges[half];
  }

  QORPolyBody& _body;
  // Filled by the first face and reused for later ones, so that faces along one wire share the
  // same vertices and edges.
  QORPolyVertex* _ends[2] = {};
  QORPolyEdge* _edges[2] = {};
};

void DeleteWire(QORPolyBody& body, QORPolyEdge* wire) {
  // Read first, since the wire is gone after DeleteEdge. A vertex at both ends is kept once, or it
  // would be deleted twice.
  QORPolyVertex* ends[] = {wire->GetStartVertex(), wire->GetEndVertex()};
  if (ends[1] == ends[0]) ends[1] = nullptr;
  body.DeleteEdge(wire);
  for (QORPolyVertex*& end : ends)
    if (end && end->GetEdges().empty()) body.DeleteVertex(end);
}

}  // namespace

HRESULT QORPolyBodyToBRep::RunWireConversionIntoEdges(QORRawCollPV& bodies,
                                                      QORListValQORMathTransformation& transformations,
                                                      QORRawColldouble& tolerances,
                                                      unsigned char deleteWires) {
  const auto bodyAt = [&](int i) { return static_cast<QORPolyBody*>(bodies[i]); };
  // Bodies past the end of the list have no transformation and match only one another: with 2
  // entries, bodies 3 and 4 match, but 2 and 3 do not.
  const auto sameTransfos = [&](int i, int j) {
    return std::max(i, j) <= transformations.Size() ? transformations[i] == transformations[j]
                                                    : std::min(i, j) > transformations.Size();
  };
  BorderFinder finder;
  Chain chain;
  const auto convert = [&](const QORIPolyCurve& curve, QORPolyBody& body) {
    bool isConverted = false;
    FaceEdges edges(body);
    for (QORPolyFace* const face : body.GetFaces())
      if (face->GetMesh() && finder.IsCurveABorderOfSurface(curve, *face->GetMesh(), chain) &&
          !IsOneBarPartOfAnEdge(*face, chain))
        isConverted = edges.AddTo(*face, chain) || isConverted;
    return isConverted;
  };

  for (int i = 1; i <= bodies.Size(); ++i) {
    if (!bodyAt(i)) continue;
    // A copy, because conversion and deletion change the edge list of the body.
    for (QORPolyEdge* const wire : std::vector(bodyAt(i)->GetEdges().begin(), bodyAt(i)->GetEdges().end())) {
      if (Poly::GetAdjacentFace(wire) || !Poly::GetCurve(wire)) continue;
      bool isConverted = false;
      for (int j = 1; j <= bodies.Size(); ++j)
        if (bodyAt(j) && sameTransfos(i, j))
          isConverted = convert(*Poly::GetCurve(wire), *bodyAt(j)) || isConverted;
      // Only after the loop over the bodies, which reads the curve of the wire.
      if (isConverted && deleteWires) DeleteWire(*bodyAt(i), wire);
    }
  }

  // Backwards, so that a removal leaves the positions still to visit unchanged. The three lists
  // shrink together to keep their entries matched.
  for (int i = bodies.Size(); i >= 1; --i) {
    QORPolyBody* const body = bodyAt(i);
    if (!body || body->GetNbFaces() + body->GetNbEdges() + body->GetNbVertices() > 0) continue;
    body->Release();
    bodies.RemovePosition(i);
    if (i <= transformations.Size()) transformations.RemovePosition(i);
    if (i <= tolerances.Size()) tolerances.RemovePosition(i);
  }
  return S_OK;
}
