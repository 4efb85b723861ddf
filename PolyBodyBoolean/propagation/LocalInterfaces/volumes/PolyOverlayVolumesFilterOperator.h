#pragma once

#include <algorithm>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayPatchCPBMBuilder.h"

namespace PolyOverlay {

struct OrientedTriangle;

/// Removes the volumes of an overlay that are too small or too thin for a result. Each is merged into a
/// neighbour: the patch between the two is disabled, and the faces around it get the neighbour's winding
/// numbers. The overlay must have its winding numbers and volumes. One object serves one run.
class VolumesFilterOperator {
 public:
  /// Gets the winding number of each operand in a volume, and returns true if that belongs to the result.
  using Filter = std::function<bool(const std::vector<int>&)>;
  static constexpr double Unbounded = std::numeric_limits<double>::max();

  /// The merges are entered in `representatives`; see `FindRepresentativeId`. By default a volume is
  /// *accepted* when it lies in some operand, and nothing is small.
  VolumesFilterOperator(QORPolyBodyOverlay& overlay, QORMapOfIntToInt& representatives);

  void SetMinVolume(double volume) { _minVolume = volume; }
  /// The thickness of a volume is the smallest extent of an oriented box around it.
  void SetMinThickness(double thickness) {
    _minThickness = thickness;
    _minAcceptedThickness = std::max(_minAcceptedThickness, thickness);
  }
  /// A volume that is thinner than this on average is a film, and counts as thin even where it bends.
  void SetFilmThickness(double thickness) { _filmThickness = thickness; }
  /// An accepted volume that is thinner is merged too, but only into another accepted one.
  void SetMinAcceptedThickness(double thickness) { _minAcceptedThickness = thickness; }
  /// Removes each lump of accepted volumes that is smaller than this share of the largest lump which it
  /// touches, directly or through others; with `singleCluster`, of the largest of all. Lumps that are thicker
  /// than `thickest` on average stay.
  void SetVolumesRatio(double ratio, bool singleCluster, double thickest = Unbounded) {
    _volumesRatio = ratio;
    _singleCluster = singleCluster;
    _thickestLump = thickest;
  }
  /// An accepted volume is merged only into an accepted one.
  void SetNoAcceptedRemoval(bool on) { _noAcceptedRemoval = on; }
  /// A flat shell that is to go loses only one of its two layers.
  void SetSplitIsolatedVolumeShell(bool on) { _splitIsolatedVolumeShell = on; }
  /// A merge disables all patches between the two volumes, not only the largest.
  void SetDeactivateAllPatches(bool on) { _deactivateAllPatches = on; }
  void SetFilter(const Filter& filter) { _volumeFilter = filter; }

  HRESULT Run();
  /// Returns the size of the largest volume that went because of the ratio alone, or 0.
  double GetLargestRemoved() const { return _largestRemoved; }

 private:
  struct Volume {
    std::vector<int> wn;  ///< by operand
    std::set<int> neighbours;
    double volume = 0;
    double thickness = Unbounded;
    bool accepted = false;
    std::set<int> patchIds;
  };
  struct Patch {
    double area = 0;
    int ids[2] = {0, 0};  ///< the volumes on its two sides
  };
  /// A largest group of neighbouring volumes that are all accepted, or all not.
  struct MacroVolume {
    double size = 0;
    std::vector<int> volumeIds;
    std::set<int> neighbourMacroVolumes;
    bool accepted = false;
  };

  // PolyOverlayVolumesFilterOperator.cpp
  HRESULT Initialize();
  void AddPatchToVolumes(int patch);
  HRESULT MeasureThickness(Volume& volume) const;
  std::vector<Triangle> GetTriangles(int patch) const;
  std::pair<int, int> GetSideRepresentatives(const QORPolyOverlayFace* face, int triangle) const;
  bool IsSmall(const Volume& v) const {
    return _minVolume > v.volume || std::max(_minThickness, _filmThickness) > v.thickness;
  }
  bool IsThinAccepted(const Volume& v) const { return v.accepted && _minAcceptedThickness > v.thickness; }
  HRESULT RunPartitionTreatment();
  int ChooseTarget(int id);
  HRESULT MergeVolumes(int target, int source);
  HRESULT ApplyOnOverlay(bool withFiliation);

  // PolyOverlayMacroVolumes.cpp
  HRESULT RunMacroVolumesTreatment();
  void ComputeMacroVolumes();
  double GetMeanThickness(const MacroVolume& macro) const;
  std::vector<std::vector<int>> GetMacroVolumesContactCluster() const;
  std::set<int> DetectVolumeInContactAtElement(std::span<const OrientedTriangle> around) const;
  int FindMergeTarget(int macroVolume) const;

  // PolyOverlayPatchDeactivation.cpp
  HRESULT DesactivatePatchFromResult(int patch, int volume, bool single);

  QORPolyBodyOverlay& _overlay;
  QORMapOfIntToInt& _representatives;
  double _minThickness = 0, _minAcceptedThickness = 0, _filmThickness = 0, _minVolume = 0, _volumesRatio = 0;
  double _thickestLump = Unbounded;
  bool _singleCluster = false, _noAcceptedRemoval = false, _splitIsolatedVolumeShell = false;
  bool _deactivateAllPatches = false;
  double _largestRemoved = 0;
  Filter _volumeFilter;

  std::shared_ptr<CPBMLayer> _patchInfo;
  std::vector<Patch> _patches;
  std::map<int, Volume> _volumes;  ///< by representative
  std::vector<MacroVolume> _macroVolumes;
  QORMapOfIntToInt _macroVolumeOfVolume;
};

}  // namespace PolyOverlay
