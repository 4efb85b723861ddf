#pragma once

#include <unordered_map>
#include <vector>

#include "PolyOverlayRecords.h"

class QORPolyOverlayDebug;

namespace PolyOverlay {

/// Removes the regions of patches that fade out in the middle of both faces, as they do where faces cross at
/// a small angle or are tangent. What stays ends at the borders of faces all round.
///
/// Two patches are neighbours when one continues the other across an edge of its triangles. A patch is
/// incomplete when a side of it has no such neighbour and lies on the border of neither face.
class PatchGraph {
 public:
  explicit PatchGraph(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// E_FAIL when a side of a patch is no triangle. The debug context may be null.
  HRESULT Run(QORPolyOverlayDebug* debug);

 private:
  struct Node {
    QORPolyOverlayPatch* patch;  ///< null once it is removed
    bool isIncomplete = false;
    std::vector<std::size_t> neighbours = {};
  };

  /// Finds the neighbours of a node. Throws `Poly::ExceptionHR`.
  void Link(std::size_t node);

  QORPolyBodyOverlay& _overlay;
  std::vector<Node> _nodes;
  std::unordered_map<unsigned, std::size_t> _nodeOfPatch;  ///< by id
};

}  // namespace PolyOverlay
