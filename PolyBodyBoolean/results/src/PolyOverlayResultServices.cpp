/*
 * Serves the steps that turn an overlay into a result body. One group of functions gathers operand
 * cells and reports them to an observer, another creates the still empty body, mesh or line of a
 * result, and the rest answer questions about the surroundings of a tip, bar or edge. Nothing is
 * kept between calls: answers come back through return values and output arguments, and an output
 * may stay untouched on some paths, so callers set it beforehand.
 */
#include "PolyOverlayResultServices.h"

#include <algorithm>
#include <limits>

#include "PolyOverlayCoTipIterator.h"
#include "PolyOverlayEdgeOrbit.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlayRecords.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleBelowPoint.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyNativeAttributes.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyEdge.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolySqDistanceMin.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORTolerance.h"

namespace PolyOverlay {

// Gives each cell the orientation 1 and sorts by id, so that the order does not depend on how the
// caller gathered the cells. Duplicates stay in the list, and null cells are not allowed because
// the sort reads their ids.
std::vector<Origin> CollectOperandCellsFromSet(std::span<QORPolyOverlayCell* const> cells) {
  std::vector<Origin> origins;
  for (const QORPolyOverlayCell* cell : cells) origins.push_back({cell, 1});
  std::sort(origins.begin(), origins.end(),
            [](const Origin& a, const Origin& b) { return a.cell->id < b.cell->id; });
  return origins;
}

// Cells without an origin are left out, so the observer can receive an empty list. The dimension
// of the result picks the callback, and whatever is not 0, 1 or 2 is cast to a volume.
void NotifyCellEnd(QORPolyBodyNaryObserver& observer, QORPolyCell* result, std::span<const Origin> origins) {
  std::vector<QORPolyBodyOperandCell> cells;
  for (const auto& [cell, orientation] : origins)
    if (cell->origin)
      cells.push_back({cell->operand->body.get(), cell->origin, cell->operand->tag, orientation});
  switch (result->GetDimension()) {
    case 0:
      return observer.EndVertex(result->CastToVertex(), cells);
    case 1:
      return observer.EndEdge(result->CastToEdge(), cells);
    case 2:
      return observer.EndFace(result->CastToFace(), cells);
    default:
      return observer.EndVolume(result->CastToVolume(), cells);
  }
}

void CollectOperandIds(const QORPolyBodyOverlay& overlay, QORSetOfInt& indices) {
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) indices.Insert(operand->index);
}

// Tags 3 and 7 give 8. The search starts at 0, so an overlay without operands gives 1.
int GetNextOperandTag(const QORPolyBodyOverlay& overlay) {
  int highest = 0;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands())
    highest = std::max(highest, operand->tag);
  return highest + 1;
}

// Both entries are reset first. A side without a support or cell, or whose cell was modified,
// keeps the default value, and the result is still S_OK, so callers must look at `cell` before
// they use a point.
HRESULT GetCellPoints(const QORPolyOverlayPoint* point, QORPolyCellPoint cellPoints[2]) {
  for (const int i : {0, 1}) {
    const QORPolyOverlayElement* const support = point->side[i].support;
    QORPolyCellPoint& cellPoint = cellPoints[i] = {};
    if (!support || !support->cell || support->cell->IsModified()) continue;
    cellPoint.cell = support->cell->origin;
    double w[3] = {};
    point->side[i].GetBarycentricCoordinates(w[0], w[1], w[2]);
    // The support decides how many of the three weights count: two for a bar, three for a
    // triangle. A support that is neither is described by its index alone.
    if (const QORPolyOverlayBar* bar = support->AsBar())
      cellPoint.point = {bar->vertex[0], bar->vertex[1], w[0], w[1]};
    else if (const QORPolyOverlayTriangle* triangle = support->AsTriangle())
      cellPoint.point = {
          triangle->index, triangle->vertex[0], triangle->vertex[1], triangle->vertex[2], w[0], w[1], w[2]};
    else
      cellPoint.point = QORPolyMeshPointDef(support->index);
    // The working body may have numbered a face anew.
    if (const QORPolyOverlayFace* face = support->cell->AsFace()) {
      // The vertices and the triangle were taken from the overlay's support, so they are
      // translated only once the point is complete.
      for (int& vertex : cellPoint.point.vertices) vertex = face->GetOriginVertex(vertex);
      cellPoint.point.triangle = face->GetOriginTriangle(cellPoint.point.triangle);
    }
  }
  return S_OK;
}

namespace {

// A triangle whose points cannot be read keeps the largest double as its distance and so never
// wins a comparison in `WalkTowards`.
double GetSquareDistance(const QORIPolyMesh& mesh, int triangle, const QORMathPoint& target) {
  QORMathPoint a, b, c;
  double square = std::numeric_limits<double>::max(), weights[3];
  if (SUCCEEDED(mesh.GetTrianglePoints(triangle, a, b, c)))
    Poly::SqDistanceMin::PointTriangle(target, a, b, c, square, weights[0], weights[1], weights[2], square);
  return square;
}

}  // namespace

// Goes downhill from the given triangle: each round looks at the triangles around the three
// corners and moves to the nearest. A move needs a strictly smaller distance, so the walk cannot
// circle. It finds a local minimum only, which makes the starting triangle matter.
int WalkTowards(const QORIPolyMesh& mesh, int triangle, const QORMathPoint& target) {
  const double rounding = QORGetDefaultTolerance().GetNumericEpsilon();
  // Squared, because it is compared with squared distances, and scaled by how far the target lies
  // from the origin. With a rounding of 1e-12 and a target 1000 away, the walk stops at a square
  // of 1e-18, that is a distance of 1e-9.
  const double enough = rounding * rounding * (target - QORMathPoint()).SquareNorm();
  double nearest = GetSquareDistance(mesh, triangle, target);
  QORRawCollint around;
  int corners[3];
  for (int last = 0;
       nearest > enough && last != triangle && SUCCEEDED(mesh.GetTriangle(triangle, corners));) {
    last = triangle;
    // `triangle` may change inside this loop, but `corners` still belong to the triangle of the
    // round's start. The new triangle's own corners come in the next round.
    for (const int corner : corners) {
      mesh.GetTriangleNeighborsOfVertex(corner, around);
      for (const int next : around)
        if (const double square = GetSquareDistance(mesh, next, target); square < nearest) {
          nearest = square;
          triangle = next;
        }
    }
  }
  return triangle;
}

zul::SharedPtr<QORPolyBody> NewResultBody(const QORPolyBodyOverlay& overlay, const QORSetOfInt& operands,
                                          const bool dimensions[4], bool /*native*/, bool keepVolumes) {
  // The operators that work from sides never number the regions of space, and so cannot follow the switch.
  const bool isAsked = overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::UseBodyWithVolumeForSolid) &&
                       overlay.HasState(QORPolyBodyOverlay::VolumesKnown);
  // Volumes are listed only if the caller wants dimension 3 at all, and then either on its own
  // demand or because the option is active and the overlay knows its volumes.
  const bool withVolumes = dimensions[3] && (keepVolumes || isAsked);
  // Either kind of body needs attributes, and the native ones are the only ones that there are.
  const zul::SharedPtr<QORPolyBody> body = QORPolyBody::NewNative(withVolumes);
  QORPolyBodyNativeAttributes& attributes = *body->GetAttributes();
  std::copy_n(dimensions, 4, attributes.dimensions);
  // The result gets the largest sag among the named operands, as it can be no finer than the
  // coarsest of them. Indices without an operand and operands without attributes are passed over.
  for (const int index : operands) {
    const QORPolyOverlayOperand* const operand = overlay.GetOperand(index);
    // An unknown sag counts as the smallest.
    if (operand && operand->editable->GetAttributes())
      attributes.sag = std::max(attributes.sag, operand->editable->GetAttributes()->sag);
  }
  return body;
}

// The mesh is in double precision whatever the operands use.
zul::SharedPtr<QORPolyMeshImpl> NewResultEditableMesh(int nbVertices, int nbTriangles, bool withNormals,
                                                      bool withTextureCoordinates) {
  const auto mesh =
      zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, withNormals));
  if (withTextureCoordinates) mesh->AddVertexTextureCoordLayer();
  mesh->Reserve(nbVertices, nbTriangles);
  return mesh;
}

// `tangents` is either empty or has an entry for each vertex, since one index reads both. A vertex
// that the line refuses gives up the whole line and returns null.
zul::SharedPtr<QORPolySurfaceVertexLine> NewSurfaceVertexLine(QORIPolySurface* surface,
                                                              std::span<const int> vertices,
                                                              std::span<const QORMathVector> tangents) {
  const auto line = zul::SharedPtr<QORPolySurfaceVertexLine>::Attach(QORPolySurfaceVertexLine::New(surface));
  if (!line) return nullptr;
  const auto layer = tangents.empty() ? nullptr : line->AddVertexTangentLayer();
  for (std::size_t i = 0; i < vertices.size(); ++i) {
    if (FAILED(line->AppendSurfaceVertex(vertices[i]))) return nullptr;
    if (layer) layer->Set(line->GetLastVertex(), tangents[i]);
  }
  return line;
}

// True means that no active triangle touches the tip or its mates. The outputs then describe the
// region around the tip, except without a search tree, where they stay as the caller left them. On
// false they are untouched.
bool IsNotOnActiveFace(const QORPolyBodyOverlay& overlay, const Tip& tip, FaceTriangleFilter isActive,
                       std::vector<int>& windingNumbers, int& volume) {
  // An active triangle is signalled by E_ABORT, so a hit and a real failure of the search both end
  // in the answer false.
  const HRESULT search = IterateThroughPermanentMates(overlay, tip, [&](const Tip& mate) {
    for (const OrientedTriangle& around : TipTriangleIterator(overlay, mate))
      if (isActive(around.face, around.triangle)) return E_ABORT;
    return S_OK;
  });
  if (FAILED(search)) return false;
  const QORPolyOverlayTriangleKDTree* const tree = GetTriangleKDTree(overlay);
  if (!tree) return true;

  const QORMathPoint position = GetTipHandlePosition(overlay, tip);
  const auto isInPlay = [&](const Triangle& triangle) { return IsInPlay(overlay, triangle); };
  Triangle below;
  QORMathPoint corners[3];
  // With nothing found below, the tip lies outside everything: a zero for each operand and the
  // outer volume. The same answer serves when the corners of the triangle cannot be read.
  if (FindTriangleBelowPoint(*tree, position, below, isInPlay) != S_OK ||
      FAILED(GetTrianglePositions(overlay, below, corners))) {
    windingNumbers.assign(overlay.GetNbOperands(), 0);
    volume = OuterVolume;
  } else if (overlay.GetArithmetic()->Orientation3D(corners[0], corners[1], corners[2], position) > 0) {
    // The sign tells on which side of the triangle the tip lies. The second winding numbers belong
    // with the back volume and the total ones with the front volume, so the two pairs must not be
    // mixed. A tip in the plane itself, with the sign 0, takes the front.
    GetTriangleSecondWNs(overlay, below, windingNumbers);
    volume = static_cast<int>(GetTriangleBackVolume(overlay, below));
  } else {
    GetTriangleTotalWNs(overlay, below, windingNumbers);
    volume = static_cast<int>(GetTriangleFrontVolume(overlay, below));
  }
  return true;
}

// Only the two ends are tested. The first one that is off the active faces settles the answer, and
// its winding numbers and volume then stand for the whole bar.
bool IsBarNotOnActiveFace(const QORPolyBodyOverlay& overlay, const Bar& bar, FaceTriangleFilter isActive,
                          std::vector<int>& windingNumbers, int& volume) {
  Tip first, second;
  if (FAILED(GetBarTipHandles(overlay, bar, first, second))) return false;
  return IsNotOnActiveFace(overlay, first, isActive, windingNumbers, volume) ||
         IsNotOnActiveFace(overlay, second, isActive, windingNumbers, volume);
}

// Counts triangles, not faces: two triangles that go into the same result face add 2. Triangles
// without a result face add nothing.
int GetResultFaces(std::span<const OrientedTriangle> triangles, ResultFaces& faces) {
  faces.RemoveAll();
  int count = 0;
  for (const OrientedTriangle& triangle : triangles)
    if (QORPolyFace* const face = ResultAssembly::GetResultFace(triangle)) {
      faces.Insert(face);
      ++count;
    }
  return count;
}

int GetResultFacesAroundBar(QORPolyOverlayBar* bar, ResultFaces& faces) {
  return GetResultFaces(EdgeOrbit(bar), faces);
}

int GetResultFacesAroundTip(QORPolyOverlayTip* tip, ResultFaces& faces) {
  return GetResultFaces(CoTipIterator(tip), faces);
}

// Looks for an edge that one face uses twice, with the same normals but different texture
// coordinates on its two sides. Both uses must follow vertices of the surface, because the sides
// are compared row by row.
bool WasSeamOfTexture(const QORPolyEdge& edge) {
  const std::span<const QORPolyEdge::Use> uses = edge.GetUses();
  if (uses.size() != 2 || !uses[0].face || uses[0].face != uses[1].face || !uses[0].face->GetMesh())
    return false;
  const auto textures = uses[0].face->GetMesh()->GetVertexTextureCoordLayer();
  const auto normals = uses[0].face->GetMesh()->GetVertexNormalLayer();
  const auto *const one = QORPolySurfaceVertexLine::Cast(uses[0].curve.get()),
                    *const other = QORPolySurfaceVertexLine::Cast(uses[1].curve.get());
  if (!textures || !one || !other) return false;
  // A missing layer or a failed read counts as no difference. The last two arguments only supply
  // the type to read into.
  const auto differs = [&](const auto& layer, int row, auto first, auto second) {
    return layer && SUCCEEDED(layer->Get(one->GetSurfaceVertex(row), first)) &&
           SUCCEEDED(layer->Get(other->GetSurfaceVertex(row), second)) && first != second;
  };
  bool hasTwoTextures = false;
  for (const int row : QORPolyCurveVertexIterator(*one)) {
    // One row with different normals is enough for false, even after rows with different textures,
    // so the loop cannot stop at the first texture difference.
    if (differs(normals, row, QORMathVector(), QORMathVector())) return false;
    hasTwoTextures = hasTwoTextures || differs(textures, row, QORMathPoint2D(), QORMathPoint2D());
  }
  return hasTwoTextures;
}

// Collects the cell of the element and those of the supports on the other side of its contacts.
// Points are looked at for tips only, segments for whatever element is given, and supports without
// a cell are skipped.
void CollectContactCells(const QORPolyOverlayElement* element, OriginCells& cells) {
  const auto insert = [&](const QORPolyOverlayElement* support) {
    if (support && support->cell) cells.Insert(support->cell);
  };
  insert(element);
  if (element->IsTip())
    for (const QORPolyCopoint* side : element->Points()) insert(side->GetMate()->support);
  for (const QORPolyCosegment* side : element->Segments()) insert(side->GetMate()->support);
}

}  // namespace PolyOverlay
