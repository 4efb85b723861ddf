// Writes the arrangement into the edges and faces: first the new vertices, then the pieces of the triangles.
#include <algorithm>

#include "ExactConformityIdToCV.h"
#include "PolyExactPredicates.h"
#include "PolyExceptionHR.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTriangleListTable.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolySurfaceVertexLine.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayExactPoint.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"
#include "QORPolyOverlayPermanentMesh.h"

using namespace PolyOverlay;
using Poly::ThrowExceptionHR;
using Poly::ThrowIfFailed;
using IdToCV = QORPolyOverlayExactConformity::IdToCV;

namespace {

// Every change to a face's mesh in this code goes through here, so a face that cannot provide an
// editable mesh ends the operation with E_FAIL.
QORPolyMeshImpl& EditMesh(QORPolyOverlayFace* face) {
  QORPolyMeshImpl* mesh = face->RebuildEditableMesh();
  if (!mesh) ThrowExceptionHR(E_FAIL);
  return *mesh;
}

/// Returns +1 when both name one triangle and turn the same way, -1 when they turn against each other, else
/// 0.
int CompareCorners(const int a[3], const int b[3]) {
  // Finds `a[0]` in `b` and compares the other two from there. For a = (1, 2, 3), b = (3, 1, 2)
  // gives +1, as 2 follows 1 in both, and b = (2, 1, 3) gives -1.
  for (int k = 0; k < 3; ++k) {
    if (a[0] != b[k]) continue;
    const int next = b[(k + 1) % 3], previous = b[(k + 2) % 3];
    return a[1] == next && a[2] == previous ? 1 : a[1] == previous && a[2] == next ? -1 : 0;
  }
  return 0;
}

// Compares x, then y, then z. The order has no geometric meaning; it only has to be the same for
// every pair.
bool IsSmallerNormal(const QORMathVector& a, const QORMathVector& b) {
  return std::lexicographical_compare(a.data(), a.data() + 3, b.data(), b.data() + 3);
}

/// Of several normals for one vertex the smallest stays, so that their order does not matter.
void OfferNormal(QORPolyOverlayFace* face, int vertex, const QORPolyMeshPointDef& place) {
  QORMathVector sum, normal;
  for (int k = 0; k < 3; ++k) {
    // A place on a bar names two vertices only, and the empty third slot has no normal to read.
    if (place.vertices[k] == 0) continue;
    ThrowIfFailed(face->normals->Get(place.vertices[k], normal));
    sum += normal * place.weights[k];
  }
  sum.Normalize();
  ThrowIfFailed(face->normals->Get(vertex, normal));
  // A zero vector counts as a normal not yet set, so the first offer always replaces it.
  if (normal == QORMathVector() || !IsSmallerNormal(normal, sum))
    ThrowIfFailed(face->normals->Set(vertex, sum));
}

}  // namespace

void IdToCV::Subdivide() {
  // The mates of a triangle are found over contacts, which go with the bars.
  const std::vector<CutTriangle> cuts = CollectCutTriangles();
  // Has to precede the splitting: once a vertex lies between the two ends, the key no longer names
  // a bar of the edge.
  for (const Bar& bar : _barsToSplit) ThrowIfFailed(_overlay.RemoveBar(FindBar(_overlay, bar)));

  // Edges come first because their splitting also creates the border vertices in the adjoining
  // faces, which `GetFaceVertex` looks up when the pieces are written.
  for (auto& [bar, ids] : _idsOnEdgeBars) SplitEdgeBar(bar, ids);
  for (const FacePlace& place : _facePlaces) AddFaceVertex(place);

  std::vector<const CutTriangle*> replaced;
  for (const CutTriangle& cut : cuts)
    if (ReplaceTriangle(cut)) replaced.push_back(&cut);
  // The old triangles go only after all pieces are in place, since the pieces copy parent, jumps
  // and lists from them.
  for (const CutTriangle* cut : replaced)
    ThrowIfFailed(EditMesh(cut->face).RemoveTriangle(cut->triangle, true));
}

// Lists the face triangles behind each mesh triangle that has records; one without records is not
// cut. Triangles of several faces that share a mesh triangle all get its number, and so the same
// pieces.
std::vector<IdToCV::CutTriangle> IdToCV::CollectCutTriangles() const {
  std::vector<CutTriangle> cuts;
  KeySet<Triangle> taken;
  for (int t = 1; t <= _triangulator.GetNbInputTriangles(); ++t) {
    if (_triangulator.GetRecords(t).empty()) continue;
    ThrowIfFailed(_mesh.VisitTriangleElements(Poly::MeshElement32::Triangle(t),
                                              [&](QORPolyOverlayFace* face, int triangle, int sign) {
                                                // `Insert` returns S_OK only for a new key, so a
                                                // face triangle that is visited again is not cut
                                                // twice.
                                                if (taken.Insert(Triangle(face, triangle)) == S_OK)
                                                  cuts.push_back({face, triangle, t, sign});
                                                return S_OK;
                                              }));
  }
  return cuts;
}

// Only new ids need this: their stored position is rounded, whereas a vertex of the mesh lies
// exactly at its coordinates.
void IdToCV::SetExactPoint(int id, QORPolyOverlayFace* face, int vertex) const {
  if (IsNew(id))
    face->GetExactVertexCache()->SetVertexPoint(vertex, _triangulator.GetNewVertexPoint(id).get());
}

// Sorts by the coordinate in which the bar extends furthest, as the others may hardly change along
// it. For a direction of (3, -5, 2) that is y; the ids are sorted by ascending y and then
// reversed, because the bar runs towards smaller y. A bar whose ends coincide has no direction and
// throws.
void IdToCV::SortAlongBar(const QORPolyOverlayEdge* edge, int a, int b, std::vector<int>& ids) const {
  QORMathPoint from, to;
  ThrowIfFailed(FirstFailure(edge->GetVertexPosition(a, from), edge->GetVertexPosition(b, to)));
  if (from == to) ThrowExceptionHR(E_FAIL);
  const QORMathVector along = to - from;
  int axis = std::fabs(along.x) >= std::fabs(along.y) ? 0 : 1;
  if (std::fabs(along.z) > std::fabs(along[axis])) axis = 2;
  const auto handleOf = [this](int id) {
    return IsNew(id) ? QORPolyOverlayExactPoint(_triangulator.GetNewVertexPoint(id).get())
                     : QORPolyOverlayExactPoint(GetPosition(id));
  };
  std::sort(ids.begin(), ids.end(), [&](int p, int q) {
    // Rounding keeps the order of what it does not make equal.
    if (GetPosition(p)[axis] != GetPosition(q)[axis]) return GetPosition(p)[axis] < GetPosition(q)[axis];
    // Reached only when two rounded coordinates are equal; the exact points then decide.
    return Poly::Exact::CompareAlongAxis(axis, handleOf(p).Get(), handleOf(q).Get()) < 0;
  });
  if (along[axis] < 0) std::reverse(ids.begin(), ids.end());
}

void IdToCV::SplitEdgeBar(const Bar& bar, std::vector<int>& ids) {
  QORPolyOverlayEdge* edge = _overlay.GetCell(bar.cellId)->AsEdge();
  int a = bar.vertex[0], b = bar.vertex[1];
  // The key need not list its vertices in the direction of the curve, but the splitting below
  // proceeds from `a` to `b` along it.
  if (edge->curve->GetNextVertex(b) == a) std::swap(a, b);
  SortAlongBar(edge, a, b, ids);
  int previous = a;
  // Each split cuts the rest of the bar, from the last new vertex to `b`: the first id divides
  // a-b, the second divides the part from the first new vertex to `b`. This works only with ids
  // sorted from `a` to `b`.
  for (const int id : ids) {
    int vertex = 0;
    ThrowIfFailed(QORPolyOverlayOperandEditor::SplitEdgeBar(edge, previous, b, LocateOnBar(id, edge, a, b),
                                                            GetPosition(id), vertex));
    _images[id].push_back({edge, vertex});
    previous = vertex;
    // The new edge vertex has a number of its own in each adjoining face. It is stored under the
    // side as well as the id, so that a face using the edge twice finds the right vertex on either
    // side.
    for (const QORPolyEdge::Use& use : edge->GetPolyEdge()->GetUses()) {
      QORPolyOverlayFace* face = edge->operand->FindFace(use.face);
      const QORIPolySurfaceVertexLine* line = QORIPolySurfaceVertexLine::Cast(use.curve.get());
      if (!face || !line) continue;
      const Bar inFace(face, line->GetSurfaceVertex(a), line->GetSurfaceVertex(b));
      ThrowIfFailed(_borderVertices.Insert({inFace, id}, line->GetSurfaceVertex(vertex)));
      SetExactPoint(id, face, line->GetSurfaceVertex(vertex));
    }
  }
}

void IdToCV::AddFaceVertex(const FacePlace& place) {
  QORPolyMeshImpl& mesh = EditMesh(place.face);
  // A reference into the image, so the number that `AddVertex` returns is kept there. Further
  // places of the same id in this face find it set and only offer their normals.
  int& vertex = FindImage(place.id, place.face)->vertex;
  if (vertex == 0) {
    ThrowIfFailed(mesh.AddVertex(GetPosition(place.id), vertex));
    SetExactPoint(place.id, place.face, vertex);
  }
  if (place.face->normals) OfferNormal(place.face, vertex, place.point.point);
}

/// Returns the vertex that stands for an id in one triangle of a face.
int IdToCV::GetFaceVertex(const CutTriangle& cut, const int corners[3], const int cornerIds[3], int id) {
  for (int k = 0; k < 3; ++k) {
    // A corner that belongs to an edge or body vertex stands for itself, since the face's one
    // image of the id may be another vertex at the same position. A corner inside the face falls
    // through to that image.
    if (cornerIds[k] == id && MakeTipKey(cut.face, corners[k]).cellId != cut.face->id) return corners[k];
    if (const int* onBorder = _borderVertices.Find({Bar(cut.face, corners[k], corners[(k + 1) % 3]), id}))
      return *onBorder;
  }
  const Image* image = FindImage(id, cut.face);
  if (!image) ThrowExceptionHR(E_FAIL);
  return image->vertex;
}

/// Adds the pieces of a triangle to its face. Returns false when the triangle stays as it is.
bool IdToCV::ReplaceTriangle(const CutTriangle& cut) {
  int corners[3], cornerIds[3];
  Tip references[3];
  ThrowIfFailed(cut.face->mesh->GetTriangle(cut.triangle, corners));
  ThrowIfFailed(GetTrianglePermanentRefKeys(cut.face, cut.triangle, references));
  // Leads from a corner over its permanent reference to the mesh vertex and on to the id, the
  // numbering that the records of the pieces use.
  for (int k = 0; k < 3; ++k) cornerIds[k] = _idOfVertex[_mesh.FindVertex(references[k])];
  const OperandJumps jumps = GetTriangleJumps(cut.face, cut.triangle);

  for (const Triangulator::Record& piece : _triangulator.GetRecords(cut.meshTriangle)) {
    int vertices[3];
    for (int k = 0; k < 3; ++k) vertices[k] = GetFaceVertex(cut, corners, cornerIds, piece.vertices[k]);
    // The records turn like the mesh triangle. For a face triangle that turns the other way, piece
    // (1, 2, 3) becomes (1, 3, 2).
    if (cut.sign < 0) std::swap(vertices[1], vertices[2]);
    // The piece is the triangle itself, so it must not be among those that `Subdivide` removes.
    if (AddPiece(cut, vertices, jumps) == cut.triangle) return false;
  }
  return true;
}

/// Returns the triangle that stands for the piece: the first one with its vertices, or a new one.
int IdToCV::AddPiece(const CutTriangle& cut, const int vertices[3], const OperandJumps& jumps) {
  QORPolyOverlayFace* const face = cut.face;
  // A triangle with the same three vertices must have the bar between the first two, so searching
  // around that bar is enough.
  ThrowIfFailed(face->mesh->GetTriangleNeighborsOfBar(vertices[0], vertices[1], _around));
  for (const int existing : _around) {
    int corners[3];
    ThrowIfFailed(face->mesh->GetTriangle(existing, corners));
    if (const int sign = CompareCorners(vertices, corners)) {
      if (existing == cut.triangle) return existing;
      // The face already has this triangle, so it takes on the data of the cut one instead of
      // being added twice. The sign tells whether the two turn alike.
      ThrowIfFailed(MergeTriangleData(face, existing, cut.triangle, sign));
      Tell(&Observer::ReactToReusedTriangle, *face, existing, cut.triangle, sign);
      return existing;
    }
  }

  QORPolyMeshImpl& mesh = EditMesh(face);
  int piece = 0;
  ThrowIfFailed(mesh.AddTriangle(vertices[0], vertices[1], vertices[2], piece));
  // A piece inherits from the cut triangle: its parent, the forced state, the jumps and, where
  // there is one, its list.
  ThrowIfFailed(mesh.SetParentTriangle(piece, mesh.GetParentTriangle(cut.triangle)));
  if (IsTriangleForced(face, cut.triangle)) SetTriangleForced(face, piece);
  ThrowIfFailed(SetTriangleJumps(face, piece, jumps));
  if (face->lists && face->lists->HasList(cut.triangle))
    ThrowIfFailed(face->lists->CopyList(piece, cut.triangle));
  Tell(&Observer::ReactToNewTriangle, *face, piece, cut.triangle, 1);
  return piece;
}
