#pragma once

#include <cstdint>

#include "PolyOverlayKeySet.h"
#include "QORPolyOverlayTriangulatorN.h"

/// The work of the triangulator's first stage: splits the bars that carry tips, and resolves the contacts
/// that cross inside a triangle, until every triangle's drawing is a subdivision of it.
///
/// A bar is split by making an implicit bar between each two tips along it and moving its segments onto
/// these. Whatever coincides with a bar gets the same cuts first, so that a segment always covers two whole
/// bars. All stages throw `ExceptionHR`.
class QORPolyOverlayTriangulatorN::ContactOperators {
 public:
  using BarSet = PolyOverlay::KeySet<QORPolyOverlayBar*>;
  using TriangleSet = PolyOverlay::KeySet<QORPolyOverlayTriangle*>;

  /// The operand may be null. The options are read at every use.
  ContactOperators(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand, const Options& options,
                   std::shared_ptr<QORPolyOverlayClusterManager> clusterManager,
                   TransferElement& transferElement);

  void SetPermanentClusterManager(std::shared_ptr<Poly::Overlay::PermanentClusterManager> manager) {
    _permanentClusters = std::move(manager);
  }

  /// Splits all bars that carry points.
  void SplitBarsWithTransfer();
  /// The same for each bar by itself, on all operands. The segments on these bars are lost, but for the
  /// permanent ones.
  void SubdivideTriangleBarsWithoutTransfer();
  /// Runs the stages that the options' `triangleContactMode` names.
  void ProcessTriangleContacts();

  /// Carries the tips on these bars over to the bars that coincide with them, which join the set.
  void CompleteSetOfBarsToSplit(BarSet& bars);
  /// Splits the bars at their tips and empties the set. `pieces` receives the bars that they were split into.
  /// Implicit bars are removed afterwards; explicit ones stay until the meshes are edited.
  void SplitBars(BarSet& bars, BarSet& pieces);

 private:
  class CrossingRounds;

  bool IsOurs(const QORPolyOverlayElement* element) const;
  void CompleteAndSplit(BarSet& bars);
  void ProcessFirstTrianglesIntersections();
  void ProcessTrianglesContactsIntersections(TriangleSet& triangles);
  void TransferBarThroughPatches(TriangleSet& triangles);
  void ProcessTriangleContactsIntersectionsNoConstruction();
  void ResolvePass(TriangleSet& triangles);
  void ResolveTriangleContactsIntersectionsNoConstruction(const TriangleSet& triangles, BarSet& bars);
  void TransferBarThroughPatchesNoConstruction(TriangleSet& triangles);
  void ProcessBarsToSplit(BarSet& bars, TriangleSet& trianglesAround);

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayOperand* _operand;
  const Options& _options;
  std::shared_ptr<QORPolyOverlayClusterManager> _clusterManager;
  TransferElement& _transferElement;
  std::shared_ptr<Poly::Overlay::PermanentClusterManager> _permanentClusters;  ///< may be null
  std::int64_t _pointLimit;  ///< of the overlay, for runs that limit their new tips
};
