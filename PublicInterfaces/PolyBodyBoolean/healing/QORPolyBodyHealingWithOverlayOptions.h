#pragma once

#include <numbers>
#include <vector>

#include "QORIPolyMesh.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayFillHoleOptions.h"

class QORPolyBody;
namespace Poly::HWO {
class IPatchInfo;
}

/// The options of `QORPolyBodyHealingWithOverlay`. Of the keep switches of the base class, those for faces
/// (dimension 2) say which walls inside the solid and which sheets outside it go into the result.
///
/// A run is in *open mode* when `DoAllowOpenExternalHull` answers true; with `DoBuildExternalHullVolumes`
/// only once no closed solid was found. Space is then not divided into volumes: the result is the outer skin
/// of each connected piece, whether or not it is closed.
class QOR_EXPORT QORPolyBodyHealingWithOverlayOptions : public QORPolyBodyOverlayOptions {
 public:
  enum ContactMode : int {
    ContactBasic = 0,  ///< cuts where triangles cross, closes no gap; refuses slanted flush faces
    ContactIterativeConvergence = 1,   ///< merges what lies within the overlaying tolerance, in passes
    ContactIterativeOffsetFilter = 2,  ///< the same, but only between sheets that face each other
    ContactBorderHoleFilling = 3,      ///< bridges gaps with new triangles
    ContactExactConformity = 4  ///< as `ContactBasic`, on exact points, which are rounded only in the result
  };
  enum TouchingVolumesMode : int { KeepLargestTouchingVolume = 0, KeepAllTouchingVolumes = 1 };
  /// What the caller knows of the input. The work that a bit makes useless is left out.
  enum Status : int { IntersectionFree = 0x1, Closed = 0x2, Oriented = 0x4 };

  /// Hears of some steps of the contact modes 2 and 3.
  class QOR_EXPORT Observer {
   public:
    enum Stage : int { OperandPatchesBuilt = 1 };

    Observer() = default;
    Observer(const Observer&) = default;
    Observer& operator=(const Observer&) = default;
    virtual ~Observer() = default;

    /// A failure ends the run.
    virtual HRESULT EndBuildTolerantPatch(Stage, const QORPolyBody&, const Poly::HWO::IPatchInfo&) {
      return S_FALSE;
    }
    virtual void BeginHoleFilling(QORIPolyMesh& mesh) { _mesh = &mesh; }
    virtual void EndHoleFilling() {}
    virtual void BeginMeshOptimizer(QORIPolyMesh& mesh) { _mesh = &mesh; }
    virtual void EndMeshOptimizer() {}
    virtual void ReactToStep() {}

   protected:
    zul::SharedPtr<QORIPolyMesh> _mesh;  ///< that of the last `Begin...`
  };

  /// Both make the options tolerant and accept bodies that are not manifold.
  QORPolyBodyHealingWithOverlayOptions() { DefaultAttInit(); }
  explicit QORPolyBodyHealingWithOverlayOptions(const QORPolyBodyOverlayOptions& options)
      : QORPolyBodyOverlayOptions(options) {
    DefaultAttInit();
  }

  static QORPolyClassId GetClassID() { return QORPolyClassId("BE8962F9-87A4-40C7-BF02-3CFBA790411E"); }
  bool IsFromClassID(const QORPolyClassId& id) const override;

  // ---- the input ----

  int GetStatus() const { return _status; }
  void SetStatus(int status) { _status = status; }
  bool IsIntersectionFree() const { return _status & IntersectionFree; }
  bool IsClosed() const { return _status & Closed; }
  bool IsOriented() const { return _status & Oriented; }

  // ---- contacts and holes ----

  ContactMode GetContactMode() const { return _contactMode; }
  /// Any mode but `ContactBasic` takes back `SetAllowOpenExternalHull`.
  void SetContactMode(ContactMode mode);
  bool DoFillTheHoles() const { return _fillTheHoles; }
  void SetFillTheHoles(bool on) { _fillTheHoles = on; }
  const QORPolyOverlayFillHoleOptions& GetFillHoleOptions() const { return _fillHoleOptions; }
  QORPolyOverlayFillHoleOptions& GetFillHoleOptions() { return _fillHoleOptions; }
  void SetFillHoleOptions(const QORPolyOverlayFillHoleOptions& options) { _fillHoleOptions = options; }

  // ---- what becomes solid; without one of the first two, only what the volumes of the input enclose ----

  /// What lies behind the outer skin is solid, however its triangles turn. Cavities stay, and so do recesses
  /// that end in a hole: sheets of which most triangles look away from the solid around them.
  bool DoBuildExternalHullVolumes() const { return _buildExternalHullVolumes; }
  void SetBuildExternalHullVolumes(bool on) { _buildExternalHullVolumes = on; }
  /// Every enclosed piece of space is solid, cavities too.
  bool DoAllSpacePartitionAsVolume() const { return _allSpacePartitionAsVolume; }
  void SetAllSpacePartitionAsVolume(bool on) { _allSpacePartitionAsVolume = on; }
  /// Also true when bars are to be inflated.
  bool DoAllowOpenExternalHull() const { return _allowOpenExternalHull || _inflateRemainingNMBars; }
  void SetAllowOpenExternalHull(bool on) { _allowOpenExternalHull = on; }
  /// Sheets that still meet along a bar at the end are joined there by a little material, about as thick as
  /// the overlaying tolerance. `Run` answers S_FALSE if a solid that still touches a larger one was left out.
  bool HasInflateRemainingNMBars() const { return _inflateRemainingNMBars; }
  void SetInflateRemainingNMBars(bool on) { _inflateRemainingNMBars = on; }

  // ---- filters, none of which works in open mode ----

  /// The threshold below which a volume is dropped beside the largest one; 0 keeps all. With `connexityGroup`
  /// only volumes that hang together are compared.
  void SetVolumesRatio(double ratio, bool connexityGroup);
  double GetVolumesRatio() const { return _volumesRatio; }
  bool HasVolumesConnexityGroup() const { return _volumesConnexityGroup; }
  /// Of solids that touch along a line or in a point, a run with a tolerance keeps the largest only, with
  /// S_FALSE, or all. Sets the ratio to 100 or to 0, within groups.
  void SetTouchingVolumesMode(TouchingVolumesMode mode);
  TouchingVolumesMode GetTouchingVolumesMode() const;
  /// Pieces of space with a smaller volume, or thinner, join a neighbour.
  double GetMinSpacePartitionValue() const { return _minSpacePartitionValue; }
  void SetMinSpacePartitionValue(double volume) { _minSpacePartitionValue = volume; }
  double GetMinThicknessSpacePartition() const { return _minThicknessSpacePartition; }
  void SetMinSpacePartitionThickness(double thickness) { _minThicknessSpacePartition = thickness; }
  /// The same for those inside the solid.
  double GetSolidInternalMinThicknessSpacePartition() const { return _solidInternalMinThickness; }
  void SetSolidInternalMinSpacePartitionThickness(double thickness) {
    _solidInternalMinThickness = thickness;
  }
  /// The getter returns what was set, although its name reads the other way.
  bool IsSolidRemovalSpaceParitionAllowed() const { return _noSolidRemoval; }
  void SetSpacePartitionNoSolidRemoval(bool on) { _noSolidRemoval = on; }
  bool DoSplitIsolatedVolumeShell() const { return _splitIsolatedVolumeShell; }
  void SetSplitIsolatedVolumeShell(bool on) { _splitIsolatedVolumeShell = on; }
  /// Sheets with a smaller area that stick out of the result are dropped.
  double GetMinScalesArea() const { return _minScalesArea; }
  void SetMinScalesArea(double area) { _minScalesArea = area; }

  // ---- the faces of the result ----

  /// A face ends where the surface bends by more than this angle, in radians. With pi, the default, it never
  /// does.
  double GetSegmentationSharpBarLimit() const { return _segmentationSharpBar; }
  void SetSegmentationSharpBar(double angle) { _segmentationSharpBar = angle; }
  /// A face ends wherever the set of input faces under it changes.
  bool HasStrictFiliationCut() const { return _strictFiliationCut; }
  void SetStrictFiliationCut(bool on) { _strictFiliationCut = on; }

  // ---- observers, which are not owned and must outlive the run ----

  /// Ignores null and an observer that is registered already.
  void RegisterObserver(Observer* observer);
  void UnregisterObserver(Observer* observer);
  const std::vector<Observer*>& GetObs() const { return _observers; }

 private:
  void DefaultAttInit();

  int _status = 0;
  double _segmentationSharpBar = std::numbers::pi;
  bool _strictFiliationCut = false;
  ContactMode _contactMode = ContactBasic;
  bool _inflateRemainingNMBars = false;
  double _volumesRatio = 1;
  bool _volumesConnexityGroup = true;
  double _minSpacePartitionValue = 0;
  double _solidInternalMinThickness = 0;
  double _minThicknessSpacePartition = 0;
  bool _noSolidRemoval = false;
  bool _splitIsolatedVolumeShell = false;
  double _minScalesArea = 0;
  bool _fillTheHoles = false;
  QORPolyOverlayFillHoleOptions _fillHoleOptions;
  bool _buildExternalHullVolumes = false;
  bool _allSpacePartitionAsVolume = false;
  bool _allowOpenExternalHull = false;
  std::vector<Observer*> _observers;
};

/// For surfaces: sheets stay in the result, and no hole is filled.
class QOR_EXPORT QORPolyBodyHealingWithOverlaySurfacicOptions : public QORPolyBodyHealingWithOverlayOptions {
 public:
  QORPolyBodyHealingWithOverlaySurfacicOptions() { DefaultAttSurfacicInit(); }
  explicit QORPolyBodyHealingWithOverlaySurfacicOptions(const QORPolyBodyOverlayOptions& options)
      : QORPolyBodyHealingWithOverlayOptions(options) {
    DefaultAttSurfacicInit();
  }

 private:
  void DefaultAttSurfacicInit();
};

/// For solids: holes are filled, and what lies behind the outer skin is solid, but for its cavities. Where
/// that gives no closed solid, the hull may stay open.
class QOR_EXPORT QORPolyBodyHealingWithOverlayVolumicOptions : public QORPolyBodyHealingWithOverlayOptions {
 public:
  QORPolyBodyHealingWithOverlayVolumicOptions() { BuildDefaultVolumicAtt(); }
  explicit QORPolyBodyHealingWithOverlayVolumicOptions(const QORPolyBodyOverlayOptions& options)
      : QORPolyBodyHealingWithOverlayOptions(options) {
    BuildDefaultVolumicAtt();
  }

 private:
  void BuildDefaultVolumicAtt();
};
