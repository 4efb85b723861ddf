/*
 * Describes what fills a box by a list of smaller contents, which is refined on demand while a
 * tree is built. A content made from bodies holds one content for each face, and that one turns
 * its mesh into triangles when `Size` is first asked for. `ReduceEmptySpace` and `SplitAlong` then
 * trim or divide the box. An expanded content with an empty list is filled throughout, whereas one
 * that was found to be free holds the marker from `MarkHollow`. Sub-contents are shared between
 * parts, so they may stick out of the box that holds them.
 */
#include "QORBIHContent.h"

#include <algorithm>

#include "Placements.h"
#include "QORBIHTriangleContent.h"
#include "QORIPolyMesh.h"
#include "QORIPolyMeshTriangleIterator.h"

// Sides are numbered as in a `Box`: 2 x axis for the lower one, and one more for the upper.

struct QORBIHContent::PlacedMesh {
  zul::SharedPtr<const QORIPolyMesh> mesh;
  QORMathTransformation transformation;
};

namespace {

using Box = QORBIHContent::Box;
using Triangle = QORBIHTriangleContent::Triangle;

// A negative distance shrinks the box, as happens when `SetTolerance` gets a smaller value.
Box Widened(Box box, double distance) {
  for (int side = 0; side < 6; side += 2) box[side] -= distance, box[side + 1] += distance;
  return box;
}

bool Contains(const Box& a, const Box& b) {
  return a[0] <= b[0] && b[1] <= a[1] && a[2] <= b[2] && b[3] <= a[3] && a[4] <= b[4] && b[5] <= a[5];
}

bool IsFlat(const Box& box) { return box[0] == box[1] || box[2] == box[3] || box[4] == box[5]; }

/// Calls `visit` with each triangle whose corners are finite; false when there are others.
template <class Visit>
bool ForEachTriangle(const QORIPolyMesh& mesh, const QORMathTransformation& transformation, Visit visit) {
  bool areFinite = true;
  for (const int triangle : QORIPolyMeshTriangleIterator(mesh)) {
    Triangle corners;
    mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
    for (QORMathPoint& corner : corners) corner = transformation * corner;
    if (corners[0].IsFinite() && corners[1].IsFinite() && corners[2].IsFinite())
      visit(corners);
    else
      areFinite = false;
  }
  return areFinite;
}

}  // namespace

// ---- boxes

Box QORBIHContent::ToLimits(const QORMathBox& box) {
  const QORMathPoint &low = box.GetLow(), &high = box.GetHigh();
  return {low.x, high.x, low.y, high.y, low.z, high.z};
}

QORMathBox QORBIHContent::ToMathBox(const double* box) {
  if (box[0] > box[1] || box[2] > box[3] || box[4] > box[5]) return {};
  return QORMathBox({box[0], box[2], box[4]}, {box[1], box[3], box[5]});
}

// Boxes that merely touch do not overlap: [0, 2] and [2, 5] give false.
bool QORBIHContent::Overlap(const Box& a, const Box& b) {
  return a[0] < b[1] && b[0] < a[1] && a[2] < b[3] && b[2] < a[3] && a[4] < b[5] && b[4] < a[5];
}

Box QORBIHContent::Intersection(const Box& a, const Box& b) {
  Box common;
  for (int side = 0; side < 6; side += 2)
    common[side] = std::max(a[side], b[side]), common[side + 1] = std::min(a[side + 1], b[side + 1]);
  // Boxes that lie apart give a single point instead of reversed limits: [0, 1] and [2, 3] would
  // run from 2 to 1, and end as 2 to 2.
  if (common[0] > common[1] || common[2] > common[3] || common[4] > common[5])
    for (int side = 0; side < 6; side += 2) common[side + 1] = common[side];
  return common;
}

HRESULT QORBIHContent::GetBoxFromPolyMesh(const QORIPolyMesh* mesh,
                                          const QORMathTransformation* transformation, double* box) {
  if (!mesh) return E_INVALIDARG;
  QORMathBox around;
  const bool isFinite = ForEachTriangle(*mesh, OrIdentity(transformation), [&](const Triangle& corners) {
    for (const QORMathPoint& corner : corners) around.AddInside(corner);
  });
  // Written on failure too, as the box of the finite triangles; the constructor relies on that and
  // ignores the result.
  std::ranges::copy(ToLimits(around), box);
  return isFinite ? S_OK : E_FAIL;
}

HRESULT QORBIHContent::ExtandBox(const double* box) {
  const Box before = _box;
  for (int side = 0; side < 6; side += 2)
    _box[side] = std::min(_box[side], box[side]), _box[side + 1] = std::max(_box[side + 1], box[side + 1]);
  if (_box == before) return S_FALSE;
  // In a larger box, sides that were already trimmed can have free space again.
  _nextSide = 0;
  if (_isHollow) MarkHollow();
  return S_OK;
}

// ---- making and expanding

QORBIHContent::QORBIHContent(const QORRawCollPV& bodies, double tolerance)
    : _box(ToLimits({})), _tolerance(tolerance) {
  // The list counts from 1 and holds pairs: a body, then its transformation or null.
  for (int i = 1; i < bodies.Size(); i += 2) {
    const auto* const body = static_cast<const QORPolyBody*>(bodies[i]);
    const auto* const moved = static_cast<const QORMathTransformation*>(bodies[i + 1]);
    if (!body) continue;
    const QORMathTransformation placement = OrIdentity(moved);
    for (const QORPolyFace* face : body->GetFaces()) {
      Box box = ToLimits({});
      GetBoxFromPolyMesh(face->GetMesh(), &placement, box.data());
      if (ToMathBox(box.data()).IsEmpty()) continue;
      _contents.push_back(
          Ptr::Attach(new QORBIHContent(face->GetMesh(), placement, Widened(box, tolerance), tolerance)));
      ExtandBox(_contents.back()->_box.data());
    }
  }
  // There may be no box yet to hold a marker; `ExtandBox` sets it as soon as the box grows.
  _isHollow = _contents.empty();
}

QORBIHContent::QORBIHContent(zul::SharedPtr<const QORIPolyMesh> mesh,
                             const QORMathTransformation& transformation, const Box& box, double tolerance)
    : _box(box),
      _tolerance(tolerance),
      _isExpanded(false),
      _mesh(std::make_shared<PlacedMesh>(PlacedMesh{std::move(mesh), transformation})) {}

QORBIHContent::~QORBIHContent() = default;

unsigned QORBIHContent::Delete() const {
  delete this;
  return 0;
}

void QORBIHContent::SetTolerance(double tolerance) {
  // Also keeps a sub-content with several holders from being widened once for each of them.
  if (tolerance == _tolerance) return;
  _box = Widened(_box, tolerance - _tolerance);
  _tolerance = tolerance;
  _nextSide = 0;
  // The triangles were chosen and widened with the old tolerance, so the next `Expand` makes them
  // anew from the mesh.
  if (_mesh) _contents.clear(), _isExpanded = false, _isHollow = false;
  if (_isHollow) return MarkHollow();
  for (const Ptr& content : _contents) content->SetTolerance(tolerance);
}

unsigned QORBIHContent::Size() {
  Expand();
  return static_cast<unsigned>(_contents.size());
}

// Expands nothing, so false can also mean that it is not known yet. One sub-content has to cover
// the box alone; several that do so together are not noticed.
bool QORBIHContent::IsKnownOccupied(const Box& box) const {
  return std::any_of(_contents.begin(), _contents.end(), [&](const Ptr& content) {
    return Contains(content->_box, box) && content->_isExpanded && content->_contents.empty();
  });
}

void QORBIHContent::Expand() {
  if (!_isExpanded && _mesh) ExpandMesh();
}

void QORBIHContent::ExpandMesh() {
  _isExpanded = true;
  ForEachTriangle(*_mesh->mesh, _mesh->transformation,
                  [&](const Triangle& corners) { ExpandTriangle(corners); });
  // An empty list would mean that the box is filled, the opposite of what was found.
  if (_contents.empty()) MarkHollow();
}

void QORBIHContent::ExpandTriangle(const Triangle& corners) {
  const Box box = Widened(ToLimits({corners[0], corners[1], corners[2]}), _tolerance);
  // After a division this box covers just a part of the mesh, so triangles beyond it are left out.
  if (Overlap(box, _box))
    _contents.push_back(zul::MakeShared<QORBIHTriangleContent>(corners, box, _tolerance));
}

// The marker is a box without size in the lower corner. It makes `Size` 1 instead of 0, and has
// `ReduceEmptySpace` cut away the whole box at its first upper side. When the lower corner moves,
// it has to be set again.
void QORBIHContent::MarkHollow() {
  _isHollow = true;
  _contents = {zul::MakeShared<QORBIHBoxContent>(Box{_box[0], _box[0], _box[2], _box[2], _box[4], _box[4]},
                                                 _tolerance)};
}

QORBIHContent::Ptr QORBIHContent::Copy(const double* limits) {
  const Box box = ToBox(limits);
  const Ptr copy = Ptr::Attach(new QORBIHContent(box, _tolerance));
  copy->_mesh = _mesh;
  // Filled throughout, and so is any piece of it: the copy keeps its empty list.
  if (!Size()) return copy;
  for (const Ptr& content : _contents)
    if (Overlap(content->_box, box)) copy->_contents.push_back(content);
  if (copy->_contents.empty()) copy->MarkHollow();
  return copy;
}

// ---- dividing

double QORBIHContent::GetContentInnerLimits(int side) const {
  const double low = _box[side & ~1], high = _box[side | 1];
  // Starts at the opposite side and moves outwards to the farthest sub-content, but not out of the
  // box. In [0, 10] with [2, 4] and [3, 12], the lower limit is 2 and the upper one 12, cut to 10.
  double limit = side % 2 ? low : high;
  for (const Ptr& content : _contents)
    limit = side % 2 ? std::max(limit, content->_box[side]) : std::min(limit, content->_box[side]);
  return side % 2 ? std::min(limit, high) : std::max(limit, low);
}

// Makes at most one cut per call and goes on from `_nextSide` at the next, so whatever changes the
// box or the list otherwise must set that back to 0. Once no side has free space left, finer
// contents take over. A direction of 3 means that there was no cut.
QORBIHContent::Reduction QORBIHContent::ReduceEmptySpace(int& direction, Ptr& rest, double& plane) {
  direction = 3, plane = 0;
  rest.Reset();
  if (!Size()) return Irreducible;
  for (; _nextSide < 6; ++_nextSide) {
    const double limit = GetContentInnerLimits(_nextSide);
    if (limit == _box[_nextSide]) continue;
    direction = _nextSide / 2;
    plane = _box[_nextSide] = limit;
    // Without thickness there is nothing left to look into, and `rest` stays null.
    if (!IsFlat(_box)) rest = this;
    return _nextSide % 2 ? CutAbove : CutBelow;
  }
  rest = GetSubContent();
  return rest ? Replaced : Irreducible;
}

// A single sub-content takes the place of this one, clipped if it sticks out. Several are replaced
// by their own parts, one level down.
QORBIHContent::Ptr QORBIHContent::GetSubContent() {
  if (Size() != 1) return MergeSublists() ? this : nullptr;
  const Ptr& only = _contents.front();
  const Box common = Intersection(only->_box, _box);
  if (common == only->_box) return only;
  return only->Copy(common.data());
}

bool QORBIHContent::MergeSublists() {
  Expand();
  if (std::none_of(_contents.begin(), _contents.end(),
                   [](const Ptr& content) { return content->Size() > 0; }))
    return false;
  std::vector<Ptr> finer;
  for (const Ptr& content : _contents) {
    // `Size` has to come first, since it is what expands the sub-content and so settles
    // `_isHollow`. Filled ones have no parts and stay as they are; hollow ones vanish.
    if (!content->Size()) finer.push_back(content);
    if (content->_isHollow) continue;
    for (const Ptr& part : content->_contents)
      if (Overlap(part->_box, _box)) finer.push_back(part);
  }
  _contents = std::move(finer);
  _nextSide = 0;
  if (_contents.empty()) MarkHollow();
  return true;
}

// The space between the planes is free. In [0, 10] with [1, 4] and [7, 9], the middle is 5 and the
// planes become 4 and 7. On failure both parts are null and the planes mean nothing.
HRESULT QORBIHContent::SplitAlong(int direction, Ptr& left, double& leftPlane, Ptr& right,
                                  double& rightPlane) {
  left.Reset(), right.Reset();
  if (direction < 0 || direction > 2) return E_INVALIDARG;
  const int lower = 2 * direction, upper = lower + 1;
  const double low = _box[lower], high = _box[upper], middle = (low + high) * 0.5;
  if (Size() < 2 || _tolerance > high - low) return E_FAIL;

  // The limits of sub-contents that are nearest to the middle.
  leftPlane = low, rightPlane = high;
  bool isStraddled = false;
  for (const Ptr& content : _contents) {
    const double from = content->_box[lower], to = content->_box[upper];
    if (from < middle) leftPlane = std::max(leftPlane, to <= middle ? to : from);
    if (to > middle) rightPlane = std::min(rightPlane, from >= middle ? from : to);
    isStraddled |= from < middle && middle < to;
  }
  // Then there is no gap: the nearer of the two is the plane for both sides.
  if (isStraddled) {
    // With [1, 6] and [7, 9] the candidates are 1 and 6; 6 is nearer to 5, so the parts are [0, 6]
    // and [6, 10].
    const double plane = rightPlane - middle > middle - leftPlane ? leftPlane : rightPlane;
    // A plane at the end of the box would leave one part as large as the whole.
    if (plane == low || plane == high) return E_FAIL;
    leftPlane = rightPlane = plane;
  }

  const auto part = [&](double from, double to) -> Ptr {
    if (from == to) return nullptr;
    const auto reachesIn = [&](const Ptr& inner) {
      // A sub-content that crosses the plane goes into both parts; one that ends there goes into
      // one.
      return inner->_box[lower] < to && inner->_box[upper] > from;
    };
    const auto count = std::count_if(_contents.begin(), _contents.end(), reachesIn);
    if (count == 0) return nullptr;
    Ptr content = Ptr::Attach(new QORBIHContent(_box, _tolerance));
    content->_box[lower] = from, content->_box[upper] = to;
    content->_mesh = _mesh;
    content->_contents.reserve(count);
    std::copy_if(_contents.begin(), _contents.end(), std::back_inserter(content->_contents), reachesIn);
    return content;
  };
  if (leftPlane == high || rightPlane == low) return E_FAIL;  // the numbers have no middle left
  left = part(low, leftPlane), right = part(rightPlane, high);
  // With no part on this side, the free space reaches to the end of the box.
  if (!left) leftPlane = low;
  if (!right) rightPlane = high;
  return S_OK;
}
