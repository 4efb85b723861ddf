#include "QORPolyPPRRT.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <mutex>
#include <utility>

#include "QORDynamicKDTree.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyUniformRandomGenerator.h"

/// Lower bounds of squared distances are sums with roundings of their own.
constexpr double Rounding = 1 - 1e-12;

/// Draws nodes by weight. A binary indexed tree holds the weights, so drawing and changing one take
/// logarithmic time: entry i (from 1) is the sum of the last `i & -i` weights up to i.
class QORPolyPPRRT::RandomNodePicker {
 public:
  void Add(QORPolyPPRRTNode& node) {
    _nodes.push_back({&node, 1});
    const size_t i = _nodes.size();
    double sum = 1.0;
    for (size_t j = i - 1; j > i - (i & -i); j -= j & -j) sum += _sums[j];
    _sums.push_back(sum);
    _total += 1.0;
  }

  QORPolyPPRRTNode* Pick() {
    if (_nodes.empty()) return nullptr;
    double rest = _generator.DoubleRand() * _total;
    size_t before = 0;  // the first nodes whose weights sum up to less than the number drawn
    for (size_t span = std::bit_floor(_nodes.size()); span > 0; span /= 2)
      if (before + span <= _nodes.size() && _sums[before + span] < rest) rest -= _sums[before += span];
    Record& record = _nodes[std::min(before, _nodes.size() - 1)];
    const double weight = 1.0 / record.weightDivisor;
    const double change = 1.0 / ++record.weightDivisor - weight;
    for (size_t i = &record - _nodes.data() + 1; i <= _nodes.size(); i += i & -i) _sums[i] += change;
    _total += change;
    return record.node;
  }

 private:
  struct Record {
    QORPolyPPRRTNode* node;
    int weightDivisor;
  };
  std::vector<Record> _nodes;
  std::vector<double> _sums{0.0};
  double _total = 0;
  QORPolyUniformRandomGenerator _generator{0, 2};
};

/// All nodes up to some number. They are spread over parts that get smaller and smaller, the oldest nodes in
/// the largest; when new nodes come, parts that are not larger are made anew together with them. So a node
/// moves a logarithmic number of times, and indexes share what did not change.
struct QORPolyPPRRT::Index {
  struct Part {
    explicit Part(int dimension) : tree(dimension, 1), low(dimension, 1e300), high(dimension, -1e300) {}
    void Add(QORPolyPPRRTNode& node) {
      for (size_t i = 0; i < low.size(); ++i)
        low[i] = std::min(low[i], std::as_const(node)[i]),
        high[i] = std::max(high[i], std::as_const(node)[i]);
      tree.Insert(node);
      ++size;
    }
    QORDynamicKDTree tree;
    std::vector<double> low, high;  ///< the box around its nodes
    int size = 0;
  };
  std::vector<std::shared_ptr<const Part>> parts;
  int size = 0;  ///< of all parts together, so also the number of the latest node in them
};

/// The nodes nearest to a configuration among those that it was shown. All distances are squared.
class QORPolyPPRRT::NearNodes {
 public:
  /// The plain distance in the first `nbLengths` coordinates never exceeds the true one, and is cheaper.
  NearNodes(const QORPolyPPPosition& center, size_t count, double radius, bool useDistance, int nbLengths)
      : _center(center),
        _count(count),
        _useDistance(useDistance),
        _nbLengths(nbLengths),
        _limit(radius * radius) {
    _found.reserve(std::min<size_t>(count, 16) + 1);
  }

  const QORPolyPPPosition& GetCenter() const { return _center; }
  /// Nothing that is farther has a chance.
  double GetLimit() const { return _limit; }

  void Consider(QORPolyPPRRTNode& node) {
    if (node.IsRemoved()) return;
    double bound = 0;
    for (int i = 0; i < _nbLengths; ++i) {
      const double gap = _center[i] - (*node._configuration)[i];
      bound += gap * gap;
    }
    if (bound * Rounding > _limit) return;
    const double square =
        _center.GetSpace().SquareDistance(_center, *node.GetConfiguration(), _useDistance, _limit);
    if (!(square <= _limit)) return;
    _found.push_back({&node, square});
    std::push_heap(_found.begin(), _found.end(), IsNearer);
    if (_found.size() > _count) {
      std::pop_heap(_found.begin(), _found.end(), IsNearer);
      _found.pop_back();
    }
    if (_found.size() == _count) _limit = _found.front().squareDistance;
  }

  std::vector<QORPolyPPRRTNode*> TakeNearestFirst() {
    std::sort_heap(_found.begin(), _found.end(), IsNearer);
    std::vector<QORPolyPPRRTNode*> nodes;
    for (const PPNodeAndDist_st& found : _found) nodes.push_back(found.node);
    return nodes;
  }

 private:
  /// Among equals the older node.
  static bool IsNearer(const PPNodeAndDist_st& a, const PPNodeAndDist_st& b) {
    return std::pair(a.squareDistance, a.node->_number) < std::pair(b.squareDistance, b.node->_number);
  }

  const QORPolyPPPosition& _center;
  const size_t _count;
  const bool _useDistance;
  const int _nbLengths;
  double _limit;
  std::vector<PPNodeAndDist_st> _found;  ///< a heap, the farthest on top
};

QORPolyPPRRT::QORPolyPPRRT(bool withPicker) {
  if (withPicker) _picker = std::make_unique<RandomNodePicker>();
}

QORPolyPPRRT::~QORPolyPPRRT() = default;

QORPolyPPRRTNode& QORPolyPPRRT::MakeNode(const QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent,
                                         double costToParent) {
  QORPolyPPRRTNode& node = _nodes.emplace_back(*this, parent, configuration, _latest);
  node._costToParent = costToParent;
  if (parent) node._costToRoot = parent->_costToRoot + costToParent;
  _configurations.emplace(configuration.get(), &node);
  for (size_t i = 0; i < _low.size(); ++i) {
    _low[i] = std::min(_low[i], (*configuration)[i]);
    _high[i] = std::max(_high[i], (*configuration)[i]);
  }
  if (!configuration->GetSpace().IsCanonical(*configuration)) _isCanonical = false;
  _latest = &node;
  return node;
}

std::shared_ptr<const QORPolyPPRRT::Index> QORPolyPPRRT::GetIndex() const {
  std::shared_lock lock(_indexLock);
  return _index;
}

void QORPolyPPRRT::UpdateIndex() {
  constexpr int Fresh = 16;  // as many nodes are soon looked through
  const std::unique_lock indexing(_indexing, std::try_to_lock);
  if (!indexing || _indexed.empty()) return;
  QORPolyPPRRTNode* const latest = _latest;
  const std::shared_ptr<const Index> before = GetIndex();
  int size = latest->_number - before->size;
  if (size < Fresh) return;
  auto index = std::make_shared<Index>(*before);
  for (auto& parts = index->parts; !parts.empty() && parts.back()->size <= size; parts.pop_back())
    size += parts.back()->size;
  const auto part = std::make_shared<Index::Part>(static_cast<int>(_indexed.size()));
  for (QORPolyPPRRTNode* node = latest; part->size < size; node = node->_previous) part->Add(*node);
  index->parts.push_back(part);
  index->size = latest->_number;
  std::unique_lock lock(_indexLock);
  _index = std::move(index);
}

HRESULT QORPolyPPRRT::Initialize(const QORPolyPPPositionPtr& start) {
  if (!start || !start->IsFinite()) return E_INVALIDARG;
  std::unique_lock lock(_lock);
  if (!_nodes.empty() || start->Dimension() == 0) return E_FAIL;
  _low = _high = start->toVector();
  _indexed = start->GetSpace().GetBoundingCoordinates();
  _root = &MakeNode(start, nullptr, 0);
  std::unique_lock indexLock(_indexLock);
  _index = std::make_shared<Index>();
  return S_OK;
}

HRESULT QORPolyPPRRT::AddConfiguration(const QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent,
                                       QORPolyPPRRTNode*& node, double costToParent) {
  node = nullptr;
  if (!configuration || !configuration->IsFinite()) return E_INVALIDARG;
  {
    std::unique_lock lock(_lock);
    if (!parent || &parent->GetTree() != this || configuration->Dimension() != _low.size()) return E_FAIL;
    if (const auto at = _configurations.find(configuration.get()); at != _configurations.end()) {
      node = at->second;
      return S_FALSE;
    }
    node = &MakeNode(configuration, parent, std::max(0.0, costToParent));
    if (_picker) _picker->Add(*node);
  }
  UpdateIndex();
  return S_OK;
}

bool QORPolyPPRRT::Rewire(QORPolyPPRRTNode& node, QORPolyPPRRTNode& newParent, double costToParent,
                          QORPolyPPRRTNode*& oldParent) {
  std::unique_lock lock(_lock);
  costToParent = std::max(0.0, costToParent);
  if (&node.GetTree() != this || !(newParent._costToRoot + costToParent < node._costToRoot)) return false;
  oldParent = node._parent;
  if (!node.ChangeParent(&newParent)) return false;
  node._costToParent = costToParent;
  node.UpdateSubtreeCosts();
  return true;
}

HRESULT QORPolyPPRRT::RemoveNode(QORPolyPPRRTNode& node) {
  std::unique_lock lock(_lock);
  if (&node.GetTree() != this || node._removed) return S_FALSE;
  if (!node._parent) return E_FAIL;
  node._removed = true;
  _configurations.erase(node._configuration.get());
  if (node._children.empty()) node.GetParent()->RemoveChild(&node);
  return S_OK;
}

QORPolyPPRRTNode* QORPolyPPRRT::GetNearestNeighbor(const QORPolyPPPosition& configuration,
                                                   bool useDistance) const {
  const auto nodes = GetNearestNeighbors(configuration, 1, useDistance);
  return nodes.empty() ? nullptr : nodes.front();
}

std::vector<QORPolyPPRRTNode*> QORPolyPPRRT::GetNearestNeighbors(const QORPolyPPPosition& configuration,
                                                                 int count, bool useDistance) const {
  constexpr double Anywhere = 1e50;
  return GetNearestNeighbors(configuration, count, Anywhere, useDistance);
}

std::vector<QORPolyPPRRTNode*> QORPolyPPRRT::GetNearestNeighbors(const QORPolyPPPosition& configuration,
                                                                 int count, double radius,
                                                                 bool useDistance) const {
  const std::shared_ptr<const Index> index = GetIndex();
  if (!index || count < 1 || !(radius >= 0) ||
      configuration.Dimension() != GetRoot()->GetConfiguration()->Dimension())
    return {};
  NearNodes near(configuration, count, radius, useDistance,
                 configuration.GetSpace().GetDistance() ? static_cast<int>(_indexed.size()) : 0);
  const bool useIndex = _isCanonical && configuration.GetSpace().IsCanonical(configuration);
  if (useIndex) Search(*index, near);
  // From whatever node is the latest by now, the way back leads to those of the index.
  const int searched = useIndex ? index->size : 0;
  for (QORPolyPPRRTNode* node = _latest; node && node->_number > searched; node = node->_previous)
    near.Consider(*node);
  return near.TakeNearestFirst();
}

std::vector<QORPolyPPRRTNode*> QORPolyPPRRT::GetNearestNeighbors(const QORPolyPPPosition& configuration,
                                                                 double radius, bool useDistance) const {
  return GetNearestNeighbors(configuration, std::numeric_limits<int>::max(), radius, useDistance);
}

void QORPolyPPRRT::Search(const Index& index, NearNodes& near) const {
  const QORPolyPPPosition& configuration = near.GetCenter();
  const QORPolyPPCartesianProduct& space = configuration.GetSpace();
  // `bound` is the least squared distance that a cell of the index leaves possible: the sum of what each
  // coordinate keeps away from it.
  struct Cell {
    const QORDynamicKDTreeNode* root;
    double bound;
  };
  std::vector<Cell> open;
  open.reserve(32);  // one for each level
  for (const auto& part : index.parts) {
    double outside = 0;
    for (size_t i = 0; i < _indexed.size(); ++i)
      outside +=
          space.SqDistanceInterval(_indexed[i], configuration[_indexed[i]], part->low[i], part->high[i]);
    open.push_back({part->tree.GetRoot(0), outside});
    while (!open.empty()) {
      const auto [cell, bound] = open.back();
      open.pop_back();
      if (!cell || bound * Rounding > near.GetLimit()) continue;
      auto& node = static_cast<QORPolyPPRRTNode&>(*cell->GetPoint());
      near.Consider(node);
      // The outer cells end with the part, or a periodic coordinate could reach into them from anywhere.
      const unsigned axis = cell->GetAxis();
      const int coordinate = _indexed[axis];
      const double x = configuration[coordinate], split = (*node._configuration)[coordinate];
      const double low =
          space.SqDistanceInterval(coordinate, x, std::max(cell->GetLow(), part->low[axis]), split);
      const double high =
          space.SqDistanceInterval(coordinate, x, split, std::min(cell->GetHigh(), part->high[axis]));
      const Cell lowCell{cell->GetLowChild(), bound - std::min(low, high) + low};
      const Cell highCell{cell->GetHighChild(), bound - std::min(low, high) + high};
      // The nearer cell comes last, so that it is searched next.
      open.push_back(low < high ? highCell : lowCell);
      open.push_back(low < high ? lowCell : highCell);
    }
  }
}

QORPolyPPRRTNode* QORPolyPPRRT::GetRandomNode() {
  std::unique_lock lock(_lock);
  return _picker ? _picker->Pick() : nullptr;
}

void QORPolyPPRRT::Visitor::Start(const QORPolyPPRRT& tree) {
  if (QORPolyPPRRTNode* root = tree.GetRoot()) Start(*root);
}

void QORPolyPPRRT::Visitor::Start(QORPolyPPRRTNode& node) {
  std::vector<QORPolyPPRRTNode*> open{&node};
  while (!open.empty()) {
    QORPolyPPRRTNode& next = *open.back();
    open.pop_back();
    if (DoVisit(next)) open.insert(open.end(), next.GetChildren().rbegin(), next.GetChildren().rend());
  }
}

std::vector<QORPolyPPRRTNode*> QORPolyPPRRT::GetLeafs() const {
  struct LeafVisitor : Visitor {
    std::vector<QORPolyPPRRTNode*> leafs;
    bool DoVisit(QORPolyPPRRTNode& node) override {
      if (node.GetChildren().empty()) leafs.push_back(&node);
      return true;
    }
  } visitor;
  std::shared_lock lock(_lock);
  visitor.Start(*this);
  return visitor.leafs;
}

unsigned QORPolyPPRRT::GetNbAddedConfig() const {
  std::shared_lock lock(_lock);
  return _nodes.empty() ? 0 : _configurations.size() - 1;
}

void QORPolyPPRRT::CopyMinimalBox(std::vector<double>& low, std::vector<double>& high) const {
  std::shared_lock lock(_lock);
  low = _low, high = _high;
}

void QORPolyPPRRT::GetMinimalBox(double* const box[2]) const {
  std::shared_lock lock(_lock);
  std::copy(_low.begin(), _low.end(), box[0]);
  std::copy(_high.begin(), _high.end(), box[1]);
}

std::string QORPolyPPRRT::toJson() const {
  std::shared_lock lock(_lock);
  return (_nodes.empty() ? std::string() : _nodes.front().toJSON(true)) + "\n";
}
