#pragma once

#include <memory>

#include "QORPolyBody.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

/// Grows or shrinks a body by a distance. Parts that meet grow together and parts that are too thin vanish:
/// the result is the boundary of the union of *blocks*, which triangles, sharp bars and sharp vertices sweep.
///
/// Solids of one body that touch or overlap grow together, but shrink one by one, which leaves slits where
/// they met: unite them first.
///
/// Bends stay sharp as far as the options allow, and are rounded beyond that. A body without volumes counts
/// as a solid when it is closed. An open surface gives the solid between itself and its offset. The result
/// has a face for each connected piece that comes from the same cells; it is closed by positions, and has no
/// edges, vertices or volumes. Copies of an operator share its options and its result.
class QOR_EXPORT QORPolyBodyFPOffset {
 public:
  class QOR_EXPORT Options {
   public:
    /// The tolerance has to outlive the options. The sag starts as a hundred times its resolution.
    explicit Options(const QORTolerance& tolerance)
        : _tolerance(&tolerance), _sag(100 * tolerance.GetResolution()) {}

    /// The distance, 0 or more.
    void SetOffsetValue(double offset) { _offset = offset; }
    double GetOffsetValue() const { return _offset; }
    /// Below 0 against the normals, else along them.
    void SetDir(int direction) { _direction = direction; }
    int GetDir() const { return _direction; }
    /// How far the triangles of a rounded part may lie inside the true cylinder or sphere; above 0.
    void SetSAG(double sag) { _sag = sag; }
    double GetSAG() const { return _sag; }
    /// No point moves farther than this many times the distance; a corner that would is rounded. At least 1.
    void SetMaxFPRatio(double ratio) { _maxRatio = ratio < 1 ? 1 : ratio; }
    double GetMaxFPRatio() const { return _maxRatio; }
    /// By what share the distances may differ that one moved point gives to the triangles around it. With the
    /// default, a tenth, a flat face around a bore may move by 1.1 times the distance; 0.01 keeps it in place,
    /// with more triangles along its border.
    void SetMaxRelativePlaneError(double error) { _maxPlaneError = error; }
    double GetMaxRelativePlaneError() const { return _maxPlaneError; }
    /// The result is the same either way.
    void SetMultiThread(bool on) { _multithreaded = on; }
    bool IsMTOn() const { return _multithreaded; }
    /// May be null.
    void Set(QORSoftwareConfiguration* configuration) { _configuration = configuration; }
    zul::SharedPtr<QORSoftwareConfiguration> GetConfig() const { return _configuration; }
    const QORTolerance& GetGMTol() const { return *_tolerance; }

   private:
    bool _multithreaded = true;
    double _offset = 0;
    int _direction = 1;
    double _maxRatio = 2, _maxPlaneError = 0.1;
    zul::SharedPtr<QORSoftwareConfiguration> _configuration;
    const QORTolerance* _tolerance;
    double _sag;
  };

  /// The options are not copied: each run reads them as they are then.
  explicit QORPolyBodyFPOffset(const Options& options);
  explicit QORPolyBodyFPOffset(const Options&&) = delete;

  /// Offsets the body where its transformation puts it. E_INVALIDARG without a body, for a distance below 0,
  /// a sag that is not above 0, and numbers that are not finite; E_OUTOFMEMORY for a sag below a millionth of
  /// the distance; E_FAIL if no closed surface is found. A failure leaves the earlier result.
  HRESULT Run(const QORPolyBodyOperandInfo& operand);
  /// Null until a run has succeeded; without faces when nothing is left. The faces meet, but have no edges:
  /// `QORPolyBodyStitcher` with the tolerance 0 makes them a solid for a boolean.
  zul::SharedPtr<QORPolyBody> GetResult() const;

 private:
  class Impl;
  std::shared_ptr<Impl> _impl;
};
