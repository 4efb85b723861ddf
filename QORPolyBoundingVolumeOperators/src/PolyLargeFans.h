#pragma once

#include <vector>

#include "QORBVHTree.h"

namespace Poly::SelfChecks {

/// Knows the triangles of a tree that lie side by side around one vertex in great number, as in the flat end
/// of a cylinder. Their boxes nearly all meet there, but no two of them have more in common than what joins
/// them.
class LargeFans {
 public:
  /// The faces of a body, in leaves that hold triangles.
  explicit LargeFans(const QORBVHTree& tree);

  bool IsEmpty() const { return _ofItems.empty(); }
  /// Numbers, from 1, of the fans that the triangles of a leaf belong to; 0 for none. Only if there are fans.
  const int* GetFans(const QORBVHNodeConst& leaf) const {
    return _ofItems.data() + (_tree->GetItems(leaf).data() - _tree->GetItems(*_tree->GetRoot()).data());
  }
  /// Whether all triangles of both leaves belong to one fan. Only if there are fans.
  bool AreInOneFan(const QORBVHNodeConst& first, const QORBVHNodeConst& second) const {
    const int fan = _ofLeaves[_tree->GetIndex(first)];
    return fan && fan == _ofLeaves[_tree->GetIndex(second)];
  }

 private:
  void AddFace(const QORBVHNodeConst& node);

  const QORBVHTree* _tree;
  int _nbFans = 0;
  std::vector<int> _ofItems, _ofLeaves;  ///< by the position in the tree; 0 for none
};

}  // namespace Poly::SelfChecks
