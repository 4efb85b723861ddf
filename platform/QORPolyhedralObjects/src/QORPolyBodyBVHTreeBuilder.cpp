/*
 * Boxes the faces, edges or vertices of a body and hands them to a QORBVHTree. Run creates the
 * root attribute, lets one of the Add functions fill a Content with items and groups, and moves
 * its parts into the tree. A group covers a consecutive stretch of items and carries a
 * CellAttribute, which leads from a node back to its cell; a LeafAttribute narrows that to a few
 * items. Attributes refer to their parents without owning them, so the parents must outlive them.
 */
#include "QORPolyBodyBVHTreeBuilder.h"

#include <algorithm>
#include <atomic>
#include <optional>

#include "PolyForEachRange.h"
#include "QORLazy.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyCellQueries.h"
#include "QORPolyMathSurfaceBVComputeVisitor.h"
#include "QORPolySubMesh.h"
#include "QORPolySurfaceQueries.h"

namespace {

constexpr int TrianglesInLeaf = 16;  // larger leaves make every query slower

class BodyAttribute final : public QORPolyBVHAttribute {
 public:
  BodyAttribute(QORPolyBody* body, const QORMathTransformation* position) : _body(body) {
    if (position && *position != QORMathTransformation()) _position = *position;
  }

  QORPolyBody* GetPolyBody() const override { return _body.get(); }
  const QORMathTransformation* GetPosition() const override { return _position ? &*_position : nullptr; }

 private:
  zul::SharedPtr<QORPolyBody> _body;
  std::optional<QORMathTransformation> _position;  ///< nothing for a body that stands where it was made
};

/// A leaf below a cell's node.
class LeafAttribute final : public QORPolyBVHAttribute {
 public:
  // Neither the parent nor the items are copied, so both must stay in place as long as the leaf
  // exists.
  LeafAttribute(const QORPolyBVHAttribute& parent, std::span<const QORBVHItem> items)
      : _parent(parent), _items(items) {}

  QORPolyBVHAttribute* GetParentPolyBodyAttribute() const override {
    return _parent.GetParentPolyBodyAttribute();
  }
  QORPolyCell* GetOwnerCell() const override { return _parent.GetCell(); }
  std::span<const QORBVHItem> GetItems() const override { return _items; }
  // Gives the cell's own surface if the whole is wanted or if it is no triangle mesh. Otherwise a
  // sub-mesh with just the triangles of this leaf is made on the first call and kept in
  // _triangles, which also keeps the returned raw pointer valid.
  QORIPolySurface* GetSurface(bool whole) const override {
    QORIPolySurface* surface = _parent.GetSurface();
    if (whole || !surface || !surface->CastToTriMesh()) return surface;
    return _triangles
        .Get([&] {
          const auto part =
              zul::SharedPtr<QORPolySubMesh>::Attach(QORPolySubMesh::New(surface->CastToTriMesh()));
          for (const QORBVHItem& item : _items) part->AddParentTriangle(item.number);
          return part;
        })
        .get();
  }

 private:
  const QORPolyBVHAttribute& _parent;
  std::span<const QORBVHItem> _items;
  QORLazy<zul::SharedPtr<QORPolySubMesh>> _triangles;
};

class CellAttribute final : public QORPolyBVHAttribute {
 public:
  CellAttribute(QORPolyBVHAttribute* body, QORPolyCell* cell) : _body(body), _cell(cell) {}

  QORPolyBVHAttribute* GetParentPolyBodyAttribute() const override { return _body; }
  QORPolyCell* GetCell() const override { return _cell; }
  // The item of an analytic face has the number 0, which must not be taken for a triangle. Its
  // leaf therefore gets no items, and GetSurface is the way to its geometry.
  std::unique_ptr<QORBVHAttribute> NewLeaf(std::span<const QORBVHItem> items) const override {
    const QORPolyFace* const face = GetFace();
    const bool isAnalytic = face && !face->GetMesh();  // its item is no triangle
    return std::make_unique<LeafAttribute>(*this, isAnalytic ? std::span<const QORBVHItem>() : items);
  }

 private:
  QORPolyBVHAttribute* _body;
  QORPolyCell* _cell;
};

/// What the tree is made of.
struct Content {
  // Cell attributes keep the address of this object. Moving the pointer into the tree does not
  // move the object, so they stay valid.
  std::unique_ptr<QORPolyBVHAttribute> root;
  std::vector<QORBVHItem> items;
  std::vector<QORBVHGroup> groups;
};

/// A corner that is not finite leaves the box empty, which no tree accepts.
QORPolyBoxf BoxAround(std::span<QORMathPoint> points, const QORMathTransformation* position) {
  QORMathBox box;
  for (QORMathPoint& point : points) {
    // Overwrites the caller's points with their moved positions.
    if (position) point = *position * point;
    if (!point.IsFinite()) return {};
    box.AddInside(point);
  }
  return QORPolyBoxf(box);
}

// Works in three steps: count the slots of each face, fill the items in parallel, then make one
// group for each face and close the gaps that unused slots left.
void AddTriangles(const QORPolyBody& body, const QORMathTransformation* position, Poly::ThreadMode mode,
                  Content& content) {
  // Each slot of each mesh has its place among the items; most meshes use all of their slots.
  std::vector<const QORIPolyMesh*> meshes;
  std::vector<std::size_t> firstItems{0};
  for (const QORPolyFace* face : body.GetFaces()) {
    meshes.push_back(face->GetMesh());
    // A face without a mesh takes no slots but keeps its entry, so that indices here, in meshes
    // and in the groups agree with the body's list of faces.
    firstItems.push_back(firstItems.back() + (meshes.back() ? meshes.back()->GetNbTriangleSlots() : 0));
  }
  std::vector<QORBVHItem>& items = content.items;
  items.resize(firstItems.back());
  std::atomic<bool> gaps = false;
  const auto fill = [&](std::size_t begin, std::size_t end, unsigned) {
    // Finds the face that holds the first slot of this range. With 3, 0 and 5 slots firstItems is
    // 0, 3, 3, 8; for item 3 the upper bound is entry 3, so the face is 2 and the empty face 1 is
    // passed over.
    std::size_t face = std::upper_bound(firstItems.begin(), firstItems.end(), begin) - firstItems.begin() - 1;
    for (std::size_t i = begin; i < end; ++i) {
      while (i >= firstItems[face + 1]) ++face;
      const int triangle = meshes[face]->GetTriangleInSlot(static_cast<int>(i - firstItems[face]) + 1);
      QORMathPoint corners[3];
      const bool there =
          SUCCEEDED(meshes[face]->GetTrianglePoints(triangle, corners[0], corners[1], corners[2]));
      // The number 0 marks a slot to be dropped below. A triangle with a corner that is not finite
      // keeps its number and gets an empty box.
      items[i] = {there ? BoxAround(corners, position) : QORPolyBoxf(), there ? triangle : 0};
      if (!there) gaps = true;
    }
  };
  // Each task writes only the items of its own range, so the shared vector needs no lock; only the
  // gaps flag is shared and therefore atomic.
  Poly::ForEachRange(items.size(), 4096, fill, mode);

  QORPolyBVHAttribute* const root = content.root.get();
  for (std::size_t face = 0; face < meshes.size(); ++face)
    content.groups.push_back({std::make_unique<CellAttribute>(root, body.GetFaces()[face]),
                              static_cast<int>(firstItems[face]),
                              static_cast<int>(firstItems[face + 1] - firstItems[face])});
  if (!gaps) return;
  // Moves the used items forward in place, which works because kept never passes i. If face 0 has
  // the numbers 5, 0, 7 and face 1 has 2, the groups become items 0 to 1 and item 2, and three
  // items remain.
  int kept = 0;
  for (QORBVHGroup& group : content.groups) {
    const int first = std::exchange(group.firstItem, kept);
    for (int i = first, end = first + std::exchange(group.nbItems, 0); i < end; ++i)
      if (items[i].number) items[kept++] = items[i], ++group.nbItems;
  }
  items.resize(kept);
}

/// Returns the box around a face on an analytic surface. It is empty if the surface has no end and the face
/// no border.
QORMathBox BoxAroundAnalyticFace(const QORIPolySurface& surface, const QORPolyMathSurface& analytic) {
  constexpr double Unbounded = QORPolyMathSurfaceBVComputeVisitor::Unbounded;
  QORMathBox box;
  // An infinite surface may yield a huge box instead of a failure, so the size is tested too
  // before the box is taken.
  if (SUCCEEDED(QORPolyMathSurfaceBVComputeVisitor(0.0).ComputeAABB(&analytic, box)) &&
      box.GetDiagonal().Norm() < Unbounded)
    return box;

  // The border lies on the vertices. Between them a cylinder or a cone may bulge, but never beyond the other
  // side of the axis.
  const bool bulges =
      analytic.kind == QORPolyMathSurface::Cylinder || analytic.kind == QORPolyMathSurface::Cone;
  const QORMathLine axis(analytic.origin, analytic.direction);
  const auto positions = surface.GetVertexPositionConstLayer();
  double bulge = 0.0;
  // The failed attempt above may have left something in the box.
  box.SetEmpty();
  for (int vertex = 1; positions && vertex <= surface.GetNbVertices(); ++vertex) {
    QORMathPoint point;
    if (FAILED(positions->Get(vertex, point))) continue;
    box.AddInside(point);
    // Twice the distance to the axis is the diameter at this vertex. On a cylinder of radius 3 the
    // box grows by 6 on each side; on a cone the vertex farthest from the axis decides.
    if (bulges) bulge = std::max(bulge, 2 * axis.DistanceTo(point));
  }
  // An empty box must stay empty, since that tells the caller to leave the face out.
  if (!box.IsEmpty()) box.Inflate(bulge);
  return box;
}

// Must run after AddTriangles, which sizes the items from the start and would drop these for their
// number 0. The faces handled here already have an empty group from there and get a second one
// with a single item.
void AddAnalyticFaces(const QORPolyBody& body, const QORMathTransformation* position, Content& content) {
  for (QORPolyFace* const face : body.GetFaces()) {
    const QORIPolySurface* const surface = face->GetMesh() ? nullptr : face->GetSurface();
    const auto analytic = surface ? QORPolyGetMathSurface(*surface) : nullptr;
    const QORMathBox box = analytic ? BoxAroundAnalyticFace(*surface, *analytic) : QORMathBox();
    if (box.IsEmpty()) continue;
    // A turned box is no longer aligned with the axes, so all eight corners are moved and boxed
    // again. Bit 0, 1 and 2 of i choose low or high in x, y and z: corner 5 is high, low, high.
    QORMathPoint corners[8];
    for (int i = 0; i < 8; ++i)
      for (int axis = 0; axis < 3; ++axis)
        corners[i][axis] = (i >> axis & 1 ? box.GetHigh() : box.GetLow())[axis];
    const int place = static_cast<int>(content.items.size());
    content.items.push_back({BoxAround(corners, position), 0});
    content.groups.push_back({std::make_unique<CellAttribute>(content.root.get(), face), place, 1});
    content.root->EnableFlag(QORPolyBVHAttribute::HasAnalyticFaces);
  }
}

// Makes one item for a whole edge, from the curve of its first use. Edges without a use or without
// a readable point get neither item nor group.
void AddWires(const QORPolyBody& body, const QORMathTransformation* position, Content& content) {
  std::vector<QORMathPoint> points;
  for (QORPolyEdge* edge : body.GetEdges()) {
    if (edge->GetUses().empty()) continue;
    const QORIPolyCurve& curve = *edge->GetUses()[0].curve;
    points.clear();
    for (const int vertex : QORPolyCurveVertexIterator(curve)) {
      points.emplace_back();
      if (FAILED(curve.GetVertexPosition(vertex, points.back()))) points.pop_back();
    }
    if (points.empty()) continue;
    const int place = static_cast<int>(content.items.size());
    content.items.push_back({BoxAround(points, position), 1});
    content.groups.push_back({std::make_unique<CellAttribute>(content.root.get(), edge), place, 1});
  }
}

void AddVertices(const QORPolyBody& body, const QORMathTransformation* position, Content& content) {
  for (QORPolyVertex* vertex : body.GetVertices()) {
    QORMathPoint point;
    if (FAILED(Poly::GetPosition(vertex, point))) continue;
    const int place = static_cast<int>(content.items.size());
    content.items.push_back({BoxAround({&point, 1}, position), 1});
    content.groups.push_back({std::make_unique<CellAttribute>(content.root.get(), vertex), place, 1});
  }
}

}  // namespace

QORIPolySurface* QORPolyBVHAttribute::GetSurface(bool) const {
  const QORPolyFace* face = GetFace();
  return face ? face->GetSurface() : nullptr;
}

// Goes through GetOwnerCell, which a leaf answers with the cell of its parent. The result is the
// curve of the first use, the same one AddWires puts its box around.
QORIPolyCurve* QORPolyBVHAttribute::GetPolyCurve() const {
  QORPolyCell* cell = GetOwnerCell();
  const QORPolyEdge* edge = cell ? cell->CastToEdge() : nullptr;
  return edge && !edge->GetUses().empty() ? edge->GetUses()[0].curve.get() : nullptr;
}

zul::SharedPtr<QORBVHTree> QORPolyBodyBVHTreeBuilder::Run(QORPolyBody* body,
                                                          const QORMathTransformation* position,
                                                          EntityType type, bool withAnalyticFaces) const {
  // Written as a negation so that a tolerance that is NaN is refused as well.
  if (!body || !(_tolerance >= 0)) return nullptr;
  Content content{std::make_unique<BodyAttribute>(body, position), {}, {}};
  if (type == Faces)
    AddTriangles(*body, position, _mode, content);
  else if (type == Edges)
    AddWires(*body, position, content);
  else
    AddVertices(*body, position, content);
  if (type == Faces && withAnalyticFaces) AddAnalyticFaces(*body, position, content);
  // The sag is measured in the body's own coordinates and has to grow with the transformation. A
  // tolerance of 0.1, a sag of 0.02 and a stretch of 3 give 0.16.
  const double inflate = _tolerance + QORPolyGetSag(*body) * (position ? position->GetLargestStretch() : 1.0);
  return zul::SharedPtr<QORBVHTree>::Attach(QORBVHTree::New(std::move(content.root), std::move(content.items),
                                                            std::move(content.groups), TrianglesInLeaf,
                                                            inflate, _mode));
}
