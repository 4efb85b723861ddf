#include "QORBVHTree.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <climits>
#include <cmath>
#include <cstdint>

#include "PolyIndexLoops.h"
#include "PolyLargeArray.h"
#include "QORAssert.h"
#include "QORSharedPtr.h"
#include "QORTaskGroup.h"

// How many leaves and nodes a stretch of items needs follows from their count alone. So the place of every
// node is known before the work below it starts, and threads fill the arrays without locks, always the same
// way.

namespace {

constexpr int Grain = 1 << 13;   // items whose boxes are worth a task of their own
constexpr int Splits = 1 << 10;  // items, or groups, that are worth one with all that is below them

/// Twice the centre.
float Center2(const QORPolyBoxf& box, int axis) { return box.low[axis] + box.high[axis]; }

/// The axis along which the centres spread widest.
template <class It, class GetBox>
int WidestAxis(It begin, It end, const GetBox& getBox) {
  struct Range {
    float low = HUGE_VALF, high = -HUGE_VALF;
    void Add(float value) { low = std::min(low, value), high = std::max(high, value); }
  } x, y, z;
  for (It it = begin; it < end; ++it)
    x.Add(Center2(getBox(*it), 0)), y.Add(Center2(getBox(*it), 1)), z.Add(Center2(getBox(*it), 2));
  const float widths[] = {x.high - x.low, y.high - y.low, z.high - z.low};
  return static_cast<int>(std::max_element(widths, widths + 3) - widths);
}

/// A whole number that is ordered like the pair.
std::uint64_t KeyOf(float center, int number) {
  const auto bits = std::bit_cast<std::int32_t>(center + 0.0f);  // -0 + 0 is 0
  const auto ordered = static_cast<std::uint32_t>(bits ^ ((bits >> 31) | INT32_MIN));
  return std::uint64_t{ordered} << 32 | static_cast<std::uint32_t>(number ^ INT32_MIN);
}

/// The key that would stand at `nth` if they were sorted. Like std::nth_element, but faster: the
/// loop over the keys has no branch for the processor to guess.
std::uint64_t FindNth(std::uint64_t* begin, std::uint64_t* nth, std::uint64_t* end) {
  for (int triesLeft = 64; triesLeft > 0; --triesLeft) {
    const std::ptrdiff_t size = end - begin;
    if (size <= 2) return nth == begin ? std::min(*begin, end[-1]) : std::max(*begin, end[-1]);
    const std::uint64_t a = begin[size / 4], b = begin[size / 2], c = begin[3 * size / 4];
    const std::uint64_t pivot = std::max(std::min(a, b), std::min(std::max(a, b), c));
    std::uint64_t* firstNotLess = begin;
    for (std::uint64_t* key = begin; key < end; ++key) {
      const bool isLess = *key < pivot;
      std::swap(*key, *firstNotLess);
      firstNotLess += isLess;
    }
    if (firstNotLess == nth) return pivot;
    (firstNotLess < nth ? begin : end) = firstNotLess;
  }
  std::nth_element(begin, nth, end);  // bad luck, or equal keys
  return *nth;
}

/// Puts the smaller centres before `middle`. Equal ones go by number, so that the halves are the same sets
/// whatever the order was. `scratch` has room for a key each.
template <class It, class GetBox, class GetNumber>
void SplitAt(It begin, It middle, It end, std::uint64_t* scratch, const GetBox& getBox,
             const GetNumber& getNumber) {
  const int axis = WidestAxis(begin, end, getBox);
  const auto keyAt = [&](std::size_t i) {
    return KeyOf(Center2(getBox(begin[i]), axis), getNumber(begin[i]));
  };
  const std::size_t size = end - begin, half = middle - begin;
  for (std::size_t i = 0; i < size; ++i) scratch[i] = keyAt(i);
  const std::uint64_t pivot = FindNth(scratch, scratch + half, scratch + size);

  // The places of those that stand in the wrong half.
  std::size_t first = 0, second = half;
  for (std::size_t i = 0; i < half; ++i) scratch[first] = i, first += keyAt(i) >= pivot;
  for (std::size_t i = half; i < size; ++i) scratch[second] = i, second += keyAt(i) < pivot;
  for (std::size_t i = 0; i < std::min(first, second - half); ++i)
    std::swap(begin[scratch[i]], begin[scratch[half + i]]);
}

/// Widens the boxes, and gives false when one of them is empty or not finite, or when there are too many.
bool Prepare(std::vector<QORBVHItem>& items, double inflate, Poly::ThreadMode mode) {
  // Nodes, of which there may be twice as many, have int numbers.
  if (items.size() > INT_MAX / 2) return false;
  std::atomic<bool> good = true;
  Poly::ForEachIndex(items.size(), Grain, mode, [&](int i) {
    QORPolyBoxf& box = items[i].box;
    if (inflate != 0.0) box.Inflate(inflate);
    for (int axis = 0; axis < 3; ++axis)
      if (!(box.low[axis] <= box.high[axis] && std::isfinite(box.high[axis] - box.low[axis]))) good = false;
  });
  return good;
}

}  // namespace

namespace Poly::Volumes {

/// Fills a new tree.
class QORBVHTreeBuilding {
 public:
  QORBVHTreeBuilding(std::vector<QORBVHItem> items, int leafSize, Poly::ThreadMode mode)
      : _items(std::move(items)),
        _leafSize(std::max(leafSize, 1)),
        _mode(_items.size() < 4 * Splits ? Poly::CallingThread : mode),
        _tasks(_mode) {}

  QORBVHTree* Build() {
    if (_items.empty()) return new QORBVHTree;
    const int nbItems = static_cast<int>(_items.size());
    Allocate(2 * NbLeaves(nbItems) - 1, nbItems);
    _tree->_items.swap(_items);
    _tasks.Push([=, this] { SplitItems({}, nbItems, nullptr); });
    return Finish();
  }

  QORBVHTree* Build(std::unique_ptr<QORBVHAttribute> root, std::vector<QORBVHGroup> groups) {
    Size all;
    const int nbItems = static_cast<int>(_items.size());
    for (const QORBVHGroup& group : groups)
      if (group.nbItems > 0) {
        if (group.firstItem < 0 || group.firstItem > nbItems - group.nbItems) return nullptr;
        const int nbLeaves = NbLeaves(group.nbItems);
        const Size size{nbLeaves == 1 ? 2 : 2 * nbLeaves - 1, group.nbItems, nbLeaves};
        _faces.push_back({{}, static_cast<int>(_faces.size()), group.firstItem, size, group.attribute.get()});
        all += size;
      }
    if (_faces.empty()) return new QORBVHTree;

    const int nbFaces = static_cast<int>(_faces.size());
    Allocate(all.nodes + std::max(nbFaces - 1, 1), all.items);
    if (nbFaces == 1 && all.items == nbItems) {
      _tree->_items.swap(_items);
    } else {
      Poly::ReserveLarge(_tree->_items, all.items, _mode);
      _tree->_items.resize(all.items);
    }
    _tree->_nodes[0]._attribute = root.get();
    std::vector<std::unique_ptr<QORBVHAttribute>>& attributes = _tree->_attributes;
    attributes.push_back(std::move(root));
    for (QORBVHGroup& group : groups) attributes.push_back(std::move(group.attribute));
    _firstLeafAttribute = attributes.size();
    attributes.resize(attributes.size() + all.leaves);

    if (nbFaces == 1) {
      Open({}, 1, all.items);
      _tasks.Push([this] { FillFace({1, 2, 0, 0}, _faces[0]); });
    } else {
      FindFaceBoxes();
      _tasks.Push([=, this] { SplitFaces({}, 0, nbFaces); });
    }
    return Finish();
  }

 private:
  /// What a part of the tree takes.
  struct Size {
    int nodes = 0, items = 0, leaves = 0;
    void operator+=(const Size& s) { nodes += s.nodes, items += s.items, leaves += s.leaves; }
  };
  /// Where a part of the tree goes: its top, the first of the nodes below that, of its items and its leaves.
  struct Place {
    int node = 0, below = 1, item = 0, leaf = 0;
  };
  /// A group that has items.
  struct Face {
    QORPolyBoxf box;
    int number;
    int firstItem;  ///< in the caller's order
    Size size;      ///< with the face's own node
    const QORBVHAttribute* attribute;
  };

  int NbLeaves(int nbItems) const { return (nbItems - 1) / _leafSize + 1; }

  void Allocate(int nbNodes, int nbItems) {
    _scratch = std::make_unique_for_overwrite<std::uint64_t[]>(nbItems);
    _tree = zul::SharedPtr<QORBVHTree>::Attach(new QORBVHTree);
    _tree->_nodes.reset(new QORBVHNodeConst[nbNodes]);
    _tree->_nbNodes = nbNodes;
  }

  void FindFaceBoxes() {
    const std::size_t grain = 1 + Grain * _faces.size() / _items.size();
    Poly::ForEachIndex(_faces.size(), grain, _mode, [this](int i) {
      for (int k = 0; k < _faces[i].size.items; ++k)
        _faces[i].box.AddInside(_items[_faces[i].firstItem + k].box);
    });
  }

  /// The node at the top of a place gets its items and its children, which stand side by side.
  QORBVHNodeConst& Open(const Place& place, int nbChildren, int nbItems) {
    QORBVHNodeConst& node = _tree->_nodes[place.node];
    node._firstChild = place.below - place.node;
    node._nbChildren = nbChildren;
    node._firstItem = place.item;
    node._nbItems = nbItems;
    node._tree = _tree.get();
    return node;
  }

  /// The places of two children, the first of which takes that much.
  static std::pair<Place, Place> Divide(const Place& place, const Size& first) {
    const int below = place.below + 2;
    return {{place.below, below, place.item, place.leaf},
            {place.below + 1, below + first.nodes - 1, place.item + first.items, place.leaf + first.leaves}};
  }

  /// Does the work now, or lets another thread do it when it is worth that.
  template <class Work>
  void Share(std::size_t count, const Work& work) {
    if (count < Splits)
      work();
    else
      _tasks.Push(work);
  }

  void SplitFaces(Place place, int begin, int end) {
    if (end - begin == 1) return FillFace(place, _faces[begin]);
    const int middle = (begin + end) / 2;
    SplitAt(
        _faces.begin() + begin, _faces.begin() + middle, _faces.begin() + end, &_scratch[place.item],
        [](const Face& face) -> const QORPolyBoxf& { return face.box; },
        [](const Face& face) { return face.number; });
    Size first{middle - begin - 1, 0, 0}, second;
    for (int i = begin; i < middle; ++i) first += _faces[i].size;
    for (int i = middle; i < end; ++i) second += _faces[i].size;
    Open(place, 2, first.items + second.items);
    const auto [here, there] = Divide(place, first);
    Share(second.items, [=, this, there = there] { SplitFaces(there, middle, end); });
    SplitFaces(here, begin, middle);
  }

  void FillFace(const Place& place, const Face& face) {
    if (!_items.empty()) {  // else they are in place
      const auto first = _items.begin() + face.firstItem;
      std::copy(first, first + face.size.items, _tree->_items.begin() + place.item);
    }
    _tree->_nodes[place.node]._attribute = const_cast<QORBVHAttribute*>(face.attribute);
    if (face.size.leaves > 1) return SplitItems(place, face.size.items, face.attribute);
    Open(place, 1, face.size.items);
    FillLeaf({place.below, 0, place.item, place.leaf}, face.size.items, face.attribute);
  }

  void SplitItems(const Place& place, int nbItems, const QORBVHAttribute* face) {
    const int nbLeaves = NbLeaves(nbItems);
    if (nbLeaves == 1) return FillLeaf(place, nbItems, face);
    // In proportion to the leaves, which leaves each half with as many of them as its own items ask for.
    const int firstLeaves = (nbLeaves + 1) / 2;
    const int firstItems = static_cast<int>(static_cast<std::int64_t>(nbItems) * firstLeaves / nbLeaves);
    const auto begin = _tree->_items.begin() + place.item;
    SplitAt(
        begin, begin + firstItems, begin + nbItems, &_scratch[place.item],
        [](const QORBVHItem& item) -> const QORPolyBoxf& { return item.box; },
        [](const QORBVHItem& item) { return item.number; });
    Open(place, 2, nbItems);
    const auto [here, there] = Divide(place, {2 * firstLeaves - 1, firstItems, firstLeaves});
    Share(nbItems - firstItems, [=, this, there = there] { SplitItems(there, nbItems - firstItems, face); });
    SplitItems(here, firstItems, face);
  }

  void FillLeaf(const Place& place, int nbItems, const QORBVHAttribute* face) {
    QORBVHNodeConst& leaf = Open(place, 0, nbItems);
    const std::span<QORBVHItem> items = std::span(_tree->_items).subspan(place.item, nbItems);
    std::sort(items.begin(), items.end(),
              [](const QORBVHItem& a, const QORBVHItem& b) { return a.number < b.number; });
    QORPolyBoxf box = items[0].box;
    for (const QORBVHItem& item : items.subspan(1)) box.AddInside(item.box);
    leaf._volume = QORPolyAABB(box);
    if (!face) return;
    std::unique_ptr<QORBVHAttribute>& attribute = _tree->_attributes[_firstLeafAttribute + place.leaf];
    attribute = face->NewLeaf(items);
    leaf._attribute = attribute.get();
  }

  QORBVHTree* Finish() {
    _tasks.Wait();
    for (int i = _tree->_nbNodes; i-- > 0;) {
      QORBVHNodeConst& node = _tree->_nodes[i];
      if (!node.IsLeaf()) node.FitToChildren();
    }
    QOR_ASSERT(AreItemsInLeaves());
    return _tree.Detach();
  }

  /// Returns true if the leaves hold all items, one after the other.
  bool AreItemsInLeaves() const {
    std::vector<bool> isHeld(_tree->_items.size());
    for (int i = 0; i < _tree->_nbNodes; ++i) {
      const QORBVHNodeConst& node = _tree->_nodes[i];
      for (int k = 0; node.IsLeaf() && k < node._nbItems; ++k) isHeld[node._firstItem + k].flip();
    }
    return std::find(isHeld.begin(), isHeld.end(), false) == isHeld.end();
  }

  std::vector<QORBVHItem> _items;  ///< the caller's; trees of one group or none work on them in place
  std::vector<Face> _faces;
  std::unique_ptr<std::uint64_t[]> _scratch;  ///< for each item of the tree: whoever splits it may use this
  std::size_t _firstLeafAttribute = 0;
  const int _leafSize;
  const Poly::ThreadMode _mode;
  QORTaskGroup _tasks;
  zul::SharedPtr<QORBVHTree> _tree;
};

}  // namespace Poly::Volumes

using Poly::Volumes::QORBVHTreeBuilding;

QORBVHTree* QORBVHTree::New(std::vector<QORBVHItem> items, int leafSize, double inflate,
                            Poly::ThreadMode mode) {
  if (!Prepare(items, inflate, mode)) return nullptr;
  return QORBVHTreeBuilding(std::move(items), leafSize, mode).Build();
}

QORBVHTree* QORBVHTree::New(std::unique_ptr<QORBVHAttribute> root, std::vector<QORBVHItem> items,
                            std::vector<QORBVHGroup> groups, int leafSize, double inflate,
                            Poly::ThreadMode mode) {
  if (!Prepare(items, inflate, mode)) return nullptr;
  return QORBVHTreeBuilding(std::move(items), leafSize, mode).Build(std::move(root), std::move(groups));
}
