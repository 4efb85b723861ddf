/*
 * Collects the pairs of triangles of one operand that are reported to it as intersections or
 * clearances, and later turns them into changes of the overlay. The two callbacks only record:
 * both go through AddPair, which looks up the overlay faces and appends to one of two lists under
 * a mutex. Flush empties these lists, adding the contacts of intersecting triangles first and
 * joining the corners of overlapping ones after that. It takes no lock, so it must run when no
 * callback can come any more.
 */
#include "PolyHWOSelfIntersectionObserver.h"

#include <algorithm>

#include "PolyHWOContacts.h"
#include "PolyOverlayElementPass.h"
#include "PolyOverlayKeyQueries.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyCellId.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace Poly::HWO {

using namespace PolyOverlay;
using PolyOverlay::Triangle;  // Poly has one, too

namespace {

/// Joins the corners of two triangles that cover each other. Their patch follows once these have one
/// position.
HRESULT JoinOverlappingTriangles(QORPolyBodyOverlay& overlay, const Triangle& a, const Triangle& b) {
  Tip tips[2][3];
  if (FAILED(GetTriangleTipHandles(overlay, a, tips[0])) ||
      FAILED(GetTriangleTipHandles(overlay, b, tips[1])))
    return E_FAIL;
  const double tolerance = overlay.GetOptions().GetOverlayingTolerance();
  const auto areClose = [&](const Tip& p, const Tip& q) {
    return GetTipHandlePosition(overlay, p).SquareDistanceTo(GetTipHandlePosition(overlay, q)) <=
           tolerance * tolerance;
  };
  // Sorted order is the first permutation, so next_permutation tries each pairing of the corners
  // before it gives up. S_FALSE means that none brings all three pairs within the tolerance. It
  // counts as success, so Flush goes on with the next pair.
  std::sort(tips[1], tips[1] + 3);
  while (!std::equal(tips[0], tips[0] + 3, tips[1], areClose))
    if (!std::next_permutation(tips[1], tips[1] + 3)) return S_FALSE;

  HRESULT code = S_OK;
  // Corners that already share a tip need no point between them.
  for (int i = 0; i < 3 && SUCCEEDED(code); ++i)
    if (QORPolyOverlayPoint* point = nullptr; tips[0][i] != tips[1][i])
      code = overlay.AddPointBetweenTips(tips[0][i], tips[1][i], point);
  return code;
}

const QORPolyCell* GetCell(const QORCellId* id) { return id ? id->GetCell() : nullptr; }

}  // namespace

void SelfIntersectionObserver::AddClearance(QORCellId* firstFace, int firstTriangle, const QORMathPoint&,
                                            QORCellId* secondFace, int secondTriangle, const QORMathPoint&,
                                            double) {
  AddPair(Clearances, GetCell(firstFace), firstTriangle, GetCell(secondFace), secondTriangle);
}

void SelfIntersectionObserver::AddIntersection(QORCellId* firstFace, int firstTriangle, QORCellId* secondFace,
                                               int secondTriangle, const QORListValQORMathPoint&) {
  AddPair(Intersections, GetCell(firstFace), firstTriangle, GetCell(secondFace), secondTriangle);
}

void SelfIntersectionObserver::AddPair(Mode kind, const QORPolyCell* firstFace, int firstTriangle,
                                       const QORPolyCell* secondFace, int secondTriangle) {
  const QORPolyOverlayOperand* const operand = _overlay.GetOperand(static_cast<int>(_operandIndex));
  if (!(_mode & kind) || !operand) return;
  const QORPolyOverlayCell *const first = operand->FindCell(firstFace), *const second =
                                                                            operand->FindCell(secondFace);
  if (!first || !second || !first->AsFace() || !second->AsFace()) return;
  // Only the append needs the lock. The lesser triangle goes first, so (A, B) and (B, A) become
  // equal entries, which SortUnique reduces to one in Flush.
  const std::lock_guard lock(_mutex);
  (kind == Intersections ? _intersections : _clearances)
      .push_back(std::minmax({Triangle(first, firstTriangle), Triangle(second, secondTriangle)}));
}

// The lists end up empty even on failure, so a second call does not repeat old pairs. After a
// failure no more corners are joined, and that code is returned; S_FALSE becomes S_OK.
HRESULT SelfIntersectionObserver::Flush() {
  SortUnique(_intersections);
  SortUnique(_clearances);
  HRESULT code = AddTriangleContacts(_overlay, std::exchange(_intersections, {}));
  for (const auto& [a, b] : std::exchange(_clearances, {}))
    if (SUCCEEDED(code)) code = JoinOverlappingTriangles(_overlay, a, b);
  return FAILED(code) ? code : S_OK;
}

OperandGeoCheckerObserver::OperandGeoCheckerObserver(QORPolyBodyOverlay& overlay, unsigned operandIndex)
    : _pairs(zul::MakeShared<SelfIntersectionObserver>(
          overlay, operandIndex,
          SelfIntersectionObserver::Intersections | SelfIntersectionObserver::Clearances)) {}

}  // namespace Poly::HWO
