#pragma once

#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "BVHMeasureBetweenLocal_BVHContent.h"
#include "QOR3DPointSetKDTree.h"
#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORResult.h"

class QORPolyBVHMeasureBetweenObserver;

namespace Poly::Measures {

/// A tree over a body as one side of a measure: its boxes and its elements, carried into the frame in which
/// the measure is taken. The elements below a leaf are read when they are first asked for.
class MeasuredTree {
 public:
  using Content = BVHMeasureBetweenLocal_BVHContent;

  struct Options {
    bool isEndless = false;  ///< curves go on straight beyond their ends, and flat faces are planes
    double flatness = 0;     ///< faces that are thinner are flat
    bool onlyTriangles = false;
    QORPolyBVHMeasureBetweenObserver* observer = nullptr;
  };
  /// A node of the tree or, below its leaves, a content.
  struct Place {
    const QORBVHNodeConst* node = nullptr;
    const Content* content = nullptr;

    bool IsAtBottom() const { return content && content->parts.empty(); }
    bool IsEndless() const { return content && content->IsEndless(); }
  };

  MeasuredTree(const QORBVHTree& tree, const QORMathTransformation& toCommonFrame, const Options& options);
  /// A cloud of points: their numbers are the positions in the caller's list.
  explicit MeasuredTree(const QOR3DPointSetKDTree& cloud);

  /// The root, unless nothing below it counts, then the elements without end, each by itself.
  std::vector<Place> GetTop() const;
  QORMathBox GetBox(const Place& place) const;
  QORMathVector GetNormal(const Place& place) const;
  /// Returns the largest v * p of all points p in the place, or a little more.
  double GetReach(const Place& place, const QORMathVector& v) const;
  /// Appends what lies directly below. E_FAIL for a leaf that has no geometry.
  HRESULT GetBelow(const Place& place, std::vector<Place>& below);

 private:
  HRESULT GetContent(const QORBVHNodeConst& leaf, const Content*& content);
  HRESULT CreateContent(const QORBVHNodeConst& leaf, Content& content) const;
  HRESULT ReadTriangles(std::span<const QORBVHItem> items, const QORIPolyMesh& mesh, Content& content) const;
  void ReadBars(const QORIPolyCurve& curve, Content& content) const;
  void Add(int number, std::span<const QORMathPoint> corners, Content& content) const;

  void FindEndless();
  void AddPlane(const QORPolyBVHAttribute& face, const QORIPolyMesh& mesh);
  void AddLines(const QORPolyBVHAttribute& edge, const QORIPolyCurve& curve);

  const QORBVHTree& _tree;
  const QOR3DPointSetKDTree* _cloud = nullptr;
  Options _options;
  QORMathTransformation _treeToCommon, _bodyToCommon;
  bool _isTreeMoved, _isBodyMoved;  ///< whether these do anything
  QORMath3x3Matrix _absolute;       ///< of the absolute values of the first one's matrix
  std::unordered_map<const QORBVHNodeConst*, Content> _contents;  ///< by leaf
  std::vector<Content> _endless;
  std::unordered_set<const QORPolyCell*> _planes;  ///< faces that stand in `_endless`
};

}  // namespace Poly::Measures
