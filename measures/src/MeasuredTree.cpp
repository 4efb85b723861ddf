// The tree of a body goes on here below its leaves. What a leaf holds, its *content*, is read and moved into
// the common frame when a search first asks for it, and is halved until few elements are together. Lines and
// planes without an end have no box that would part them from anything, so they stand at the top by
// themselves.
//
// The *reach* of a place is known as the support function of convex geometry.

#include "MeasuredTree.h"

#include <cmath>

#include "ComputePlane.h"
#include "ForEachBar.h"
#include "QORPolyBVHMeasureBetweenObserver.h"
#include "QORPolyCellQueries.h"
#include "TreeContent.h"
#include "TreeSlabs.h"

using namespace Poly::Measures;

namespace {

using Content = MeasuredTree::Content;
using Element = Content::Element;
using Kind = Content::Kind;

/// More than the error of the few operations on a coordinate, relative to it.
constexpr double BoxRounding = 1e-15;
/// Contents of more elements are split.
constexpr std::size_t LargestContent = 16;

QORMathVector Absolute(const QORMathVector& v) { return {std::abs(v.x), std::abs(v.y), std::abs(v.z)}; }

// Only grows the box, so a content without elements keeps the empty box by which GetBelow drops
// it.
void FitBox(Content& content) {
  for (const Element& element : content.elements) content.box.AddInside(element.box);
}

/// Halves the elements in their order, in which neighbours lie close together.
void Split(Content& content) {
  std::vector<Element>& elements = content.elements;
  // Sixteen elements stay together, while 33 become 16 and 17, and the 17 are halved again into 8
  // and 9.
  if (elements.size() <= LargestContent) return;
  const auto middle = elements.begin() + elements.size() / 2;
  for (const auto& [begin, end] : {std::pair(elements.begin(), middle), std::pair(middle, elements.end())}) {
    Content& part = content.parts.emplace_back();
    part.attribute = content.attribute;
    part.kind = content.kind;
    part.elements.assign(begin, end);
    // The box has to be taken before the part is split, because splitting empties its list.
    FitBox(part);
    Split(part);
  }
  // A content holds either elements or parts. Assigning a new vector gives the storage back, which
  // clear() would keep.
  elements = std::vector<Element>();
}

bool HasTriangles(const QORBVHTree& tree) {
  for (int i = 0; i < tree.GetNbNodes(); ++i)
    if (GetMesh(tree.GetNode(i))) return true;
  return false;
}

}  // namespace

// Two placements are needed: the boxes of nodes are in the frame of the tree, but the corners read
// from meshes and curves are in that of the body. Where a placement is exactly the identity it is
// skipped, so those coordinates stay as they are, without rounding.
MeasuredTree::MeasuredTree(const QORBVHTree& tree, const QORMathTransformation& toCommonFrame,
                           const Options& options)
    : _tree(tree),
      _options(options),
      _treeToCommon(toCommonFrame),
      _bodyToCommon(toCommonFrame * GetBodyPosition(tree)),
      _isTreeMoved(_treeToCommon != QORMathTransformation()),
      _isBodyMoved(_bodyToCommon != QORMathTransformation()) {
  const QORMath3x3Matrix& matrix = _treeToCommon.GetMatrix();
  // With the signs taken off, the matrix turns half the size of a box into half the size of the
  // box around the moved one. A quarter turn about z makes (3, 1, 2) into (1, 3, 2).
  _absolute = {Absolute(matrix.GetColumn(1)), Absolute(matrix.GetColumn(2)), Absolute(matrix.GetColumn(3))};
  if (options.isEndless) FindEndless();
}

MeasuredTree::MeasuredTree(const QOR3DPointSetKDTree& cloud) : MeasuredTree(*cloud.GetTree(), {}, {}) {
  _cloud = &cloud;
}

// The places point into _endless, which the constructor fills. When only triangles count, a tree
// without a mesh is left out here, before any leaf is read.
std::vector<MeasuredTree::Place> MeasuredTree::GetTop() const {
  std::vector<Place> top;
  if (_tree.GetRoot() && (!_options.onlyTriangles || HasTriangles(_tree))) top.push_back({_tree.GetRoot()});
  for (const Content& content : _endless) top.push_back({nullptr, &content});
  return top;
}

QORMathBox MeasuredTree::GetBox(const Place& place) const {
  if (place.content) return place.content->box;
  const QORMathBox box(place.node->GetBox());
  if (!_isTreeMoved) return box;
  const QORMathVector half = box.GetDiagonal() * 0.5;
  const QORMathPoint center = box.GetBoxCenter();
  // Widens the box so that rounding cannot push a part of the body out of it. A centre at 990 with
  // a half size of 10 adds 1e-12.
  const QORMathVector rounding = (Absolute(center.ToVector()) + half) * BoxRounding;
  const QORMathVector reach =
      _absolute * (half + rounding) + Absolute(_treeToCommon.GetVector()) * BoxRounding;
  const QORMathPoint moved = _treeToCommon * center;
  return {moved - reach, moved + reach};
}

// The normal of a content is a sum over its triangles and gets its length of one only here; that
// of a node is turned from the frame of the tree.
QORMathVector MeasuredTree::GetNormal(const Place& place) const {
  if (place.content) return place.content->normal.Normalized();
  return _treeToCommon * GetSlabs(_tree)[_tree.GetIndex(*place.node)].normal;
}

// Gives the largest product of v with a point of the place. It is exact over the corners only at
// the bottom; higher up, boxes and slabs give a limit that may lie beyond the body.
double MeasuredTree::GetReach(const Place& place, const QORMathVector& v) const {
  if (place.content) {
    if (!place.IsAtBottom()) return ::GetReach(QORPolyBoxf(place.content->box), {}, v);
    double reach = -HUGE_VAL;
    for (const Element& element : place.content->elements) reach = std::max(reach, element.GetReach(v));
    return reach;
  }
  const QORMath3x3Matrix& matrix = _treeToCommon.GetMatrix();
  // Instead of moving the node, v is turned into the frame of the tree, where the product with a
  // point is the same but for the shift. That is added at the end: a reach of 2 along x becomes 7
  // when the tree is moved by 5.
  const QORMathVector inTree(matrix.GetColumn(1) * v, matrix.GetColumn(2) * v, matrix.GetColumn(3) * v);
  return ::GetReach(place.node->GetBox(), GetSlabs(_tree)[_tree.GetIndex(*place.node)], inTree) +
         v * _treeToCommon.GetVector();
}

// Appends to the list without clearing it. A leaf of the tree has its content as its only child,
// which is read at this moment, so this is the step that can fail.
HRESULT MeasuredTree::GetBelow(const Place& place, std::vector<Place>& below) {
  if (place.content) {
    for (const Content& part : place.content->parts) below.push_back({nullptr, &part});
  } else if (!place.node->IsLeaf()) {
    for (const QORBVHNodeConst& child : place.node->GetChildren()) below.push_back({&child});
  } else {
    const Content* content;
    if (const HRESULT result = GetContent(*place.node, content); FAILED(result)) return result;
    // Nothing is left of a leaf whose face became an endless plane, or of a curve when only
    // triangles count.
    if (!content->box.IsEmpty()) below.push_back({nullptr, content});
  }
  return S_OK;
}

HRESULT MeasuredTree::GetContent(const QORBVHNodeConst& leaf, const Content*& content) {
  // The entry is made before the leaf is read, so each leaf is read once, however often the search
  // comes back to it.
  const auto [entry, isNew] = _contents.try_emplace(&leaf);
  content = &entry->second;
  if (!isNew) return S_OK;
  const HRESULT result = CreateContent(leaf, entry->second);
  // The box comes first, since Split may hand all elements on to the parts.
  FitBox(entry->second);
  Split(entry->second);
  return result;
}

HRESULT MeasuredTree::CreateContent(const QORBVHNodeConst& leaf, Content& content) const {
  const std::span<const QORBVHItem> items = _tree.GetItems(leaf);
  content.elements.reserve(items.size());
  if (_cloud) {
    content.kind = Kind::IsPoint;
    for (std::size_t i = 0; i < items.size(); ++i)
      Add(items[i].number, _cloud->GetPoints(leaf).subspan(i, 1), content);
    return S_OK;
  }
  content.attribute = QORPolyBVHAttribute::Get(leaf);
  // The triangles of a face that already stands at the top as a plane are not read again. The leaf
  // then counts as empty, not as failed.
  if (const QORIPolyMesh* const mesh = GetMesh(leaf))
    return _planes.contains(content.attribute->GetOwnerCell()) ? S_OK : ReadTriangles(items, *mesh, content);
  // Comes before the check for an attribute, so that a leaf without triangles is passed over in
  // silence.
  if (_options.onlyTriangles) return S_OK;
  if (!content.attribute) {
    if (_options.observer) _options.observer->LogError(QORPolyBVHMeasureBetweenObserver::LeafOfNoBody);
    return E_FAIL;
  }

  if (const QORIPolyCurve* const curve = content.attribute->GetPolyCurve()) {
    ReadBars(*curve, content);
    // Of three bars only the middle one stays, because AddLines has made half-lines of the others.
    // A single bar is gone after the first removal, hence the second check for emptiness.
    if (_options.isEndless && !curve->IsClosed()) {  // the bars at the ends have become lines
      if (!content.elements.empty()) content.elements.pop_back();
      if (!content.elements.empty()) content.elements.erase(content.elements.begin());
    }
    return S_OK;
  }
  QORPolyCell* const cell = content.attribute->GetOwnerCell();
  const QORPolyVertex* const vertex = cell ? cell->CastToVertex() : nullptr;
  if (QORMathPoint point; vertex && SUCCEEDED(Poly::GetPosition(vertex, point))) {
    content.kind = Kind::IsPoint;
    Add(1, {&point, 1}, content);
    return S_OK;
  }
  if (_options.observer) _options.observer->LogWarning(QORPolyBVHMeasureBetweenObserver::LeafWithoutGeometry);
  return E_FAIL;
}

HRESULT MeasuredTree::ReadTriangles(std::span<const QORBVHItem> items, const QORIPolyMesh& mesh,
                                    Content& content) const {
  QORMathPoint corners[3];
  for (const QORBVHItem& item : items) {
    const HRESULT result = mesh.GetTrianglePoints(item.number, corners[0], corners[1], corners[2]);
    if (FAILED(result)) return result;
    Add(item.number, corners, content);
    // The corners are taken from the element just added, which has them in the common frame, so
    // the normal belongs to that frame too.
    const QORMathPoint(&p)[3] = content.elements.back().corners;
    AddNormal((p[1] - p[0]) ^ (p[2] - p[0]), content.normal);
  }
  return S_OK;
}

void MeasuredTree::ReadBars(const QORIPolyCurve& curve, Content& content) const {
  content.kind = Kind::IsSegment;
  ForEachBar(curve, [&](int start, const QORMathPoint& from, const QORMathPoint& to) {
    const QORMathPoint ends[] = {from, to};
    Add(start, ends, content);
  });
}

// Needs one to three corners. Those that are not given repeat the last one: a bar from A to B is
// stored as A, B, B, and a point three times.
void MeasuredTree::Add(int number, std::span<const QORMathPoint> corners, Content& content) const {
  Element& element = content.elements.emplace_back();
  element.number = number;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    element.corners[i] = _isBodyMoved ? _bodyToCommon * corners[i] : corners[i];
    element.box.AddInside(element.corners[i]);
  }
  for (std::size_t i = corners.size(); i < 3; ++i) element.corners[i] = element.corners[i - 1];
}

// Goes down only until a node names a cell, so that a face or edge spread over many nodes gives
// one plane or one set of lines.
void MeasuredTree::FindEndless() {
  std::vector<const QORBVHNodeConst*> nodes;
  if (_tree.GetRoot()) nodes.push_back(_tree.GetRoot());
  while (!nodes.empty()) {
    const QORBVHNodeConst& node = *nodes.back();
    nodes.pop_back();
    const QORPolyBVHAttribute* const attribute = QORPolyBVHAttribute::Get(node);
    if (!attribute || !attribute->GetCell()) {
      for (const QORBVHNodeConst& child : node.GetChildren()) nodes.push_back(&child);
    } else if (const QORIPolyMesh* const mesh = GetMesh(node)) {
      AddPlane(*attribute, *mesh);
    } else if (const QORIPolyCurve* const curve = attribute->GetPolyCurve(); curve && !curve->IsClosed()) {
      AddLines(*attribute, *curve);
    }
  }
}

void MeasuredTree::AddPlane(const QORPolyBVHAttribute& face, const QORIPolyMesh& mesh) {
  const auto plane = ComputePlane(mesh, _bodyToCommon, _options.flatness);
  // A face that is not flat enough is not entered in _planes, so its triangles are read as usual.
  if (!plane) return;
  Content& content = _endless.emplace_back();
  content.attribute = &face;
  content.kind = Kind::IsPlane;
  // The element stays blank, since the plane is described by the normal and offset of the content.
  content.elements.emplace_back();
  content.normal = plane->GetNormal();
  // Points p of the plane have normal * p = offset; with the normal (0, 0, 1) through (4, 2, 3)
  // that is 3.
  content.offset = content.normal * plane->GetOrigin().ToVector();
  _planes.insert(face.GetCell());
}

// An edge of one bar goes on at both ends as a line. With more bars, the first goes on backwards
// beyond its start and the last forwards beyond its end; CreateContent leaves out the same bars.
void MeasuredTree::AddLines(const QORPolyBVHAttribute& edge, const QORIPolyCurve& curve) {
  const auto add = [&](Kind kind, const Element& bar, bool isBackwards) {
    Content& content = _endless.emplace_back();
    content.attribute = &edge;
    content.kind = kind;
    content.elements.push_back(bar);
    content.isBackwards = isBackwards;
  };
  Content bars;
  ReadBars(curve, bars);
  if (bars.elements.size() == 1) {
    add(Kind::IsLine, bars.elements.front(), false);
  } else if (!bars.elements.empty()) {
    add(Kind::IsHalfLine, bars.elements.front(), true);
    add(Kind::IsHalfLine, bars.elements.back(), false);
  }
}
