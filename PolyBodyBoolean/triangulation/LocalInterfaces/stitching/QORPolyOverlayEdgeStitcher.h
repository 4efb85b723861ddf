#pragma once

#include <vector>

#include "PolyDisjointSets.h"
#include "PolyMap.h"
#include "PolyOverlayConformalQueries.h"
#include "PolyOverlayForward.h"

class QORBVHTree;
class QORPolyBodyOverlayOptions;
class QORPolyOverlayDebug;

/// Finds the contacts between whole edges of different operands that run along each other, and afterwards one
/// orientation for each face, so that faces which are stitched together turn alike.
///
/// With the environment variable OverlayJoinDebug at 1, 2 or 3 it prints what it does.
class QORPolyOverlayEdgeStitcher {
 public:
  /// The options must outlive the stitcher.
  explicit QORPolyOverlayEdgeStitcher(const QORPolyBodyOverlayOptions& options) : _options(options) {}

  /// By edge cell. Of two edges, the points are ordered along the one with the smaller number.
  void SetPriorities(const QORMapOfPtrToInt& priorities) { _priorities = priorities; }
  /// Adds the points and segments of every two edges of the tree that belong together. The debug context may
  /// be null.
  HRESULT StitchEdgesInTree(QORPolyBodyOverlay& overlay, const QORBVHTree& tree, QORPolyOverlayDebug* debug);

  /// Starts the graph of faces: those that share an edge within an operand keep turning as they do.
  void BuildFaceGraph(const QORPolyBodyOverlay& overlay);
  /// Notes whether the two faces at a bar turn alike. E_FAIL when one face runs along it twice in one
  /// direction.
  HRESULT RelateFacesAroundBar(QORPolyOverlayBar* bar, PolyOverlay::FaceTriangleFilter filter);
  /// Relates the faces around all bars with a segment.
  void RelateFaces(const QORPolyBodyOverlay& overlay);
  /// Writes for each face cell +1, or -1 if it is to be turned over; the first face of each connected piece
  /// stays. S_FALSE when no choice makes all of them agree, as on a Moebius strip.
  HRESULT GetFaceOrientations(QORMapOfPtrToInt& orientations) const;

 private:
  const QORPolyBodyOverlayOptions& _options;
  QORMapOfPtrToInt _priorities;
  std::vector<QORPolyOverlayFace*> _faces;
  Poly::DisjointSets _alike;                   ///< of the ids of faces
  std::vector<std::pair<int, int>> _opposite;  ///< likewise
};

namespace PolyOverlay {

/// Returns true if just one face lies at an edge.
bool IsFreeBorderEdge(const QORPolyOverlayCell* cell);

}  // namespace PolyOverlay
