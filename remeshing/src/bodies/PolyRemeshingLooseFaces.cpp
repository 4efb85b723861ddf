/*
 * Takes a body apart into one separate mesh per face and puts such meshes together as a new body.
 * `Read` must come first: it copies the meshes, turns edges into polylines and vertices into
 * points of each face, and records which of them belong together. These records hold indices into
 * the faces, so the order of faces, polylines and points must not change afterwards, though the
 * meshes and the polylines' contents may. `Build` needs polylines of equal length along each edge,
 * moves them onto each other and remakes the topology of the body that was read, which must
 * therefore still exist.
 */
#include "PolyRemeshingLooseFaces.h"

#include <algorithm>

#include "PolyRemeshingGeometry.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyMeshCopier.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"

namespace Poly::Remeshing {

namespace {

using Polyline = MeshWithBoundaries::Polyline;

/// The number in the copy of a vertex of the face's mesh; 0 when there is none.
int Lookup(const QORRawCollint& numbers, int vertex) {
  // The table counts from 1. An empty one gives 0 for each vertex.
  return vertex >= 1 && vertex <= numbers.Size() ? numbers[vertex] : 0;
}

/// Whether every bar of the polyline has exactly one triangle.
bool IsOnBorder(const QORIPolyMesh& mesh, const Polyline& polyline) {
  // A bar that the mesh cannot find counts as not on the border. A polyline with fewer than two
  // vertices has no bars and passes.
  QORRawCollint triangles;
  for (std::size_t k = 1; k < polyline.size(); ++k)
    if (FAILED(mesh.GetTriangleNeighborsOfBar(polyline[k - 1], polyline[k], triangles)) ||
        triangles.Size() != 1)
      return false;
  return true;
}

// Vertices named by a polyline or a point stay even without a triangle, because the records refer
// to them by number.
void RemoveUnusedVertices(MeshWithBoundaries& face) {
  std::vector<bool> isUsed(face.mesh->GetMaxVertexIndex() + 1);
  for (const int triangle : QORIPolyMeshTriangleIterator(*face.mesh))
    for (const int vertex : VerticesOf(*face.mesh, triangle)) isUsed[vertex] = true;
  for (const Polyline& polyline : face.polylines)
    for (const int vertex : polyline) isUsed[vertex] = true;
  for (const int vertex : face.points) isUsed[vertex] = true;
  for (const int vertex : QORIPolySurfaceVertexIterator(*face.mesh))
    if (!isUsed[vertex]) face.mesh->RemoveVertex(vertex);
}

zul::SharedPtr<QORPolySurfaceVertexLine> MakeLine(QORIPolyMesh& mesh, const Polyline& polyline,
                                                  bool isClosed) {
  const auto line = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(&mesh));
  for (std::size_t k = 0; k + isClosed < polyline.size(); ++k) line->AppendSurfaceVertex(polyline[k]);
  line->SetClosed(isClosed);
  return line;
}

}  // namespace

// The polylines and points are taken over unchanged, which relies on the new mesh having the same
// vertex numbers.
MeshWithBoundaries MeshWithBoundaries::Copy() const {
  return {zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(mesh.get())), polylines, points};
}

bool MeshWithBoundaries::HasPolylinesOnItsBorder() const {
  return std::ranges::all_of(polylines,
                             [&](const Polyline& polyline) { return IsOnBorder(*mesh, polyline); });
}

// Returns false when a face has no mesh, a copy fails or an edge cannot be read. The faces are
// then only partly filled and not fit for `Build`.
bool LooseFaces::Read(const QORPolyBody& body, Faces& faces) {
  _body = &body;
  faces.assign(body.GetNbFaces(), {});
  std::vector<QORRawCollint> numbers(faces.size());
  for (std::size_t face = 0; face < faces.size(); ++face) {
    const QORIPolyMesh* const source = body.GetFaces()[face]->GetMesh();
    if (!source) return false;
    QORPolyMeshImpl* const copy =
        QORPolyMeshImpl::New(Poly::DoublePrecision, source->GetVertexNormalLayer() != nullptr);
    faces[face].mesh = zul::SharedPtr<QORPolyMeshImpl>::Attach(copy);
    if (source->GetVertexTextureCoordLayer()) copy->AddVertexTextureCoordLayer();
    if (FAILED(QORPolyMeshCopier::Copy(*source, nullptr, *copy, &numbers[face]))) return false;
    // A face that lists no edges or vertices needs no table. If an edge names it all the same, the
    // lookups give 0 and reading fails.
    if (body.GetFaces()[face]->GetEdges().empty() && body.GetFaces()[face]->GetVertices().empty())
      numbers[face] = {};
  }
  if (!ReadEdges(faces, numbers)) return false;
  ReadVertices(faces, numbers);
  // This has to wait until the edges and vertices are read, as only then is it known which
  // vertices without triangles are needed.
  for (MeshWithBoundaries& face : faces) RemoveUnusedVertices(face);
  return true;
}

// Makes one entry for each edge of the body, in the body's order, by which `Build` finds the
// source edge again.
bool LooseFaces::ReadEdges(Faces& faces, const std::vector<QORRawCollint>& numbers) {
  _edges.clear();
  for (const QORPolyEdge* const edge : _body->GetEdges()) {
    std::vector<Use>& uses = _edges.emplace_back();
    const std::span<const QORPolyEdge::Use> sources = edge->GetUses();
    for (std::size_t number = 0; number < sources.size(); ++number) {
      const QORPolyEdge::Use& use = sources[number];
      const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
      if (!use.face || !line) return false;
      const int face = use.face->GetIndex() - 1;
      Polyline polyline;
      for (const int vertex : QORPolyCurveVertexIterator(*line))
        polyline.push_back(Lookup(numbers[face], line->GetSurfaceVertex(vertex)));
      if (polyline.empty() || std::ranges::count(polyline, 0) > 0) return false;
      // With the first vertex repeated, the closing bar is a pair of neighbours like the others,
      // and the border test below covers it. Three vertices give four entries.
      if (line->IsClosed()) polyline.push_back(polyline.front());
      // Where more than two uses meet, those that do not run along the border of their face are
      // left out. The stored number of a use is therefore its place among the source's uses: if
      // the second of three is dropped, 0 and 2 remain.
      if (sources.size() > 2 && !IsOnBorder(*faces[face].mesh, polyline)) continue;
      // Vertex k of one use is later paired with vertex k of the others, so the counts have to be
      // equal.
      if (!uses.empty() && polyline.size() != faces[uses[0].face].polylines[uses[0].item].size())
        return false;
      uses.push_back({face, static_cast<int>(faces[face].polylines.size()), static_cast<int>(number)});
      faces[face].polylines.push_back(std::move(polyline));
    }
    // An edge with several uses must keep at least two, and one with a single use must keep that.
    // With three uses of which one lies on a border, reading fails. Later code can thus take the
    // first use without a check.
    if (uses.size() < std::min<std::size_t>(sources.size(), 2) || uses.empty()) return false;
  }
  return true;
}

// Unlike an edge, a vertex may lose uses, even all of them. Its entry is made anyway, so that
// entries still match the vertex indices of the body.
void LooseFaces::ReadVertices(Faces& faces, const std::vector<QORRawCollint>& numbers) {
  _vertices.clear();
  for (const QORPolyVertex* const vertex : _body->GetVertices()) {
    std::vector<Use>& uses = _vertices.emplace_back();
    for (const QORPolyVertex::PointUse& use : vertex->GetPointUses()) {
      const QORPolySurfaceVertex* const point = QORPolySurfaceVertex::Cast(use.point.get());
      if (!use.face || !point) continue;
      const int face = use.face->GetIndex() - 1, number = Lookup(numbers[face], point->GetSurfaceVertex());
      if (number == 0) continue;
      uses.push_back({face, static_cast<int>(faces[face].points.size())});
      faces[face].points.push_back(number);
    }
  }
}

// Moves the inner vertices of each edge to the mean of their positions in its faces. The ends
// stay, and so does the start of a closed polyline, which is both its first and last entry. The
// polylines must match, because the length of the first one is used for all.
void LooseFaces::AveragePolylines(Faces& faces) const {
  for (const std::vector<Use>& uses : _edges)
    for (std::size_t k = 1; k + 1 < faces[uses[0].face].polylines[uses[0].item].size(); ++k) {
      const auto positionIn = [&](const Use& use) {
        return PositionOf(*faces[use.face].mesh, faces[use.face].polylines[use.item][k]);
      };
      // Adds up offsets from the first use: positions 10 and 12 give 0 + 2, and the mean is 10 + 2
      // / 2 = 11. It is complete before the first vertex moves.
      QORMathVector sum;
      for (const Use& use : uses) sum += positionIn(use) - positionIn(uses[0]);
      const QORMathPoint mean = positionIn(uses[0]) + sum / static_cast<double>(uses.size());
      for (const Use& use : uses)
        faces[use.face].mesh->SetVertexPosition(faces[use.face].polylines[use.item][k], mean);
    }
}

// Compares only lengths, not positions or vertex numbers. An empty polyline fails, too.
bool LooseFaces::DoPolylinesMatch(const Faces& faces) const {
  const auto sizeOf = [&](const Use& use) { return faces[use.face].polylines[use.item].size(); };
  for (const std::vector<Use>& uses : _edges)
    for (const Use& use : uses)
      if (sizeOf(use) == 0 || sizeOf(use) != sizeOf(uses[0])) return false;
  return true;
}

// The first use of each edge gives the positions for the others. Body vertices come last, so where
// several edges end at one, its own first use has the final say.
void LooseFaces::Weld(Faces& faces) const {
  for (const std::vector<Use>& uses : _edges) {
    const Polyline& first = faces[uses[0].face].polylines[uses[0].item];
    for (const Use& use : uses) {
      const Polyline& polyline = faces[use.face].polylines[use.item];
      for (std::size_t k = 0; k < first.size(); ++k)
        faces[use.face].mesh->SetVertexPosition(polyline[k], PositionOf(*faces[uses[0].face].mesh, first[k]));
    }
  }
  for (const std::vector<Use>& uses : _vertices)
    for (const Use& use : uses) {
      const MeshWithBoundaries& first = faces[uses[0].face];
      faces[use.face].mesh->SetVertexPosition(faces[use.face].points[use.item],
                                              PositionOf(*first.mesh, first.points[uses[0].item]));
    }
}

// Welding moves vertices in the meshes that were passed in. The result is null when the polylines
// do not match or a part of the body cannot be made. The faces must be in the order of `Read`, as
// `origins` pairs them with the source faces by position.
zul::SharedPtr<QORPolyBody> LooseFaces::Build(Faces& faces, QORMapOfPtrToPtr* origins) const {
  if (!DoPolylinesMatch(faces)) return nullptr;
  Weld(faces);
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative(false);
  for (const MeshWithBoundaries& face : faces) body->MakeFace(face.mesh.get());
  const std::span<QORPolyFace* const> made = body->GetFaces();

  // A vertex that lies on no face is left out.
  std::vector<QORPolyVertex*> vertices;
  for (const std::vector<Use>& uses : _vertices) {
    // The null keeps the list in step with the vertex indices of the source, by which `imageOf`
    // looks them up.
    QORPolyVertex* const vertex = vertices.emplace_back(uses.empty() ? nullptr : body->MakeVertex());
    for (const Use& use : uses) {
      const auto point = zul::SharedPtr<QORPolySurfaceVertex>::Attach(
          QORPolySurfaceVertex::New(faces[use.face].mesh.get(), faces[use.face].points[use.item]));
      if (FAILED(body->FaceAddVertex(made[use.face], vertex, point.get()))) return nullptr;
    }
  }
  const auto imageOf = [&](const QORPolyVertex* vertex) {
    return vertex ? vertices[vertex->GetIndex() - 1] : nullptr;
  };

  for (std::size_t e = 0; e < _edges.size(); ++e) {
    const QORPolyEdge& source = *_body->GetEdges()[e];
    QORPolyEdge* edge = nullptr;
    // The first use creates the edge with its end vertices, and the others are attached to it.
    // Each brings a line on its own mesh, with the side and the closed flag of the source use.
    for (std::size_t u = 0; u < _edges[e].size(); ++u) {
      const auto [face, item, number] = _edges[e][u];
      const QORPolyEdge::Use& use = source.GetUses()[number];
      const auto line = MakeLine(*faces[face].mesh, faces[face].polylines[item], use.curve->IsClosed());
      if (u == 0)
        edge = body->MakeFaceEdge(made[face], imageOf(source.GetStartVertex()),
                                  imageOf(source.GetEndVertex()), line.get(), use.side);
      if (!edge || (u > 0 && FAILED(body->FaceAddEdge(made[face], edge, line.get(), use.side))))
        return nullptr;
    }
  }
  for (std::size_t face = 0; origins && face < made.size(); ++face)
    origins->Insert(made[face], _body->GetFaces()[face]);
  return body;
}

}  // namespace Poly::Remeshing
