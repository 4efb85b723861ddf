#pragma once

#include <memory>

#include "QORPolyBody.h"
#include "QORPolyBodyOperandInfo.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

/// Grows or shrinks a body by a distance. Parts that meet grow together and parts that are too thin vanish:
/// the result is the boundary of the union of *blocks*, which triangles, bars and vertices sweep.
///
/// In a body without volumes each closed shell is a solid, whatever lies beside it. One that is inside out is
/// turned, and solids that touch or overlap are united first. An open surface gives the solid between itself
/// and its offset. One that is given from both sides is a solid without thickness, and grows on both.
///
/// Bends stay sharp as far as the options allow, and are rounded beyond that. Beside a step that is much
/// lower than the distance, the surface may come as near as seven tenths of it, and as half of it if the sag
/// is a third of the distance. The result has a face for each connected piece that comes from the same cells,
/// with edges where they meet, so other operators take it for the solid that it is. Copies of an operator
/// share its options and its result.
class QOR_EXPORT QORPolyBodyFPOffset {
 public:
  class QOR_EXPORT Options {
   public:
    /// The sag starts as a hundred times its resolution.
    explicit Options(const QORTolerance& tolerance)
        : _tolerance(tolerance), _sag(100 * tolerance.GetResolution()) {}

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
    /// "FP" only names this operator: the ratio is that of the point's way to the distance.
    void SetMaxFPRatio(double ratio) { _maxRatio = ratio < 1 ? 1 : ratio; }
    double GetMaxFPRatio() const { return _maxRatio; }
    /// By what share the distances may differ that one moved point gives to the triangles around it. With the
    /// default, a tenth, a flat face around a bore may move by 1.1 times the distance; 0.01 keeps it in
    /// place, with more triangles along its border.
    void SetMaxRelativePlaneError(double error) { _maxPlaneError = error; }
    double GetMaxRelativePlaneError() const { return _maxPlaneError; }
    /// The result is the same either way.
    void SetMultiThread(bool on) { _multithreaded = on; }
    bool IsMTOn() const { return _multithreaded; }
    /// May be null.
    void Set(QORSoftwareConfiguration* configuration) { _configuration = configuration; }
    zul::SharedPtr<QORSoftwareConfiguration> GetConfig() const { return _configuration; }
    const QORTolerance& GetGMTol() const { return _tolerance; }

   private:
    bool _multithreaded = true;
    double _offset = 0;
    int _direction = 1;
    double _maxRatio = 2, _maxPlaneError = 0.1;
    zul::SharedPtr<QORSoftwareConfiguration> _configuration;
    QORTolerance _tolerance;
    double _sag;
  };

  /// The options are not copied: each run reads them as they are then.
  explicit QORPolyBodyFPOffset(const Options& options);
  explicit QORPolyBodyFPOffset(const Options&&) = delete;

  /// Offsets the body where its transformation puts it. E_INVALIDARG without a body, for a distance below 0,
  /// a sag that is not above 0, and numbers that are not finite; E_OUTOFMEMORY for a sag below a millionth of
  /// the distance, and where the work would take many gigabytes; E_FAIL if no closed surface is found. A
  /// failure leaves the earlier result.
  ///
  /// S_FALSE if an open surface looks like a solid with faults: single triangles are missing or turned over,
  /// its holes make up less than a fifth of it, there are cracks up to a thousandth of its size, or it is
  /// only open where it stands on a solid or shares a wall. It has become a hollow shell, like any open
  /// surface. Heal it first if it was meant to be solid. Also if solids shrink and the body has sheets beside
  /// them: nothing is left of these.
  HRESULT Run(const QORPolyBodyOperandInfo& operand);
  /// Null until a run has succeeded; without faces when nothing is left.
  zul::SharedPtr<QORPolyBody> GetResult() const;

 private:
  class Impl;
  std::shared_ptr<Impl> _impl;
};
