/*
 * Finds where triangles of an overlay meet or come close and registers this as contacts, which a
 * later cut can use. Pairs come from a search of whole operands or from a search around given
 * triangles. In both cases exact contacts are computed with zero tolerance, and their ends are
 * snapped to nearby edges and corners before they are registered as not permanent. Close but
 * separate triangles take another path, through the self-intersection collector and the search for
 * folds between neighbours. Triangles that are not in play are left out of the exact searches.
 */
#include "PolyHWOContacts.h"

#include <optional>

#include "PolyHWOFolds.h"
#include "PolyHWOSelfIntersectionObserver.h"
#include "PolyOverlayCellQueries.h"
#include "PolyOverlayCleanUps.h"
#include "PolyOverlayContactOperator.h"
#include "PolyOverlayContactRegistration.h"
#include "PolyOverlayFaceTrees.h"
#include "PolyOverlayFlatTriangles.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlaySelfIntersections.h"
#include "PolyOverlayTriangleState.h"
#include "QORExpRounding.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayContactDetector.h"
#include "QORPolyOverlayDebug.h"
#include "QORPolyOverlayOperand.h"
#include "QORProgressCallback.h"
#include "QORTolerance.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

// AddTriangleContacts calls this directly and AddContactsIntersection hands it to its search, so
// both detect contacts under the same settings. The search expects a code, hence the constant
// S_OK.
HRESULT SetUpDetector(QORPolyOverlayContactDetector& detector) {
  detector.SetTolerance(0);
  detector.SetDropKnownPoint(true);
  detector.ComputeOrientation = false;
  return S_OK;
}

/// Puts the ends of a segment that lie within rounding of an edge or a corner there. Cuts beside them would
/// leave slivers, which may cross.
void SnapToBorders(ContactRecord& contact) {
  using Place = QORPolyIntersectionPoint;
  const double noise = QORGetDefaultTolerance().GetRelativeFactor();  // of the weights of a corner
  // Only contacts of one or two points are snapped; larger ones stay as they are.
  if (contact.points.size() > 2) return;
  for (ContactPointRecord& point : contact.points) {
    if (point.registered || point.isSharedVertex) continue;
    for (const int side : {0, 1}) {
      if (point.place.GetKind(side) == Place::Corner) continue;
      // An edge point fills only the weights at the two ends of its edge. The third stays 0 and so
      // counts as within the noise below, which keeps the point on its edge.
      double weights[3] = {};
      for (int i = 0; i < point.place.GetKind(side); ++i)
        weights[(point.place.GetNumber(side) + i) % 3] = point.coordinates[side][i];
      // Edge i runs from corner i to corner i + 1, so a vanishing weight puts the point on the
      // edge that starts at the next corner. Weights 0.4, 0.6, 0 set bit 0, for edge 0. Weights 1,
      // 0, 0 set bits 2 and 0, for the two edges that meet in corner 0.
      int edges = 0;
      for (int corner = 0; corner < 3; ++corner)
        if (weights[corner] <= noise) edges |= 1 << (corner + 1) % 3;
      // The code has three bits for each triangle: bits 0 to 2 for side 0 and bits 3 to 5 for side
      // 1. The mask clears only those of this side.
      const int ofSide = 3 * side;
      point.place.code = static_cast<std::uint8_t>((point.place.code & ~(7 << ofSide)) | edges << ofSide);
      if (point.place.GetKind(side) != Place::Edge) continue;
      const int edge = point.place.GetNumber(side);
      // The weight that was dropped is missing from the sum, so the two others are scaled to add
      // up to 1 again.
      const double start = weights[edge], end = weights[(edge + 1) % 3];
      point.coordinates[side][0] = start / (start + end);
      point.coordinates[side][1] = end / (start + end);
    }
  }
}

HRESULT AddExactContacts(QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug) {
  using namespace Poly::Overlay;
  if (debug) debug->BeginStage(Debug::eOverlay, Debug::eBVH);
  std::vector<NonTolerantContactInfo> contacts;
  HRESULT code = FindExactContacts(overlay, contacts);
  std::vector<std::pair<Triangle, Triangle>> pairs;
  // The braces matter: minmax of a list returns values, while minmax of two arguments returns
  // references, which may outlive temporaries. The smaller triangle comes first.
  for (const NonTolerantContactInfo& contact : contacts)
    pairs.push_back(std::minmax({contact.sides[0].GetTriangle(), contact.sides[1].GetTriangle()}));
  if (SUCCEEDED(code)) code = AddTriangleContacts(overlay, pairs);
  // The stage is closed on failure as well, so that it stays paired with BeginStage.
  if (debug) debug->EndStage(Debug::eOverlay, Debug::eBVH, &overlay, code);
  return code;
}

HRESULT AddCloseContacts(QORPolyOverlayOperand& operand, QORProgressCallback* progress,
                         QORPolyOverlayDebug* debug) {
  QORPolyBodyOverlay& overlay = *operand.overlay;
  const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(overlay, 2, operand.index);
  if (!tree) return E_FAIL;
  HRESULT code = CollectSelfIntersections(
      overlay, operand.index, *tree, [](const QORBVHNodeConst&, const QORBVHNodeConst&) { return true; },
      SelfIntersectionObserver::Clearances, progress, debug);
  // Neighbours that lie folded onto each other share a corner or an edge, and AddPatchesOfFolds
  // looks at just such pairs within a face.
  for (QORPolyOverlayFace* face : operand.faces)
    if (SUCCEEDED(code)) code = AddPatchesOfFolds(face);
  return code;
}

}  // namespace

// A failure passes through unchanged and without a report. After success, a progress callback that
// returns false turns the result into E_ABORT; without a callback the code stays as it is.
HRESULT ReportDone(QORProgressCallback* progress, HRESULT code) {
  return SUCCEEDED(code) && progress && !progress->SetProgress(100, 100) ? E_ABORT : code;
}

HRESULT FindExactContacts(QORPolyBodyOverlay& overlay,
                          std::vector<Poly::Overlay::NonTolerantContactInfo>& contacts) {
  const zul::SharedPtr<QORBVHTree> tree = BuildOperandBVHTree(overlay, 2, AllOperands);
  if (!tree) return E_FAIL;
  const QORBVHNodeConst* const root = tree->GetRoot();
  // A tree without a root has nothing to search, which is a success with no contacts, unlike a
  // tree that could not be built.
  if (!root) return S_OK;

  const auto isInPlay = [&](const Triangle& triangle) { return IsInPlay(overlay, triangle); };
  Poly::Overlay::TriangleContactOperator search(overlay);
  // The tree is searched against itself, so both triangles of a pair have to be in play.
  search.SetFilter([&](const Triangle& a, const Triangle& b) { return isInPlay(a) && isInPlay(b); });
  std::vector<Triangle> none;
  return search.GetNonTolerantContactInfo(
      *root, *root, [](int, int) { return true; }, isInPlay, /*dropMultiPoint=*/false, contacts, none);
}

HRESULT AddTriangleContact(QORPolyBodyOverlay& overlay, QORPolyOverlayContactDetector& detector,
                           const Triangle& a, const Triangle& b) {
  const Triangle keys[2] = {a, b};
  TriangleGeometryRecord geometry;
  for (int side = 0; side < 2; ++side) {
    HRESULT code = FillGeometryRecord(overlay, keys[side], geometry);
    if (SUCCEEDED(code)) code = detector.SetSide(side, geometry);
    // S_FALSE from either step, for a triangle that is not one-sided, leads to the degenerate
    // case, which replaces the normal computation for the whole pair. Other codes than S_OK end
    // the call. AddTriangleContacts stops only at failures, so S_FALSE merely skips the pair.
    if (code == S_FALSE && !IsTriangleOneSided(overlay, keys[side]))
      return AddDegenerateTriangleContacts(overlay, keys[side], /*snap=*/false);
    if (code != S_OK) return code;
  }
  ContactRecord record;
  if (const HRESULT code = detector.ComputeContact(record); code != S_OK) return code;
  SnapToBorders(record);
  return RegisterContact(record, overlay, /*permanent=*/false);
}

HRESULT AddTriangleContacts(QORPolyBodyOverlay& overlay,
                            std::span<const std::pair<Triangle, Triangle>> pairs) {
  const QORExpRounding nearest;
  QORPolyOverlayContactDetector detector(overlay);
  SetUpDetector(detector);
  for (const auto& [a, b] : pairs)
    if (const HRESULT code = AddTriangleContact(overlay, detector, a, b); FAILED(code)) return code;
  return S_OK;
}

HRESULT AddContactsFromSelfIntersectionChecker(QORPolyBodyOverlay& overlay, int mode,
                                               QORProgressCallback* progress, QORPolyOverlayDebug* debug) {
  if (CountFaceTriangles(overlay) == 0) return ReportDone(progress);
  HRESULT code = S_OK;
  // The mode is a set of bits, so both searches can run in one call, the exact one first. A
  // failure there skips the clearances.
  if (mode & SelfIntersectionObserver::Intersections) code = AddExactContacts(overlay, debug);
  if (mode & SelfIntersectionObserver::Clearances)
    for (QORPolyOverlayOperand* operand : overlay.GetOperands())
      if (SUCCEEDED(code)) code = AddCloseContacts(*operand, progress, debug);
  return ReportDone(progress, code);
}

HRESULT AddContactsIntersection(QORPolyBodyOverlay& overlay, const KeySet<Triangle>& triangles,
                                QORProgressCallback* progress, std::size_t mostContacts) {
  if (triangles.IsEmpty()) return ReportDone(progress);
  std::vector<Triangle> inPlay;
  for (const Triangle& triangle : triangles)
    if (IsInPlay(overlay, triangle)) inPlay.push_back(triangle);

  constexpr int LeastShareForWholeTree = 16;
  HRESULT code = S_OK;
  std::optional<QORPolyOverlayTriangleKDTree> around;
  // An existing tree is brought up to date. Otherwise the number of given triangles decides: 100
  // in play among 1500 justify a tree of the whole overlay, since 100 * 16 > 1500, but among 2000
  // they get a local one that lives only for this call.
  if (GetTriangleKDTree(overlay)) {
    code = overlay.UpdateKDTrees(ApplyChangesAndRebuild);
  } else if (std::ssize(inPlay) * LeastShareForWholeTree > CountFaceTriangles(overlay)) {
    code = BuildTriangleKDTree(overlay, 0);
  } else {
    around.emplace(overlay).SetThreadMode(overlay.GetThreadMode());
    code = around->BuildAround(inPlay);
  }
  if (FAILED(code)) return code;

  const QORExpRounding nearest;
  Poly::Overlay::TriangleContactOperator search(overlay);
  search.MaxNbContacts = mostContacts;
  // A pair of two given triangles is found from the smaller one.
  search.SetFilter([&](const Triangle& a, const Triangle& b) {
    // The first triangle needs no test, since the search starts from those in play. A triangle
    // paired with itself is dropped, as it is given and not smaller than itself. If 5 is given and
    // 3 is not, the pair is kept when found from 5.
    return IsInPlay(overlay, b) && (a < b || !triangles.Contains(b));
  });
  search.SetContactCallback([&](ContactRecord& contact) {
    SnapToBorders(contact);
    return RegisterContact(contact, overlay, /*permanent=*/false);
  });
  // The local tree exists only if the last branch above ran; the other two leave their tree in the
  // overlay.
  const QORPolyOverlayTriangleKDTree& tree = around ? *around : *GetTriangleKDTree(overlay);
  return ReportDone(progress, search.GetContacts(inPlay, tree, SetUpDetector, 0));
}

}  // namespace Poly::HWO
