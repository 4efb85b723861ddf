#include "MeasuredTree.h"

#include <cmath>

#include "FindPlane.h"
#include "QORIPolyMesh.h"
#include "QORPolyCellQueries.h"
#include "TreeSlabs.h"

namespace {

/// More than the error of the few operations on a coordinate, relative to it.
constexpr double Rounding = 1e-15;
/// Groups of more elements are split.
constexpr std::size_t LargestGroup = 16;

QORMathVector Absolute(const QORMathVector& v) { return {std::abs(v.x), std::abs(v.y), std::abs(v.z)}; }

const QORPolyBVHAttribute* GetAttribute(const QORBVHNodeConst& node) {
  return node.GetAttribute() ? node.GetAttribute()->CastAsPolyAttribute() : nullptr;
}

/// Halves the elements in their order, in which neighbours lie close together.
void Split(MeasuredTree::Group& group) {
  if (group.elements.size() <= LargestGroup) return;
  const auto middle = group.elements.begin() + group.elements.size() / 2;
  for (const auto& [begin, end] :
       {std::pair(group.elements.begin(), middle), std::pair(middle, group.elements.end())}) {
    MeasuredTree::Group& part = group.parts.emplace_back();
    part.attribute = group.attribute;
    part.kind = group.kind;
    part.elements.assign(begin, end);
    for (const auto& element : part.elements) part.box.AddInside(element.box);
    Split(part);
  }
  group.elements.clear();
}

}  // namespace

MeasuredTree::Util::Element MeasuredTree::Group::Get(const Element& element) const {
  const QORMathPoint(&corners)[3] = element.corners;
  switch (kind) {
    case Util::Element::IsPoint:
      return corners[0];
    case Util::Element::IsSegment:
      return Util::Segment(corners[0], corners[1]);
    case Util::Element::IsHalfLine:
      return Util::HalfLine(corners[0], corners[1]);
    case Util::Element::IsLine:
      return Util::Line(corners[0], corners[1]);
    case Util::Element::IsPlane:
      return Util::Plane(normal, offset);
    default:
      return Util::Triangle(corners);
  }
}

MeasuredTree::MeasuredTree(const QORBVHTree& tree, const QORMathTransformation& toCommonFrame, bool isEndless,
                           double flatness)
    : _tree(tree), _treeToCommon(toCommonFrame), _bodyToCommon(toCommonFrame), _isEndless(isEndless) {
  // Boxes contain the position that the tree was built with, bodies do not.
  const QORPolyBVHAttribute* const root = _tree.GetRoot() ? GetAttribute(*_tree.GetRoot()) : nullptr;
  if (root && root->GetPosition()) _bodyToCommon = _treeToCommon * *root->GetPosition();
  _isTreeMoved = _treeToCommon != QORMathTransformation();
  _isBodyMoved = _bodyToCommon != QORMathTransformation();
  const QORMath3x3Matrix& matrix = _treeToCommon.GetMatrix();
  _absolute = {Absolute(matrix.GetColumn(1)), Absolute(matrix.GetColumn(2)), Absolute(matrix.GetColumn(3))};
  if (isEndless) FindEndless(flatness);
}

std::vector<MeasuredTree::Place> MeasuredTree::GetTop() const {
  std::vector<Place> top;
  if (_tree.GetRoot()) top.push_back({_tree.GetRoot()});
  for (const Group& group : _endless) top.push_back({nullptr, &group});
  return top;
}

QORMathBox MeasuredTree::GetBox(const Place& place) const {
  if (place.group) return place.group->box;
  const QORMathBox box(place.node->GetBox());
  if (!_isTreeMoved) return box;
  const QORMathVector half = box.GetDiagonal() * 0.5;
  const QORMathPoint center = box.GetBoxCenter();
  const QORMathVector rounding = (Absolute(center.ToVector()) + half) * Rounding;
  const QORMathVector reach = _absolute * (half + rounding) + Absolute(_treeToCommon.GetVector()) * Rounding;
  const QORMathPoint moved = _treeToCommon * center;
  return {moved - reach, moved + reach};
}

QORMathVector MeasuredTree::GetNormal(const Place& place) const {
  if (place.group) return place.group->normal.Normalized();
  return _treeToCommon * GetSlabs(_tree)[_tree.GetIndex(*place.node)].normal;
}

double MeasuredTree::GetReach(const Place& place, const QORMathVector& v) const {
  if (place.group) {
    if (!place.group->parts.empty()) return ::GetReach(QORPolyBoxf(place.group->box), {}, v);
    double reach = -std::numeric_limits<double>::infinity();
    for (const Element& element : place.group->elements) reach = std::max(reach, GetReach(element, v));
    return reach;
  }
  const QORMath3x3Matrix& matrix = _treeToCommon.GetMatrix();
  const QORMathVector inTree(matrix.GetColumn(1) * v, matrix.GetColumn(2) * v, matrix.GetColumn(3) * v);
  return ::GetReach(place.node->GetBox(), GetSlabs(_tree)[_tree.GetIndex(*place.node)], inTree) +
         v * _treeToCommon.GetVector();
}

HRESULT MeasuredTree::GetBelow(const Place& place, std::vector<Place>& below) {
  if (place.group) {
    for (const Group& part : place.group->parts) below.push_back({nullptr, &part});
  } else if (!place.node->IsLeaf()) {
    for (const QORBVHNodeConst& child : place.node->GetChildren()) below.push_back({&child});
  } else {
    const auto [found, isNew] = _groups.try_emplace(place.node);
    Group& group = found->second;
    if (isNew) {
      if (const HRESULT result = Read(*place.node, group); FAILED(result)) return result;
      Split(group);
    }
    if (!group.box.IsEmpty()) below.push_back({nullptr, &group});
  }
  return S_OK;
}

HRESULT MeasuredTree::Read(const QORBVHNodeConst& leaf, Group& group) const {
  const std::span<const QORBVHItem> items = _tree.GetItems(leaf);
  if (_cloud) {
    group.kind = Util::Element::IsPoint;
    for (std::size_t i = 0; i < items.size(); ++i)
      Add(items[i].number, _cloud->GetPoints(leaf).subspan(i, 1), group);
    return S_OK;
  }
  group.attribute = GetAttribute(leaf);
  QORPolyCell* const cell = group.attribute ? group.attribute->GetOwnerCell() : nullptr;
  if (!cell) return E_FAIL;
  if (_planes.contains(cell)) return S_OK;
  if (const QORPolyVertex* const vertex = cell->CastToVertex()) {
    QORMathPoint point;
    const HRESULT result = Poly::GetPosition(vertex, point);
    group.kind = Util::Element::IsPoint;
    if (SUCCEEDED(result)) Add(1, {&point, 1}, group);
    return result;
  }
  if (const QORIPolyMesh* const mesh = QORIPolyMesh::Cast(group.attribute->GetSurface(true)))
    return ReadTriangles(items, *mesh, group);
  const QORIPolyCurve* const curve = group.attribute->GetPolyCurve();
  if (!curve) return E_FAIL;
  ReadBars(*curve, group);
  if (_isEndless && !curve->IsClosed()) {
    // The bars at the ends have become lines without end.
    if (!group.elements.empty()) group.elements.pop_back();
    if (!group.elements.empty()) group.elements.erase(group.elements.begin());
    group.box.SetEmpty();
    for (const Element& element : group.elements) group.box.AddInside(element.box);
  }
  return S_OK;
}

HRESULT MeasuredTree::ReadTriangles(std::span<const QORBVHItem> items, const QORIPolyMesh& mesh,
                                    Group& group) const {
  QORMathPoint corners[3];
  for (const QORBVHItem& item : items) {
    const HRESULT result = mesh.GetTrianglePoints(item.number, corners[0], corners[1], corners[2]);
    if (FAILED(result)) return result;
    Add(item.number, corners, group);
    const QORMathPoint(&p)[3] = group.elements.back().corners;
    AddNormal((p[1] - p[0]) ^ (p[2] - p[0]), group.normal);
  }
  return S_OK;
}

void MeasuredTree::ReadBars(const QORIPolyCurve& curve, Group& group) const {
  group.kind = Util::Element::IsSegment;
  QORMathPoint bar[2];
  int start = curve.GetFirstVertex();
  curve.GetVertexPosition(start, bar[0]);
  const auto addTo = [&](int end) {
    curve.GetVertexPosition(end, bar[1]);
    Add(start, bar, group);
    start = end, bar[0] = bar[1];
  };
  for (int end = curve.GetNextVertex(start); end; end = curve.GetNextVertex(end)) addTo(end);
  if (curve.IsClosed()) addTo(curve.GetFirstVertex());
}

void MeasuredTree::Add(int number, std::span<const QORMathPoint> corners, Group& group) const {
  Element& element = group.elements.emplace_back();
  element.number = number;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    element.corners[i] = _isBodyMoved ? _bodyToCommon * corners[i] : corners[i];
    element.box.AddInside(element.corners[i]);
  }
  for (std::size_t i = corners.size(); i < 3; ++i) element.corners[i] = element.corners[i - 1];
  group.box.AddInside(element.box);
}

void MeasuredTree::FindEndless(double flatness) {
  const auto add = [this](const QORPolyBVHAttribute& attribute, Util::Element::Kind kind) -> Group& {
    Group& group = _endless.emplace_back();
    group.attribute = &attribute;
    group.kind = kind;
    group.elements.emplace_back().number = 0;
    return group;
  };
  const auto addLine = [&](const QORPolyBVHAttribute& attribute, Util::Element::Kind kind, int number,
                           const QORMathPoint& start, const QORMathPoint& through) {
    Element& line = add(attribute, kind).elements[0];
    line.corners[0] = start, line.corners[1] = through;
    line.number = number;
  };

  std::vector<const QORBVHNodeConst*> nodes;
  if (_tree.GetRoot()) nodes.push_back(_tree.GetRoot());
  while (!nodes.empty()) {
    const QORBVHNodeConst& node = *nodes.back();
    nodes.pop_back();
    const QORPolyBVHAttribute* const attribute = GetAttribute(node);
    if (!attribute || !attribute->GetCell()) {
      for (const QORBVHNodeConst& child : node.GetChildren()) nodes.push_back(&child);
    } else if (const QORIPolyMesh* const mesh = QORIPolyMesh::Cast(attribute->GetSurface())) {
      const auto plane = FindPlane(*mesh, _bodyToCommon, flatness);
      if (!plane) continue;
      Group& group = add(*attribute, Util::Element::IsPlane);
      group.normal = plane->GetNormal();
      group.offset = group.normal * plane->GetOrigin().ToVector();
      _planes.insert(attribute->GetCell());
    } else if (const QORIPolyCurve* const curve = attribute->GetPolyCurve(); curve && !curve->IsClosed()) {
      Group bars;
      ReadBars(*curve, bars);
      if (bars.elements.empty()) continue;
      const Element &first = bars.elements.front(), &last = bars.elements.back();
      if (bars.elements.size() == 1) {
        addLine(*attribute, Util::Element::IsLine, first.number, first.corners[0], first.corners[1]);
      } else {
        addLine(*attribute, Util::Element::IsHalfLine, first.number, first.corners[1], first.corners[0]);
        addLine(*attribute, Util::Element::IsHalfLine, last.number, last.corners[0], last.corners[1]);
      }
    }
  }
}
