#include "PolyOverlayFaceTrees.h"

#include <cfloat>
#include <climits>

#include "PolyIndexLoops.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace PolyOverlay {

namespace {

/// The searches allow leaves of this size, and are fastest with smaller ones.
constexpr unsigned DefaultLeafSize = 100, BestLeafSize = 16;

/// The items of the cells that a tree is to hold, a group for each.
class QORPolyOverlayBVHNodeBuilder {
 public:
  QORPolyOverlayBVHNodeBuilder(int dimension, CellFilter accept, Poly::ThreadMode mode)
      : _dimension(dimension), _accept(accept), _mode(mode) {}

  void Build(const QORPolyOverlayOperand* operand) {
    if (_dimension == 2)
      for (QORPolyOverlayFace* face : operand->faces) AddGroup(face);
    if (_dimension == 1)
      for (QORPolyOverlayEdge* edge : operand->edges) AddGroup(edge);
  }

  HRESULT MakeTree(unsigned leafSize, double inflation, zul::SharedPtr<QORBVHTree>& tree) {
    const int size = leafSize == 0 ? INT_MAX : static_cast<int>(std::min(leafSize, BestLeafSize));
    tree = zul::SharedPtr<QORBVHTree>::Attach(
        QORBVHTree::New(nullptr, std::move(_items), std::move(_groups), size, inflation, _mode));
    return tree ? S_OK : E_FAIL;
  }

 private:
  template <class Cell>
  void AddGroup(Cell* cell) {
    if (!_accept(cell)) return;
    const int first = static_cast<int>(_items.size());
    AddItems(*cell);
    _groups.push_back(
        {std::make_unique<CellBVHAttribute>(cell), first, static_cast<int>(_items.size()) - first});
  }

  void AddItems(const QORPolyOverlayFace& face) {
    const QORPolyMeshImpl& mesh = *face.mesh;
    std::vector<QORBVHItem> items = Poly::Gather<QORBVHItem>(
        mesh.GetMaxTriangleIndex(), _mode, [&](int i, std::vector<QORBVHItem>& found) {
          QORMathPoint a, b, c;
          if (SUCCEEDED(mesh.GetTrianglePoints(i + 1, a, b, c)))
            found.push_back({QORPolyBoxf(QORMathBox(a, b, c)), i + 1});
        });
    if (_items.empty())
      _items = std::move(items);
    else
      _items.insert(_items.end(), items.begin(), items.end());
  }

  void AddItems(const QORPolyOverlayEdge& edge) {
    if (!edge.curve) return;
    QORMathBox box;
    for (const int vertex : QORPolyCurveVertexIterator(*edge.curve))
      if (QORMathPoint position; SUCCEEDED(edge.GetVertexPosition(vertex, position))) box.AddInside(position);
    if (!box.IsEmpty()) _items.push_back({QORPolyBoxf(box), 1});
  }

  int _dimension;
  CellFilter _accept;
  Poly::ThreadMode _mode;
  std::vector<QORBVHItem> _items;
  std::vector<QORBVHGroup> _groups;
};

}  // namespace

QORPolyOverlayFace* CellBVHAttribute::GetOverlayFace(const QORBVHNodeConst& node) {
  const CellBVHAttribute* attribute = Get(node);
  return attribute ? attribute->_cell->AsFace() : nullptr;
}

zul::SharedPtr<QORPolyCellId> CellBVHAttribute::GetCellId() const {
  std::call_once(_isCellIdMade, [this] {
    if (_cell->AsFace()) _cellId = zul::SharedPtr<QORPolyCellId>::Attach(QORPolyCellId::New(GetCell()));
  });
  return _cellId;
}

QORPolyCell* CellBVHAttribute::GetCell() const { return _cell->origin ? _cell->origin : _cell->cell; }

QORIPolySurface* CellBVHAttribute::GetSurface(bool) const {
  return _cell->AsFace() ? _cell->AsFace()->mesh.get() : nullptr;
}

HRESULT OverlayBVHTreeBuilder::Build(const QORPolyBodyOverlay& overlay, int dimension, CellFilter accept,
                                     zul::SharedPtr<QORBVHTree>& tree) const {
  QORPolyOverlayBVHNodeBuilder nodes(dimension, accept, overlay.GetThreadMode());
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) nodes.Build(operand);
  return nodes.MakeTree(_leafSize, _inflation, tree);
}

HRESULT OverlayBVHTreeBuilder::Build(const QORPolyOverlayOperand* operand, int dimension, CellFilter accept,
                                     zul::SharedPtr<QORBVHTree>& tree) const {
  tree = nullptr;
  if (!operand) return E_FAIL;
  QORPolyOverlayBVHNodeBuilder nodes(dimension, accept, operand->overlay->GetThreadMode());
  nodes.Build(operand);
  return nodes.MakeTree(_leafSize, _inflation, tree);
}

zul::SharedPtr<QORBVHTree> BuildOperandBVHTree(const QORPolyBodyOverlay& overlay, int dimension,
                                               int operand) {
  return BuildOperandBVHTree(overlay, dimension, DefaultLeafSize, 0.0, AnyCell, operand);
}

zul::SharedPtr<QORBVHTree> BuildOperandBVHTree(const QORPolyBodyOverlay& overlay, int dimension,
                                               unsigned leafSize, double tolerance, CellFilter accept,
                                               int operand) {
  const OverlayBVHTreeBuilder builder(leafSize, tolerance);
  zul::SharedPtr<QORBVHTree> tree;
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
  for (std::size_t i = 0; i < operand->faces.size() && SUCCEEDED(code); ++i)
    if (accept(operand->faces[i])) code = visit(operand->faces[i]);
  return code;
}

bool VerticalRay::MayMeet(const QORPolyBoxf& box) const {
  if (direction == 0 || box.IsEmpty()) return false;
  const auto reach = [this](double bound, int axis) {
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
