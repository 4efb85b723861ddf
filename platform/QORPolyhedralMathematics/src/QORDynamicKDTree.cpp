// A binary tree of boxes with up to 16 points in each leaf. What a search can reach only ever grows: a leaf
// that is full gets two children, and a subtree that has become lopsided is made anew beside the old one. One
// atomic pointer then shows the new cells to those who come by.
#include "QORDynamicKDTree.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cmath>
#include <limits>

#include "QORAssert.h"

namespace {

constexpr int Capacity = 16, MostAfterDivision = 12;
/// More than twice the logarithm of any number of points, see `Insert`.
constexpr int MaxDepth = 80;

}  // namespace

struct QORDynamicKDTreeNode {
  struct Range {
    std::atomic<double> low = std::numeric_limits<double>::infinity();
    std::atomic<double> high = -std::numeric_limits<double>::infinity();
  };

  double GetSquareDistance(const double* place) const;

  std::atomic<QORDynamicKDTreeNode*> children = nullptr;  ///< two in a row; null for a leaf
  std::atomic<int> nbPoints = 0;                          ///< of a leaf
  int dimension = 0;                                      ///< of the tree
  Range* box = nullptr;                                   ///< around all points below, a range for each axis
  double* places = nullptr;                               ///< of the points, one after the other
  QORDynamicKDTreePoint* points[Capacity];

  // These are for insertions only.
  int total = 0;  ///< points in this cell and below
  int axis = 0;   ///< of the division; points at the split itself may be on either side
  double split = 0;
};

struct QORDynamicKDTree::Pair {
  explicit Pair(int dimension) : boxes(2 * dimension), places(2 * Capacity * dimension) {
    for (int i = 0; i < 2; ++i) {
      cells[i].dimension = dimension;
      cells[i].box = &boxes[i * dimension];
      cells[i].places = &places[i * Capacity * dimension];
    }
  }
  Cell cells[2];
  std::vector<Cell::Range> boxes;
  std::vector<double> places;
};

QORDynamicKDTree::QORDynamicKDTree(int dimension) : _dimension(std::max(dimension, 1)), _root(MakePair()) {}

QORDynamicKDTree::~QORDynamicKDTree() = default;

QORDynamicKDTree::Cell* QORDynamicKDTree::MakePair() { return _pairs.emplace_back(_dimension).cells; }

void QORDynamicKDTree::Widen(Cell& cell, const double* place) const {
  for (int axis = 0; axis < _dimension; ++axis) {
    Cell::Range& range = cell.box[axis];
    if (place[axis] < range.low.load(std::memory_order_relaxed))
      range.low.store(place[axis], std::memory_order_relaxed);
    if (place[axis] > range.high.load(std::memory_order_relaxed))
      range.high.store(place[axis], std::memory_order_relaxed);
  }
}

void QORDynamicKDTree::Append(Cell& leaf, const Entry& entry) const {
  const int index = leaf.nbPoints.load(std::memory_order_relaxed);
  leaf.points[index] = entry.point;
  std::copy_n(entry.place, _dimension, leaf.places + index * _dimension);
  leaf.nbPoints.store(index + 1, std::memory_order_release);
}

HRESULT QORDynamicKDTree::Insert(QORDynamicKDTreePoint& point, const double* place) {
  if (std::any_of(place, place + _dimension, [](double x) { return std::isnan(x); })) return E_INVALIDARG;
  std::array<Cell*, MaxDepth> path;
  int depth = 0;
  for (Cell* cell = _root;;) {
    Widen(*cell, place);
    if (!cell->children && cell->total == Capacity) {
      std::vector<Entry> entries = GetEntries(*cell);
      Divide(*cell, entries);
    }
    ++cell->total;
    path[depth++] = cell;
    Cell* const children = cell->children;
    if (!children) break;
    const double x = place[cell->axis];
    const bool isHigh = x != cell->split ? x > cell->split : children[1].total < children[0].total;
    cell = &children[isHigh];
  }
  Append(*path[depth - 1], {&point, place});

  // Too deep: then somewhere above, one child has far more than half of the points. Spread those evenly.
  if (depth <= 2 * static_cast<int>(std::bit_width(static_cast<unsigned>(_root->total)))) return S_OK;
  int top = depth - 2;
  while (top > 0 && 10.0 * path[top + 1]->total <= 7.0 * path[top]->total) --top;
  std::vector<Entry> entries = GetEntries(*path[top]);
  Divide(*path[top], entries);
  return S_OK;
}

std::vector<QORDynamicKDTree::Entry> QORDynamicKDTree::GetEntries(const Cell& top) const {
  std::vector<Entry> entries;
  std::vector<const Cell*> open{&top};
  while (!open.empty()) {
    const Cell& cell = *open.back();
    open.pop_back();
    if (const Cell* const children = cell.children)
      open.insert(open.end(), {&children[1], &children[0]});
    else
      for (int i = 0; i < cell.nbPoints; ++i)
        entries.push_back({cell.points[i], cell.places + i * _dimension});
  }
  return entries;
}

/// Gives the cell two new children with half of the points each, split across its longest side.
void QORDynamicKDTree::Divide(Cell& cell, std::span<Entry> entries) {
  const auto getLength = [&](int axis) { return cell.box[axis].high - cell.box[axis].low; };
  int longest = 0;
  for (int axis = 1; axis < _dimension; ++axis)
    if (getLength(axis) > getLength(longest)) longest = axis;
  const size_t half = entries.size() / 2;
  std::nth_element(entries.begin(), entries.begin() + half, entries.end(),
                   [longest](const Entry& a, const Entry& b) { return a.place[longest] < b.place[longest]; });
  cell.axis = longest;
  cell.split = entries[half].place[longest];
  Cell* const children = MakePair();
  Fill(children[0], entries.first(half));
  Fill(children[1], entries.subspan(half));
  cell.children.store(children, std::memory_order_release);
}

void QORDynamicKDTree::Fill(Cell& cell, std::span<Entry> entries) {
  cell.total = static_cast<int>(entries.size());
  for (const Entry& entry : entries) Widen(cell, entry.place);
  if (entries.size() > MostAfterDivision) return Divide(cell, entries);
  for (const Entry& entry : entries) Append(cell, entry);
}

double QORDynamicKDTreeNode::GetSquareDistance(const double* place) const {
  double square = 0;
  for (int axis = 0; axis < dimension; ++axis) {
    const double below = box[axis].low.load(std::memory_order_relaxed) - place[axis],
                 above = place[axis] - box[axis].high.load(std::memory_order_relaxed);
    const double gap = std::max(std::max(below, above), 0.0);
    square += gap * gap;
  }
  return square;
}

const QORDynamicKDTreeNode* QORDynamicKDTree::GetChild(const QORDynamicKDTreeNode& node, int half) {
  const Cell* const children = node.children;
  return children ? &children[half] : nullptr;
}

void QORDynamicKDTree::VisitNear(const QORDynamicKDTreeNode& from, const double* place, double squareDistance,
                                 Visitor& visitor) {
  const int dimension = from.dimension;
  struct Open {
    const Cell* cell;
    double square;
  };
  std::array<Open, MaxDepth + 1> open;
  int nbOpen = 0;
  open[nbOpen++] = {&from, from.GetSquareDistance(place)};
  while (nbOpen > 0) {
    const auto [cell, square] = open[--nbOpen];
    if (square > squareDistance) continue;
    if (const Cell* const children = cell->children.load(std::memory_order_acquire)) {
      QOR_ASSERT(nbOpen + 2 <= MaxDepth + 1);
      const Open low{children, children[0].GetSquareDistance(place)},
          high{children + 1, children[1].GetSquareDistance(place)};
      const bool isLowNearer = low.square < high.square;
      open[nbOpen++] = isLowNearer ? high : low;
      open[nbOpen++] = isLowNearer ? low : high;
      continue;
    }
    const int nbPoints = cell->nbPoints.load(std::memory_order_acquire);
    const double* other = cell->places;
    for (int i = 0; i < nbPoints; ++i, other += dimension) {
      double sum = 0;
      for (int axis = 0; axis < dimension; ++axis)
        sum += (place[axis] - other[axis]) * (place[axis] - other[axis]);
      if (sum <= squareDistance) squareDistance = visitor.Visit(*cell->points[i], other);
    }
  }
}
