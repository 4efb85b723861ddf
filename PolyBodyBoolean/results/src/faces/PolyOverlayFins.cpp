/*
 * Drops pairs of chosen triangles that lie on the same three points but face opposite ways, so
 * that the result keeps no sheet without thickness there. RemoveFins reads the triangles into
 * candidates with sorted corners, sorts the candidates so that equal ones become neighbours, and
 * cancels them two by two. Before a pair goes, its matching sides are tied together in the overlay
 * as conformal bars.
 */
#include "PolyOverlayFins.h"

#include <algorithm>
#include <array>

#include "PolyComparePoints.h"
#include "PolyOverlayCoincidentElements.h"
#include "PolyOverlayElementLookups.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayTip.h"

namespace PolyOverlay {

namespace {

using FaceToAdd = QORPolyOverlayBodyBuilder::FaceToAdd;
using TriangleToAdd = QORPolyOverlayBodyBuilder::TriangleToAdd;

/// A chosen triangle with its corners from left to right.
struct Candidate {
  std::array<QORMathPoint, 3> corners;
  std::array<int, 3> vertices;  ///< in the order of the corners
  bool isOdd;                   ///< the result's triangle runs through the corners the other way
  QORPolyOverlayFace* face;
  TriangleToAdd* triangle;
};

// The corners are already sorted within a candidate, so 0 means the same three points, whichever
// corner either triangle starts from.
int Compare(const Candidate& a, const Candidate& b) {
  for (int k = 0; k < 3; ++k)
    if (const int order = Poly::CompareLeftRight(a.corners[k], b.corners[k]); order != 0) return order;
  return 0;
}

/// Returns false for a triangle without area or without a contact at a corner: only contacts move corners.
bool ReadCandidate(QORPolyOverlayFace* face, TriangleToAdd& triangle, Candidate& candidate) {
  if (std::none_of(triangle.vertices, triangle.vertices + 3,
                   [face](int vertex) { return face->GetTip(vertex) != nullptr; }))
    return false;
  candidate = {{}, {}, triangle.orientation < 0, face, &triangle};
  std::copy_n(triangle.vertices, 3, candidate.vertices.begin());
  for (int k = 0; k < 3; ++k)
    if (FAILED(face->mesh->GetVertexPosition(candidate.vertices[k], candidate.corners[k]))) return false;
  // Three compare-and-swap steps sort three corners, and each swap flips the turn. Corners C, A, B
  // with A < B < C take two swaps, so `isOdd` ends as it began: a rotation keeps the turn. Two
  // equal corners meet in one of the steps and reject the triangle.
  for (const int k : {0, 1, 0}) {
    const int order = Poly::CompareLeftRight(candidate.corners[k], candidate.corners[k + 1]);
    if (order == 0) return false;
    if (order < 0) continue;
    std::swap(candidate.corners[k], candidate.corners[k + 1]);
    std::swap(candidate.vertices[k], candidate.vertices[k + 1]);
    candidate.isOdd = !candidate.isOdd;
  }
  return true;
}

HRESULT TieBars(QORPolyBodyOverlay& overlay, const Candidate& first, const Candidate& second) {
  for (int k = 0; k < 3; ++k) {
    const int next = (k + 1) % 3;
    const Bar a = MakeBarKey(first.face, first.vertices[k], first.vertices[next]),
              b = MakeBarKey(second.face, second.vertices[k], second.vertices[next]);
    QORPolyOverlaySegment* segment = nullptr;
    // A side that is the same bar for both triangles needs no segment.
    if (a != b &&
        FAILED(AddConformalSegment(overlay, GetOrCreateBar(overlay, a), GetOrCreateBar(overlay, b), segment)))
      return E_FAIL;
  }
  return S_OK;
}

}  // namespace

HRESULT RemoveFins(QORPolyBodyOverlay& overlay, std::vector<FaceToAdd>& faces) {
  std::vector<Candidate> candidates;
  Candidate candidate;
  for (FaceToAdd& face : faces)
    for (TriangleToAdd& triangle : face.triangles)
      if (ReadCandidate(face.face, triangle, candidate)) candidates.push_back(candidate);
  std::stable_sort(candidates.begin(), candidates.end(),
                   [](const Candidate& a, const Candidate& b) { return Compare(a, b) < 0; });

  constexpr int Removed = 0;
  for (auto first = candidates.begin(); first != candidates.end();) {
    const auto end = std::find_if(first, candidates.end(),
                                  [&](const Candidate& other) { return Compare(*first, other) != 0; });
    // A triangle cancels against at most one of the opposite turn. Of two even ones and an odd
    // one, the first even one takes the odd one and the second stays.
    for (auto a = first; a != end; ++a)
      for (auto b = a + 1; b != end && a->triangle->triangle != Removed; ++b) {
        if (a->isOdd == b->isOdd || b->triangle->triangle == Removed) continue;
        if (const HRESULT code = TieBars(overlay, *a, *b); FAILED(code)) return code;
        a->triangle->triangle = b->triangle->triangle = Removed;
      }
    first = end;
  }
  // The candidates point into these lists, so nothing may be erased before the pairing has ended.
  for (FaceToAdd& face : faces)
    std::erase_if(face.triangles, [](const TriangleToAdd& triangle) { return triangle.triangle == Removed; });
  return S_OK;
}

}  // namespace PolyOverlay
