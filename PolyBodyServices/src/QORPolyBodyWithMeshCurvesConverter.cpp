/*
 * Merges the meshes of a body into one mesh and builds a new body on it, with one face, a volume
 * where one can be made, and edges whose curves run on that mesh. Each distinct source mesh
 * becomes a part that records which merged number each of its vertices and triangles received.
 * Points shared through the body's vertices and edges are joined first, then the rest is copied,
 * and facet surfaces and curves are translated through the recorded numbers, so this order
 * matters. The result is null for more than one volume, when there are no triangles, or when
 * copying fails.
 */
#include "QORPolyBodyWithMeshCurvesConverter.h"

#include <algorithm>
#include <map>

#include "Placements.h"
#include "QORIPolyMeshCurve.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyCellQueries.h"
#include "QORPolyFaceIteratorImpl.h"
#include "QORPolyMathSurfaceSupport.h"
#include "QORPolyMeshCurve.h"
#include "QORPolyMeshImpl.h"
#include "QORPolySurfaceQueries.h"
#include "QORPolySurfaceVertex.h"
#include "TransformNormals.h"

namespace {

/// A mesh of the source and where its elements went in the merged mesh.
struct Part {
  const QORIPolyMesh* mesh;
  bool isTurned;  ///< its normals point into the body's volume
  zul::SharedPtr<QORPolyMathSurface> surface;
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> normals;
  // Indexed by the numbers of the source mesh, with numbers of the merged mesh as values. 0 means
  // not copied yet, and for a triangle also that it was left out because it collapsed.
  QORRawCollint vertices, triangles;
};

// Serves a single Run. The constructor collects all parts and the list does not grow afterwards,
// so the pointers to parts held in Place stay valid.
class Merging {
 public:
  Merging(const QORPolyBody& body, const QORMathTransformation* transformation)
      : _body(body), _transformation(OrIdentity(transformation)), _moveNormal(_transformation) {
    // Faces go before edges because the first entry for a mesh wins: a mesh that a curve shares
    // with a face keeps the face's sense.
    for (const QORPolyFace* const face : body.GetFaces())
      AddPart(face->GetMesh(), QORPolyFaceIteratorImpl::GetBodyUse(*face).orientation < 0);
    // A curve's mesh need not belong to a face. It becomes a part as well, so that Convert can
    // translate the curve's points.
    for (const QORPolyEdge* const edge : body.GetEdges())
      if (const auto* const curve = QORIPolyMeshCurve::Cast(Poly::GetCurve(edge)))
        AddPart(curve->GetMesh(), false);
  }

  zul::SharedPtr<QORPolyBody> Run() {
    if (std::all_of(_parts.begin(), _parts.end(),
                    [](const Part& part) { return !part.mesh->GetNbTriangles(); }))
      return nullptr;
    _merged =
        zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, HasNormals()));
    _normals = _merged->GetVertexNormalLayer();
    JoinCells();
    for (Part& part : _parts)
      if (!Copy(part)) return nullptr;
    AddFacetSurfaces();
    _merged->Freeze();

    const auto result = QORPolyBody::NewNative(_body.GetNbVolumes() == 1);
    QORPolyFace* const face = result->MakeFace(_merged.get());
    // The side is 1 because parts whose normals pointed into the volume have been turned by now.
    if (QORPolyVolume* const volume = result->MakeVolume()) result->VolumeAddFace(volume, face, 1);
    const auto edges = _body.GetEdges();
    // A single edge with three or more uses leaves the result without any edges; the merged face
    // is still returned.
    if (std::all_of(edges.begin(), edges.end(),
                    [](const QORPolyEdge* edge) { return edge->GetUses().size() < 3; }))
      MakeEdges(*result);
    return result;
  }

 private:
  /// A vertex of a part.
  struct Place {
    Part* part;
    int vertex;
  };

  void AddPart(const QORIPolyMesh* mesh, bool isTurned) {
    // Stores the index, not a pointer, since the list may move while it grows. Null meshes are
    // never entered, so FindPart can look up null and find nothing.
    if (!mesh || !_partOfMesh.try_emplace(mesh, _parts.size()).second) return;
    Part& part = _parts.emplace_back(
        Part{mesh, isTurned, QORPolyGetMathSurface(*mesh), mesh->GetVertexNormalLayer(), {}, {}});
    part.vertices.Resize(mesh->GetMaxVertexIndex());
    part.triangles.Resize(mesh->GetMaxTriangleIndex());
  }
  Part* FindPart(const QORIPolySurface* surface) {
    const auto found = _partOfMesh.find(surface ? surface->CastToTriMesh() : nullptr);
    return found == _partOfMesh.end() ? nullptr : &_parts[found->second];
  }
  bool HasNormals() const {
    return std::any_of(_parts.begin(), _parts.end(), [](const Part& part) { return part.normals.get(); });
  }

  static bool IsJoined(const Place& place) { return place.part->vertices[place.vertex] != 0; }
  /// Whether its triangles change their sense.
  bool IsTurned(const Part& part) const { return part.isTurned != _transformation.IsReflection(); }

  int AddVertex(const Place& place) {
    QORMathPoint position;
    int vertex = 0;
    if (SUCCEEDED(place.part->mesh->GetVertexPosition(place.vertex, position)))
      _merged->AddVertex(_transformation * position, vertex);
    return vertex;
  }
  QORMathVector GetNormal(const Place& place) const {
    QORMathVector normal;
    if (place.part->normals) place.part->normals->Get(place.vertex, normal);
    return _moveNormal(place.part->isTurned ? -normal : normal);
  }

  /// One vertex for the places of one point of the body, with the mean of their normals.
  void Join(const std::vector<Place>& places) {
    int joined = 0;
    for (const Place& place : places)
      if (!joined) joined = place.part->vertices[place.vertex];
    if (!joined && !places.empty()) joined = AddVertex(places[0]);
    QORMathVector normal;
    for (const Place& place : places) {
      int& vertex = place.part->vertices[place.vertex];
      if (!vertex) vertex = joined;
      normal += GetNormal(place);
    }
    // Normalizing the sum gives the direction of the mean: (1,0,0) and (0,1,0) yield about
    // (0.71,0.71,0).
    if (_normals && joined) _normals->Set(joined, normal.Normalized());
  }

  /// What vertices and edges of the body hold together. The rows of an edge's lines are the same points on
  /// all its faces.
  void JoinCells() {
    // Vertices come first, so that all edges ending at a corner find its merged vertex already
    // set.
    for (const QORPolyVertex* const vertex : _body.GetVertices()) {
      std::vector<Place> places;
      for (const auto& use : vertex->GetPointUses())
        if (const auto* const point = QORPolySurfaceVertex::Cast(use.point.get()))
          if (Part* const part = FindPart(point->GetSurface()))
            places.push_back({part, point->GetSurfaceVertex()});
      Join(places);
    }
    for (const QORPolyEdge* const edge : _body.GetEdges()) {
      std::map<int, std::vector<Place>> rows;
      for (const auto& use : edge->GetUses()) {
        const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
        Part* const part = line ? FindPart(line->GetSurface()) : nullptr;
        if (!part) continue;
        for (const int row : QORPolyCurveVertexIterator(*line))
          if (const int vertex = line->GetSurfaceVertex(row)) rows[row].push_back({part, vertex});
      }
      for (const auto& [row, places] : rows)
        if (!std::all_of(places.begin(), places.end(), IsJoined)) Join(places);
    }
  }

  bool Copy(Part& part) {
    for (const int vertex : QORIPolySurfaceVertexIterator(*part.mesh)) {
      int& copy = part.vertices[vertex];
      // Joined by JoinCells, with its normal already set.
      if (copy) continue;
      copy = AddVertex({&part, vertex});
      if (!copy) return false;
      if (_normals) _normals->Set(copy, GetNormal({&part, vertex}));
    }
    const bool isTurned = IsTurned(part);
    for (const int triangle : QORIPolyMeshTriangleIterator(*part.mesh)) {
      int a, b, c;
      if (FAILED(part.mesh->GetTriangle(triangle, a, b, c))) return false;
      a = part.vertices[a], b = part.vertices[b], c = part.vertices[c];
      // Joining can give two corners the same number. The triangle's entry then stays 0, which
      // AddFacetSurfaces skips and Convert passes on as no triangle.
      if (a == b || b == c || c == a) continue;  // its corners are one point of the body
      // Swapping the last two corners reverses the sense: 4, 5, 6 becomes 4, 6, 5.
      if (FAILED(_merged->AddTriangle(a, isTurned ? c : b, isTurned ? b : c, part.triangles[triangle])))
        return false;
    }
    return true;
  }

  void AddFacetSurfaces() {
    const auto layer =
        zul::MakeShared<QORIPolySurfaceFacetMathSurfaceLayer>(Poly::LayerClass::FacetMathSurface);
    for (const Part& part : _parts)
      for (const int triangle : part.triangles)
        if (triangle && part.surface) layer->Set(triangle, part.surface);
    if (layer->GetSize()) _merged->AddLayer(layer.get());
  }

  void AppendVertex(QORPolyMeshCurve& curve, int vertex) {
    QORPolyMeshPointDef point(vertex);
    QORRawCollint around;
    _merged->GetTriangleNeighborsOfVertex(vertex, around);
    // The list counts from 1, so this is the first neighbour; any triangle at the vertex will do
    // to locate the point.
    if (!around.IsEmpty()) point.triangle = around[1];
    curve.AppendVertex(point);
  }

  /// Null when the curve does not lie on a mesh.
  zul::SharedPtr<QORPolyMeshCurve> Convert(QORIPolyCurve* source) {
    const auto* const line = QORIPolySurfaceVertexLine::Cast(source);
    const auto* const curve = QORIPolyMeshCurve::Cast(source);
    const Part* const part = FindPart(line ? line->GetSurface() : curve ? curve->GetMesh() : nullptr);
    if (!part) return nullptr;
    const auto result = zul::SharedPtr<QORPolyMeshCurve>::Attach(QORPolyMeshCurve::New(_merged.get()));
    for (const int row : QORPolyCurveVertexIterator(*source)) {
      if (line) {
        if (const int vertex = line->GetSurfaceVertex(row)) AppendVertex(*result, part->vertices[vertex]);
        continue;
      }
      QORPolyMeshPointDef point;
      curve->GetMeshPoint(row, point);
      // A mesh point may refer to several vertices, with 0 for unused places, which must stay 0.
      for (int& vertex : point.vertices)
        if (vertex) vertex = part->vertices[vertex];
      if (point.triangle) point.triangle = part->triangles[point.triangle];
      result->AppendVertex(point);
    }
    result->SetClosed(source->IsClosed());
    return result;
  }

  void MakeEdges(QORPolyBody& result) {
    std::map<const QORPolyVertex*, QORPolyVertex*> vertices;
    const auto getVertex = [&](const QORPolyVertex* source) -> QORPolyVertex* {
      if (!source) return nullptr;
      // One new vertex per source vertex, made on first request, so that edges that met before
      // still share their ends.
      QORPolyVertex*& vertex = vertices[source];
      if (!vertex) vertex = result.MakeVertex();
      return vertex;
    };
    for (const QORPolyEdge* const edge : _body.GetEdges()) {
      zul::SharedPtr<QORPolyMeshCurve> curve;
      for (const auto& use : edge->GetUses()) {
        // The first use that converts supplies the geometry; later uses only add their supports to
        // it.
        if (!curve) curve = Convert(use.curve.get());
        const auto* const line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
        const Part* const part = line ? FindPart(line->GetSurface()) : nullptr;
        if (!curve || !part || !part->surface) continue;
        const auto support = zul::MakeShared<QORPolyMathSurfaceSupport>();
        support->surface = part->surface;
        // Follows the triangles: where Copy reversed them, the line's orientation relative to the
        // surface changes sign too.
        support->orientation = Poly::GetRelativeOrientation(*line) * (IsTurned(*part) ? -1 : 1);
        curve->AddLayer(support.get());
      }
      if (curve)
        result.MakeEdge(curve.get(), getVertex(edge->GetStartVertex()), getVertex(edge->GetEndVertex()));
    }
  }

  const QORPolyBody& _body;
  // Must be declared before _moveNormal, which is initialized from it.
  const QORMathTransformation _transformation;
  const TransformNormals _moveNormal;
  std::vector<Part> _parts;
  std::map<const QORIPolyMesh*, std::size_t> _partOfMesh;
  zul::SharedPtr<QORPolyMeshImpl> _merged;
  zul::SharedPtr<QORIPolySurfaceVertexNormalLayer> _normals;
};

}  // namespace

zul::SharedPtr<QORPolyBody> QORPolyBodyWithMeshCurvesConverter::Run(
    const QORPolyBody& body, const QORMathTransformation* transformation) const {
  if (body.GetNbVolumes() > 1) return nullptr;
  return Merging(body, transformation).Run();
}
