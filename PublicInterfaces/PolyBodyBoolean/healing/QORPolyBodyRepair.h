#pragma once

#include <memory>

#include "QORPolyBodyOverlayOptions.h"
#include "QORResult.h"
#include "QORTolerance.h"

class QORMathTransformation;
class QORPolyBody;
class QORPolyBodyNaryObserver;
class QORProgressCallback;

/// Heals a body with a ready-made choice of options: first without tolerance, and with one only if that gives
/// no sound body, or one that may lack something. The kind of the options says what the body is for:
///
/// 0. solids and sheets as the body declares them, or on request the volumes that its faces enclose;
/// 1. an operand of clash and contact tests, where some result is better than none;
/// 2. every enclosed piece of space as a volume, with all walls, and holes filled on request.
///
/// Kinds 0 and 2 hand out only bodies that `QORPolyIsQORBodyReady` accepts, so they refuse one with holes
/// that are not filled. Only the external hull closes such a body: it sews gaps up to the contact tolerance,
/// at least those that rounding leaves between faces with points of their own, and puts lids on holes. That
/// solid may keep vertices closer together than the resolution. The hull also joins solids that lie flush but
/// for rounding. Solids that have come inside out are turned, each with its cavities. Films in cracks go: they
/// touch a solid and are no thicker than what rounding explains. Textures are lost.
///
/// Sheets beside and on solids stay if the options want them. A bent one is taken for a solid with a hole
/// only if its border is flat, or if it shows both sides from wherever it is seen and is no mere strip. `Run`
/// answers S_FALSE if the result lacks something all the same, such as a sheet of a hull that had to be
/// closed, or if a sheet may be a solid with a hole: where the repair itself finds out what is solid, that is
/// any sheet that is not flat. It answers E_FAIL if such sheets are the larger part of the body, or if pieces
/// lie so far apart that each would get lids of its own.
///
///     QORPolyBodyRepair::Options<0> options(QORGetDefaultTolerance());
///     options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());  // latest level
///     options.SetVolumeExtraction(options.ExternalHull);
///     options.SetCanHaveShellInResult(false);  // loose sheets go
///     options.SetWithPartitionning(false);     // and so do inner walls
///     options.SetContactTolerance(0.01);       // the width of the gaps
///     QORPolyBodyRepair repair(options);
///     QORPolyBody* solid = nullptr;  // counted already
///     if (SUCCEEDED(repair.Run(body, nullptr, nullptr))) repair.GetResult(solid);
class QOR_EXPORT QORPolyBodyRepair {
 public:
  template <int Kind>
  class Options;
  class Impl;

  class Status {
   public:
    /// Returns true if the last run had tried a tolerance when it came to its result.
    bool GlobalTolerantUsed() const { return _globalTolerantUsed; }
    void SetGlobalTolerantUsed(bool used) { _globalTolerantUsed = used; }

   private:
    bool _globalTolerantUsed = false;
  };

  /// The options are copied; their tolerance object must outlive the operator.
  template <int Kind>
  explicit QORPolyBodyRepair(const Options<Kind>& options);
  ~QORPolyBodyRepair();
  QORPolyBodyRepair(const QORPolyBodyRepair&) = delete;
  QORPolyBodyRepair& operator=(const QORPolyBodyRepair&) = delete;

  /// The callback is counted and may be null.
  void SetProgressCallback(QORProgressCallback* progress);
  /// Forgets the result and the status of an earlier run. Transformation and observer may be null.
  HRESULT Run(const QORPolyBody& body, const QORMathTransformation* transformation,
              QORPolyBodyNaryObserver* observer);
  /// The caller releases the result. E_FAIL, with nothing written, when there is none.
  HRESULT GetResult(QORPolyBody*& result);
  Status GetStatus() const;

 private:
  template <int Kind>
  class ImplOfKind;

  std::unique_ptr<Impl> _implementation;
};

template <>
class QOR_EXPORT QORPolyBodyRepair::Options<0> : public QORPolyBodyOverlayOptions {
 public:
  enum VolumeExtractionMode : int { DeclaredVolumes = 0, ExternalHull = 1, AllSpacePartition = 2 };

  explicit Options(const QORTolerance& tolerance);

  VolumeExtractionMode GetVolumeExtractionMode() const { return _volumeExtraction; }
  void SetVolumeExtraction(VolumeExtractionMode mode) { _volumeExtraction = mode; }
  /// Sheets outside the solid stay. On by default.
  bool CanHaveShellInResult() const { return _canHaveShell; }
  void SetCanHaveShellInResult(bool on) { _canHaveShell = on; }
  /// Walls that divide the solid stay. On by default.
  bool IsItWithPartitionning() const { return _withPartitionning; }
  void SetWithPartitionning(bool on) { _withPartitionning = on; }
  /// Gaps up to this width are closed, and no attempt is made without tolerance. Open sheets go if their area
  /// is smaller than the tolerance times the size of the body; `Run` answers S_FALSE if one of them was wider
  /// than twice the tolerance. Any value but 0, the default, is raised to the resolution.
  double GetContactTolerance() const { return _contactTolerance; }
  void SetContactTolerance(double tolerance);
  /// The size below which volumes and sheets are dropped; by default the resolution.
  double GetSAG() const { return _sag; }
  void SetSAG(double sag) { _sag = sag; }

 private:
  VolumeExtractionMode _volumeExtraction = DeclaredVolumes;
  bool _canHaveShell = true;
  bool _withPartitionning = true;
  double _contactTolerance = 0;
  double _sag;
};

template <>
class QOR_EXPORT QORPolyBodyRepair::Options<1> : public QORPolyBodyOverlayOptions {
 public:
  explicit Options(const QORTolerance& tolerance);

  /// The size below which volumes and sheets are dropped; by default the resolution.
  double GetSAG() const { return _sag; }
  void SetSAG(double sag) { _sag = sag; }
  /// Small and thin solids may vanish. On by default if the environment has "Conversion_ForceVolumeFilter".
  bool DoAllowSolidRemove() const { return _allowSolidRemove; }
  void SetSolidRemoval(bool on) { _allowSolidRemove = on; }

 private:
  double _sag;
  bool _allowSolidRemove;
};

template <>
class QOR_EXPORT QORPolyBodyRepair::Options<2> : public QORPolyBodyOverlayOptions {
 public:
  /// Holes that reach one of the two sizes stay open. Below 0, the default, there is no limit.
  class FillHoleOptions {
   public:
    double GetHoleCycleMaxLength() const { return _holeCycleMaxLength; }
    void SetHoleCycleMaxLength(double length) { _holeCycleMaxLength = length; }
    double GetFillMaxArea() const { return _fillMaxArea; }
    void SetFillMaxArea(double area) { _fillMaxArea = area; }

   private:
    double _holeCycleMaxLength = -1;
    double _fillMaxArea = -1;
  };

  explicit Options(const QORTolerance& tolerance);

  /// As in kind 0.
  double GetContactTolerance() const { return _contactTolerance; }
  void SetContactTolerance(double tolerance);
  /// Sheets outside the solid stay. On by default.
  bool DoKeepExternalSurface() const { return _keepExternalSurface; }
  void SetKeepExternalSurface(bool on) { _keepExternalSurface = on; }
  bool DoFillHole() const { return _fillHole; }
  void SetFillHole(bool on) { _fillHole = on; }
  const FillHoleOptions& GetFillHoleOptions() const { return _fillHoleOptions; }
  void Set(const FillHoleOptions& options) { _fillHoleOptions = options; }

 private:
  double _contactTolerance = 0;
  bool _keepExternalSurface = true;
  bool _fillHole = false;
  FillHoleOptions _fillHoleOptions;
};
