#pragma once

#include <set>
#include <vector>

#include "PolyOverlayHoleCycles.h"
#include "PolyOverlayKeySet.h"
#include "QORPolyOverlayFillHoleOptions.h"

class QORPolyBodyDiagnosis;

/// Brings faces that have their common points at different places together there. Takes the edges and
/// vertices that the body checker objects to out of the operands of an overlay, and ties the faces that met
/// there by permanent contacts instead. On request it then stitches the bars that are left free, and fills
/// the holes in the skins of volumes. One object serves one run; what was done before a failure stays.
class QORPolyOverlayRemoveInvalidTopology {
 public:
  explicit QORPolyOverlayRemoveInvalidTopology(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// Stitching needs a tolerance object in the overlay's options.
  void SetStitchMode(bool on) { _stitches = on; }
  /// Switches the filling on. The options serve the faces that have no triangle.
  void SetFillHoleOptions(const QORPolyOverlayFillHoleOptions& options) {
    _options = options;
    _fills = true;
  }
  /// Off, holes in the skins of volumes stay open, for callers that bridge gaps before they fill holes.
  void SetFillVolumes(bool on) { _fillsVolumes = on; }

  HRESULT Run();

 private:
  using Bars = PolyOverlay::KeySet<PolyOverlay::Bar>;

  // QORPolyOverlayRemoveInvalidTopology.cpp
  HRESULT JoinFaces(const QORPolyOverlayOperand& operand);
  HRESULT GetBadTopo(QORPolyOverlayOperand& operand);
  void NoteDanglingVertices(QORPolyOverlayFace* face);
  HRESULT RemoveBadTopology();
  HRESULT DetachBadEdges();
  HRESULT WeldVertexTips();
  HRESULT StitchFreeBars(Bars& bars);

  // QORPolyOverlayRemoveInvalidTopologyFilling.cpp
  HRESULT SplitBarsByTipPairs(const Bars& bars, PolyOverlay::TipPairSet& free,
                              PolyOverlay::TipPairSet& tied) const;
  HRESULT FillFreeBarHoles(const Bars& bars);
  HRESULT FillEmptyFaces();
  HRESULT PropagateOrientation(const Bars& bars, QORPolyOverlayFace* fill);
  HRESULT EnsureVolumeAreClosed();

  QORPolyBodyOverlay& _overlay;
  bool _stitches = false;
  bool _fills = false;
  bool _fillsVolumes = true;
  QORPolyOverlayFillHoleOptions _options;
  // Cells are named by their ids, since the deletion of one may take others along.
  std::set<unsigned> _badEdges, _badVertices, _emptyFaces, _volumeFaces;
  Bars _freeBars;  ///< the bars of the faces along the bad edges
};
