// A tree of configurations, as rapidly exploring random trees (RRT) grow it: nodes with a parent each. What
// makes up most of this file is the search for the nodes nearest to a configuration while other threads add
// some. A k-d tree holds the nodes under their images, points of flat space that are never farther apart than
// the configurations (`GetImage`), so that it can skip whole branches whatever the distance is. One thread at
// a time files new nodes there. Those that are not filed yet form a chain, from `_latest` back to number
// `_nbIndexed`, and every search looks at all of them.
//
// So a search never waits, and takes about logarithmic time. Only if it asks for another distance than that
// of the tree's space, it looks at all nodes.

#include "QORPolyPPRRT.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <mutex>
#include <utility>

#include "QORAssert.h"
#include "QORDynamicKDTree.h"
#include "QORPolyPPCartesianProduct.h"
#include "QORPolyUniformRandomGenerator.h"

constexpr double Anywhere = 1e50;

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

/// The nodes nearest to a configuration among those that it was shown. All distances are squared.
class QORPolyPPRRT::NearNodes : public QORDynamicKDTree::Visitor {
 public:
  struct Found {
    QORPolyPPRRTNode* node;
    double square;
  };

  NearNodes(const QORPolyPPPosition* center, size_t count, double radius, bool useDistance)
      : _center(center), _count(count), _useDistance(useDistance), _limit(radius * radius) {
    _found.reserve(std::min<size_t>(count, 16) + 1);
  }

  /// Images are closer together than their nodes, but have roundings of their own. They say nothing about the
  /// plain distance in a space that has its own one.
  double GetLimitForImages() const {
    constexpr double Slack = 1 + 1e-9;
    return _skipsByImages ? _limit * Slack : HUGE_VAL;
  }
  void SkipNothing() { _skipsByImages = false; }
  /// Later nodes may come into the index meanwhile, and are found in another way.
  void VisitOnly(int nbFirst) { _nbVisited = nbFirst; }
  void SetImage(const double* image) { _image = image; }
  double Visit(QORDynamicKDTreePoint& point, const double* image) override {
    auto& node = static_cast<QORPolyPPRRTNode&>(point);
    if (node._number > _nbVisited || node.IsRemoved()) return GetLimitForImages();
    const auto& distance = _center->GetSpace().GetDistance();
    if (double square;
        _useDistance && distance && distance->SquareDistanceOfImages(_image, image, square) == S_OK)
      Add(node, square);
    else
      Consider(node);
    return GetLimitForImages();
  }

  void Consider(QORPolyPPRRTNode& node) {
    if (node.IsRemoved()) return;
    Add(node, _center->GetSpace().SquareDistance(*_center, *node.GetConfiguration(), _useDistance, _limit));
  }
  void Add(QORPolyPPRRTNode& node, double square) {
    if (!(square <= _limit)) return;
    _found.push_back({&node, square});
    std::push_heap(_found.begin(), _found.end(), IsNearer);
    if (_found.size() > _count) {
      std::pop_heap(_found.begin(), _found.end(), IsNearer);
      _found.pop_back();
    }
    if (_found.size() == _count) _limit = _found.front().square;
  }

  QORPolyPPRRTNode* GetFarthest() const { return _found.empty() ? nullptr : _found.front().node; }
  const std::vector<Found>& TakeNearestFirst() {
    std::sort_heap(_found.begin(), _found.end(), IsNearer);
    return _found;
  }

 private:
  /// Among equals the older node.
  static bool IsNearer(const Found& a, const Found& b) {
    return std::pair(a.square, a.node->_number) < std::pair(b.square, b.node->_number);
  }

  const QORPolyPPPosition* const _center;
  const size_t _count;
  const bool _useDistance;
  const double* _image = nullptr;  ///< of the centre
  bool _skipsByImages = true;
  int _nbVisited = std::numeric_limits<int>::max();  ///< nodes with a higher number are left out
  double _limit;                                     ///< nothing that is farther has a chance
  std::vector<Found> _found;                         ///< a heap, the farthest on top
};

QORPolyPPRRT::QORPolyPPRRT(bool withPicker) {
  if (withPicker) _picker = std::make_unique<RandomNodePicker>();
}

QORPolyPPRRT::~QORPolyPPRRT() = default;

QORPolyPPRRTNode& QORPolyPPRRT::MakeNode(const QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent,
                                         double costToParent) {
  QOR_ASSERT(configuration->Dimension() == _low.size() && (parent || _nodes.empty()));
  QORPolyPPRRTNode& node = _nodes.emplace_back(*this, parent, configuration, _latest);
  node._costToParent = costToParent;
  if (parent) node._costToRoot = parent->_costToRoot + costToParent;
  _configurations.emplace(configuration.get(), &node);
  for (size_t i = 0; i < _low.size(); ++i) {
    _low[i] = std::min(_low[i], (*configuration)[i]);
    _high[i] = std::max(_high[i], (*configuration)[i]);
  }
  _latest = &node;
  return node;
}

/// Files the nodes that came since the last time. A thread that finds another one at it leaves its own to
/// later calls.
void QORPolyPPRRT::UpdateIndex() {
  const std::unique_lock indexing(_indexing, std::try_to_lock);
  if (!indexing || !_index) return;
  const QORPolyPPCartesianProduct& space = GetRoot()->GetConfiguration()->GetSpace();
  std::vector<double> image(space.GetImageDimension());
  QORPolyPPRRTNode* const latest = _latest;
  for (QORPolyPPRRTNode* node = latest; node && node->_number > _nbIndexed; node = node->_previous) {
    space.GetImage(*node->_configuration, image.data());
    _index->Insert(*node, image.data());
  }
  _nbIndexed = latest->_number;
}

HRESULT QORPolyPPRRT::Initialize(const QORPolyPPPositionPtr& start) {
  if (!start || !start->IsFinite()) return E_INVALIDARG;
  std::unique_lock lock(_lock);
  if (!_nodes.empty() || start->Dimension() == 0) return E_FAIL;
  _low = _high = start->toVector();
  if (const unsigned dimension = start->GetSpace().GetImageDimension())
    _index = std::make_unique<QORDynamicKDTree>(dimension);
  _root = &MakeNode(start, nullptr, 0);
  return S_OK;
}

HRESULT QORPolyPPRRT::AddConfiguration(const QORPolyPPPositionPtr& configuration, QORPolyPPRRTNode* parent,
                                       QORPolyPPRRTNode** result, double costToParent) {
  QORPolyPPRRTNode* unused;
  QORPolyPPRRTNode*& node = result ? *result : unused;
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

HRESULT QORPolyPPRRT::GetNearestNeighbor(const QORPolyPPPosition* configuration, QORPolyPPRRTNode*& node,
                                         bool useDistance) const {
  NearNodes near(configuration, 1, Anywhere, useDistance);
  const HRESULT result = Search(configuration, useDistance, near);
  node = near.GetFarthest();
  return result;
}

HRESULT QORPolyPPRRT::GetNearestNeighbors(const QORPolyPPPosition* configuration, double radius,
                                          std::vector<QORPolyPPRRTNode*>& nodes, bool useDistance) const {
  nodes.clear();
  if (!(radius >= 0)) return S_OK;
  NearNodes near(configuration, std::numeric_limits<size_t>::max(), radius, useDistance);
  const HRESULT result = Search(configuration, useDistance, near);
  for (const NearNodes::Found& found : near.TakeNearestFirst()) nodes.push_back(found.node);
  return result;
}

HRESULT QORPolyPPRRT::GetNearestNeighbors(const QORPolyPPPosition* configuration, QORPolyPPRRTNode** nodes,
                                          int count, bool useDistance) const {
  if (!nodes || count < 1) return E_FAIL;
  NearNodes near(configuration, count, Anywhere, useDistance);
  const HRESULT result = Search(configuration, useDistance, near);
  QORPolyPPRRTNode** last = nodes + count;
  for (const NearNodes::Found& found : near.TakeNearestFirst()) *--last = found.node;
  std::fill(nodes, last, nullptr);
  return result;
}

HRESULT QORPolyPPRRT::Search(const QORPolyPPPosition* configuration, bool useDistance,
                             NearNodes& near) const {
  const QORPolyPPRRTNode* const root = GetRoot();
  if (!root || !configuration || configuration->Dimension() != root->Dimension()) return E_FAIL;
  // The index holds for the distance of the tree's own space.
  const QORPolyPPCartesianProduct& space = root->GetConfiguration()->GetSpace();
  const auto& distance = space.GetDistance();
  int nbIndexed = 0;
  if (_index && configuration->GetSpace().GetDistance() == distance && (useDistance || !distance)) {
    nbIndexed = _nbIndexed;
    near.VisitOnly(nbIndexed);
    SearchIndex(*_index->GetRoot(), space, *configuration, near);
  }
  for (QORPolyPPRRTNode* node = _latest; node && node->_number > nbIndexed; node = node->_previous)
    near.Consider(*node);
  return S_OK;
}

void QORPolyPPRRT::SearchIndex(const QORDynamicKDTreeNode& from, const QORPolyPPCartesianProduct& space,
                               const QORPolyPPPosition& configuration, NearNodes& near) {
  constexpr unsigned UsualDimension = 12;
  const unsigned dimension = space.GetImageDimension();
  std::array<double, UsualDimension> usual;
  std::vector<double> large(dimension > UsualDimension ? dimension : 0);
  double* const image = large.empty() ? usual.data() : large.data();
  space.GetImage(configuration, image);
  near.SetImage(image);
  QORDynamicKDTree::VisitNear(from, image, near.GetLimitForImages(), near);
}

HRESULT QORPolyPPRRT::Search(const QORDynamicKDTreeNode* from, const QORPolyPPPosition* configuration,
                             bool useDistance, NearNodes& near) {
  if (!configuration) return E_INVALIDARG;
  const QORPolyPPCartesianProduct& space = configuration->GetSpace();
  if (space.GetImageDimension() == 0) return E_FAIL;
  if (!useDistance && space.GetDistance()) near.SkipNothing();
  if (from) SearchIndex(*from, space, *configuration, near);
  return S_OK;
}

HRESULT QORPolyPPRRT::Search(const QORDynamicKDTreeNode* from, const QORPolyPPPosition* configuration,
                             QORPolyPPRRTNode*& nearest, double lowerBound, double& distance,
                             bool useDistance) const {
  NearNodes near(configuration, 1, distance, useDistance);
  const HRESULT result = Search(distance > lowerBound ? from : nullptr, configuration, useDistance, near);
  for (const auto& [node, square] : near.TakeNearestFirst())
    if (std::sqrt(square) < distance) nearest = node, distance = std::sqrt(square);
  return result;
}

HRESULT QORPolyPPRRT::Search(const QORDynamicKDTreeNode* from, const QORPolyPPPosition* configuration,
                             std::deque<PPNodeAndDist_st>& nodes, double radius, double lowerBound,
                             double& distance, bool useDistance) const {
  NearNodes near(configuration, std::numeric_limits<size_t>::max(), radius, useDistance);
  const HRESULT result = Search(radius >= lowerBound ? from : nullptr, configuration, useDistance, near);
  for (const auto& [node, square] : near.TakeNearestFirst()) nodes.push_back({node, std::sqrt(square)});
  std::ranges::stable_sort(nodes, {}, &PPNodeAndDist_st::distance);
  if (!nodes.empty()) distance = nodes.front().distance;
  return result;
}

HRESULT QORPolyPPRRT::Search(const QORDynamicKDTreeNode* from, const QORPolyPPPosition* configuration,
                             QORPolyPPRRTNode** nodes, double* distances, int count, double lowerBound,
                             double& distance, bool useDistance) const {
  if (!nodes || !distances || count < 1) return E_FAIL;
  NearNodes near(configuration, count, distance, useDistance);
  const HRESULT result = Search(distance > lowerBound ? from : nullptr, configuration, useDistance, near);
  for (const auto& [node, square] : near.TakeNearestFirst()) {
    // Nearer ones move down, over the farthest.
    int i = 0;
    for (; i < count && (!nodes[i] || distances[i] > std::sqrt(square)); ++i)
      if (i > 0) nodes[i - 1] = nodes[i], distances[i - 1] = distances[i];
    if (i > 0) nodes[i - 1] = node, distances[i - 1] = std::sqrt(square);
  }
  if (nodes[0]) distance = distances[0];
  return result;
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
