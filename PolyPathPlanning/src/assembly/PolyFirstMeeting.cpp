// Finds the first step of a motion in which a body may meet something, by continuous collision detection: it
// looks at the whole space that the body sweeps, not at single placements. The body is taken at half time;
// whatever is farther from it than any of its points can travel until the beginning or the end of the stretch
// cannot be met. Where something is nearer, the stretch is halved, as in the dynamic collision checking of
// Schwarzer, Saha and Latombe. So a free way costs a few tests where there is room and many where it is
// tight.
//
// Within a stretch, two trees are descended at once, that of a fixed object (a) and that of the moving body
// (b). `SweptBoxes` compares their boxes by the fifteen axes that can separate two boxes (Gottschalk's test),
// each widened by the way of b. Its letters are those of that test: t leads from the centre of a to that of
// b, r is the turn of b, both seen along the axes of a; v is the way of b's centre in half a stretch.

#include "PolyFirstMeeting.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <vector>

#include "PolyFitBodies.h"
#include "QORAssert.h"
#include "QORIPolyMesh.h"
#include "QORMathBox.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyFace.h"

using namespace Poly::Planning;
using Poly::Clashes::PolyFittedPair, Poly::Clashes::PolyFittedTree, Poly::Clashes::PolyPlacedBody;

namespace {

using Node = QORBVHNodeConst;
using Triangle = std::array<QORMathPoint, 3>;

Triangle Place(const QORMathTransformation& placement, const Triangle& triangle) {
  return {placement * triangle[0], placement * triangle[1], placement * triangle[2]};
}

Triangle PlaceTriangle(const Node& leaf, int index, const QORMathTransformation& placement) {
  Triangle corners;
  QORPolyBVHAttribute::Get(leaf)->GetOwnerFace()->GetMesh()->GetTrianglePoints(
      leaf.GetTree().GetItems(leaf)[index].number, corners[0], corners[1], corners[2]);
  return Place(placement, corners);
}

/// Returns true if an axis keeps a triangle farther than `gap` from one that moves. It looks along the axes
/// that decide about prisms, which is what a triangle sweeps that does not turn.
bool AreKeptApart(const Triangle& fixed, const Triangle& begin, const Triangle& end, double gap) {
  const auto isAxis = [&](const QORMathVector& axis) {
    const double length = axis.Norm();
    if (!(length > 0)) return false;
    double low = HUGE_VAL, high = -HUGE_VAL;
    for (const Triangle* const triangle : {&begin, &end})
      for (const QORMathPoint& corner : *triangle) {
        const double height = axis * (corner - fixed[0]);
        low = std::min(low, height);
        high = std::max(high, height);
      }
    const double second = axis * (fixed[1] - fixed[0]), third = axis * (fixed[2] - fixed[0]);
    return low - std::max({0.0, second, third}) > gap * length ||
           std::min({0.0, second, third}) - high > gap * length;
  };
  QORMathVector fixedEdges[3], movingEdges[3];
  for (int i = 0; i < 3; ++i) {
    fixedEdges[i] = fixed[(i + 1) % 3] - fixed[i];
    movingEdges[i] = (begin[(i + 1) % 3] - begin[i]) + (end[(i + 1) % 3] - end[i]);
  }
  if (isAxis(fixedEdges[0] ^ fixedEdges[1]) || isAxis(movingEdges[0] ^ movingEdges[1])) return true;
  const QORMathVector way = (end[0] - begin[0]) + (end[1] - begin[1]) + (end[2] - begin[2]);
  for (int i = 0; i < 3; ++i)
    if (isAxis(way ^ fixedEdges[i]) || isAxis(way ^ movingEdges[i])) return true;
  for (const QORMathVector& fixedEdge : fixedEdges)
    for (const QORMathVector& movingEdge : movingEdges)
      if (isAxis(fixedEdge ^ movingEdge)) return true;
  return false;
}

/// In longer stretches than that, so many triangles come into question that halving them is quicker than
/// looking at each.
constexpr int MostStepsForTriangles = 2;

struct Moment {
  double time;
  QORMathTransformation placement;  ///< of the moving tree
};

/// Tells whether the fitted boxes of a fixed and a moving tree may meet during a stretch of time. The moving
/// one is taken at half time and carried forth and back along the way of its centre; what its other points do
/// beside that widens the gap.
class SweptBoxes {
 public:
  using Box = PolyFittedTree::Box;
  using Triangles = PolyFittedTree::Triangles;

  /// The moving box as the fixed one sees it, along its own axes from its own centre.
  struct View {
    double center[3], way[3];
    double axes[3][3];  ///< the last index counts the axes of the moving box
    double gap;
    double reach;  ///< the triangles in the boxes have to keep this distance at half time
  };

  /// The placements are those of the trees. `sag` is that of the stretch.
  SweptBoxes(const QORMathTransformation& fromWorld, const QORMathTransformation& begin,
             const QORMathTransformation& halfTime, const QORMathTransformation& end, double sag, double gap)
      : _halfTime(fromWorld * halfTime), _gap(gap + 2 * sag) {
    // Half of the difference of the two ends gives each point its way from the middle.
    const QORMathTransformation from = fromWorld * begin, to = fromWorld * end;
    double square = 0;
    for (int i = 0; i < 3; ++i) {
      _way[i] = 0.5 * (to.GetMatrix().GetColumn(i + 1) - from.GetMatrix().GetColumn(i + 1));
      square += _way[i].SquareNorm();
    }
    _shift = 0.5 * (to.GetVector() - from.GetVector());
    _turn = std::sqrt(square);
  }

  /// Only if they may, the view is complete.
  bool MayMeet(const Box& a, const Box& b, View& view) const {
    const QORMathVector way = _shift + b.center.x * _way[0] + b.center.y * _way[1] + b.center.z * _way[2];
    const double gap = _gap + _turn * b.half.Norm();
    const QORMathVector apart = _halfTime * b.center - a.center;
    auto& [t, v, r, viewedGap, reach] = view;
    double size[3][3];
    const QORMathVector axes[3] = {_halfTime * b.axes[0], _halfTime * b.axes[1], _halfTime * b.axes[2]};
    for (int i = 0; i < 3; ++i) {
      t[i] = a.axes[i] * apart;
      v[i] = a.axes[i] * way;
      for (int j = 0; j < 3; ++j) {
        r[i][j] = a.axes[i] * axes[j];
        size[i][j] = std::abs(r[i][j]);
      }
      if (std::abs(t[i]) - std::abs(v[i]) - a.half[i] -
              (size[i][0] * b.half[0] + size[i][1] * b.half[1] + size[i][2] * b.half[2]) >
          gap)
        return false;
    }
    for (int j = 0; j < 3; ++j)
      if (std::abs(r[0][j] * t[0] + r[1][j] * t[1] + r[2][j] * t[2]) -
              std::abs(r[0][j] * v[0] + r[1][j] * v[1] + r[2][j] * v[2]) - b.half[j] -
              (size[0][j] * a.half[0] + size[1][j] * a.half[1] + size[2][j] * a.half[2]) >
          gap)
        return false;
    // The directions across an edge of each are no longer than 1, so their gaps are no larger than they seem.
    for (int i = 0; i < 3; ++i) {
      const int i1 = (i + 1) % 3, i2 = (i + 2) % 3;
      for (int j = 0; j < 3; ++j) {
        const int j1 = (j + 1) % 3, j2 = (j + 2) % 3;
        if (std::abs(t[i2] * r[i1][j] - t[i1] * r[i2][j]) - std::abs(v[i2] * r[i1][j] - v[i1] * r[i2][j]) -
                a.half[i1] * size[i2][j] - a.half[i2] * size[i1][j] - b.half[j1] * size[i][j2] -
                b.half[j2] * size[i][j1] >
            gap)
          return false;
      }
    }
    viewedGap = gap;
    reach = way.Norm() + gap;
    return true;
  }

  /// Returns those of the chosen triangles, a bit for each, that the viewed box may meet. The box of a leaf
  /// can be nearly empty, as where it holds pieces of several posts.
  static unsigned ChooseMet(const Box& a, const Box& b, const View& view, unsigned chosen) {
    constexpr double Rounding = 2e-6;  // some twenty roundings of floats
    const Triangles& triangles = *a.triangles;
    double size = view.gap;
    for (int i = 0; i < 3; ++i)
      size += std::abs(view.center[i]) + std::abs(view.way[i]) + a.half[i] + b.half[i];
    const double margin = view.gap + Rounding * size;
    const auto isMissed = [&](int triangle) {
      for (int plane = 0; plane < Triangles::NbPlanes; ++plane) {
        const float* const n = triangles.normals[triangle][plane];
        const auto along = [n](double x, double y, double z) { return n[0] * x + n[1] * y + n[2] * z; };
        const double height = along(view.center[0], view.center[1], view.center[2]);
        double half = margin + std::abs(along(view.way[0], view.way[1], view.way[2]));
        for (int j = 0; j < 3; ++j)
          half += b.half[j] * std::abs(along(view.axes[0][j], view.axes[1][j], view.axes[2][j]));
        if (height - half > triangles.offsets[triangle][plane]) return true;
        if (plane == 0 && height + half < triangles.bottoms[triangle]) return true;
      }
      return false;
    };
    chosen &= (1u << triangles.count) - 1;
    for (unsigned left = chosen; left; left &= left - 1)
      if (isMissed(std::countr_zero(left))) chosen &= ~(left & -left);
    return chosen;
  }

 private:
  QORMathTransformation _halfTime;
  QORMathVector _way[3], _shift;
  double _turn;  ///< how far a point at a distance of 1 from another one moves beside it, at most
  double _gap;
};

class MeetingSearch {
 public:
  MeetingSearch(const QORBVHTreeSet& scene, const QORBVHTree& body, const BodyMotion& motion,
                const FirstMeeting::GetGap& getGap, double largestGap)
      : _scene(scene),
        _body(body),
        _motion(motion),
        _getGap(getGap),
        _largestGap(std::max(largestGap, 0.0)),
        _box(body.GetRoot()->GetBox()),
        _inBody(PolyPlacedBody{*body.GetRoot(), {}}.GetCellPlacement()),
        _obstacleOfNode(scene.BorrowTree()->GetNbNodes(), NotAsked) {}

  int Find(int begin, int end) { return Find(begin, GetMoment(begin), end, GetMoment(end)); }

 private:
  static constexpr int NotAsked = -2, LeftOut = -1;
  using NodePair = std::pair<const Node*, const Node*>;  ///< of an obstacle and of the body
  struct OpenPair {
    const Node *first, *second;
    unsigned chosen = ~0u;  ///< the triangles of the first, if that is a leaf, that may be met
  };

  struct Stretch {
    const Moment &begin, &middle, &end;
    bool isShort;
    double sag, reach;  ///< no point is farther from its place in the middle
  };

  /// An object of the scene that the body may meet.
  struct Obstacle {
    PolyPlacedBody object;
    double gap;
    QORMathTransformation fromWorld, ofMeshes;
    const PolyFittedTree *boxes, *boxesOfBody;  ///< null unless both keep lengths
    double margin;                              ///< against the rounding of those boxes
  };

  Moment GetMoment(double step) const {
    const double time = step / _motion.nbSteps;
    return {time, _motion.place(time)};
  }

  int Find(int firstStep, const Moment& begin, int lastStep, const Moment& end) {
    const int nbSteps = lastStep - firstStep, half = firstStep + nbSteps / 2;
    QOR_ASSERT(nbSteps > 0 && begin.time <= end.time);
    const Moment middle = GetMoment(firstStep + 0.5 * nbSteps);
    if (!MayMeet(begin, middle, end, nbSteps <= MostStepsForTriangles)) return lastStep;
    if (nbSteps == 1) return firstStep;
    const Moment cut = nbSteps % 2 == 0 ? middle : GetMoment(half);
    const int first = Find(firstStep, begin, half, cut);
    return first < half ? first : Find(half, cut, lastStep, end);
  }

  bool MayMeet(const Moment& begin, const Moment& middle, const Moment& end, bool isShort) {
    const double share = end.time - begin.time;
    const Stretch stretch{
        begin, middle, end, isShort, share * share * _motion.sag, 0.5 * share * _motion.length};
    // What was in the way of a longer stretch is most likely in the way of its halves.
    if (_inTheWay.obstacle != NotAsked &&
        MayMeet(_inTheWay.obstacle, *_inTheWay.leaves.first, *_inTheWay.leaves.second, stretch))
      return true;
    const QORPolyBoxf around = GetBoxAround(middle.placement, stretch.reach + _largestGap);
    const QORBVHTree& objects = *_scene.BorrowTree();
    const Poly::BoxOverlap meets;
    _objects.assign(1, objects.GetRoot());
    while (!_objects.empty()) {
      const Node& node = *_objects.back();
      _objects.pop_back();
      if (!meets(node.GetBox(), around)) continue;
      for (const Node& child : node.GetChildren()) _objects.push_back(&child);
      if (!node.IsLeaf()) continue;
      int& obstacle = _obstacleOfNode[objects.GetIndex(node)];
      if (obstacle == NotAsked) obstacle = AddObstacle(node);
      if (obstacle == LeftOut) continue;
      const Node& root = _obstacles[obstacle].object.root;
      if (MayMeet(obstacle, SkipSingleNodes(root), SkipSingleNodes(*_body.GetRoot()), stretch)) return true;
    }
    return false;
  }

  int AddObstacle(const Node& node) {
    if (!_scene.IsActivated(node)) return LeftOut;
    const QORBVHTree& tree = *_scene.GetTree(node);
    const std::optional<double> gap = _getGap(_scene.GetObjectId(node), tree);
    QORMathTransformation fromWorld;
    if (!gap || FAILED(_scene.GetPosition(node).ComputeInverse(fromWorld))) return LeftOut;
    const PolyPlacedBody object{*tree.GetRoot(), _scene.GetPosition(node)};
    Obstacle obstacle{.object = object,
                      .gap = *gap,
                      .fromWorld = fromWorld,
                      .ofMeshes = object.GetCellPlacement(),
                      .boxes = nullptr,
                      .boxesOfBody = nullptr,
                      .margin = 0};
    // Rounding grows with the distance from the origin, and on a way that is largest at one of its ends.
    const auto atBegin = FitBodies(object, {*_body.GetRoot(), _motion.place(0)}),
               atEnd = FitBodies(object, {*_body.GetRoot(), _motion.place(1)});
    if (atBegin && atEnd) {
      const auto known = [] { return nullptr; };  // they have just been fitted
      obstacle.boxes = tree.GetFittedTree(known);
      obstacle.boxesOfBody = _body.GetFittedTree(known);
      obstacle.margin = 2 * std::max(atBegin->GetMargin(), atEnd->GetMargin());
    }
    _obstacles.push_back(obstacle);
    return static_cast<int>(_obstacles.size()) - 1;
  }

  /// Looks below two nodes of an obstacle and the body.
  bool MayMeet(int number, const Node& first, const Node& second, const Stretch& stretch) {
    const Obstacle& obstacle = _obstacles[number];
    _left.assign(1, {&first, &second});
    const auto leaves =
        obstacle.boxes ? FindLeaves(obstacle, stretch) : FindUnfittedLeaves(obstacle, stretch);
    if (!leaves.first) return false;
    _inTheWay = {number, leaves};
    return true;
  }

  NodePair FindLeaves(const Obstacle& obstacle, const Stretch& stretch) {
    const SweptBoxes swept(obstacle.fromWorld, stretch.begin.placement, stretch.middle.placement,
                           stretch.end.placement, stretch.sag, std::max(obstacle.gap, 0.0) + obstacle.margin);
    const PolyFittedPair pair(*obstacle.boxes, *obstacle.boxesOfBody,
                              obstacle.fromWorld * stretch.middle.placement, obstacle.margin);
    while (!_left.empty()) {
      auto [a, b, chosen] = _left.back();
      _left.pop_back();
      const auto &boxA = obstacle.boxes->GetBox(*a), &boxB = obstacle.boxesOfBody->GetBox(*b);
      SweptBoxes::View view;
      if (!swept.MayMeet(boxA, boxB, view)) continue;
      if (a->IsLeaf() && !(chosen = SweptBoxes::ChooseMet(boxA, boxB, view, chosen))) continue;
      if (a->IsLeaf() && b->IsLeaf()) {
        if (!stretch.isShort) return {a, b};
        pair.FindCandidates(*a, *b, view.reach, _candidates);
        for (const auto& [first, second, bound] : _candidates)
          if (chosen >> first & 1 && DoMeet(obstacle, *a, first, *b, second, stretch)) return {a, b};
      } else if (pair.SplitsFirst(*a, *b)) {
        for (const Node& child : a->GetChildren()) _left.push_back({&child, b});
      } else {
        for (const Node& child : b->GetChildren()) _left.push_back({a, &child, chosen});
      }
    }
    return {};
  }

  /// Does the same for objects that are stretched, by boxes along the axes.
  NodePair FindUnfittedLeaves(const Obstacle& obstacle, const Stretch& stretch) {
    const auto mayMeet = obstacle.object.GetOverlap({*_body.GetRoot(), stretch.middle.placement},
                                                    stretch.reach + std::max(obstacle.gap, 0.0));
    while (!_left.empty()) {
      const auto [a, b, all] = _left.back();
      _left.pop_back();
      if (!mayMeet) return {a, b};
      if (!(*mayMeet)(*a, *b)) continue;
      if (!a->IsLeaf()) {
        for (const Node& child : a->GetChildren()) _left.push_back({&child, b});
      } else if (!b->IsLeaf()) {
        for (const Node& child : b->GetChildren()) _left.push_back({a, &child});
      } else {
        if (!stretch.isShort) return {a, b};
        const int nbFirst = std::ssize(a->GetTree().GetItems(*a)),
                  nbSecond = std::ssize(b->GetTree().GetItems(*b));
        for (int i = 0; i < nbFirst; ++i)
          for (int j = 0; j < nbSecond; ++j)
            if (DoMeet(obstacle, *a, i, *b, j, stretch)) return {a, b};
      }
    }
    return {};
  }

  /// The nodes above have the same box.
  static const Node& SkipSingleNodes(const Node& root) {
    const Node* node = &root;
    while (node->GetNbChildren() == 1) node = node->GetChild(1);
    return *node;
  }

  bool DoMeet(const Obstacle& obstacle, const Node& a, int first, const Node& b, int second,
              const Stretch& stretch) const {
    const Triangle fixed = PlaceTriangle(a, first, obstacle.ofMeshes);
    const Triangle moving = PlaceTriangle(b, second, _inBody);
    return (!_motion.isLeaving || IsEntering(fixed, moving, stretch)) &&
           DoMeet(fixed, moving, obstacle.gap, stretch.begin, stretch.end);
  }

  /// Returns true if a corner of the moving triangle goes against the normal of the fixed one.
  bool IsEntering(const Triangle& fixed, const Triangle& moving, const Stretch& stretch) const {
    const QORMathVector normal = (fixed[1] - fixed[0]) ^ (fixed[2] - fixed[0]);
    return std::ranges::any_of(moving, [&](const QORMathPoint& corner) {
      const QORMathVector way = stretch.end.placement * corner - stretch.begin.placement * corner;
      return way * normal < -_motion.nearMiss * normal.Norm();
    });
  }

  /// Returns true if the moving triangle, which is given in the frame of its tree, comes nearer than `gap`.
  /// Its hull may do so where the triangle itself does not, so time is halved until the triangle touches or
  /// hardly moves.
  bool DoMeet(const Triangle& fixed, const Triangle& moving, double gap, const Moment& begin,
              const Moment& end) const {
    const double share = end.time - begin.time;
    const Triangle first = Place(begin.placement, moving), last = Place(end.placement, moving);
    if (AreKeptApart(fixed, first, last, gap + share * share * _motion.sag)) return false;
    double squareWay = 0;
    for (int i = 0; i < 3; ++i) squareWay = std::max(squareWay, (last[i] - first[i]).SquareNorm());
    if (!(squareWay > _motion.nearMiss * _motion.nearMiss)) return true;
    const double half = 0.5 * (begin.time + end.time);
    if (!(begin.time < half && half < end.time)) return true;  // a way so long that time has no finer steps
    const Moment middle{half, _motion.place(half)};
    const Triangle between = Place(middle.placement, moving);
    if (!AreKeptApart(fixed, between, between, gap)) return true;
    return DoMeet(fixed, moving, gap, begin, middle) || DoMeet(fixed, moving, gap, middle, end);
  }

  /// Returns an upright box around the placed body, widened by a distance.
  QORPolyBoxf GetBoxAround(const QORMathTransformation& placement, double distance) const {
    const QORMathPoint center = placement * _box.GetBoxCenter();
    QORMathVector half(distance, distance, distance);
    for (int i = 0; i < 3; ++i) {
      const QORMathVector arm = 0.5 * _box.GetDiagonal()[i] * placement.GetMatrix().GetColumn(i + 1);
      half += QORMathVector(std::abs(arm.x), std::abs(arm.y), std::abs(arm.z));
    }
    return QORPolyBoxf(QORMathBox(center - half, center + half));
  }

  const QORBVHTreeSet& _scene;
  const QORBVHTree& _body;
  const BodyMotion& _motion;
  const FirstMeeting::GetGap& _getGap;
  const double _largestGap;
  const QORMathBox _box;
  const QORMathTransformation _inBody;
  std::vector<int> _obstacleOfNode;  ///< by the object's place in the tree of the scene
  std::vector<Obstacle> _obstacles;
  struct {
    int obstacle = NotAsked;
    NodePair leaves;
  } _inTheWay;  ///< of the last stretch in which something may be met
  // Memory for all searches.
  std::vector<const Node*> _objects;
  std::vector<OpenPair> _left;
  std::vector<PolyFittedPair::Candidate> _candidates;
};

}  // namespace

int FirstMeeting::Find(const GetGap& getGap, double largestGap, int begin, int end) const {
  if (!(begin < end) || !_scene.BorrowTree()) return end;
  return MeetingSearch(_scene, _body, _motion, getGap, largestGap).Find(begin, end);
}

bool Poly::Planning::HoldsTriangles(const QORBVHTree& tree) {
  const QORPolyBVHAttribute* const root =
      tree.GetRoot() ? QORPolyBVHAttribute::Get(*tree.GetRoot()) : nullptr;
  return root && root->GetPolyBody() && !root->TestFlag(root->HasAnalyticFaces) &&
         PolyPlacedBody{*tree.GetRoot(), {}}.GetCellDimension() == 2;
}
