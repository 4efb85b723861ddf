/*
 * Removes what an overlay and its face meshes can do without: contacts on degenerated bars and
 * triangles, redundant segments, vertices without triangles and triangles that repeat another. It
 * also derives the length tolerances from the options or the size of the box. Duplicate triangles
 * are found by hashing their corners, and the data of each is merged into the one that stays
 * before it is removed. Redundant segments are followed by an observer, since every merge of
 * points can change which ones remain. CheckFaceMesh removes the duplicates first and only then
 * runs the mesh checker.
 */
#include "PolyOverlayCleanUps.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <vector>

#include "PolyIndexLoops.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayDegenerateElements.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayMeshRings.h"
#include "PolyOverlayOrderings.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayTrackers.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshChecker.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayCell.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayOperandEditor.h"
#include "QORTolerance.h"

namespace PolyOverlay {
namespace {

// One end with the same supports as the segment is enough, because the segment then leads to that
// end without leaving any support.
bool IsRedundant(const QORPolyOverlaySegment* segment) {
  return HaveSameSupportsAsSegment(segment->begin, segment) ||
         HaveSameSupportsAsSegment(segment->end, segment);
}

/// The redundant segments of an overlay, at any time.
class RedundantSegments : public ScopedObserver {
 public:
  explicit RedundantSegments(QORPolyBodyOverlay& overlay) : ScopedObserver(overlay) {
    // The qualified call names this class's own version, since virtual dispatch in a constructor
    // would not reach a derived class anyway.
    for (QORPolyOverlaySegment* segment : overlay.Segments()) RedundantSegments::AddSegment(segment);
  }
  void AddSegment(QORPolyOverlaySegment* segment) override {
    if (IsRedundant(segment)) segments.Insert(segment);
  }
  void RemoveSegment(QORPolyOverlaySegment* segment) override { segments.Remove(segment); }

  KeySet<QORPolyOverlaySegment*> segments;
};

/// Returns the first of each group of triangles that have the same corners, in ascending order.
std::vector<int> FindTwins(const QORPolyOverlayFace* face) {
  const QORPolyMeshImpl& mesh = *face->mesh;
  // Triangles whose hashes share a bit with no other, nearly all of them, need no further look.
  constexpr std::size_t BitsPerTriangle = 16;
  // The table gets the power of two just above 16 times the padded count. For 100 triangles that
  // is 1664, which has 11 bits, so the shift is 53 and the table holds 2048 bits. The added 4
  // keeps the argument above zero for an empty mesh, where a shift by 64 would be undefined.
  const int shift = std::countl_zero(BitsPerTriangle * (mesh.GetNbTriangles() + 4));
  std::vector<bool> isMet(std::size_t{1} << (64 - shift)), isShared;
  const auto forEachTriangle = [&](auto visit) {
    const auto mix = [](int vertex) {
      const std::uint64_t product = vertex * 0x9e3779b97f4a7c15u;
      return product ^ product >> 32;
    };
    // Indices start at 1 and may have gaps; GetTriangle fails on a gap and the index is skipped.
    // The mixed corners are added up, so the same three corners give the same bit in whatever
    // order they come.
    for (int triangle = 1, last = mesh.GetMaxTriangleIndex(); triangle <= last; ++triangle)
      if (std::array<int, 3> corners; SUCCEEDED(mesh.GetTriangle(triangle, corners.data())))
        visit(triangle, corners,
              ((mix(corners[0]) + mix(corners[1]) + mix(corners[2])) * 0x9e3779b97f4a7c15u) >> shift);
  };
  forEachTriangle([&](int, const auto&, std::size_t bit) {
    if (isMet[bit]) {
      // Allocated at the first collision only, so an empty vector after this pass means that there
      // are no twins and the second pass can be left out.
      isShared.resize(isMet.size());
      isShared[bit] = true;
    }
    isMet[bit] = true;
  });
  if (isShared.empty()) return {};

  std::vector<std::pair<std::array<int, 3>, int>> suspects;
  forEachTriangle([&](int triangle, std::array<int, 3>& corners, std::size_t bit) {
    if (!isShared[bit]) return;
    // Unrelated triangles can share a bit, so the corners themselves have to be compared. Sorting
    // them makes the comparison independent of orientation and starting corner.
    std::ranges::sort(corners);
    suspects.emplace_back(corners, triangle);
  });
  std::ranges::sort(suspects);
  std::vector<int> twins;
  // Sorting puts equal corners side by side with the lowest index first, and a group is reported
  // at its second member only. If triangles 4, 7 and 9 have the same corners, 4 is added when 7 is
  // reached, and 9 adds nothing.
  for (std::size_t i = 1; i < suspects.size(); ++i)
    if (suspects[i].first == suspects[i - 1].first && (i == 1 || suspects[i].first != suspects[i - 2].first))
      twins.push_back(suspects[i - 1].second);
  std::ranges::sort(twins);
  return twins;
}

}  // namespace

double GetTolerance(const QORPolyBodyOverlay& overlay) {
  const double resolution = overlay.GetOptions().GetGMResolution();
  return resolution != 0 ? resolution : GetBoxScale(overlay);
}

// The geometric mean of the extents that are not zero, times the relative factor. A flat box of 4
// by 9 by 0 has a mean of 6 rather than 0; a box that is a single point gives 0.
double GetBoxScale(const QORMathBox& box) {
  const QORMathVector diagonal = box.GetDiagonal();
  const double extents[3] = {diagonal.x, diagonal.y, diagonal.z};
  const auto count = std::count_if(extents, extents + 3, [](double extent) { return extent != 0; });
  double mean = count > 0 ? 1 : 0;
  // Root by root, since the product of three extents may overflow.
  for (const double extent : extents)
    if (extent != 0) mean *= std::pow(extent, 1.0 / count);
  return mean * QORGetDefaultTolerance().GetRelativeFactor();
}

double GetBoxScale(const QORPolyBodyOverlay& overlay) {
  const double scale = GetBoxScale(overlay.GetBox());
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  const double tolerance = options.DoTolerant() ? options.GetOverlayingTolerance() : 0;
  // In tolerant mode a positive overlaying tolerance is an upper limit; otherwise the box alone
  // decides.
  return tolerance > 0 ? std::min(scale, tolerance) : scale;
}

double GetAngleOfRounding() { return QORGetDefaultTolerance().GetRelativeFactor(); }

HRESULT RemoveContactsOnDegeneratedElements(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayBar* bar : overlay.Bars())
    if (const HRESULT code = RemoveSegmentsOnDegenerateBar(bar); FAILED(code)) return code;
  for (QORPolyOverlayTriangle* triangle : overlay.Triangles())
    if (const HRESULT code = RemovePatchesOnDegenerateTriangle(triangle); FAILED(code)) return code;
  return S_OK;
}

HRESULT RemoveSegmentsOnDegenerateBar(QORPolyOverlayBar* bar) {
  if (!bar->segments || !IsBarDegenerated(bar)) return S_OK;
  // Each removal has to take the head off the list, or the loop would not end. Any code other than
  // S_OK, even a success code, is therefore treated as a failure.
  while (bar->segments)
    if (bar->GetOverlay()->RemoveSegment(bar->segments->GetSegment()) != S_OK) return E_FAIL;
  return S_OK;
}

HRESULT RemovePatchesOnDegenerateTriangle(QORPolyOverlayTriangle* triangle) {
  if (!triangle->patches || !IsOverlayTriangleDegenerated(triangle)) return S_OK;
  while (triangle->patches)
    if (triangle->GetOverlay()->RemovePatch(triangle->patches->GetPatch()) != S_OK) return E_FAIL;
  return S_OK;
}

HRESULT IterateOnIsolatedFaceVertices(QORPolyOverlayFace* face,
                                      Poly::FunctionRef<HRESULT(int, QORPolyOverlayCell*, int)> visit) {
  const QORPolyMeshImpl& mesh = *face->mesh;
  // The isolated vertices are listed before the first visit, because a visit may remove vertices
  // from the mesh. The selection counts from 0 and mesh vertices from 1, hence the added 1.
  const std::vector<int> isolated = Poly::Select(
      mesh.GetMaxVertexIndex(), face->GetOverlay().GetThreadMode(),
      [&](int i) { return mesh.GetVertexInSlot(i + 1) && GetTrianglesAtVertex(face, i + 1).IsEmpty(); });
  for (const int index : isolated) {
    const int vertex = index + 1;
    int number = vertex;
    QORPolyOverlayCell* owner = GetOverlayCellOfVertex(face, number);
    if (const HRESULT code = visit(vertex, owner, number); FAILED(code)) return code;
  }
  return S_OK;
}

HRESULT RemoveIsolatedVertex(QORPolyOverlayFace* face) {
  return IterateOnIsolatedFaceVertices(face, [face](int vertex, QORPolyOverlayCell* owner, int) {
    // A cell of its own that stands for the vertex is deleted first, so that it does not outlive
    // the mesh vertex it refers to. The face itself is never deleted here.
    if (owner && owner != face)
      if (const HRESULT code = QORPolyOverlayOperandEditor::DeleteCell(owner, false); FAILED(code))
        return code;
    QORPolyMeshImpl* mesh = face->RebuildEditableMesh();
    return mesh ? mesh->RemoveVertex(vertex) : E_FAIL;
  });
}

HRESULT RemoveIsolatedVertex(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay))
    if (const HRESULT code = RemoveIsolatedVertex(face); FAILED(code)) return code;
  return S_OK;
}

HRESULT RemoveDuplicateTriangles(QORPolyOverlayFace* face) {
  KeySet<int> removed;
  return RemoveDuplicateTriangles(face, FindTwins(face), removed);
}

HRESULT CheckFaceMesh(QORPolyOverlayFace* face, bool) {
  if (const HRESULT code = RemoveDuplicateTriangles(face); FAILED(code)) return code;

  QORPolyMeshChecker checker(*face->GetOverlay().GetArithmetic());
  if (const HRESULT code = checker.Run(*face->mesh, face->GetOverlay().GetThreadMode()); FAILED(code))
    return code;
  // Degenerate triangles stay in the mesh and are only marked, as forced and as sided.
  for (const int triangle : checker.GetDegenerateTriangles()) {
    SetTriangleForced(face, triangle);
    SetTriangleSided(face, triangle);
  }
  return S_OK;
}

// A failing face does not stop the others from being checked, and the first failure is returned.
// An operand that does not exist gives S_OK.
HRESULT CheckOperandFaceMeshes(QORPolyBodyOverlay& overlay, int operandIndex, bool verbose) {
  HRESULT code = S_OK;
  if (const QORPolyOverlayOperand* operand = overlay.GetOperand(operandIndex))
    for (QORPolyOverlayFace* face : operand->faces) code = FirstFailure(code, CheckFaceMesh(face, verbose));
  return code;
}

HRESULT RemoveDuplicateTriangles(QORPolyOverlayFace* face, std::span<const int> triangles,
                                 KeySet<int>& removed) {
  for (const int triangle : triangles) {
    int corners[3];
    // The list may name several triangles of one group. Given 4 and 7 with the same corners, 4
    // stays and 7 is removed, and 7 is then skipped when its own turn comes.
    if (removed.Contains(triangle) || FAILED(GetTriangleVertices(face, triangle, corners))) continue;
    for (const OrientedTriangle& other : EdgeTriangles(face, corners[0], corners[1])) {
      if (other.face != face || other.triangle == triangle || other.vertex[2] != corners[2] ||
          removed.Contains(other.triangle))
        continue;
      QORPolyMeshImpl* mesh = face->RebuildEditableMesh();
      // The data has to be merged while the other triangle still exists. The orientation goes
      // along because the two may run round their corners in opposite directions.
      HRESULT code =
          mesh ? MergeTriangleData(face, triangle, other.triangle, other.GetOrientation()) : E_FAIL;
      if (SUCCEEDED(code)) code = mesh->RemoveTriangle(other.triangle);
      if (FAILED(code)) return code;
      removed.Insert(other.triangle);
    }
  }
  return S_OK;
}

HRESULT CollapseRedundantSegments(QORPolyBodyOverlay& overlay) {
  RedundantSegments redundant(overlay);
  // The observer has to drop the segment once its ends are merged, or the loop would not end. For
  // the same reason a success code other than S_OK is turned into E_FAIL.
  while (!redundant.segments.IsEmpty()) {
    const QORPolyOverlaySegment* segment = redundant.segments[0];
    const bool keepsEnd = HaveSameSupportsAsSegment(segment->begin, segment);
    if (const HRESULT code = overlay.MergePoints(segment->GetPoint(keepsEnd), segment->GetPoint(!keepsEnd));
        code != S_OK)
      return FirstFailure(code, E_FAIL);
  }
  return S_OK;
}

void ClearProcessedFlag(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) face->flags &= ~QORPolyOverlayFace::Reached;
}

void ResetFaceMarks(QORPolyBodyOverlay& overlay) {
  for (QORPolyOverlayOperand* operand : overlay.GetOperands()) ResetFaceMarks(operand);
}

void ResetFaceMarks(QORPolyOverlayOperand* operand) {
  for (QORPolyOverlayFace* face : operand->faces) face->ResetTriangleMarks();
}

}  // namespace PolyOverlay
