/*
 * Puts vertices and edges on the faces of a result body and tells an observer which overlay cells
 * they come from. Triangles around a point or bar are first translated into result faces and the
 * vertex numbers of those faces, so both the faces and the vertex maps must be there before. The
 * uses of each bar in a chain are then followed face by face into lines, and the lines of all
 * faces share one edge. Work on edges also sets `hasSeam`, which is never reset here.
 */
#include "PolyOverlayResultAssembly.h"

#include <algorithm>

#include "PolyOverlayResultServices.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "QORPolyBodyGeoServicesHelper.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolySurfaceVertex.h"
#include "QORPolySurfaceVertexLine.h"
#include "QORTolerance.h"

namespace PolyOverlay {

namespace {

/// The side of an edge that says: the face lies on both sides of this line.
constexpr int BothSides = 3;

/// The vertices of one result face along a chain of bars, on one side of it.
struct Track {
  QORPolyFace* face;
  std::vector<int> vertices;
  // Stays 0 for a line that one use of the first bar gives, and becomes `BothSides` when a second
  // use gives the same line.
  int side = 0;
};

/// Follows the use `first` of the first bar along the chain. Leaves the track empty when its face leaves the
/// chain.
Track Follow(std::span<const BarUses> chain, const BarUse& first) {
  // Takes the start vertex from the first use and then the end vertex of one use per bar, so a
  // chain of three bars gives four numbers.
  Track track{first.face, {first.vertex[0]}};
  track.vertices.reserve(chain.size() + 1);
  for (const BarUses& uses : chain) {
    // A use in the direction of `first` replaces one in the other direction, but not the reverse.
    // With `first` at +1 and uses -1, +1 of its face, the second is taken; with -1 alone, that one
    // has to do.
    const BarUse* next = nullptr;
    for (const BarUse& use : uses)
      if (use.face == first.face &&
          (!next || (next->direction != first.direction && use.direction == first.direction)))
        next = &use;
    // A vertex number of 0 means that the face has no such vertex, so the line would have a gap.
    if (!next || !next->vertex[0] || !next->vertex[1]) return {first.face, {}};
    track.vertices.push_back(next->vertex[1]);
  }
  return track;
}

}  // namespace

template <class BodyOrMesh>
void ResultAssembly::PutCertificate(BodyOrMesh& object) const {
  constexpr int BooleanOriginLabel = 2;
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  if (options.GetGMTolerance() && options.DoTolerant() && options.DoIterativeConstruction() &&
      options.DoRemoveNonManifoldInnerFaceBar() && !options.DoDisableIterativeConvergence())
    QORPolyBodyGeoServicesHelper::UpdateOrPutCertificate(object, options.GetSoftwareConfiguration(),
                                                         BooleanOriginLabel,
                                                         options.GetGMTolerance()->GetScaleCategory());
}
// The template is defined in this file, so these two instantiations are what other files can link
// to. Another type needs its own line here.
template void ResultAssembly::PutCertificate(QORPolyBody&) const;
template void ResultAssembly::PutCertificate(QORPolyMeshImpl&) const;

bool ResultAssembly::IsKept(const QORPolyOverlayCell* cell) const {
  return keptOperands.Contains(cell->operand->index);
}

// True implies that `origin` is not null, which `ReportVertex` relies on when it casts it.
bool ResultAssembly::IsUnedited(const QORPolyOverlayCell* cell) const {
  return cell->origin && !cell->IsModified() && !cell->operand->GetTransformation() && IsKept(cell);
}

QORPolyFace* ResultAssembly::GetResultFace(const OrientedTriangle& triangle) {
  return triangle.face->GetTriangleResultTag(triangle.triangle);
}

int ResultAssembly::GetResultVertex(const QORPolyFace* face, int vertex) const {
  const QORMapOfIntToInt* const map = vertexMaps.Find(face);
  // A face without a map keeps its numbers, so 7 stays 7. With a map that lacks 7 the answer is 0,
  // which callers take as no vertex.
  if (!map) return vertex;
  const int* const found = map->Find(vertex);
  return found ? *found : 0;
}

void ResultAssembly::AppendBarUses(std::span<const OrientedTriangle> around, BarUses& uses) const {
  for (const OrientedTriangle& triangle : around)
    if (QORPolyFace* const face = GetResultFace(triangle))
      uses.push_back({face,
                      {GetResultVertex(face, triangle.vertex[0]), GetResultVertex(face, triangle.vertex[1])},
                      triangle.GetOrientation()});
}

// Works in two passes: the first gathers the distinct places and looks for a vertex already there,
// the second changes the body. S_OK means that a vertex was made; S_FALSE means that one was
// found, that there is no place for one, or that `mayMake` forbids it.
HRESULT ResultAssembly::GetOrMakeFaceVertex(const TipTriangleIterator& around, QORPolyVertex*& vertex,
                                            bool mayMake) {
  vertex = nullptr;
  struct Place {
    QORPolyFace* face;
    int vertex;
    bool operator==(const Place&) const = default;
  };
  Poly::SmallVector<Place, 8> places;
  for (const OrientedTriangle& triangle : around) {
    QORPolyFace* const face = GetResultFace(triangle);
    const Place place{face, face ? GetResultVertex(face, triangle.vertex[0]) : 0};
    if (!place.vertex || !places.AppendIfNew(place)) continue;

    QORPolyCell* cell = nullptr;
    int number = 0;
    face->GetSurfaceVertexCellLayer()->GetCell(place.vertex, cell, number);
    QORPolyVertex* const present = cell ? cell->CastToVertex() : nullptr;
    // Two different vertices at one point cannot be reconciled, and this is found out before the
    // body is touched.
    if (present && vertex && present != vertex) return E_FAIL;
    if (present) vertex = present;
  }

  const bool isNew = !vertex && !places.empty();
  if (isNew && !mayMake) return S_FALSE;
  for (const auto& [face, number] : places) {
    const auto point =
        zul::SharedPtr<QORPolySurfaceVertex>::Attach(QORPolySurfaceVertex::New(face->GetSurface(), number));
    if (!vertex) vertex = body->MakeFaceVertex(face, point.get());
    if (!vertex || FAILED(body->FaceAddVertex(face, vertex, point.get()))) return E_FAIL;
  }
  return isNew ? S_OK : S_FALSE;
}

// The chain must not be empty, since the uses of its first bar decide which lines there are. If
// that bar has no uses, the result is S_OK with a null edge.
HRESULT ResultAssembly::MakeFaceEdge(std::span<const BarUses> chain, QORPolyVertex* start, QORPolyVertex* end,
                                     std::span<const QORMathVector> tangents, QORPolyEdge*& edge) {
  edge = nullptr;
  // A face on both sides has one line when its mesh is joined there, and two when the mesh is cut open.
  std::vector<Track> tracks;
  for (const BarUse& use : chain.front()) {
    Track track = Follow(chain, use);
    if (track.vertices.empty()) return E_FAIL;
    const auto onSameFace = [&](const Track& other) { return other.face == track.face; };
    // Has to look at `tracks` before the new track joins them, or each face would match itself.
    hasSeam = hasSeam || std::any_of(tracks.begin(), tracks.end(), onSameFace);
    // On one face, 4 5 6 found twice becomes one line on both sides, while 4 5 6 and 4 9 6 stay
    // two lines of the same edge.
    const auto same = std::find_if(tracks.begin(), tracks.end(), [&](const Track& other) {
      return onSameFace(other) && other.vertices == track.vertices;
    });
    if (same == tracks.end())
      tracks.push_back(std::move(track));
    else
      same->side = BothSides;
  }

  for (const Track& track : tracks) {
    const auto line = NewSurfaceVertexLine(track.face->GetSurface(), track.vertices, tangents);
    if (!line) return E_FAIL;
    // The first line creates the edge with its end vertices; the others are attached to that edge.
    if (edge) {
      if (FAILED(body->FaceAddEdge(track.face, edge, line.get(), track.side))) return E_FAIL;
    } else {
      edge = body->MakeFaceEdge(track.face, start, end, line.get(), track.side);
      if (!edge) return E_FAIL;
    }
  }
  return S_OK;
}

void ResultAssembly::ReportVertex(QORPolyVertex* vertex, const OriginCells& origins) const {
  if (!observer) return;
  observer->BeginVertex({});
  NotifyCellEnd(*observer, vertex, CollectOperandCellsFromSet({origins.begin(), origins.end()}));
  // Only origins that are themselves points can count as unedited here; a vertex that arose on an
  // edge or face is reported by the call above alone.
  for (const QORPolyOverlayCell* cell : origins)
    if (cell->GetDimension() == 0 && IsUnedited(cell))
      observer->UneditedPoints(vertex, cell->origin->CastToVertex(), cell->operand->body.get(),
                               cell->operand->tag);
}

void ResultAssembly::ReportEdge(QORPolyEdge* edge, const OriginCells& origins) const {
  if (!observer) return;
  observer->BeginEdge();
  NotifyCellEnd(*observer, edge, CollectOperandCellsFromSet({origins.begin(), origins.end()}));
}

// Does not check that the origin is unedited, so the caller has to make sure of it.
void ResultAssembly::ReportUneditedEdge(QORPolyEdge* edge, const QORPolyOverlayCell* origin,
                                        int orientation) const {
  if (observer)
    observer->UneditedCurves(edge, origin->origin->CastToEdge(), origin->operand->body.get(),
                             origin->operand->tag, orientation);
}

}  // namespace PolyOverlay
