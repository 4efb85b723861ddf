#pragma once

#include "QORPolyOverlayTriangulatorN.h"

/// What follows the cutting: the tips that are in contact, each rounded in its own triangle, get one
/// position, and those of one operand become one vertex where its cells allow that.
///
/// With an operand, only contacts within that operand are handled. Operands, position callbacks and debug
/// contexts may be null. Without a callback a cluster goes to its leftmost tip of the lowest operand.
class QORPolyOverlayTriangulatorN::PostProcess {
 public:
  using ClusterManager = std::shared_ptr<QORPolyOverlayClusterManager>;

  /// Reconciles the positions, optimises each cluster of the manager, and completes the contacts that follow.
  /// Fails without a manager.
  static HRESULT Run(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                     const ClusterManager& manager, const ClusterPosition* position,
                     QORPolyOverlayDebug* debug, bool markCollapsedTriangles);
  /// The same without a manager: clusters are found through their points, and tips are merged pair by pair.
  static HRESULT MergeAndReconcile(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                                   const ClusterPosition* position, QORPolyOverlayDebug* debug,
                                   bool permissiveMerge);

  /// Moves all tips of each cluster to one position. The manager may be null. Throws
  /// `Poly::ExceptionHR`.
  static void ReconcileTipPositionsAndNormal(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                                             const ClusterPosition* position, const ClusterManager& manager);
  /// The same for the clusters of these points only. Fails without a manager.
  static HRESULT OptimizeCollectedTips(std::span<QORPolyOverlayPoint* const> points,
                                       const ClusterPosition* position, const ClusterManager& manager);

  HRESULT OptimizeTipsCluster(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                              const ClusterManager& manager, QORPolyOverlayDebug* debug) const;
  /// Merges the two tips of each point where they can be. Fails, and merges nothing, unless all points join
  /// tips.
  HRESULT MergeTipsOnSameCell(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand) const;

  bool permissiveMerge = true;  ///< also tips that no bar joins are merged, when one lies inside a face
  bool markCollapsedTriangles = true;  ///< triangles that keep two tips of one cluster are marked as flat

 private:
  bool AreTipsMergeable(QORPolyOverlayTip* a, QORPolyOverlayTip* b) const;
};
