#pragma once

#include <unordered_map>
#include <vector>

#include "PolyHubLeaves.h"
#include "PolyOverlayRecords.h"
#include "QORMathBox.h"

class QORBVHNodeConst;

namespace PolyOverlay {

/// Reads the leaves of a tree over the faces of an operand as triangles of the overlay. The tree may be one
/// over overlay cells, or that of the caller's body.
class TreeLeaves {
 public:
  struct Item {
    int triangle;
    QORMathBox box;  ///< in the overlay's frame
  };
  struct Leaf {
    std::vector<Item> items;
    QORMathBox box;
  };

  /// The operand is needed only for the tree of a body.
  explicit TreeLeaves(const QORPolyOverlayOperand* operand) : _operand(operand) {}

  /// Returns the face that a node stands for or of which it is a leaf, else null.
  QORPolyOverlayFace* GetFace(const QORBVHNodeConst& node) const;
  /// The answer is kept, so the face must not be edited between two calls.
  const Leaf& Read(const QORBVHNodeConst& leaf, const QORPolyOverlayFace& face);
  /// Returns the leaves that were read.
  const Poly::HubLeaves& GetHubs() const { return _hubs; }

 private:
  int Renumber(const QORPolyOverlayFace& face, int callersTriangle);

  const QORPolyOverlayOperand* _operand;
  std::unordered_map<const QORBVHNodeConst*, Leaf> _leaves;
  Poly::HubLeaves _hubs;
  /// By face, for those that were numbered anew.
  std::unordered_map<unsigned, std::unordered_map<int, int>> _numbers;
};

}  // namespace PolyOverlay
