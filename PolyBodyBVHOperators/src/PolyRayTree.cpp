/*
 * Builds a tree for casting rays at one object from the leaves of its bounding volume tree.
 * Builder first collects the readable triangles with their faces, then boxes them in coordinates
 * scaled to the object, and then divides them from the top down. A node has up to Width children,
 * and a leaf is a group of up to Width triangles. The triangle list is reordered in place on the
 * way, and ranges are positions in it. Centre and radius must be known before corners are asked
 * for, as these are scaled by them.
 */
#include "PolyRayTree.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "PolyFloats.h"
#include "PolyLargeArray.h"
#include "QORIPolyMesh.h"
#include "QORPolyBVHAttribute.h"

namespace Poly::Rays {

namespace {

// Starts out empty, with low above high, so that the first box added is taken over as it is and
// adding an empty box changes nothing.
struct Box {
  Floats low = Floats{} + HUGE_VALF, high = Floats{} - HUGE_VALF;  ///< the fourth number is not used

  void Add(const Box& other) {
    low = Min(low, other.low);
    high = Max(high, other.high);
  }
  /// Half of the surface.
  float GetArea() const {
    const Floats size = high - low;
    return size[0] * size[1] + size[1] * size[2] + size[2] * size[0];
  }
  /// Twice the centre.
  Floats GetCenter2() const { return low + high; }
};

}  // namespace

class PolyRayTree::Builder {
 public:
  explicit Builder(PolyRayTree& tree) : _tree(tree) {}

  void Run(const QORBVHTree& tree) {
    ReadTriangles(tree);
    if (!(_tree._radius > 0.0)) return;  // a ray meets no triangle without area
    Range all{0, _triangles.size(), {}, {}};
    for (Triangle& triangle : _triangles) {
      const auto corners = GetCorners(triangle);
      for (const Floats& corner : corners) triangle.box.Add({corner, corner});
      AddTo(all, triangle);
    }
    AddNode(all, 0);
  }

 private:
  struct Triangle {
    Box box;
    int face, number;
  };
  struct Range {
    std::size_t begin, end;
    Box box, centers;  ///< around the triangles, and around twice their centres

    std::size_t GetSize() const { return end - begin; }
    bool IsLeaf() const { return GetSize() <= Width; }
  };

  void ReadTriangles(const QORBVHTree& tree) {
    if (!tree.GetRoot()) return;
    const std::size_t nbItems = tree.GetItems(*tree.GetRoot()).size();
    Poly::ReserveLarge(_triangles, nbItems, Poly::CallingThread);
    // Most trees have 6.3 to 7.3 triangles to a group, and 20 to 25 to a node.
    Poly::ReserveLarge(_tree._groups, nbItems / 6, Poly::CallingThread);
    Poly::ReserveLarge(_tree._nodes, nbItems / 20, Poly::CallingThread);
    std::vector<Face>& faces = _tree._faces->list;
    QORMathBox around;
    for (int i = 0; i < tree.GetNbNodes(); ++i) {
      const QORBVHNodeConst& leaf = tree.GetNode(i);
      QORPolyBVHAttribute* const attribute = leaf.IsLeaf() ? QORPolyBVHAttribute::Get(leaf) : nullptr;
      QORPolyFace* const face = attribute ? attribute->GetOwnerFace() : nullptr;
      const QORIPolyMesh* const mesh = face ? face->GetMesh() : nullptr;
      if (!mesh) continue;
      // Leaves of one face that follow each other share an entry; where another face comes between
      // them, the face gets a second one.
      if (faces.empty() || faces.back().face != face)
        faces.push_back({face, mesh, zul::SharedPtr<QORCellId>::Attach(QORCellId::New(face))});
      for (const QORBVHItem& item : tree.GetItems(leaf)) {
        QORMathPoint a, b, c;
        if (FAILED(mesh->GetTrianglePoints(item.number, a, b, c))) continue;
        const QORMathPoint origin;
        // Where squares overflow, and without numbers, there are no boxes to divide.
        if (!std::isfinite((a - origin).SquareNorm() + (b - origin).SquareNorm() + (c - origin).SquareNorm()))
          continue;
        around.AddInside(a), around.AddInside(b), around.AddInside(c);
        _triangles.push_back({{}, static_cast<int>(faces.size()) - 1, item.number});
      }
    }
    if (_triangles.empty()) return;
    // Scaled by these, corners lie within a distance of 1 from the centre, up to rounding, so that
    // floats serve large and far objects alike. A box from 0 to 10 on each axis has its centre at
    // 5 and a radius of 8.66, which takes the corner at 10 to 0.577 on each axis.
    _tree._center = around.GetBoxCenter();
    _tree._radius = around.GetDiagonal().Norm() / 2;
  }

  // Run makes the boxes and AddLeaf fills the groups from the same rounded numbers, so that no
  // corner sticks out of its box. Success is not looked at again, because ReadTriangles kept only
  // triangles that could be read.
  std::array<Floats, 3> GetCorners(const Triangle& triangle) const {
    QORMathPoint points[3];
    _tree._faces->list[triangle.face].mesh->GetTrianglePoints(triangle.number, points[0], points[1],
                                                              points[2]);
    std::array<Floats, 3> corners{};
    for (int k = 0; k < 3; ++k) {
      const QORMathVector place = (points[k] - _tree._center) / _tree._radius;
      for (int axis = 0; axis < 3; ++axis) corners[k][axis] = static_cast<float>(place[axis]);
    }
    return corners;
  }

  static void AddTo(Range& range, const Triangle& triangle) {
    range.box.Add(triangle.box);
    const Floats center = triangle.box.GetCenter2();
    range.centers.Add({center, center});
  }

  /// Cuts a range in two where the surfaces of both boxes, each times the groups in it, are smallest. Places
  /// are tried between some slices of each axis. Without `byArea` both halves get as many triangles.
  std::pair<Range, Range> Split(const Range& range, bool byArea) {
    constexpr int MostSlices = 16;
    const int nbSlices = static_cast<int>(std::min<std::size_t>(MostSlices, range.GetSize() / 4 + 4));
    struct Slice {
      Box box;
      std::size_t count = 0;
    } slices[3][MostSlices];
    Floats perLength{};
    // Turns doubled centres into slice numbers. With a length of 2 and 16 slices the factor is
    // 7.9992, so that the highest centre comes to 15.9984 and falls into slice 15. An axis without
    // extent keeps the factor 0: all triangles are in slice 0, and no cut is found there.
    for (int axis = 0; axis < 3; ++axis) {
      const float length = range.centers.high[axis] - range.centers.low[axis];
      constexpr float Inside = 0.9999f;  // so that rounding leads to no slice beyond the last
      if (length > MostSlices * std::numeric_limits<float>::min())  // else the quotient overflows
        perLength[axis] = Inside * static_cast<float>(nbSlices) / length;
    }
    const auto findSlices = [&](const Triangle& triangle) {
      return __builtin_convertvector((triangle.box.GetCenter2() - range.centers.low) * perLength, Ints);
    };
    for (std::size_t i = range.begin; i < range.end; ++i) {
      const Ints places = findSlices(_triangles[i]);
      for (int axis = 0; axis < 3; ++axis) {
        Slice& slice = slices[axis][places[axis]];
        slice.box.Add(_triangles[i].box);
        ++slice.count;
      }
    }

    int bestAxis = -1, bestPlace = 0;
    float least = HUGE_VALF;
    // An empty part costs nothing, while its box would have an infinite area. Other parts pay for
    // whole groups: Width triangles count as one, and one triangle more counts as two.
    const auto getCost = [](const Slice& part) {
      return part.count > 0 ? part.box.GetArea() * static_cast<float>((part.count + Width - 1) / Width) : 0.f;
    };
    const auto add = [](Slice& part, const Slice& slice) {
      part.box.Add(slice.box);
      part.count += slice.count;
    };
    for (int axis = 0; byArea && axis < 3; ++axis) {
      float costs[MostSlices];  // of all from that slice on
      Slice after, before;
      // A sweep from the end stores what the part behind each cut costs; the second sweep, from
      // the start, adds the part before it. No slice is joined more than twice for an axis.
      for (int place = nbSlices - 1; place > 0; --place) {
        add(after, slices[axis][place]);
        costs[place] = getCost(after);
      }
      for (int place = 1; place < nbSlices; ++place) {
        add(before, slices[axis][place - 1]);
        const float cost = getCost(before) + costs[place];
        // Both parts need triangles, or the division would not come to an end. An infinite or
        // undefined cost is refused, too.
        if (before.count == 0 || before.count == range.GetSize() || !(cost < least)) continue;
        least = cost;
        bestAxis = axis, bestPlace = place;
      }
    }

    // Triangles that all have the same centre are cut anywhere.
    auto middle = _triangles.begin() + static_cast<std::ptrdiff_t>((range.begin + range.end) / 2);
    // The slices are found as they were for counting, so that neither half is empty. Only
    // triangles of this range trade places, which keeps the positions in all other ranges true.
    if (bestAxis >= 0)
      middle = std::partition(
          _triangles.begin() + static_cast<std::ptrdiff_t>(range.begin),
          _triangles.begin() + static_cast<std::ptrdiff_t>(range.end),
          [&](const Triangle& triangle) { return findSlices(triangle)[bestAxis] < bestPlace; });
    const auto cut = static_cast<std::size_t>(middle - _triangles.begin());
    std::pair<Range, Range> parts{{range.begin, cut, {}, {}}, {cut, range.end, {}, {}}};
    for (Range* const part : {&parts.first, &parts.second})
      for (std::size_t i = part->begin; i < part->end; ++i) AddTo(*part, _triangles[i]);
    return parts;
  }

  /// Returns the place of the node.
  int AddNode(const Range& range, int level) {
    const bool byArea = level < MostLevels / 2;  // below that, halves end within the other levels
    Range parts[Width]{range};
    int count = 1;
    // The part with the largest surface is cut next, until the node is full or all parts fit into
    // groups. A range that fits into one group from the start makes a node with a single leaf.
    while (count < Width) {
      int largest = -1;
      for (int i = 0; i < count; ++i)
        if (!parts[i].IsLeaf() && (largest < 0 || parts[i].box.GetArea() > parts[largest].box.GetArea()))
          largest = i;
      if (largest < 0) break;
      std::tie(parts[largest], parts[count]) = Split(parts[largest], byArea);
      ++count;
    }
    // The place is taken before the children are added, which makes the root node 0. Children can
    // move the list as it grows, so the node is filled aside and stored by its place at the end.
    const std::size_t place = _tree._nodes.size();
    _tree._nodes.emplace_back();
    Node node{};
    for (int k = 0; k < Width; ++k) {
      // Missing children get boxes that are not numbers, for which every ordered comparison is
      // false.
      constexpr float None = std::numeric_limits<float>::quiet_NaN();
      const Box box = k < count ? parts[k].box : Box{Floats{} + None, Floats{} + None};
      for (int axis = 0; axis < 3; ++axis) {
        node.sides[0][axis][k] = box.low[axis];
        node.sides[1][axis][k] = box.high[axis];
      }
      if (k < count) node.children[k] = parts[k].IsLeaf() ? AddLeaf(parts[k]) : AddNode(parts[k], level + 1);
    }
    _tree._nodes[place] = node;
    return static_cast<int>(place);
  }

  // Returns the complement of the group's place, so that leaves are negative and nodes are not:
  // group 0 gives -1, group 5 gives -6. Corners that no triangle fills stay NaN.
  int AddLeaf(const Range& range) {
    Group& group = _tree._groups.emplace_back();
    std::fill_n(group.corners[0][0], 3 * 3 * Width, std::numeric_limits<float>::quiet_NaN());
    for (std::size_t i = 0; i < range.GetSize(); ++i) {
      const Triangle& triangle = _triangles[range.begin + i];
      const auto corners = GetCorners(triangle);
      for (int k = 0; k < 3; ++k)
        for (int axis = 0; axis < 3; ++axis) group.corners[k][axis][i] = corners[k][axis];
      group.faces[i] = triangle.face;
      group.numbers[i] = triangle.number;
    }
    return ~static_cast<int>(_tree._groups.size() - 1);
  }

  PolyRayTree& _tree;
  std::vector<Triangle> _triangles;
};

PolyRayTree::PolyRayTree(const QORBVHTree& tree) { Builder(*this).Run(tree); }

}  // namespace Poly::Rays
