/*
 * Tells which triangles and bars are degenerate, and trims or completes the elements of an
 * overlay. A triangle is judged by its recorded state if that has sides, else by whether its
 * corners are collinear. The search over the operand faces cuts the triangle numbers into runs,
 * hands them to tasks and merges the results afterwards. The other functions drop elements without
 * contacts, add missing tips and bars, or add the triangles around chosen bars.
 */
#include "PolyOverlayDegenerateElements.h"

#include "PolyIndexLoops.h"
#include "PolyOverlayCellWalks.h"
#include "PolyOverlayEdgeTriangles.h"
#include "PolyOverlayElementTests.h"
#include "PolyOverlayExactVertexCache.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayPredicates.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

bool AreCornersCollinear(const QORPolyOverlayFace* face, const int corners[3]) {
  const ExactVertexCache* const exact = face->exact.get();
  // One corner with an exact point is enough to test all three exactly; rounded positions could
  // put a collinear triple off the line, or the reverse.
  if (exact && (exact->Find(corners[0]) || exact->Find(corners[1]) || exact->Find(corners[2])))
    return ImplicitAreCollinear3D(exact->GetVertexPoint(corners[0]), exact->GetVertexPoint(corners[1]),
                                  exact->GetVertexPoint(corners[2]));
  QORMathPoint positions[3];
  for (int i = 0; i < 3; ++i) face->GetVertexPosition(corners[i], positions[i]);
  int sign = 0;
  FindProjectionOrientation(positions[0], positions[1], positions[2], &sign);
  return sign == 0;
}

/// Some triangle numbers of one face: the work of one task.
struct TriangleRun {
  QORPolyOverlayFace* face;
  int first, last;
};

// Triangle numbers start at 1 and both ends of a run are included. With a grain of 100, a face
// with 250 numbers gives the runs 1 to 100, 101 to 200 and 201 to 250.
std::vector<TriangleRun> CutIntoRuns(const QORPolyBodyOverlay& overlay) {
  constexpr int length = Poly::IndexGrain;
  std::vector<TriangleRun> runs;
  for (QORPolyOverlayFace* const face : OperandFaceIterator(overlay))
    for (int first = 1, last = face->mesh->GetMaxTriangleIndex(); first <= last; first += length)
      runs.push_back({face, first, std::min(last, first + length - 1)});
  return runs;
}

template <class Records>
void RemoveThoseWithoutContacts(QORPolyBodyOverlay& overlay, const Records& records) {
  for (QORPolyOverlayElement* const element : records)
    if (!element->HasContacts()) overlay.RemoveElement(element);
}

}  // namespace

bool IsTriangleDegenerated(QORPolyOverlayFace* face, int triangle) {
  if (!face) return false;
  // A state with sides takes precedence over the geometry: one side means degenerate, a higher
  // count does not. A count of 0 leaves the answer to the corners.
  if (const int nbSides = face->states ? face->states->GetSideCount(triangle) : 0) return nbSides == 1;
  int corners[3];
  return SUCCEEDED(face->mesh->GetTriangle(triangle, corners)) && AreCornersCollinear(face, corners);
}

bool IsOverlayTriangleDegenerated(const QORPolyOverlayTriangle* triangle) {
  return triangle && IsTriangleDegenerated(triangle->GetFace(), triangle->index);
}

bool IsElementDegenerated(const QORPolyOverlayElement* element) {
  return element &&
         (IsBarDegenerated(element->AsBar()) || IsOverlayTriangleDegenerated(element->AsTriangle()));
}

HRESULT FindDegeneratedTriangles(QORPolyBodyOverlay& overlay, KeySet<Triangle>& triangles) {
  const std::vector<TriangleRun> runs = CutIntoRuns(overlay);
  constexpr std::size_t runsPerTask = 4;
  // Each task writes to a list of its own, so the tasks share none. The size rounds up: 10 runs
  // make 3 lists, and the task that begins at run 8 writes to list 2.
  std::vector<std::vector<Triangle>> found((runs.size() + runsPerTask - 1) / runsPerTask);
  const auto search = [&](std::size_t begin, std::size_t end, unsigned) {
    for (const TriangleRun& run : std::span(runs).subspan(begin, end - begin))
      for (int triangle = run.first; triangle <= run.last; ++triangle)
        if (IsTriangleDegenerated(run.face, triangle) && run.face->mesh->IsTriangle(triangle) &&
            !IsTriangleForced(run.face, triangle))
          found[begin / runsPerTask].emplace_back(run.face, triangle);
  };
  Poly::ForEachRange(runs.size(), runsPerTask, search, overlay.GetThreadMode());

  // Merged after the search and in the order of the runs, so the insertion order does not depend
  // on which task ended first.
  for (const std::vector<Triangle>& part : found)
    for (const Triangle& triangle : part) triangles.Insert(triangle);
  return S_OK;
}

void RemoveUselessElements(QORPolyBodyOverlay& overlay) {
  RemoveThoseWithoutContacts(overlay, overlay.Triangles());
  RemoveThoseWithoutContacts(overlay, overlay.Bars());
  RemoveThoseWithoutContacts(overlay, overlay.Tips());
}

void RemoveBareElements(QORPolyBodyOverlay& overlay) {
  RemoveUselessElements(overlay);
  if (!overlay.AreAllPointsConformal()) overlay.SetState(QORPolyBodyOverlay::IncidencesComplete, true);
}

HRESULT CompleteElementIncidences(QORPolyBodyOverlay& overlay) {
  for (const QORPolyOverlayBar* const bar : overlay.Bars())
    for (int end = 0; end < 2; ++end) bar->GetTip(end);
  for (const QORPolyOverlayTriangle* const triangle : overlay.Triangles()) {
    // The results are dropped, as the calls are there to create what is missing. Corners come
    // first, so a bar created for a side finds its end tips in place.
    for (int corner = 0; corner < 3; ++corner) GetOrCreateTriangleTip(triangle, corner);
    for (int side = 0; side < 3; ++side) GetOrCreateTriangleBar(triangle, side);
  }
  overlay.SetState(QORPolyBodyOverlay::IncidencesComplete, true);
  return S_OK;
}

HRESULT AddTrianglesIncidentToBars(QORPolyBodyOverlay& overlay, BarFilter filter) {
  // The bars are copied first, so that adding triangles cannot disturb the walk over the overlay's
  // bars, and bars that come with them are not visited.
  std::vector<QORPolyOverlayBar*> bars;
  for (QORPolyOverlayBar* const bar : overlay.Bars())
    if (!filter || filter(bar)) bars.push_back(bar);
  for (QORPolyOverlayBar* const bar : bars) {
    for (const OrientedTriangle& around : EdgeTriangles(bar))
      if (!around.GetOrAddTriangle()) return E_FAIL;
    RefreshBarDirectionStep(bar);
  }
  return S_OK;
}

HRESULT AddTrianglesIncidentToBars(QORPolyOverlayOperand* operand, BarFilter filter) {
  return AddTrianglesIncidentToBars(*operand->overlay, [&](QORPolyOverlayBar* bar) {
    return bar->GetOperand() == operand && (!filter || filter(bar));
  });
}

}  // namespace PolyOverlay
