// The second half of the triangulator's second stage: the drawings are written into the meshes.

#include "QORPolyOverlayTriangulatorUpdateOperator.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "PolyExceptionHR.h"
#include "PolyOverlayChartTriangulation.h"
#include "PolyOverlayChildWriter.h"
#include "PolyOverlayCommonSupports.h"
#include "PolyOverlayContactQueries.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayLevels.h"
#include "PolyOverlayMarks.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayTipInsertion.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyFaceLoopIter2D.h"
#include "QORPolyLoopBarIter2D.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTriangulatorN.h"
#include "QORPolyOverlayTriangulatorTransferElement.h"
#include "QORPolyPolygon2D.h"

using namespace PolyOverlay;
using Poly::ThrowIfFailed;
using UpdateOperator = QORPolyOverlayTriangulatorN::TriangulateAndUpdateOperator;

/// Patches go with the triangles that are replaced. This notes beforehand which pieces cover each other, by
/// the three segments between their bars, and ties them by new patches once they are triangles.
class UpdateOperator::PatchRebuilder {
 public:
  PatchRebuilder(QORPolyBodyOverlay& overlay, TransferElement& transferElement)
      : _overlay(overlay), _transferElement(transferElement) {}

  // Needs the triangle's drawing, and must run before anything is written, because the patches
  // read here go with their triangles. The triangle is marked at the end, so a patch between two
  // collected triangles is recorded from the first of them alone: when the second is collected,
  // its mate is already marked and is skipped.
  void Collect(QORPolyOverlayTriangle* triangle) {
    const TransferElement::FaceMap faceMap =
        _transferElement.CollectPatchSidesByFace(triangle, *triangle->polygon);
    for (QORPolyFaceIter2D pieces(*triangle->polygon); !pieces.End(); ++pieces)
      for (const QORPolyCopatch* side : faceMap[(*pieces)->index])
        if (const QORPolyOverlayElement* mate = side->GetMate()->support;
            mate->IsTriangle() && !_collected.Has(mate))
          Collect(*pieces, side);
    _collected.Set(triangle);
  }

  // Works only when the pieces of both sides stand in the overlay as triangles, since a record
  // holds bars and no triangles. A record for which either side finds no triangle is dropped
  // without an error.
  void AddPatches() {
    for (const Record& record : _records) {
      QORPolyOverlayPatch prototype;
      prototype.flags |= record.orientationFlag;
      for (const int side : {0, 1})
        prototype.side[side].SetSupport(FindTriangle(record.bars[side], record.faces[side]));
      if (!prototype.side[0].support || !prototype.side[1].support) continue;
      for (QORPolyOverlaySegment* segment : record.segments) prototype.InsertSegment(segment);
      QORPolyOverlayPatch* patch = nullptr;
      ThrowIfFailed(_overlay.AddPatch(prototype, patch));
    }
  }

 private:
  using Bars = std::array<QORPolyOverlayBar*, 3>;
  struct Record {
    QORPolyOverlayCell* faces[2];
    Bars bars[2];
    std::array<QORPolyOverlaySegment*, 3> segments;
    unsigned orientationFlag;
  };

  /// The one segment from a bar to a bar on the mate; null when there is none or several.
  static const QORPolyCosegment* FindSegmentTo(const QORPolyOverlayBar* bar,
                                               const QORPolyOverlayElement* mate) {
    const QORPolyCosegment* found = nullptr;
    for (const QORPolyCosegment* side : bar->Segments()) {
      const QORPolyOverlayElement* other = side->GetMate()->support;
      if (side->GetSegment()->IsExplicitLink() || !other->IsBar() ||
          !IsSameOrSubElement(GetExplicitElement(other), mate))
        continue;
      // With two matches the bar across would be ambiguous, so null is returned, and Collect then
      // gives up the whole piece.
      if (found) return nullptr;
      found = side;
    }
    return found;
  }

  void Collect(const QORPolyFace2D* piece, const QORPolyCopatch* side) {
    // The record is indexed by the side of the patch, not by the triangle that is being collected.
    // If `side` is the second one, `own` is 1: the drawn bars go to bars[1] and their mates to
    // bars[0], which keeps them in step with faces[0] and faces[1].
    const int own = side->IsSecondSide();
    Record record;
    record.orientationFlag = side->GetPatch()->flags & QORPolyOverlayPatch::Opposite;
    // The cells are noted instead of the triangles, which may have been removed by the time the
    // patch is added.
    for (const int i : {0, 1}) record.faces[i] = side->GetPatch()->side[i].support->cell;
    QORPolyLoopBarIter2D drawn(*QORPolyFaceLoopIter2D(piece));
    for (int i = 0; i < 3; ++i, ++drawn) {
      QORPolyOverlayBar* bar = Poly::GetAttribute<QORPolyOverlayBar>(*drawn);
      const QORPolyCosegment* stretch = FindSegmentTo(bar, side->GetMate()->support);
      if (!stretch) return;
      record.bars[own][i] = bar;
      record.bars[1 - own][i] = GetBarOfSide(stretch->GetMate());
      record.segments[i] = stretch->GetSegment();
    }
    _records.push_back(record);
  }

  /// The triangle of the face that has these three bars, or null.
  static QORPolyOverlayElement* FindTriangle(const Bars& bars, const QORPolyOverlayCell* face) {
    // Bars can be removed between Collect and AddPatches, so this is tested before they are used
    // for the search.
    if (!std::all_of(bars.begin(), bars.end(), [](const QORPolyOverlayBar* bar) { return bar->IsLive(); }))
      return nullptr;
    QORPolyOverlayElement* triangle = GetFirstCommonSupport(bars[0], bars[1], face);
    // Without this test the bars a, b, a would match a triangle that has only a and b, as the
    // third would pass for one of its sides.
    const bool isThirdBar = bars[2] != bars[0] && bars[2] != bars[1];
    return triangle && triangle->IsTriangle() && isThirdBar && IsSubElementOf(bars[2], triangle) ? triangle
                                                                                                 : nullptr;
  }

  QORPolyBodyOverlay& _overlay;
  TransferElement& _transferElement;
  std::vector<Record> _records;
  Marks _collected;
};

// Gathers the triangles to be replaced, notes their patches, makes tips and bars explicit, writes
// the pieces and ties them again by patches. The order matters: patches must be read while the old
// triangles exist, and can be added only to the new ones.
void UpdateOperator::UpdateOverlay() {
  // Each triangle with its pieces, which are null where the drawing is still there.
  std::vector<std::pair<QORPolyOverlayTriangle*, const std::vector<Piece>*>> triangles;
  for (const Subdivision& subdivision : _patchedSubdivisions)
    triangles.emplace_back(subdivision.triangle, &subdivision.pieces);
  // `next` moves in step with the overlay's triangles, which works because the road by the graph
  // fills _subdivisions in that order. On the other road it does not move here, and the last loop
  // appends the whole list.
  auto next = _subdivisions.begin();
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
    if (UsesBarGraph() && next != _subdivisions.end() && next->triangle == triangle)
      triangles.emplace_back(triangle, &next++->pieces);
    else if (triangle->polygon && IsOurs(triangle))
      triangles.emplace_back(triangle, nullptr);
  for (; next != _subdivisions.end(); ++next) triangles.emplace_back(next->triangle, &next->pieces);

  PatchRebuilder patches(_overlay, _transferElement);
  // Collecting needs a drawing. With runPrePass the first half leaves it in the patched triangles
  // instead of reducing it to pieces.
  for (const auto& [triangle, pieces] : triangles)
    if (!pieces && _options.runPrePass && triangle->patches) patches.Collect(triangle);

  WriteTipsAndBars();
  KeySet<Triangle> clusterChildren;
  for (const auto& [triangle, pieces] : triangles) {
    if (pieces)
      WritePieces(triangle, *pieces, clusterChildren);
    else
      ReplaceTriangle(triangle, clusterChildren);
  }

  patches.AddPatches();
  if (_overlay.GetOptions().IsOverlayChangeActive(OverlayLevel::PermanentCCOrder))
    ThrowIfFailed(MergeTipsOfDegeneratedTriangles(_overlay, clusterChildren));
}

/// Makes all implicit tips and bars explicit, and removes the bars that they replace.
void UpdateOperator::WriteTipsAndBars() {
  // The bars are gathered first, so that the list is not walked while bars are made adult or
  // removed. They are removed last, when the triangles have been made adult too.
  std::vector<QORPolyOverlayBar*> splitBars;
  for (QORPolyOverlayBar* bar : _overlay.Bars())
    if (IsOurs(bar) && (HasImplicitCounterpart(bar) || (bar->points && !bar->IsImplicit())))
      splitBars.push_back(bar);
  for (QORPolyOverlayBar* bar : splitBars) MakeAdult(bar);
  for (QORPolyOverlayTriangle* triangle : _overlay.Triangles())
    if (IsOurs(triangle)) MakeAdult(triangle);
  for (QORPolyOverlayBar* bar : splitBars) ThrowIfFailed(_overlay.RemoveBar(bar));
}

void UpdateOperator::ReplaceTriangle(QORPolyOverlayTriangle* triangle, KeySet<Triangle>& clusterChildren) {
  // The drawing is taken out of the record, because WritePieces removes the triangle while the
  // pieces are still in use. The observer is told before that, while face, index and drawing still
  // belong together.
  const std::unique_ptr<QORPolyPolygon2D> polygon = std::move(triangle->polygon);
  if (_observer) _observer->PrepareToReplaceTriangle(triangle->GetFace(), triangle->index, *polygon);
  WritePieces(triangle, CollectPieces(*polygon), clusterChildren);
}

void UpdateOperator::WritePieces(QORPolyOverlayTriangle* triangle, std::span<const Piece> pieces,
                                 KeySet<Triangle>& clusterChildren) {
  // Without pieces the triangle stays as it is, in the overlay and in the mesh.
  if (pieces.empty()) return;
  QORPolyOverlayFace* face = triangle->GetFace();
  const int parent = triangle->index;
  const bool isInCluster = _inCluster.Has(triangle) || HasPermanentMate(triangle);
  ChildWriter writer(face, parent);
  for (const Piece& piece : pieces) {
    std::array<int, 3> vertices;
    ThrowIfFailed(writer.GetVertices(piece, vertices));
    // Zero means that the face has no triangle with these vertices yet. One that is found is
    // adopted instead of being added twice, and the observer hears only of triangles that are
    // really new.
    const int existing = writer.FindTriangle(vertices);
    int child = existing;
    ThrowIfFailed(existing ? writer.AdoptChild(child) : writer.AddChild(vertices, child));
    if (_observer && !existing) _observer->ReactToNewTriangle(face, child);
    if (isInCluster) clusterChildren.Insert(Triangle(face, child));
  }
  // The parent goes last, when its children are written. Its index was copied above because the
  // record is gone after the first of these two calls.
  ThrowIfFailed(_overlay.RemoveTriangle(triangle));
  ThrowIfFailed(face->mesh->RemoveTriangle(parent));
}
