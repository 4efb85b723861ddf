// The three kinds of element records.

#include <bit>
#include <cmath>
#include <cstdlib>

#include "PolyOverlayElementQueries.h"
#include "PolyOverlayTriangleQueries.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyPolygon2D.h"

namespace {

/// Returns the axis (1, 2, 3) along which the vector is longest, with its sign; 0 for the zero vector.
int MainDirection(const QORMathVector& vector) {
  // The vector (1, -3, 2) gives -2: axis y, negative. On a tie the earlier axis wins, as only a
  // longer component replaces it.
  int axis = 0;
  for (int other = 1; other < 3; ++other)
    if (std::abs(vector[other]) > std::abs(vector[axis])) axis = other;
  if (vector[axis] == 0) return 0;
  return vector[axis] > 0 ? axis + 1 : -(axis + 1);
}

}  // namespace

// ---- What all elements share

QORPolyOverlayElement& QORPolyOverlayElement::operator=(const QORPolyOverlayElement& other) {
  cell = other.cell;
  // A copy starts without contacts, so the flag for patches is dropped together with the lists.
  // This lets prototypes be copied without sharing the sides of the original.
  flags = other.flags & ~HasPatches;
  index = other.index;
  points = nullptr;
  segments = nullptr;
  patches = nullptr;
  mark = lastSide[0] = lastSide[1] = lastSide[2] = nullptr;
  return *this;
}

QORPolyOverlayOperand* QORPolyOverlayElement::GetOperand() const { return cell ? cell->operand : nullptr; }

QORPolyBodyOverlay* QORPolyOverlayElement::GetOverlay() const {
  return cell ? cell->operand->overlay : nullptr;
}

// A group has one bit for each direction, in the order -x, +x, -y, +y, -z, +z.
int QORPolyOverlayElement::GetCachedDirection(unsigned mask) const {
  // Zero means that nothing is cached. Bit 3 of a group gives axis 3 / 2 + 1 = 2 and is odd, hence
  // +2; bit 4 gives axis 3 and is even, hence -3.
  if (!(flags & mask)) return 0;
  const int bit = std::countr_zero(flags & mask) - std::countr_zero(mask);
  const int axis = bit / 2 + 1;
  return bit % 2 ? axis : -axis;
}

void QORPolyOverlayElement::CacheDirection(unsigned mask, int direction) {
  // The old bit goes first, so a group holds one direction at most. Direction -3 sets bit 2 * 2 +
  // 0 = 4. For 0 no bit is set, and the direction is computed again next time.
  flags &= ~mask;
  if (direction != 0)
    flags |= 1u << (std::countr_zero(mask) + 2 * (std::abs(direction) - 1) + (direction > 0));
}

// ---- Tips

QORPolyOverlayTip::QORPolyOverlayTip(QORPolyOverlayCell* cell_, const QORMathPoint& position_)
    : QORPolyOverlayElement(TipKind | Live | Implicit), position(position_) {
  cell = cell_;
  PolyOverlay::InitElementFlags(this, cell);
}

QORPolyOverlayTip::QORPolyOverlayTip(QORPolyOverlayCell* cell_, int vertex) : QORPolyOverlayTip() {
  // On failure the tip has neither a cell nor the Live flag, which is how AddTip recognises it.
  if (!cell_ || FAILED(cell_->GetVertexPosition(vertex, position))) return;
  cell = cell_;
  // In a cell of dimension 0 the vertex number is not kept; the index is 0.
  index = cell->GetDimension() == 0 ? 0 : vertex;
  flags |= Live;
  PolyOverlay::InitElementFlags(this, cell);
}

void QORPolyOverlayTip::RefreshPosition() {
  // An explicit tip reads its position from the cell, an implicit one is itself the source. Either
  // way the sides on the tip are brought into line.
  if (cell && !IsImplicit()) cell->GetVertexPosition(index, position);
  for (QORPolyCopoint* side : Points()) {
    side->SetPosition(position);
    // A contact with both sides on this tip is listed once, so its other side has to be reached
    // through the mate.
    if (side->GetMate()->support == this) side->GetMate()->SetPosition(position);
  }
}

// ---- Bars

QORPolyOverlayBar::QORPolyOverlayBar(QORPolyOverlayCell* cell_, QORPolyOverlayTip* first,
                                     QORPolyOverlayTip* second)
    : QORPolyOverlayBar() {
  // A bar between two explicit tips is not built this way and stays without a cell.
  if (!cell_ || (!first->IsImplicit() && !second->IsImplicit())) return;
  cell = cell_;
  flags |= Live | Implicit;
  PolyOverlay::InitElementFlags(this, cell);
  tip[0] = first;
  tip[1] = second;
  for (int i = 0; i < 2; ++i) {
    // An implicit tip has no vertex in the cell, so 0 stands in its place and the tip pointer
    // identifies the end.
    vertex[i] = tip[i]->IsImplicit() ? 0 : cell->GetVertexIndexOfElement(tip[i]);
    end[i] = tip[i]->position;
  }
}

QORPolyOverlayBar::QORPolyOverlayBar(QORPolyOverlayCell* cell_, int barIndex) : QORPolyOverlayBar() {
  // The bar stays without a cell if the number is refused, and AddBar then answers S_FALSE.
  if (!cell_ || FAILED(cell_->GetBarVertices(barIndex, vertex[0], vertex[1]))) return;
  cell = cell_;
  index = barIndex;
  flags |= Live;
  PolyOverlay::InitElementFlags(this, cell);
  RefreshPositions();
}

QORPolyOverlayTip* QORPolyOverlayBar::GetTip(int i) const {
  // Adds the tip to the cell if there is none yet. An implicit bar holds its tips directly, an
  // explicit one finds them through its vertex numbers.
  return tip[i] || !cell ? tip[i] : cell->GetOrAddTip(vertex[i]);
}

QORPolyOverlayTip* QORPolyOverlayBar::FindTip(int i) const {
  // The counterpart of GetTip that creates nothing, so the result can be null.
  return tip[i] || !cell ? tip[i] : cell->GetTip(vertex[i]);
}

void QORPolyOverlayBar::RefreshPositions() {
  // An implicit bar has index 0 and keeps its ends as they are. The cached directions are dropped
  // in any case, since they depend on the ends.
  if (cell && index != 0)
    for (int i = 0; i < 2; ++i) cell->GetVertexPosition(vertex[i], end[i]);
  flags &= ~(MainDirectionMask | SecondaryDirectionMask);
}

void QORPolyOverlayBar::MakeExplicit(int barIndex) {
  if (!IsImplicit() || !cell || FAILED(cell->GetBarVertices(barIndex, vertex[0], vertex[1]))) return;
  // The index must be set before RefreshPositions, which skips bars with index 0. The tips are
  // cleared so that they are looked up by vertex from now on.
  index = barIndex;
  tip[0] = tip[1] = nullptr;
  flags &= ~Implicit;
  RefreshPositions();
}

double QORPolyOverlayBar::GetParameter(const QORPolyCopoint* copoint) const {
  constexpr double elsewhere = -1;
  const QORPolyOverlayElement* const support = copoint->support;
  // On the bar itself the second weight is the parameter, or 0 while the weights are unknown. A
  // tip at an end gives 0 or 1, and anything else gives -1, outside the range.
  if (support == this) return copoint->known & QORPolyCopoint::WeightsKnown ? copoint->weight[1] : 0;
  if (!support || !support->IsTip()) return elsewhere;
  if (support == FindTip(0)) return 0;
  return support == FindTip(1) ? 1 : elsewhere;
}

int QORPolyOverlayBar::GetDirection() {
  if (const int cached = GetCachedDirection(MainDirectionMask)) return cached;
  const int direction = MainDirection(end[1] - end[0]);
  CacheDirection(MainDirectionMask, direction);
  CacheDirection(SecondaryDirectionMask, direction);
  return direction;
}

int QORPolyOverlayBar::GetSecondaryDirection() {
  QORMathVector projected = end[1] - end[0];
  // The main component is blanked out so that the next longest one wins. An edge vector (1, -3, 2)
  // has main direction -2, leaves (1, 0, 2) and gives 3. For a bar along an axis the result is 0.
  if (const int main = GetDirection()) projected[std::abs(main) - 1] = 0;
  const int direction = MainDirection(projected);
  CacheDirection(SecondaryDirectionMask, direction);
  return direction;
}

// ---- Triangles

QORPolyOverlayTriangle::QORPolyOverlayTriangle() : QORPolyOverlayElement(TriangleKind) {}

QORPolyOverlayTriangle::QORPolyOverlayTriangle(QORPolyOverlayFace* face, int triangle)
    : QORPolyOverlayTriangle() {
  Bind(face, triangle);
}

// Builds an implicit triangle from three tips, which must not be null because their positions are
// copied at once. Later moves of the tips do not reach the corners by themselves.
QORPolyOverlayTriangle::QORPolyOverlayTriangle(QORPolyOverlayFace* face, QORPolyOverlayTip* a,
                                               QORPolyOverlayTip* b, QORPolyOverlayTip* c)
    : QORPolyOverlayElement(TriangleKind | Live | Implicit),
      tip{a, b, c},
      corner{a->position, b->position, c->position} {
  cell = face;
}

QORPolyOverlayTriangle::QORPolyOverlayTriangle(const QORPolyOverlayTriangle& other)
    : QORPolyOverlayTriangle() {
  *this = other;
}

QORPolyOverlayTriangle& QORPolyOverlayTriangle::operator=(const QORPolyOverlayTriangle& other) {
  QORPolyOverlayElement::operator=(other);
  for (int i = 0; i < 3; ++i) {
    vertex[i] = other.vertex[i];
    tip[i] = other.tip[i];
    corner[i] = other.corner[i];
  }
  // The polygon belonged to the former corners and is not taken over from `other` either.
  polygon.reset();
  return *this;
}

QORPolyOverlayTriangle::~QORPolyOverlayTriangle() = default;

QORPolyOverlayFace* QORPolyOverlayTriangle::GetFace() const { return static_cast<QORPolyOverlayFace*>(cell); }

void QORPolyOverlayTriangle::Bind(QORPolyOverlayFace* face, int triangle) {
  // Number 0 binds the face without reading vertices, and RefreshPositions then leaves the corners
  // alone. If the mesh refuses another number, the triangle stays unbound.
  if (!face || (triangle != 0 && FAILED(face->mesh->GetTriangle(triangle, vertex)))) return;
  cell = face;
  index = triangle;
  flags |= Live;
  PolyOverlay::InitElementFlags(this, cell);
  RefreshPositions();
}

void QORPolyOverlayTriangle::RefreshPositions() {
  if (!cell || index == 0) return;
  for (int i = 0; i < 3; ++i) GetFace()->GetVertexPosition(vertex[i], corner[i]);
  // The cached direction was derived from the old corners.
  flags &= ~MainDirectionMask;
}

HRESULT QORPolyOverlayTriangle::ComputeNormal(QORMathVector& normal) const {
  // Derived from the face and the triangle number, not from the stored corners.
  return PolyOverlay::ComputeFaceTriangleNormal(GetFace(), index, normal);
}

int QORPolyOverlayTriangle::GetDirection() {
  // Computed from the corners once and then kept in the flags until RefreshPositions drops it.
  if (const int cached = GetCachedDirection(MainDirectionMask)) return cached;
  const int direction = PolyOverlay::GetMainTriangleDirection(corner[0], corner[1], corner[2]);
  CacheDirection(MainDirectionMask, direction);
  return direction;
}
