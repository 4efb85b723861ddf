/*
 * Builds bounding volume trees over the faces or edges of one operand or of a whole overlay, and
 * tests boxes against a vertical ray. A node builder gathers one group for each accepted cell,
 * with the boxes of its triangles or of its curve as items, and then moves both lists into the
 * tree. Each group carries an attribute that leads from a tree node back to the overlay cell and,
 * for spheres and oriented boxes, holds a volume around it.
 */
#include "PolyOverlayFaceTrees.h"

#include <array>
#include <cfloat>
#include <climits>

#include "PolyIndexLoops.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBoundingSphere.h"
#include "QORPolyOBB.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

/// The searches allow leaves of this size, and are fastest with smaller ones.
constexpr unsigned DefaultLeafSize = 100, BestLeafSize = 16;

/// Returns a volume around the points, wider by the inflation and by the rounding of its own computation;
/// null without points.
CellBVHAttribute::Volume MakeVolume(CellVolumeKind kind, const std::vector<QORMathPoint>& points,
                                    double inflation) {
  if (points.empty()) return nullptr;
  QORMathBox around;
  for (const QORMathPoint& point : points) around.AddInside(point);
  const QORMathPoint middle = around.GetBoxCenter();
  constexpr double Rounding = 1e-14;
  // Rounding grows with the distance from the origin and with the size. A centre 1000 away and a
  // diagonal of 10 add about 1e-11.
  inflation += Rounding * ((middle - QORMathPoint()).Norm() + around.GetDiagonal().Norm());
  if (kind == CellVolumeKind::Sphere) {
    double radius = 0;
    for (const QORMathPoint& point : points) radius = std::max(radius, middle.DistanceTo(point));
    return std::make_shared<QORPolyBoundingSphere>(middle, radius + inflation);
  }
  const QORMathOBB tight(points);
  // The bits of a corner's index tell on which side it lies along each axis. Corner 5, binary 101,
  // moves outwards along directions 0 and 2 and backwards along direction 1, so every face of the
  // box shifts by the inflation.
  std::array<QORMathPoint, 8> corners = tight.GetCorners();
  for (unsigned corner = 0; corner < corners.size(); ++corner)
    for (int axis = 0; axis < 3; ++axis)
      corners[corner] += tight.GetDirection(axis) * (corner >> axis & 1 ? inflation : -inflation);
  return std::make_shared<QORPolyOBB>(QORMathOBB(corners, tight.GetDirection(0), tight.GetDirection(1)));
}

std::vector<QORMathPoint> GetPoints(const QORPolyOverlayFace& face) {
  std::vector<QORMathPoint> points;
  for (const int vertex : QORIPolySurfaceVertexIterator(*face.mesh))
    face.mesh->GetVertexPosition(vertex, points.emplace_back());
  return points;
}

/// Returns the vertices of the edge in the frame of the overlay.
std::vector<QORMathPoint> GetPoints(const QORPolyOverlayEdge& edge) {
  std::vector<QORMathPoint> points;
  if (!edge.curve) return points;
  for (const int vertex : QORPolyCurveVertexIterator(*edge.curve))
    if (QORMathPoint position; SUCCEEDED(edge.GetVertexPosition(vertex, position)))
      points.push_back(position);
  return points;
}

/// The items of the cells that a tree is to hold, a group for each.
class QORPolyOverlayBVHNodeBuilder {
 public:
  QORPolyOverlayBVHNodeBuilder(CellVolumeKind kind, int dimension, CellFilter accept, double inflation,
                               Poly::ThreadMode mode)
      : _kind(kind), _dimension(dimension), _accept(accept), _inflation(inflation), _mode(mode) {}

  // The triangles are counted first so that the item list is reserved in one go. Only dimensions 1
  // and 2 yield groups; others leave the tree without items.
  void Build(std::span<const QORPolyOverlayOperand* const> operands) {
    std::size_t nbTriangles = 0;
    for (const QORPolyOverlayOperand* operand : operands)
      for (const QORPolyOverlayFace* face : operand->faces)
        if (_dimension == 2 && _accept(face)) nbTriangles += face->mesh->GetMaxTriangleIndex();
    Poly::ReserveLarge(_items, nbTriangles, _mode);
    for (const QORPolyOverlayOperand* operand : operands) {
      if (_dimension == 2)
        for (QORPolyOverlayFace* face : operand->faces) AddGroup(face);
      if (_dimension == 1)
        for (QORPolyOverlayEdge* edge : operand->edges) AddGroup(edge);
    }
  }

  HRESULT MakeTree(unsigned leafSize, zul::SharedPtr<QORBVHTree>& tree) {
    // A leaf size of 0 sets no limit, and larger sizes are capped: 100 becomes 16, while 8 stays
    // 8.
    const int size = leafSize == 0 ? INT_MAX : static_cast<int>(std::min(leafSize, BestLeafSize));
    // Items and groups are moved out, so a second call would need another Build first.
    tree = zul::SharedPtr<QORBVHTree>::Attach(
        QORBVHTree::New(nullptr, std::move(_items), std::move(_groups), size, _inflation, _mode));
    return tree ? S_OK : E_FAIL;
  }

 private:
  template <class Cell>
  void AddGroup(Cell* cell) {
    if (!_accept(cell)) return;
    // A group is a contiguous range of items, given by its first index and its count. AddItems may
    // therefore only append.
    const int first = static_cast<int>(_items.size());
    AddItems(*cell);
    auto volume = _kind == CellVolumeKind::Box ? nullptr : MakeVolume(_kind, GetPoints(*cell), _inflation);
    _groups.push_back({std::make_unique<CellBVHAttribute>(cell, std::move(volume)), first,
                       static_cast<int>(_items.size()) - first});
  }

  void AddItems(const QORPolyOverlayFace& face) {
    const QORPolyMeshImpl& mesh = *face.mesh;
    const std::size_t first = _items.size();
    // One slot for each triangle index lets the loop run in parallel, since every step writes only
    // its own slot.
    _items.resize(first + mesh.GetMaxTriangleIndex());
    Poly::ForEachIndex(mesh.GetMaxTriangleIndex(), _mode, [&](int i) {
      QORMathPoint a, b, c;
      if (SUCCEEDED(mesh.GetTrianglePoints(i + 1, a, b, c)))
        _items[first + i] = {QORPolyBoxf(QORMathBox(a, b, c)), i + 1};
    });
    // Triangle numbers start at 1, so a slot that still has 0 was never filled. With a highest
    // index of 5 and triangle 3 missing, the items 1, 2, 4 and 5 remain in this order.
    if (mesh.GetNbTriangles() != mesh.GetMaxTriangleIndex())
      _items.erase(std::remove_if(_items.begin() + first, _items.end(),
                                  [](const QORBVHItem& item) { return item.number == 0; }),
                   _items.end());
  }

  // The whole curve makes a single item with number 1. An edge without a curve has no item, but
  // AddGroup still gives it an empty group.
  void AddItems(const QORPolyOverlayEdge& edge) {
    QORMathBox box;
    for (const QORMathPoint& point : GetPoints(edge)) box.AddInside(point);
    if (!box.IsEmpty()) _items.push_back({QORPolyBoxf(box), 1});
  }

  CellVolumeKind _kind;
  int _dimension;
  CellFilter _accept;
  double _inflation;
  Poly::ThreadMode _mode;
  std::vector<QORBVHItem> _items;
  std::vector<QORBVHGroup> _groups;
};

}  // namespace

QORPolyOverlayFace* CellBVHAttribute::GetOverlayFace(const QORBVHNodeConst& node) {
  const CellBVHAttribute* attribute = Get(node);
  return attribute ? attribute->_cell->AsFace() : nullptr;
}

// The origin is preferred where the overlay cell has one. GetOwnerCell returns the cell itself in
// every case.
QORPolyCell* CellBVHAttribute::GetCell() const { return _cell->origin ? _cell->origin : _cell->cell; }

QORPolyCell* CellBVHAttribute::GetOwnerCell() const { return _cell->cell; }

QORIPolySurface* CellBVHAttribute::GetSurface(bool) const {
  return _cell->AsFace() ? _cell->AsFace()->mesh.get() : nullptr;
}

HRESULT OverlayBVHTreeBuilder::Build(const QORPolyBodyOverlay& overlay, int dimension, CellFilter accept,
                                     zul::SharedPtr<QORBVHTree>& tree) const {
  QORPolyOverlayBVHNodeBuilder nodes(_kind, dimension, accept, _inflation, overlay.GetThreadMode());
  nodes.Build(overlay.GetOperands());
  return nodes.MakeTree(_leafSize, tree);
}

HRESULT OverlayBVHTreeBuilder::Build(const QORPolyOverlayOperand* operand, int dimension, CellFilter accept,
                                     zul::SharedPtr<QORBVHTree>& tree) const {
  // Cleared first, so that a missing operand does not leave the caller with an old tree.
  tree = nullptr;
  if (!operand) return E_FAIL;
  QORPolyOverlayBVHNodeBuilder nodes(_kind, dimension, accept, _inflation, operand->overlay->GetThreadMode());
  nodes.Build({&operand, 1});
  return nodes.MakeTree(_leafSize, tree);
}

zul::SharedPtr<QORBVHTree> BuildOperandBVHTree(const QORPolyBodyOverlay& overlay, int dimension,
                                               int operand) {
  return BuildOperandBVHTree(overlay, dimension, CellVolumeKind::Box, DefaultLeafSize, 0.0, AnyCell, operand);
}

zul::SharedPtr<QORBVHTree> BuildOperandBVHTree(const QORPolyBodyOverlay& overlay, int dimension,
                                               CellVolumeKind kind, unsigned leafSize, double tolerance,
                                               CellFilter accept, int operand) {
  const OverlayBVHTreeBuilder builder(kind, leafSize, tolerance);
  zul::SharedPtr<QORBVHTree> tree;
  // A negative index stands for all operands together. The HRESULT is not passed on; a failure
  // shows as a null tree.
  if (operand < 0)
    builder.Build(overlay, dimension, accept, tree);
  else
    builder.Build(overlay.GetOperand(operand), dimension, accept, tree);
  return tree;
}

HRESULT IterateOnOperandFaces(const QORPolyOverlayOperand* operand,
                              Poly::FunctionRef<bool(QORPolyOverlayFace*)> accept,
                              Poly::FunctionRef<HRESULT(QORPolyOverlayFace*)> visit) {
  HRESULT code = S_OK;
  // The first failing visit ends the loop. The size is read again at each step, so faces appended
  // by a visit are visited too.
  for (std::size_t i = 0; i < operand->faces.size() && SUCCEEDED(code); ++i)
    if (accept(operand->faces[i])) code = visit(operand->faces[i]);
  return code;
}

// The ray runs along axis 2, upwards or downwards by the sign of direction. From height 5 a
// downward ray can meet a box between 0 and 3, an upward one cannot. The other two axes need the
// origin within the box, widened by the reach.
bool VerticalRay::MayMeet(const QORPolyBoxf& box) const {
  if (direction == 0 || box.IsEmpty()) return false;
  const auto reach = [this](double bound, int axis) {
    // The slack covers rounding in proportion to the coordinates: a bound and an origin of 1000
    // give about 1.8e-12. DBL_MIN keeps it above zero when both are 0.
    const double slack = std::max(DBL_MIN, (std::fabs(bound) + std::fabs(origin[axis])) * 4 * DBL_EPSILON);
    return tolerance + (hasSlack ? slack : 0.0);
  };
  const auto isAboveLow = [&](int axis) {
    return origin[axis] >= box.low[axis] - reach(box.low[axis], axis);
  };
  const auto isBelowHigh = [&](int axis) {
    return origin[axis] <= box.high[axis] + reach(box.high[axis], axis);
  };
  return (direction < 0 ? isAboveLow(2) : isBelowHigh(2)) && isAboveLow(0) && isBelowHigh(0) &&
         isAboveLow(1) && isBelowHigh(1);
}

}  // namespace PolyOverlay
