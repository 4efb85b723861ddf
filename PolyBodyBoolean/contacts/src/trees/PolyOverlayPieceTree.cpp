#include "PolyOverlayPieceTree.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <optional>
#include <type_traits>
#include <utility>

#include "PolyFloats.h"
#include "PolyIndexLoops.h"
#include "PolyOverlayTrianglePolygon.h"
#include "PolyTasksManager.h"
#include "QORPolyMathGeoDistanceUtil.h"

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

/// Returns how far the opposite side of a triangle stays away from its corner k.
double GetReach(const QORMathPoint corners[3], int k) {
  return std::sqrt(QORPolyMathGeoDistanceUtil::SqDistanceMin_PointSegment(
      corners[k], {corners[(k + 1) % 3], corners[(k + 2) % 3]}));
}

}  // namespace

struct PieceTree::Piece {
  QORPolyBoxf box;
  int item;
  int group;
};

/// Triangles around one common corner, the hub, whose opposite sides all lie far outside of the leaf. If two
/// of them have more in common than the hub, they also meet out there, in other leaves, where they can be
/// told apart by their boxes.
struct PieceTree::Fan {
  /// They do not come nearer to the hub than so many times the radius of the leaf.
  static constexpr double LeastReach = 1.1;

  QORMathPoint hub;
  double radius;           ///< how far the leaf reaches from the hub
  double reach;            ///< how far its smallest triangle does
  std::size_t begin, end;  ///< among the pieces of the leaf, where those of each group lie together

  /// Calls `visit(piece)` for the first piece of each group that is still there.
  template <class Visit>
  void ForEachFirst(const std::vector<Piece>& pieces, const std::vector<bool>& isRemoved,
                    const Visit& visit) const;
};

/// A corner that many triangles have in common, and how far their opposite sides are away from it.
struct PieceTree::Hub {
  QORMathPoint point;
  double reach;
};

struct PieceTree::Node {
  std::unique_ptr<Node[]> children;  ///< lower and upper; none in a leaf
  GroupMask groups = 0;              ///< of all that is, or once was, below
  float split = 0;
  std::uint8_t axis = 0;
  bool hasGrown = false;
  std::vector<Piece> pieces;  ///< of a leaf
  std::vector<Fan> fans;      ///< in the order of their pieces
};

template <class Visit>
void PieceTree::Fan::ForEachFirst(const std::vector<Piece>& pieces, const std::vector<bool>& isRemoved,
                                  const Visit& visit) const {
  for (std::size_t i = begin; i < end;) {
    if (isRemoved[pieces[i].item]) {
      ++i;
      continue;
    }
    visit(pieces[i]);
    const auto isOfGroup = [group = pieces[i].group](const Piece& piece) { return piece.group == group; };
    i = std::partition_point(pieces.begin() + i, pieces.begin() + end, isOfGroup) - pieces.begin();
  }
}

/// A triangle in the tree's frame, with all that lies within a margin of it.
struct PieceTree::Shape {
  const QORMathPoint* given = nullptr;  ///< the corners outside of the frame
  double distance = 0;                  ///< the margin, likewise
  QORMathPoint corners[3];
  double margin = 0;
  QORPolyBoxf box;
  bool canBeClipped = true;

  /// Returns true if the shape belongs to a fan, or to another one whose hub lies within the distance. What
  /// it comes near beyond the hub is then found in other leaves.
  bool IsOfFan(const Fan& fan) const {
    // Where the shape's opposite side comes near a triangle of the fan, that place lies at least the shape's
    // reach away from the fan's hub, less two distances: to the place, and between the hubs.
    const double least = Fan::LeastReach * fan.radius + 3 * distance;
    if (fan.reach < least) return false;
    for (int k = 0; k < 3; ++k)
      if ((given[k] == fan.hub || given[k].SquareDistanceTo(fan.hub) < distance * distance) &&
          GetReach(given, k) >= least)
        return true;
    return false;
  }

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
  shape.given = corners;
  shape.distance = distance;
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

/// Looks for a corner that about half of the pieces have in common. It may be missed.
std::optional<PieceTree::Hub> PieceTree::FindHub(std::span<const Piece> pieces) const {
  constexpr std::size_t NbLooks = 8, LeastHits = 4;
  const auto pieceAt = [&](std::size_t i) -> const Piece& { return pieces[i * pieces.size() / NbLooks]; };
  // Boxes around one point meet, which seldom holds elsewhere.
  std::size_t nbMeeting = 0;
  for (std::size_t i = 0; i < NbLooks; ++i)
    for (std::size_t j = 0; j < i; ++j) nbMeeting += Meet(pieceAt(i).box, pieceAt(j).box);
  if (nbMeeting < LeastHits * (LeastHits - 1) / 2) return {};

  QORMathPoint corners[NbLooks][3];
  for (std::size_t i = 0; i < NbLooks; ++i)
    if (_source(pieceAt(i).item, corners[i]) < 0) return {};
  for (std::size_t i = 0; i + LeastHits <= NbLooks; ++i)
    for (const QORMathPoint& hub : corners[i]) {
      std::vector<double> reaches;
      for (const auto& triangle : corners)
        if (const auto k = std::find(triangle, triangle + 3, hub) - triangle; k < 3)
          reaches.push_back(GetReach(triangle, static_cast<int>(k)));
      if (reaches.size() < LeastHits) continue;
      std::ranges::sort(reaches);
      return Hub{hub, reaches[reaches.size() / 4]};
    }
  return {};
}

/// Returns how far a node reaches from a place.
double PieceTree::GetRadius(const QORPolyBoxf& cell, const QORMathPoint& place) const {
  const QORMathPoint centre = QORMathPoint() + (place - _origin) * _scale;
  QORMathVector farthest;
  for (int axis = 0; axis < 3; ++axis)
    farthest[axis] = std::max(centre[axis] - cell.low[axis], cell.high[axis] - centre[axis]);
  return farthest.Norm() / _scale;
}

/// Cuts off what lies far from a hub, seen from the reach of its triangles. The share of the split is 0 if
/// there is nothing of that kind, or nothing else.
PieceTree::Split PieceTree::SplitBesideHub(const QORPolyBoxf& cell, const Hub& hub) const {
  // What is left reaches at most 0.65 times as far as the triangles, so that these can form a fan there.
  constexpr double Near = 1.0 / 4, Far = 1.5 * Near;
  const QORMathPoint centre = QORMathPoint() + (hub.point - _origin) * _scale;
  const double reach = hub.reach * _scale;
  Split split;
  split.cell = cell;
  double farthest = Far * reach;
  for (int axis = 0; axis < 3; ++axis) {
    const double below = centre[axis] - cell.low[axis], above = cell.high[axis] - centre[axis];
    if (std::min(below, above) < -Near / 2 * reach) return {};  // It has been cut off.
    const auto value = static_cast<float>(centre[axis] + (above > below ? Near : -Near) * reach);
    const bool partsFloats = cell.low[axis] < value && value < cell.high[axis];
    if (std::max(below, above) <= farthest || !partsFloats) continue;
    farthest = std::max(below, above);
    split.axis = axis;
    split.value = value;
    split.share = 1;
  }
  return split;
}

/// Makes a node a leaf if nearly all of it belongs to fans.
bool PieceTree::GatherFans(Node& node, const QORPolyBoxf& cell) const {
  std::vector<Piece> pieces = node.pieces;
  std::vector<Fan> fans;
  std::size_t nbOthers = pieces.size();
  while (nbOthers >= 2 * LeafSize) {
    const std::optional<Hub> hub = FindHub(std::span(pieces).first(nbOthers));
    if (!hub) return false;
    const double radius = GetRadius(cell, hub->point), leastReach = Fan::LeastReach * radius;
    if (hub->reach < leastReach) return false;
    double fanReach = HUGE_VAL;
    const auto isOutside = [&](const Piece& piece) {
      QORMathPoint corners[3];
      if (_source(piece.item, corners) < 0) return true;
      const auto k = std::find(corners, corners + 3, hub->point) - corners;
      const double reach = k == 3 ? 0 : GetReach(corners, static_cast<int>(k));
      if (reach < leastReach) return true;
      fanReach = std::min(fanReach, reach);
      return false;
    };
    const auto end = pieces.begin() + nbOthers, begin = std::stable_partition(pieces.begin(), end, isOutside);
    if (end - begin < std::ptrdiff_t{LeafSize}) return false;
    std::stable_sort(begin, end, [](const Piece& a, const Piece& b) { return a.group < b.group; });
    const std::size_t first = begin - pieces.begin();
    fans.insert(fans.begin(), {hub->point, radius, fanReach, first, nbOthers});
    nbOthers = first;
  }
  node.pieces = std::move(pieces);
  node.fans = std::move(fans);
  return true;
}

void PieceTree::BuildChild(Node& node, Poly::TasksManager& tasks) const {
  const std::size_t size = node.pieces.size();
  node.fans.clear();
  Split split;
  if (size >= 2 * LeafSize) {
    // Around a hub no place parts the triangles, so that the ordinary split would find none.
    if (const std::optional<Hub> hub = FindHub(node.pieces)) {
      QORPolyBoxf cell = node.pieces[0].box;
      for (const Piece& piece : node.pieces) cell.AddInside(piece.box);
      split = SplitBesideHub(cell, *hub);
      if (split.share == 0 && GatherFans(node, cell)) return;
    }
    if (split.share == 0) split = ChooseSplit(node.pieces);
  }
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
  if (split.share < 1 && std::min(nbOnlyLower, nbOnlyUpper) < 0.5 * LeastShare * node.pieces.size())
    return false;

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
  ForEachLeaf(*_root, shape, shape.box, MaskOfGroup(group), 0, [&](Node& leaf, QORPolyBoxf box) {
    // The way down has clipped it only after some forks, and pieces that are too large would never be parted.
    if (box != shape.box && !shape.Tighten(box)) return;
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
    const auto look = [&](const Piece& piece) {
      hits[count] = piece.item;
      const bool isWanted = (MaskOfGroup(piece.group) & groups) != 0;
      count += Meet(piece.box, reach) & isWanted;
    };
    auto next = leaf.pieces.begin();
    for (const Fan& fan : leaf.fans) {
      if (!shape.IsOfFan(fan)) continue;
      std::for_each(next, leaf.pieces.begin() + fan.begin, look);
      fan.ForEachFirst(leaf.pieces, _isRemoved, look);
      next = leaf.pieces.begin() + fan.end;
    }
    std::for_each(next, leaf.pieces.end(), look);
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

constexpr int Width = Poly::NbFloats, NbBounds = 6;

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
      nbPieces += (node->pieces.size() + Width - 1) / Width * Width + node->fans.size() * Width;
    }
  }
  _leaves.reserve(leaves.size());
  Poly::ReserveLarge(_pieces, nbPieces, Poly::CallingThread);
  Poly::ReserveLarge(_bounds, NbBounds * nbPieces, Poly::CallingThread);
  for (const Node* leaf : leaves) AddLeaf(*leaf, tree._isRemoved, numberOfItem);
}

void PieceTree::Neighbours::AddLeaf(const Node& leaf, const std::vector<bool>& isRemoved,
                                    std::vector<int>& numberOfItem) {
  std::vector<std::vector<const Piece*>> sections(1 + leaf.fans.size());
  const auto addPieces = [&](std::size_t begin, std::size_t end, std::size_t section) {
    for (std::size_t i = begin; i < end; ++i)
      if (!isRemoved[leaf.pieces[i].item]) sections[section].push_back(&leaf.pieces[i]);
  };
  std::size_t next = 0;
  for (std::size_t i = 0; i < leaf.fans.size(); ++i) {
    const Fan& fan = leaf.fans[i];
    addPieces(next, fan.begin, 0);
    addPieces(fan.begin, fan.end, i + 1);
    fan.ForEachFirst(leaf.pieces, isRemoved, [&](const Piece& piece) { sections[0].push_back(&piece); });
    next = fan.end;
  }
  addPieces(next, leaf.pieces.size(), 0);

  const std::size_t firstFour = _pieces.size() / Width;
  _leaves.push_back({firstFour, 0});
  for (std::vector<const Piece*>& section : sections) {
    for (const Piece* piece : section)
      if (int& number = numberOfItem[piece->item]; number < 0) {
        number = static_cast<int>(_items.size());
        _items.push_back(piece->item);
      }
    std::ranges::sort(section, {}, [&](const Piece* piece) { return numberOfItem[piece->item]; });
    AddSection(section, &section != &sections[0], numberOfItem);
  }
  _leaves.back().nbFours = static_cast<int>(_pieces.size() / Width - firstFour);
}

void PieceTree::Neighbours::AddSection(std::span<const Piece* const> section, bool isFan,
                                       std::span<const int> numberOfItem) {
  const std::size_t firstPiece = _pieces.size(), firstBound = _bounds.size();
  const std::size_t nbFours = (section.size() + Width - 1) / Width;
  const int firstFour = static_cast<int>(firstPiece / Width - _leaves.back().firstFour);
  _pieces.resize(firstPiece + nbFours * Width);
  // Places beyond the last piece stay infinitely far away.
  _bounds.resize(firstBound + nbFours * Width * NbBounds, HUGE_VALF);
  for (std::size_t i = 0; i < section.size(); ++i) {
    const Piece& piece = *section[i];
    const int number = numberOfItem[piece.item], four = firstFour + static_cast<int>(i / Width);
    if (number < std::ssize(_lastOccurrence)) {
      _occurrences.push_back({static_cast<int>(_leaves.size()) - 1,
                              four * Width + static_cast<int>(i % Width), _lastOccurrence[number], firstFour,
                              isFan ? firstFour + static_cast<int>(nbFours) : four});
      _lastOccurrence[number] = static_cast<int>(_occurrences.size()) - 1;
    }
    _pieces[firstPiece + i] = {number, piece.group};
    float* const bounds = &_bounds[firstBound + i / Width * Width * NbBounds + i % Width];
    for (int axis = 0; axis < 3; ++axis) {
      bounds[2 * axis * Width] = piece.box.low[axis];
      bounds[(2 * axis + 1) * Width] = -piece.box.high[axis];
    }
  }
}

void PieceTree::Neighbours::Find(int given, GroupMask groups, Found& found) const {
  found.numbers.clear();
  found.foundFor.resize(_items.size(), -1);
  for (int k = _lastOccurrence[given]; k >= 0; k = _occurrences[k].next) {
    const Occurrence& occurrence = _occurrences[k];
    const Leaf& leaf = _leaves[occurrence.leaf];
    const int own = occurrence.piece;
    const PlacedPiece* pieces = &_pieces[leaf.firstFour * Width];
    const float* bounds = &_bounds[leaf.firstFour * Width * NbBounds];
    // Two boxes meet if no bound of the one is above the negative of the opposite bound of the other one.
    float limits[NbBounds];
    for (int i = 0; i < NbBounds; ++i)
      limits[i] = -bounds[(own / Width * NbBounds + (i ^ 1)) * Width + own % Width];
    for (int four = 0; four < leaf.nbFours; ++four) {
      if (four == occurrence.skippedBegin) four = occurrence.skippedEnd;
      if (four == leaf.nbFours) break;
      const float* const ofFour = bounds + four * Width * NbBounds;
      auto meet = Poly::ReadFloats(ofFour) <= limits[0];
      for (int i = 1; i < NbBounds; ++i) meet &= Poly::ReadFloats(ofFour + i * Width) <= limits[i];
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
