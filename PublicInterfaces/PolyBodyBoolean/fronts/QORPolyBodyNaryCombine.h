#pragma once

#include <cstdint>
#include <memory>

#include "QORPolyBody.h"
#include "QORPolyBodyOverlayOptions.h"

class QORMathTransformation;
class QORPolyBodyNaryCombineImpl;
class QORPolyBodyNaryObserver;
class QORProgressCallback;

/// The union of any number of bodies.
///
///     QORPolyBodyNaryCombine::Options options;
///     options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());
///     QORPolyBodyNaryCombine combine;
///     combine.SetOptions(options);
///     for (const auto& part : parts) combine.AddPolyBody(*part, nullptr);
///     if (SUCCEEDED(combine.Run())) result = combine.GetResult();
///
/// At the latest behaviour level all bodies are cut along each other at once; without a tolerance, on exact
/// points. An observer must forget at `Begins` what it has heard before. Below that level the bodies are
/// added to the result one by one, which takes time in proportion to the square of their number; at the
/// lowest levels, and without a configuration, each step is a `QORPolyBodyBoolean`, so all must be solids and
/// the two switches of `Options` have no effect. Faces inside the union stay as far as the options keep inner
/// surfaces.
///
/// The operands are never changed. The result stands in the frame of the first.
class QOR_EXPORT QORPolyBodyNaryCombine {
 public:
  class QOR_EXPORT Options : public QORPolyBodyOverlayOptions {
   public:
    /// External surfaces are kept.
    Options() : _keepExternalSurfaces(true) {}
    /// Both switches are off.
    explicit Options(const QORPolyBodyOverlayOptions& options) : QORPolyBodyOverlayOptions(options) {}

    bool IsNaryCombineChangeActive(PolyOverlay::NaryCombineLevel change) const {
      return (PolyOverlay::GetNaryCombineLevel(GetSoftwareConfiguration()) >> static_cast<int>(change)) & 1;
    }
    /// Faces that have no material on either side stay in the result.
    bool DoKeepExternalSurfaces() const { return _keepExternalSurfaces; }
    void SetKeepExternalSurfaces(bool on) { _keepExternalSurfaces = on; }
    /// Every piece of space that the faces of the operands enclose counts as material.
    bool DoAllSpacePartitionAsVolume() const { return _allSpacePartitionAsVolume; }
    void SetAllSpacePartitionAsVolume(bool on) { _allSpacePartitionAsVolume = on; }

   private:
    bool _keepExternalSurfaces = false;
    bool _allSpacePartitionAsVolume = false;
  };

  QORPolyBodyNaryCombine();
  ~QORPolyBodyNaryCombine();

  // ---- operands: the body is counted and the transformation copied; all tags must differ ----

  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  /// The tag is the operand's position, counted from 0.
  void AddPolyBody(const QORPolyBody& body, const QORMathTransformation* transformation);

  /// The options are copied.
  void SetOptions(const QORPolyBodyOverlayOptions& options);
  void SetOptions(const Options& options);
  /// Keeps external surfaces or not, in the operator's options; without any, in the default ones.
  void SetSurfacicMode(bool on);
  /// Not owned; may be null. It hears the origins of the result's cells during `Run`, and `Result` again each
  /// time that the result is handed out. Where a run has to try again or fails, it may hear `Begins` and
  /// `Ends` more than once, and forgets at `Begins` what it has heard before.
  void SetObserver(QORPolyBodyNaryObserver* observer);
  /// The callback is counted and may be null. When it refuses, the run ends with E_ABORT.
  void SetProgressCallback(QORProgressCallback* progress);

  /// E_FAIL without options. With fewer than two operands it succeeds and builds nothing. A failure leaves
  /// the result of an earlier run in place.
  HRESULT Run();
  /// The caller releases the result. E_FAIL when there is none.
  HRESULT GetResult(QORPolyBody*& result) const;
  zul::SharedPtr<QORPolyBody> GetResult() const;

 private:
  std::unique_ptr<QORPolyBodyNaryCombineImpl> _implementation;
};
