#pragma once

#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "QOR3DPointSetKDTree.h"
#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORPolyBVHAttribute.h"
#include "QORPolyMathGeoDistanceUtil.h"
#include "QORResult.h"

/// A tree over a body as one side of a measure: its boxes and its elements, carried into the frame in which
/// the measure is taken. The elements below a leaf are read when they are first asked for.
class MeasuredTree {
 public:
  using Util = QORPolyMathGeoDistanceUtil;

  struct Element {
    QORMathPoint corners[3];  ///< as many as the kind has
    QORMathBox box;
    int number;  ///< of a triangle in its face's mesh, of the curve vertex where a bar starts, of a cloud's
                 ///< point
  };
  /// Some elements of one kind on one face or edge.
  struct Group {
    const QORPolyBVHAttribute* attribute = nullptr;
    Util::Element::Kind kind = Util::Element::IsTriangle;
    std::vector<Element> elements;
    std::vector<Group> parts;  ///< have the elements instead when there are many
    QORMathBox box;            ///< around them; empty for an element without end, which is alone
    QORMathVector normal;      ///< of a plane, which has no corners, or the mean one of triangles
    double offset = 0;

    Util::Element Get(const Element& element) const;
    bool IsEndless() const {
      return kind == Util::Element::IsLine || kind == Util::Element::IsHalfLine ||
             kind == Util::Element::IsPlane;
    }
  };
  /// A node of the tree or, below its leaves, a group.
  struct Place {
    const QORBVHNodeConst* node = nullptr;
    const Group* group = nullptr;

    bool IsAtBottom() const { return group && group->parts.empty(); }
  };

  /// `isEndless`: curves go on straight beyond their ends, and faces thinner than `flatness` are planes.
  MeasuredTree(const QORBVHTree& tree, const QORMathTransformation& toCommonFrame, bool isEndless = false,
               double flatness = 0);
  /// A cloud of points: their numbers are the positions in the caller's list.
  explicit MeasuredTree(const QOR3DPointSetKDTree& cloud) : MeasuredTree(*cloud.GetTree(), {}) {
    _cloud = &cloud;
  }

  /// The root, then the elements without end, each by itself.
  std::vector<Place> GetTop() const;
  QORMathBox GetBox(const Place& place) const;
  QORMathVector GetNormal(const Place& place) const;
  /// The largest v * p of the points p there, or a little more.
  double GetReach(const Place& place, const QORMathVector& v) const;
  static double GetReach(const Element& element, const QORMathVector& v) {
    const QORMathPoint(&p)[3] = element.corners;
    return std::max({v * p[0].ToVector(), v * p[1].ToVector(), v * p[2].ToVector()});
  }
  /// Appends what lies directly below. E_FAIL for a leaf that has no geometry.
  HRESULT GetBelow(const Place& place, std::vector<Place>& below);

 private:
  HRESULT Read(const QORBVHNodeConst& leaf, Group& group) const;
  HRESULT ReadTriangles(std::span<const QORBVHItem> items, const QORIPolyMesh& mesh, Group& group) const;
  void ReadBars(const QORIPolyCurve& curve, Group& group) const;
  void Add(int number, std::span<const QORMathPoint> corners, Group& group) const;
  void FindEndless(double flatness);

  const QORBVHTree& _tree;
  QORMathTransformation _treeToCommon, _bodyToCommon;
  bool _isTreeMoved, _isBodyMoved;  ///< whether these do anything
  QORMath3x3Matrix _absolute;       ///< of the absolute values of the first one's matrix
  std::unordered_map<const QORBVHNodeConst*, Group> _groups;  ///< by leaf
  const QOR3DPointSetKDTree* _cloud = nullptr;
  bool _isEndless;
  std::vector<Group> _endless;
  std::unordered_set<const QORPolyCell*> _planes;  ///< faces that stand in `_endless`
};
