/*
 * Turns the chosen part of an overlay face into a face of the result body and tells the observer
 * where it came from. A face is built either triangle by triangle, merging vertices that coincide,
 * or from its whole mesh, which may even be shared. Both ways end in MakeFace and then in Report,
 * which reads the images of the triangles gathered on the way. The builder is used for one face
 * after another: its vertex arrays stay allocated, and ForgetFace must empty the entries of the
 * last face before a new one begins.
 */
#include "PolyOverlayResultFaceBuilder.h"

#include <algorithm>

#include "PolyLargeArray.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayContactClusters.h"
#include "PolyOverlayResultVolumeBuilder.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshNormalComputer.h"
#include "QORPolyMeshNormalsChecker.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayTip.h"

namespace PolyOverlay {

namespace {

using MeshPtr = zul::SharedPtr<QORPolyMeshImpl>;

/// A vertex normal is computed anew when its cosine with the normal of a triangle around it is below this.
constexpr double LowestNormalCosine = -0.5;

// A cosine below -0.5 means that the normal is more than 120 degrees off a triangle beside it. If
// no new normal can be computed, the old one stays.
void RepairNormals(const QORIPolyMesh& mesh, QORIPolySurfaceVertexNormalLayer& normals) {
  QORSetOfInt vertices, triangles;
  QORPolyMeshNormalsChecker::Check(mesh, LowestNormalCosine, vertices, triangles);
  for (const int vertex : vertices) {
    QORMathVector normal;
    if (SUCCEEDED(QORPolyMeshNormalComputer::ComputeVertexNormal(mesh, vertex, normal)))
      normals.Set(vertex, normal);
  }
}

Origin* FindOrigin(std::vector<Origin>& origins, const QORPolyOverlayCell* cell) {
  const auto found =
      std::find_if(origins.begin(), origins.end(), [&](const Origin& origin) { return origin.cell == cell; });
  return found == origins.end() ? nullptr : &*found;
}

}  // namespace

// Returns 0 for a vertex without a tip. Otherwise all vertices of this face in one cluster get the
// same answer: if 5, 9 and 12 coincide, each of them gives 5. A mate that is not on this face has
// the number 0 and is passed over.
int GetLowestCoincidentVertex(const QORPolyOverlayFace* face, int vertex) {
  QORPolyOverlayTip* const tip = face->GetTip(vertex);
  if (!tip) return 0;
  for (const QORPolyOverlayTip* mate : TipClusterIterator(tip))
    if (mate->cell->operand == face->operand)
      if (const int number = face->GetVertexIndexOfElement(mate)) vertex = std::min(vertex, number);
  return vertex;
}

ResultFaceBuilder::ResultFaceBuilder(ResultAssembly& assembly, ResultVolumeBuilder* volumes)
    : _assembly(assembly),
      _volumes(volumes),
      _isEditable(assembly.overlay.GetOptions().DoBuildEditableResult()),
      _slackOfLines(assembly.overlay.GetOptions().DoTolerant()
                        ? assembly.overlay.GetOptions().GetOverlayingTolerance()
                        : GetBoxScale(assembly.overlay)) {}

// Resets just the entries that the last face has touched, so the cost does not grow with the
// largest mesh seen so far. The loop needs `_metVertices`, which therefore may be cleared only
// after it.
void ResultFaceBuilder::ForgetFace() {
  for (const int vertex : _metVertices) _representatives[vertex] = _resultVertices[vertex] = 0;
  _metVertices.clear();
  _sharedVertices.clear();
  _images.clear();
  _goneTriangles.clear();
  _changes = nullptr;
  _normals.Reset();
}

// ---- meshes ----

HRESULT ResultFaceBuilder::BuildFromTriangles(QORPolyOverlayFace* face,
                                              std::span<const TriangleToAdd> triangles,
                                              bool sameOrientation) {
  ForgetFace();
  _face = face;
  _changes = _assembly.surface ? _assembly.surface->FindChanges(*face) : nullptr;
  _keepsNumbers = false;
  // Vertex numbers serve as indices, hence one more than the highest. The arrays grow but never
  // shrink, and 0 in them stands for a vertex not met yet.
  const std::size_t nbNumbers = face->mesh->GetMaxVertexIndex() + 1;
  _representatives.resize(std::max(_representatives.size(), nbNumbers));
  _resultVertices.resize(_representatives.size());

  const int nbTriangles = static_cast<int>(triangles.size());
  // A closed mesh has half as many vertices as triangles, and two more; borders and holes add some.
  const int nbVertices = nbTriangles / 2 + nbTriangles / 16 + 2;
  // For 1000 triangles `nbVertices` is 500 + 62 + 2 = 564.
  const MeshPtr mesh = NewResultEditableMesh(nbVertices, nbTriangles, static_cast<bool>(face->normals));
  _normals = mesh->GetVertexNormalLayer();
  Poly::ReserveLarge(_images, triangles.size(), face->GetOverlay().GetThreadMode());
  for (const TriangleToAdd& triangle : triangles)
    if (const HRESULT code = InsertTriangle(*mesh, triangle); FAILED(code)) return code;
  // Nothing was inserted, so no face is made. The code below relies on a first image.
  if (_images.empty()) return S_FALSE;
  // The normals and the certificate must be in place before MakeFace, which freezes the mesh
  // unless the result is to be editable.
  if (_normals) RepairNormals(*mesh, *_normals);
  _assembly.PutCertificate(*mesh);

  QORPolyFace* const result = MakeFace(*mesh, _images.front(), sameOrientation);
  // Triangles that gave way to others are tagged as well, since the result face covers their place
  // too.
  for (const Image& image : _images) face->SetTriangleResultTag(image.source, result);
  for (const Image& image : _goneTriangles) face->SetTriangleResultTag(image.source, result);
  RecordSharedVertices(result);
  Report(result);
  return S_OK;
}

// Vertices and triangles keep their numbers here, so one tag on the face replaces the tags on its
// triangles, and FindResultVertex can return a vertex of this face as it is.
HRESULT ResultFaceBuilder::BuildFromMesh(QORPolyOverlayFace* face, int orientation, bool sameOrientation) {
  const QORPolyMeshImpl& source = *face->mesh;
  const int first = *QORIPolyMeshTriangleIterator(source);
  if (!first) return S_FALSE;
  ForgetFace();
  _face = face;
  _keepsNumbers = true;

  // The mesh itself can serve in the result if nobody will change it and it need not be turned
  // over. In the other cases a copy is made, reversed for a negative orientation.
  const bool isShared = source.IsFrozen() && !_isEditable && orientation > 0;
  const MeshPtr mesh =
      isShared ? face->mesh : MeshPtr::Attach(QORPolyMeshImpl::New(&source, orientation < 0));
  if (!mesh) return E_FAIL;
  QORPolyFace* const result = MakeFace(*mesh, {first, first, orientation}, sameOrientation);
  face->resultTag = result;
  face->flags |= QORPolyOverlayFace::HasResultTags;

  // The images map each triangle to itself. Without an observer nothing reads them.
  if (_assembly.observer)
    for (const int triangle : QORIPolyMeshTriangleIterator(source))
      _images.push_back({triangle, triangle, orientation});
  Report(result);
  return S_OK;
}

/// Also notes the vertex as met.
int ResultFaceBuilder::GetRepresentative(int vertex) {
  // The answer is kept, so the cluster of a vertex is walked once per face.
  if (_representatives[vertex]) return _representatives[vertex];
  const int coincident = _assembly.rebuildsOperand ? 0 : GetLowestCoincidentVertex(_face, vertex);
  // Both numbers are noted because both arrays get entries. If 12 coincides with 5,
  // `_representatives[12]` is 5 but the new vertex is stored in `_resultVertices[5]`, even if 5
  // itself is never met.
  _metVertices.push_back(vertex);
  if (coincident) _metVertices.push_back(coincident);
  if (coincident || _face->vertexCells->Find(vertex)) _sharedVertices.push_back(vertex);
  return _representatives[vertex] = coincident ? coincident : vertex;
}

// Expects a representative without a result vertex so far. The first triangle that uses the vertex
// decides whether its normal is turned over.
HRESULT ResultFaceBuilder::AddVertex(QORPolyMeshImpl& mesh, int vertex, int orientation) {
  QORMathPoint position;
  if (FAILED(_face->mesh->GetVertexPosition(vertex, position))) return E_FAIL;
  int& added = _resultVertices[vertex];
  if (const HRESULT code = mesh.AddVertex(position, added); FAILED(code)) return code;
  QORMathVector normal;
  if (_normals && SUCCEEDED(_face->normals->Get(vertex, normal)))
    _normals->Set(added, orientation < 0 ? -normal : normal);
  return S_OK;
}

HRESULT ResultFaceBuilder::InsertTriangle(QORPolyMeshImpl& mesh, const TriangleToAdd& triangle) {
  // Corners changed by the simplification of the surface take precedence over those of the chosen
  // triangle.
  const auto* const changed = _changes ? _changes->triangles.Find(triangle.triangle) : nullptr;
  const int* const vertices = changed ? changed->data() : triangle.vertices;
  const int orientation = triangle.orientation < 0 ? -1 : 1;
  // Two equal corners at the start mark a triangle that the changes have removed. It is remembered
  // with 0 as its image, so that its filiation still counts.
  if (vertices[0] == vertices[1]) {
    _goneTriangles.push_back({0, triangle.triangle, orientation});
    return S_FALSE;
  }
  int corners[3];
  for (int i = 0; i < 3; ++i) corners[i] = GetRepresentative(vertices[i]);
  // Merging coincident vertices can collapse a triangle. If 12 and 5 coincide, the corners 5, 12,
  // 8 become 5, 5, 8, and nothing is added.
  if (corners[0] == corners[1] || corners[1] == corners[2] || corners[2] == corners[0]) return S_FALSE;

  // Replaces the source numbers by those of the new mesh, adding each vertex at its first use.
  for (int& corner : corners) {
    if (!_resultVertices[corner])
      if (const HRESULT code = AddVertex(mesh, corner, orientation); FAILED(code)) return code;
    corner = _resultVertices[corner];
  }
  if (orientation < 0) std::swap(corners[1], corners[2]);
  int added = 0;
  const HRESULT code = mesh.AddTriangle(corners[0], corners[1], corners[2], added);
  if (SUCCEEDED(code)) _images.push_back({added, triangle.triangle, orientation});
  return code;
}

// Must run after all triangles are in, since it reads the final vertex numbers. A vertex moved by
// the changes is entered under its old number with the result vertex of the one that replaced it;
// where that one is not in the result, the number is 0 and no entry is made.
void ResultFaceBuilder::RecordSharedVertices(const QORPolyFace* result) {
  QORMapOfIntToInt map;
  for (const int vertex : _sharedVertices) map.Insert(vertex, _resultVertices[_representatives[vertex]]);
  for (unsigned i = 0; _changes && i < _changes->vertices.Size(); ++i)
    if (const int there = _resultVertices[_representatives[_changes->vertices.GetValue(i)]])
      map.Insert(_changes->vertices.GetKey(i), there);
  _assembly.vertexMaps.Insert(result, std::move(map));
}

// The volume builder gets a single source triangle with its orientation to stand for the whole
// face.
QORPolyFace* ResultFaceBuilder::MakeFace(QORPolyMeshImpl& mesh, const Image& first, bool sameOrientation) {
  if (!_isEditable && !mesh.IsFrozen()) mesh.Freeze();
  QORPolyFace* const result = _assembly.body->MakeFace(&mesh);
  result->SetRelativeOrientation(sameOrientation ? 0 : 1);
  if (_volumes) _volumes->AddFace(result, _face, first.source, first.orientation);
  return result;
}

// ---- filiation ----

void ResultFaceBuilder::Report(QORPolyFace* result) {
  // CollectOrigins must fill `everywhere` before the loop goes over it: only a face that all
  // triangles stand for can be reported as unedited.
  QORPolyBodyNaryObserver* const observer = _assembly.observer;
  if (!observer) return;
  observer->BeginFace();
  if (observer->RequestGeometryEvents() && _face->origin) ReportTriangles(*observer, *result->GetMesh());

  std::vector<Origin> everywhere;
  NotifyCellEnd(*observer, result, CollectOrigins(everywhere));
  for (const Origin& origin : everywhere) ReportUneditedSurface(result, origin);
}

void ResultFaceBuilder::ReportTriangles(QORPolyBodyNaryObserver& observer, const QORIPolyMesh& mesh) const {
  QORPolyFace* const origin = _face->origin->CastToFace();
  QORMathTransformation toOrigin;
  const QORMathTransformation* const placement = _face->operand->GetTransformation();
  // Some triangles may have moved away from those that they were cut from.
  const bool isSimplified =
      _changes || _assembly.overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::Decimation);
  // The walk needs points in the space of the origin's mesh. If the placement has no inverse, the
  // recorded origin triangle is used as it is.
  const bool mayHaveMoved =
      _face->IsModified() && isSimplified && (!placement || SUCCEEDED(placement->ComputeInverse(toOrigin)));
  for (const Image& image : _images) {
    int triangle = _face->GetOriginTriangle(image.source);
    QORMathPoint a, b, c;
    // The point is the centroid: corners (0,0,0), (3,0,0) and (0,3,0) give (1,1,0). The walk
    // starts at the recorded triangle.
    if (mayHaveMoved && SUCCEEDED(mesh.GetTrianglePoints(image.triangle, a, b, c)))
      triangle = WalkTowards(*origin->GetMesh(), triangle, toOrigin * (a + ((b - a) + (c - a)) * (1.0 / 3)));
    observer.AddTriangle(image.triangle, origin, triangle);
  }
}

/// Returns the faces that some triangle stands for; `everywhere` gets those that all triangles stand for.
std::vector<Origin> ResultFaceBuilder::CollectOrigins(std::vector<Origin>& everywhere) const {
  const bool withAbsorbed = _assembly.overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::FaceFiliation);
  std::vector<Origin> origins;
  std::vector<std::size_t> counts;  // of the triangles, for each origin
  std::size_t nbTriangles = 0;
  FiliationList list;
  const auto count = [&](const Image& image) {
    // Without absorbed faces the triangle stands for its own face alone, and this entry gives the
    // orientation 1.
    list = {{_face, -1, 1}};
    if (withAbsorbed && HasTriangleFiliation(_face, image.source)) {
      // A needle lies in all planes through it, so it may have absorbed one of a neighbour.
      if (IsNeedle(image.source)) return;
      GetTriangleFiliationSet(_face, image.source, list);
    }
    // Needles have returned before this, so they cannot keep an origin from being found
    // everywhere.
    ++nbTriangles;
    for (const FiliationEntry& entry : list) {
      // The second number decides if it is not 0, else the negated first. The pair (1, 0) gives
      // -1, which a turned image makes +1.
      const int orientation =
          std::clamp(entry.second ? entry.second : -entry.first, -1, 1) * image.orientation;
      Origin* origin = FindOrigin(origins, entry.face);
      if (!origin) origin = &origins.emplace_back(Origin{entry.face, orientation});
      // Triangles that disagree leave 0, and it stays 0 whatever follows.
      if (origin->orientation != orientation) origin->orientation = 0;
      counts.resize(origins.size());
      ++counts[origin - origins.data()];
    }
  };
  std::ranges::for_each(_images, count);
  // Others have taken the places of these.
  std::ranges::for_each(_goneTriangles, count);
  for (std::size_t i = 0; i < origins.size(); ++i)
    if (counts[i] == nbTriangles) everywhere.push_back(origins[i]);
  // This happens if all triangles were needles. The face then stands for itself, but not as an
  // origin found everywhere.
  if (origins.empty()) origins.push_back({_face, _images.front().orientation});
  return origins;
}

/// Returns true if the corners lie in one line but for the tolerance or, without one, for rounding. They may
/// be that far off on both sides of it.
bool ResultFaceBuilder::IsNeedle(int triangle) const {
  // The norm is the longest side times the height above it, so the test asks whether that height
  // is at most twice the slack. With a slack of 0.01, a side of 10 and a height of 0.015, 0.15 <=
  // 0.2 makes a needle.
  QORMathPoint a, b, c;
  if (FAILED(_face->mesh->GetTrianglePoints(triangle, a, b, c))) return false;
  const double longest = std::max({a.DistanceTo(b), b.DistanceTo(c), c.DistanceTo(a)});
  return ((b - a) ^ (c - a)).Norm() <= 2 * _slackOfLines * longest;
}

/// Returns the vertex of the new mesh at a vertex of this or another face, or 0.
int ResultFaceBuilder::FindResultVertex(const QORPolyOverlayFace* other, int vertex) const {
  // A vertex of another face is found through its cluster, by a mate on this face. Mates elsewhere
  // yield 0 and the search goes on.
  const auto ofOwn = [&](int own) { return _keepsNumbers ? own : _resultVertices[_representatives[own]]; };
  if (other == _face) return ofOwn(vertex);
  if (QORPolyOverlayTip* const tip = other->GetTip(vertex))
    for (const QORPolyOverlayTip* mate : TipClusterIterator(tip))
      if (mate->cell->operand == _face->operand)
        if (const int found = ofOwn(_face->GetVertexIndexOfElement(mate))) return found;
  return 0;
}

void ResultFaceBuilder::ReportUneditedSurface(QORPolyFace* result, const Origin& origin) const {
  const QORPolyOverlayFace* const face = origin.cell->AsFace();
  const QORIPolyMesh& mesh = *result->GetMesh();
  // Equal counts are a cheap test before the vertices are matched one by one. An orientation of 0
  // means that the triangles did not agree on one.
  if (!_assembly.IsUnedited(face) || origin.orientation == 0 ||
      face->mesh->GetNbTriangles() != mesh.GetNbTriangles() ||
      face->mesh->GetNbVertices() != mesh.GetNbVertices())
    return;

  QORMapOfIntToInt vertices;
  for (const int vertex : QORIPolySurfaceVertexIterator(*face->mesh)) {
    const int image = FindResultVertex(face, vertex);
    // One vertex without an image is enough to withhold the report, as the map would have a gap.
    if (!image) return;
    vertices.Insert(face->GetOriginVertex(vertex), image);
  }
  _assembly.observer->UneditedSurface(result, face->origin->CastToFace(), face->operand->body.get(),
                                      face->operand->tag, origin.orientation, vertices);
}

}  // namespace PolyOverlay
