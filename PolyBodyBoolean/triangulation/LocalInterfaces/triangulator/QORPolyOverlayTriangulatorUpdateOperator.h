#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyOverlayChartTriangulation.h"
#include "PolyOverlayMarks.h"
#include "QORPolyOverlayTriangulatorN.h"

class QORPolyOverlayClusterGraph;

namespace PolyOverlay {
class CrossingSearch;
}

/// The triangulator's second stage: triangulates the drawing of every triangle that has tips on it or on its
/// sides, and replaces the triangle by the pieces in the mesh of its face.
///
/// The diagonals that a triangle gets inside a patch are carried over to the triangle on the patch's other
/// side before that one is triangulated, so both get the same pieces there. Where the first stage has not
/// kept the patches, the graph of all bars between clusters of tips does that.
class QORPolyOverlayTriangulatorN::TriangulateAndUpdateOperator {
 public:
  /// The operand, the permanent clusters, the positions and the observer may be null.
  TriangulateAndUpdateOperator(QORPolyBodyOverlay& overlay, QORPolyOverlayOperand* operand,
                               const Options& options, TransferElement& transferElement,
                               std::shared_ptr<QORPolyOverlayClusterManager> clusterManager,
                               std::shared_ptr<Poly::Overlay::PermanentClusterManager> permanentClusters,
                               const TipPosition* tipPosition, Observer* observer)
      : _overlay(overlay),
        _operand(operand),
        _options(options),
        _transferElement(transferElement),
        _clusterManager(std::move(clusterManager)),
        _permanentClusters(std::move(permanentClusters)),
        _tipPosition(tipPosition),
        _observer(observer) {}

  /// Throws `ExceptionHR`, and may have edited some of the meshes by then.
  void Run();

 private:
  class ElementObserver;
  class PatchRebuilder;
  struct WorkingData;
  using Piece = PolyOverlay::Piece;
  using Subdivision = PolyOverlay::Subdivision;

  bool IsOurs(const QORPolyOverlayElement* element) const;

  void BuildAndTriangulatePolygons();
  void BuildAndTriangulatePolygon(QORPolyOverlayTriangle* triangle, WorkingData& data);
  void SubdivideLoneTriangles();
  void RemoveCrossingBars(QORPolyOverlayTriangle* triangle, WorkingData& data);
  void CarryPatches(QORPolyOverlayTriangle* triangle, WorkingData& data);

  bool UsesBarGraph() const { return _options.tolerant || _options.transferMode < TransferWithAllClusters; }
  void BuildAndTriangulatePolygonsBarGraph();
  void DrawBatch(std::span<QORPolyOverlayTriangle* const> batch, const PolyOverlay::Marks& done,
                 std::vector<std::unique_ptr<QORPolyPolygon2D>>& spare);
  void TriangulateWithGraph(QORPolyOverlayTriangle* triangle, QORPolyOverlayClusterGraph& graph,
                            PolyOverlay::CrossingSearch& search);
  void SharePolygonWithCluster(QORPolyOverlayTriangle* triangle, PolyOverlay::Marks& done);
  void RemoveChildConformalContact();

  void UpdateOverlay();
  void WriteTipsAndBars();
  void WritePieces(QORPolyOverlayTriangle* triangle, std::span<const Piece> pieces,
                   PolyOverlay::KeySet<PolyOverlay::Triangle>& clusterChildren);
  void ReplaceTriangle(QORPolyOverlayTriangle* triangle,
                       PolyOverlay::KeySet<PolyOverlay::Triangle>& clusterChildren);

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayOperand* _operand;
  const Options& _options;
  TransferElement& _transferElement;
  std::shared_ptr<QORPolyOverlayClusterManager> _clusterManager;
  std::shared_ptr<Poly::Overlay::PermanentClusterManager> _permanentClusters;
  PolyOverlay::Marks _inCluster;  ///< the triangles that had permanent mates before their bars were split
  std::vector<Subdivision> _subdivisions;  ///< in the order of the overlay's triangles
  /// Those of the triangles with patches, unless these keep their drawings.
  std::vector<Subdivision> _patchedSubdivisions;
  const TipPosition* _tipPosition;
  Observer* _observer;
};
