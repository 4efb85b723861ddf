#include "PolyOverlayPieceTree.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <type_traits>
#include <utility>

#include "PolyIndexLoops.h"
#include "PolyOverlayTrianglePolygon.h"
#include "PolyTasksManager.h"

// All boxes and split values are in the tree's own frame. A node's lower child holds what reaches down to its
// split value or below, the upper child what reaches up to it or above; what lies in the plane is in both.

namespace PolyOverlay {

namespace {

constexpr int NbBins = 100;
/// A split has to leave this share of the pieces on either side alone.
constexpr double LeastShare = 0.1;
/// The split of a large node is chosen from about so many of its pieces.
constexpr std::size_t NbSamples = 256;
/// Each narrowing of the histogram looks a hundred times closer; floats are used up after a few.
constexpr int MaxNarrowings = 5;
/// Smaller subtrees are built by the task of their parent.
constexpr std::size_t TaskSize = 4096;
/// Clipping pays only for a piece that is longer than this share of its node, and for a search that has
/// already forked so often.
constexpr float LongPieceShare = 0.3f;
constexpr int ForksWithoutClipping = 3;
/// Bounds the error of moving into the frame and of clipping six times, relative to the largest coordinate.
constexpr double ClipError = 0x1p-46;

/// A float that is not above (`direction` -1) or not below (+1) the value, in any rounding mode.
float RoundOutwards(double value, double direction) {
  return static_cast<float>(value + direction * (std::fabs(value) * 0x1p-22 + 0x1p-120));
}

QORPolyBoxf RoundedOutwards(const QORMathBox& box, double margin) {
  QORPolyBoxf rounded;
  for (int axis = 0; axis < 3; ++axis) {
    rounded.low[axis] = RoundOutwards(box.GetLow()[axis] - margin, -1);
    rounded.high[axis] = RoundOutwards(box.GetHigh()[axis] + margin, 1);
  }
  return rounded;
}

/// Without branches, whose outcome the processor could not guess.
bool Meet(const QORPolyBoxf& a, const QORPolyBoxf& b) {
  return (a.low[0] <= b.high[0]) & (b.low[0] <= a.high[0]) & (a.low[1] <= b.high[1]) &
         (b.low[1] <= a.high[1]) & (a.low[2] <= b.high[2]) & (b.low[2] <= a.high[2]);
}

bool AreFinite(const QORMathPoint corners[3]) {
  return corners[0].IsFinite() && corners[1].IsFinite() && corners[2].IsFinite();
}

}  // namespace

struct PieceTree::Piece {
  QORPolyBoxf box;
  int item;
  int group;
};

struct PieceTree::Node {
  std::unique_ptr<Node[]> children;  ///< lower and upper; none in a leaf
  GroupMask groups = 0;              ///< of all that is, or once was, below
  float split = 0;
  std::uint8_t axis = 0;
  bool hasGrown = false;
  std::vector<Piece> pieces;  ///< of a leaf
};

/// A triangle in the tree's frame, with all that lies within a margin of it.
struct PieceTree::Shape {
  QORMathPoint corners[3];
  double margin = 0;
  QORPolyBoxf box;
  bool canBeClipped = true;

  /// Shrinks a box to what the shape has in it; returns false if that is nothing.
  bool Tighten(QORPolyBoxf& part) const {
    auto reach = static_cast<QORMathBox>(part);
    reach.Inflate(margin);
    const QORMathBox clipped = TrianglePolygon::GetBoxOfPart(corners, reach);
    if (clipped.IsEmpty()) return false;
    const QORPolyBoxf tight = RoundedOutwards(clipped, margin);
    for (int axis = 0; axis < 3; ++axis) {
      part.low[axis] = std::max(part.low[axis], tight.low[axis]);
      part.high[axis] = std::min(part.high[axis], tight.high[axis]);
    }
    return !part.IsEmpty();
  }
};

struct PieceTree::Split {
  int axis = 0;
  float value = 0;
  double share = 0;  ///< of the pieces that lie on the smaller side alone
  QORPolyBoxf cell;  ///< around the pieces
};

/// Counts where pieces begin and end along an axis. The first and the last bin also take all beyond the
/// range.
class PieceTree::Histogram {
 public:
  Histogram(int axis, float low, float high)
      : _axis(axis), _low(low), _width((double{high} - low) / NbBins) {}

  void Count(const std::vector<Piece>& pieces, std::size_t stride) {
    const double perWidth = 1 / _width;
    const auto binOf = [&](float x) {
      return static_cast<int>(std::clamp((x - _low) * perWidth, 0.0, NbBins - 1.0));
    };
    for (std::size_t i = 0; i < pieces.size(); i += stride, ++_total) {
      ++_starts[binOf(pieces[i].box.low[_axis])];
      ++_ends[binOf(pieces[i].box.high[_axis])];
    }
  }

  /// Takes the border between two bins that leaves most on its smaller side, if it is better than `best`.
  /// Returns the range of the bin in which the sides change over, for a closer look.
  std::array<float, 2> Sweep(Split& best) const {
    int below = 0, above = _total, most = 0, bestBin = 0, changeOver = 0;
    for (int bin = 0; bin + 1 < NbBins && below < above; ++bin) {
      below += _ends[bin];
      above -= _starts[bin];
      changeOver = below < above ? bin + 1 : bin;
      if (std::min(below, above) <= most) continue;
      most = std::min(below, above);
      bestBin = bin;
    }
    if (const double share = static_cast<double>(most) / _total; share > best.share)
      best = {_axis, GetBorder(bestBin + 1), share, best.cell};
    return {GetBorder(changeOver), GetBorder(changeOver + 1)};
  }

 private:
  float GetBorder(int bin) const { return static_cast<float>(_low + bin * _width); }

  int _axis;
  double _low, _width;
  int _total = 0;
  std::array<int, NbBins> _starts{}, _ends{};
};

PieceTree::PieceTree(CornerSource source) : _source(std::move(source)), _root(std::make_unique<Node>()) {}
PieceTree::~PieceTree() = default;

PieceTree::Shape PieceTree::MakeShape(const QORMathPoint corners[3], double distance) const {
  Shape shape;
  for (int k = 0; k < 3; ++k) shape.corners[k] = QORMathPoint() + (corners[k] - _origin) * _scale;
  const QORMathBox box(shape.corners[0], shape.corners[1], shape.corners[2]);
  double largest = 0;
  for (int axis = 0; axis < 3; ++axis)
    largest = std::max({largest, -box.GetLow()[axis], box.GetHigh()[axis]});
  shape.margin = distance * _scale + largest * ClipError;
  shape.box = RoundedOutwards(box, shape.margin);
  return shape;
}

void PieceTree::ChooseOrigin(int nbItems) {
  std::vector<QORMathPoint> samples;
  QORMathBox box;
  QORMathPoint corners[3];
  for (std::size_t item = 0; item < static_cast<std::size_t>(nbItems); item += nbItems / NbSamples + 1) {
    if (_source(static_cast<int>(item), corners) < 0 || !AreFinite(corners)) continue;
    samples.push_back(corners[0]);
    box.AddInside(QORMathBox(corners[0], corners[1], corners[2]));
  }
  if (samples.empty()) return;
  const auto median = samples.begin() + samples.size() / 2;
  double size = 0;
  for (int axis = 0; axis < 3; ++axis) {
    std::nth_element(samples.begin(), median, samples.end(),
                     [axis](const QORMathPoint& p, const QORMathPoint& q) { return p[axis] < q[axis]; });
    _origin[axis] = (*median)[axis];
    size = std::max(size, box.GetDiagonal()[axis]);
  }
  _scale = std::isnormal(size) ? std::ldexp(1.0, -std::ilogb(size)) : 1.0;
}

HRESULT PieceTree::Build(int nbItems, Poly::ThreadMode mode) {
  _root = std::make_unique<Node>();
  _grownLeaves.clear();
  _isRemoved.assign(nbItems, false);
  ChooseOrigin(nbItems);

  std::vector<Piece> pieces = Poly::LargeArray<Piece>(nbItems, mode);
  std::atomic<bool> hasFailed = false;
  Poly::ForEachIndex(nbItems, mode, [&](int item) {
    QORMathPoint corners[3];
    const int group = _source(item, corners);
    if (group < 0 || !AreFinite(corners))
      hasFailed = true;
    else
      pieces[item] = {MakeShape(corners, 0).box, item, group};
  });
  if (hasFailed) return E_FAIL;

  _root->pieces = std::move(pieces);
  for (const Piece& piece : _root->pieces) _root->groups |= MaskOfGroup(piece.group);
  Poly::TasksManager tasks(mode);
  BuildChild(*_root, tasks);
  return tasks.Wait();
}

PieceTree::Split PieceTree::ChooseSplit(const std::vector<Piece>& pieces) {
  // An odd stride does not fall into step with the pairs of triangles that grids consist of.
  const std::size_t stride = pieces.size() / NbSamples | 1;
  Split best;
  best.cell = pieces[0].box;
  for (std::size_t i = 0; i < pieces.size(); i += stride)
    for (int axis = 0; axis < 3; ++axis) {
      best.cell.low[axis] = std::min(best.cell.low[axis], pieces[i].box.low[axis]);
      best.cell.high[axis] = std::max(best.cell.high[axis], pieces[i].box.high[axis]);
    }

  // The longest axis comes first, and a split there that is nearly even is not improved on.
  constexpr double EvenEnough = 0.4;
  const auto lengthOf = [&](int axis) { return best.cell.high[axis] - best.cell.low[axis]; };
  std::array<int, 3> axes = {0, 1, 2};
  for (const int k : {0, 1, 0})
    if (lengthOf(axes[k]) < lengthOf(axes[k + 1])) std::swap(axes[k], axes[k + 1]);
  for (const int axis : axes) {
    std::array<float, 2> range = {best.cell.low[axis], best.cell.high[axis]};
    for (int pass = 0; pass <= MaxNarrowings && range[0] < range[1] && std::isfinite(range[1] - range[0]);
         ++pass) {
      Histogram histogram(axis, range[0], range[1]);
      histogram.Count(pieces, stride);
      range = histogram.Sweep(best);
      if (best.share >= LeastShare) break;
    }
    if (best.share >= EvenEnough) break;
  }
  return best;
}

void PieceTree::BuildChild(Node& node, Poly::TasksManager& tasks) const {
  const std::size_t size = node.pieces.size();
  const Split split = size < 2 * LeafSize ? Split() : ChooseSplit(node.pieces);
  if (split.share < LeastShare || split.share * size < LeafSize || !SplitPolygons(node, split)) {
    if (node.pieces.capacity() > 4 * size) node.pieces.shrink_to_fit();
    return;
  }
  for (Node* child : {&node.children[0], &node.children[1]}) {
    if (child->pieces.size() < TaskSize) {
      BuildChild(*child, tasks);
      continue;
    }
    tasks.PushTask([this, child, &tasks](bool) {
      BuildChild(*child, tasks);
      return S_OK;
    });
  }
}

/// Returns false, and leaves the node a leaf, if the split parts far less than its histogram promised. That
/// happens where the sample misleads, and among pieces that are only a few floats wide.
bool PieceTree::SplitPolygons(Node& node, const Split& split) const {
  const int axis = split.axis;
  std::size_t nbOnlyLower = 0, nbOnlyUpper = 0;
  for (const Piece& piece : node.pieces) {
    nbOnlyLower += piece.box.high[axis] < split.value;
    nbOnlyUpper += piece.box.low[axis] > split.value;
  }
  if (std::min(nbOnlyLower, nbOnlyUpper) < 0.5 * LeastShare * node.pieces.size()) return false;

  node.axis = static_cast<std::uint8_t>(axis);
  node.split = split.value;
  node.children = std::make_unique<Node[]>(2);
  Node &lower = node.children[0], &upper = node.children[1];
  const float longPiece = LongPieceShare * (split.cell.high[axis] - split.cell.low[axis]);

  // The lower child takes over the array; what stays in it moves to its front.
  std::vector<Piece>& pieces = lower.pieces = std::move(node.pieces);
  Poly::ReserveLarge(upper.pieces, pieces.size() - nbOnlyLower, Poly::CallingThread);
  std::size_t nbLower = 0;
  for (const Piece& piece : pieces) {
    Piece below = piece, above = piece;
    bool isBelow = piece.box.low[axis] <= split.value, isAbove = piece.box.high[axis] >= split.value;
    if (isBelow && isAbove) {
      below.box.high[axis] = above.box.low[axis] = split.value;
      QORMathPoint corners[3];
      if (piece.box.high[axis] - piece.box.low[axis] > longPiece && _source(piece.item, corners) >= 0) {
        const Shape shape = MakeShape(corners, 0);
        isBelow = shape.Tighten(below.box);
        isAbove = shape.Tighten(above.box);
      }
    }
    if (isAbove) {
      upper.pieces.push_back(above);
      upper.groups |= MaskOfGroup(above.group);
    }
    if (isBelow) {
      pieces[nbLower++] = below;
      lower.groups |= MaskOfGroup(below.group);
    }
  }
  pieces.resize(nbLower);
  return true;
}

/// Calls `visit(leaf, box)` for the leaves that a shape reaches, with the box of its part there. On a tree
/// that may be changed, the groups are added to the nodes on the way instead of being asked for.
template <class NodeType, class Visit>
void PieceTree::ForEachLeaf(NodeType& start, const Shape& shape, QORPolyBoxf box, GroupMask groups,
                            int nbForks, const Visit& visit) {
  for (NodeType* node = &start;;) {
    if constexpr (!std::is_const_v<NodeType>) node->groups |= groups;
    if ((node->groups & groups) == 0) return;
    if (!node->children) return visit(*node, box);
    const int axis = node->axis;
    const bool isBelow = box.low[axis] <= node->split, isAbove = box.high[axis] >= node->split;
    if (isBelow && isAbove) {
      const bool clips = ++nbForks > ForksWithoutClipping && shape.canBeClipped;
      QORPolyBoxf below = box;
      below.high[axis] = box.low[axis] = node->split;
      if (!clips || shape.Tighten(below))
        ForEachLeaf<NodeType>(node->children[0], shape, below, groups, nbForks, visit);
      if (clips && !shape.Tighten(box)) return;
    }
    node = &node->children[isAbove];
  }
}

HRESULT PieceTree::Append() {
  const int item = static_cast<int>(_isRemoved.size());
  QORMathPoint corners[3];
  const int group = _source(item, corners);
  _isRemoved.push_back(group < 0 || !AreFinite(corners));
  if (_isRemoved.back()) return E_FAIL;
  const Shape shape = MakeShape(corners, 0);
  ForEachLeaf(*_root, shape, shape.box, MaskOfGroup(group), 0, [&](Node& leaf, const QORPolyBoxf& box) {
    leaf.pieces.push_back({box, item, group});
    if (!std::exchange(leaf.hasGrown, true)) _grownLeaves.push_back(&leaf);
  });
  return S_OK;
}

void PieceTree::Rebuild(Poly::ThreadMode mode) {
  constexpr std::size_t LeavesPerTask = 32;
  const auto rebuild = [&](std::size_t begin, std::size_t end, unsigned) {
    Poly::TasksManager tasks(Poly::CallingThread);
    for (std::size_t i = begin; i < end; ++i) {
      Node& leaf = *_grownLeaves[i];
      leaf.hasGrown = false;
      std::erase_if(leaf.pieces, [this](const Piece& piece) { return _isRemoved[piece.item]; });
      BuildChild(leaf, tasks);
    }
    tasks.Wait();
  };
  Poly::ForEachRange(_grownLeaves.size(), LeavesPerTask, rebuild, mode);
  _grownLeaves.clear();
}

void PieceTree::Find(const Shape& shape, GroupMask groups, Found& found) const {
  found.items.clear();
  if (found.isAmong.size() < _isRemoved.size()) found.isAmong.resize(_isRemoved.size());
  std::size_t nbHits = 0;
  ForEachLeaf<const Node>(*_root, shape, shape.box, groups, 0, [&](const Node& leaf, const QORPolyBoxf& box) {
    if (found.hits.size() < nbHits + leaf.pieces.size()) found.hits.resize(2 * (nbHits + leaf.pieces.size()));
    const QORPolyBoxf reach = box;
    int* const hits = found.hits.data();
    std::size_t count = nbHits;
    for (const Piece& piece : leaf.pieces) {
      hits[count] = piece.item;
      const bool isWanted = (MaskOfGroup(piece.group) & groups) != 0;
      count += Meet(piece.box, reach) & isWanted;
    }
    nbHits = count;
  });
  for (std::size_t i = 0; i < nbHits; ++i) {
    const int item = found.hits[i];
    if (found.isAmong[item] || _isRemoved[item]) continue;
    found.isAmong[item] = true;
    found.items.push_back(item);
  }
  for (const int item : found.items) found.isAmong[item] = false;
}

void PieceTree::FindNear(const QORMathPoint corners[3], double distance, GroupMask groups,
                         Found& found) const {
  Find(MakeShape(corners, distance), groups, found);
}

void PieceTree::FindBelow(const QORMathPoint& point, Found& found) const {
  const QORMathPoint corners[3] = {point, point, point};
  Shape ray = MakeShape(corners, 0);
  ray.box.low[2] = -HUGE_VALF;
  ray.canBeClipped = false;
  Find(ray, AllGroups, found);
}

// ---- Neighbours

namespace {

constexpr int Width = 4, NbBounds = 6;
using Floats = float __attribute__((vector_size(Width * sizeof(float))));

Floats LoadFour(const float* values) {
  Floats loaded;
  std::memcpy(&loaded, values, sizeof(loaded));
  return loaded;
}

}  // namespace

PieceTree::Neighbours::Neighbours(const PieceTree& tree, std::span<const int> items)
    : _items(items.begin(), items.end()), _lastOccurrence(items.size(), -1) {
  std::vector<int> numberOfItem(tree._isRemoved.size(), -1);
  for (std::size_t i = 0; i < items.size(); ++i)
    if (items[i] >= 0) numberOfItem[items[i]] = static_cast<int>(i);
  const auto isGiven = [&](const Piece& piece) {
    return numberOfItem[piece.item] >= 0 && !tree._isRemoved[piece.item];
  };
  std::vector<const Node*> pending = {tree._root.get()}, leaves;
  std::size_t nbPieces = 0;
  while (!pending.empty()) {
    const Node* const node = pending.back();
    pending.pop_back();
    if (node->children) {
      pending.insert(pending.end(), {&node->children[1], &node->children[0]});
    } else if (std::any_of(node->pieces.begin(), node->pieces.end(), isGiven)) {
      leaves.push_back(node);
      nbPieces += (node->pieces.size() + Width - 1) / Width * Width;
    }
  }
  _leaves.reserve(leaves.size());
  _pieces.reserve(nbPieces);
  _bounds.reserve(NbBounds * nbPieces);
  for (const Node* leaf : leaves) AddLeaf(*leaf, tree._isRemoved, numberOfItem);
}

void PieceTree::Neighbours::AddLeaf(const Node& leaf, const std::vector<bool>& isRemoved,
                                    std::vector<int>& numberOfItem) {
  std::vector<const Piece*> pieces;
  for (const Piece& piece : leaf.pieces) {
    if (isRemoved[piece.item]) continue;
    pieces.push_back(&piece);
    if (int& number = numberOfItem[piece.item]; number < 0) {
      number = static_cast<int>(_items.size());
      _items.push_back(piece.item);
    }
  }
  std::sort(pieces.begin(), pieces.end(),
            [&](const Piece* a, const Piece* b) { return numberOfItem[a->item] < numberOfItem[b->item]; });

  const std::size_t firstPiece = _pieces.size(), firstBound = _bounds.size();
  const std::size_t nbFours = (pieces.size() + Width - 1) / Width;
  _pieces.resize(firstPiece + nbFours * Width);
  // Places beyond the last piece stay infinitely far away.
  _bounds.resize(firstBound + nbFours * Width * NbBounds, HUGE_VALF);
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const Piece& piece = *pieces[i];
    const int number = numberOfItem[piece.item];
    if (number < std::ssize(_lastOccurrence)) {
      _occurrences.push_back(
          {static_cast<int>(_leaves.size()), static_cast<int>(i), _lastOccurrence[number]});
      _lastOccurrence[number] = static_cast<int>(_occurrences.size()) - 1;
    }
    _pieces[firstPiece + i] = {number, piece.group};
    float* const bounds = &_bounds[firstBound + i / Width * Width * NbBounds + i % Width];
    for (int axis = 0; axis < 3; ++axis) {
      bounds[2 * axis * Width] = piece.box.low[axis];
      bounds[(2 * axis + 1) * Width] = -piece.box.high[axis];
    }
  }
  _leaves.push_back({firstPiece / Width, static_cast<int>(nbFours)});
}

void PieceTree::Neighbours::Find(int given, GroupMask groups, Found& found) const {
  found.numbers.clear();
  found.foundFor.resize(_items.size(), -1);
  for (int k = _lastOccurrence[given]; k >= 0; k = _occurrences[k].next) {
    const Leaf& leaf = _leaves[_occurrences[k].leaf];
    const int own = _occurrences[k].piece;
    const PlacedPiece* pieces = &_pieces[leaf.firstFour * Width];
    const float* bounds = &_bounds[leaf.firstFour * Width * NbBounds];
    // Two boxes meet if no bound of the one is above the negative of the opposite bound of the other one.
    float limits[NbBounds];
    for (int i = 0; i < NbBounds; ++i)
      limits[i] = -bounds[(own / Width * NbBounds + (i ^ 1)) * Width + own % Width];
    for (int four = own / Width; four < leaf.nbFours; ++four) {
      const float* const ofFour = bounds + four * Width * NbBounds;
      auto meet = LoadFour(ofFour) <= limits[0];
      for (int i = 1; i < NbBounds; ++i) meet &= LoadFour(ofFour + i * Width) <= limits[i];
      std::uint64_t pairs[2];
      std::memcpy(pairs, &meet, sizeof(pairs));
      if ((pairs[0] | pairs[1]) == 0) continue;
      for (int i = 0; i < Width; ++i) {
        const auto [number, group] = pieces[four * Width + i];
        if (!meet[i] || number <= given || (MaskOfGroup(group) & groups) == 0 ||
            found.foundFor[number] == given)
          continue;
        found.foundFor[number] = given;
        found.numbers.push_back(number);
      }
    }
  }
}

}  // namespace PolyOverlay
