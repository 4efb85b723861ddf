#pragma once

#include <utility>
#include <vector>

#include "PolyOverlayKeySet.h"

// What the context and the later stages know of the three search structures. The context owns them; the trees
// themselves belong to contact detection, which builds them.

namespace PolyOverlay {

/// How far an index follows the edits that it has noted since its last update.
enum IndexUpdateMode : unsigned {
  ApplyChanges = 0,
  ApplyChangesAndRebuild = 1,  ///< also rebuilds the parts that have grown or shrunk too much
};

/// Finds triangles of the operands. Queries fail while edits wait for `Update`.
class ITriangleIndex {
 public:
  virtual ~ITriangleIndex() = default;
  virtual HRESULT Update(unsigned mode) = 0;
  /// Adds at least all triangles that come within `distance` of the given one.
  virtual HRESULT GetElementsInRange(const QORMathPoint triangle[3], double distance,
                                     KeySet<Triangle>& found) const = 0;
};

/// Finds bars of the operands' edges. Queries fail while edits wait for `Update`.
class IBarIndex {
 public:
  virtual ~IBarIndex() = default;
  virtual HRESULT Update(unsigned mode) = 0;
  /// Adds at least all bars that come within `distance` of the point.
  virtual HRESULT GetElementsInRange(const QORMathPoint& point, double distance,
                                     KeySet<Bar>& found) const = 0;
};

/// Finds vertices of the operands. It follows edits at once.
class ITipIndex {
 public:
  virtual ~ITipIndex() = default;
  /// Appends every tip within `radius`, with its **squared** distance. Returns S_FALSE when the index is
  /// empty.
  virtual HRESULT FindTipsInRadius(const QORMathPoint& point, double radius,
                                   std::vector<std::pair<Tip, double>>& found) const = 0;
};

}  // namespace PolyOverlay
