#pragma once

#include <functional>
#include <map>
#include <vector>

#include "PolyOverlayVolumeFiliation.h"

namespace PolyOverlay {

/// Mends what the faces of a conformal overlay say about the volumes of its operands, where faces that were
/// merged within a tolerance have left a volume unclosed or covered twice. Every operation leaves the overlay
/// without the numbers of its regions, and uses the flood marks.
class VolumeConsistencyRepairOperator {
 public:
  using Filter = std::function<bool(const QORPolyOverlayVolume&)>;

  explicit VolumeConsistencyRepairOperator(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  /// Only the volumes that the filter accepts are looked at; by default all.
  void SetVolumeFilter(Filter filter) { _volumeFilter = std::move(filter); }

  /// Finds the volumes whose boundary does not enter and leave in turn around some bar, and decides anew, by
  /// the majority of its triangles, which regions each of them contains. A failure with one volume does not
  /// stop the repair of the others; the first one is returned.
  HRESULT DetectAndRepair();
  /// Computes the jumps of the operands that have accepted volumes anew, from the volumes on the two sides.
  /// Fails where a solid would lose most of its volume; the jumps are then as before.
  HRESULT Run();
  /// The same with the numbers of the regions, if the overlay has them, and without forgetting them.
  HRESULT CorrectGlobalMult();

 private:
  /// By region: how many triangles have it inside the volume, minus how many have it outside.
  using Votes = std::map<unsigned, int>;

  HRESULT DetectInconsistentVolume(OperandVolumes& inconsistent) const;
  HRESULT CheckBar(QORPolyOverlayBar* bar, OperandVolumes& inconsistent) const;
  HRESULT Repair(QORPolyOverlayVolume* volume);
  HRESULT GetIdPartitionMult(QORPolyOverlayVolume* volume, QORPolyOverlayFace* face, int triangle,
                             Votes& votes) const;
  HRESULT CorrectIdPartitionMult(QORPolyOverlayVolume* volume, QORPolyOverlayFace* face, int triangle,
                                 Votes& votes);

  QORPolyBodyOverlay& _overlay;
  Filter _volumeFilter = [](const QORPolyOverlayVolume&) { return true; };
};

/// Returns the volume cells of all operands, operand after operand.
std::vector<QORPolyOverlayVolume*> OperandVolumeIterator(const QORPolyBodyOverlay& overlay);

}  // namespace PolyOverlay
