#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "QORPolyBody.h"
#include "QORPolyBodyOverlayOptions.h"

class QORMathTransformation;
class QORPolyBodyNaryObserver;
class QORPolyBodySplitterImpl;
class QORPolyBodySplitterObserver;
class QORProgressCallback;

/// Splits one body by another, the *tool*, and hands out what lies on one side of the tool or on both.
///
///     QORPolyBodySplitter::Options options;
///     options.SetSoftwareConfiguration(zul::MakeShared<QORSoftwareConfiguration>().get());  // latest level
///     QORPolyBodySplitter splitter;
///     splitter.SetOptions(options);
///     if (SUCCEEDED(splitter.Run(solid, nullptr, sheet, &placement, 0)))
///       result = splitter.GetResult(nullptr, QORPolyBodySplitter::eLHS, 0);
///
/// Both may be solids or surfaces. With a tolerance a surface can also be split along a wire. Let its edges
/// run one way wherever two of them meet: a ring whose halves run against each other may part nothing. A
/// piece of a solid is closed by the part of the tool that lies in it. The operands are never changed, and
/// results stand in the frame of the first. One `Run` serves any number of calls of `GetResult`.
///
/// A lump that a sheet does not cut is on both of its sides, or with `eRemoveUntouched` on none. **If the
/// sheet cuts no lump at all, both sides are empty**, and at the latest level so is `eBothSides`. To halve a
/// part by a plane, take as the tool a solid block that ends at the plane: it leaves each lump on its own
/// side. Sheets one behind the other in one tool should look to opposite sides in turn, else the piece
/// between them goes to either side.
class QOR_EXPORT QORPolyBodySplitter {
 public:
  class QOR_EXPORT Options : public QORPolyBodyOverlayOptions {
   public:
    /// What becomes of the volumes of a solid that the tool does not reach, or that are not to be divided.
    enum UntouchedMode : int { eKeepUntouched = 0, eRemoveUntouched = 1 };

    Options() : Options(QORPolyBodyOverlayOptions()) {}
    explicit Options(const QORPolyBodyOverlayOptions& options);
    /// The mode stays.
    Options& operator=(const QORPolyBodyOverlayOptions& options);

    bool IsSplitterChangeActive(PolyOverlay::SplitterLevel change) const {
      return (_splitterChanges >> static_cast<int>(change)) & 1;
    }
    UntouchedMode GetMode() const { return _mode; }
    void SetMode(UntouchedMode mode) { _mode = mode; }

   protected:
    void UpdateLevel() override;

   private:
    std::uint32_t _splitterChanges = 0;  ///< one bit for each PolyOverlay::SplitterLevel
    UntouchedMode _mode = eKeepUntouched;
  };

  enum Side : int {
    eLHS = 1,   ///< inside a solid tool; behind a surface, seen along its normals
    eRHS = -1,  ///< outside it; where its normals point
    /// All of the body, with edges where the tool meets it. A solid gets walls, and a volume for each piece,
    /// if it can have volumes, the options keep dividing surfaces and the level is SplitVolumeKeepRemove or
    /// later. An empty body has nothing to give here, either; nor has any body, at the latest level, if the
    /// tool is empty.
    eBothSides = 3
  };
  enum Status : int {
    eFine = 0,
    eFailed = 1,
    eNotComputable = 2,  ///< the tool does not part the body into two sides
    eEmptyResult = 3
  };

  /// The options are copied, without their mode, which only `SetOptions` takes; null stands for the defaults.
  explicit QORPolyBodySplitter(const QORPolyBodyOverlayOptions* options = nullptr);
  ~QORPolyBodySplitter();

  void SetOptions(const QORPolyBodyOverlayOptions& options) { SetOptions(Options(options)); }
  void SetOptions(const Options& options);
  /// Only the cells of the operands that the predicate accepts, and their borders, are divided. A solid with
  /// such cells needs the level SplitWithCellsToDivide. Runs without passes take no notice of it.
  void SetIsToDivide(const std::function<bool(const QORPolyCell&)>& predicate);
  /// The callback is counted. It hears no progress: runs that take longer only ask it whether to go on. When
  /// it refuses, they end with E_ABORT.
  void SetProgressCallback(QORProgressCallback* progress);
  /// The observer is only stored.
  void SetCaptureObserver(QORPolyBodySplitterObserver* observer) { _captureObserver = observer; }
  QORPolyBodySplitterObserver* GetCaptureObserver() const { return _captureObserver; }

  // ---- operands: the body is counted and the transformation copied, so the caller need keep neither ----

  /// The tag names the operand to the observer; the two tags must differ.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  /// The tag is the operand's position, counted from 0.
  void AddOperand(const QORPolyBody& body, const QORMathTransformation* transformation = nullptr,
                  int* tag = nullptr);

  // ---- runs: E_FAIL unless there are just two operands; S_FALSE for a wire that cannot serve as the tool
  // ----

  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation, int firstTag,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation, int secondTag,
              unsigned firstIsTool);
  HRESULT Run(const QORPolyBody& first, const QORMathTransformation* firstTransformation,
              const QORPolyBody& second, const QORMathTransformation* secondTransformation,
              unsigned firstIsTool);
  HRESULT Run(int toolTag);
  /// The second operand is the tool.
  HRESULT Run();

  // ---- results: the observer may be null, and the last argument changes nothing ----

  /// The caller releases the result. S_FALSE, and no body, before a run and where the status tells why. That
  /// is written only when two surfaces or solids were overlaid in passes, as they are without a tolerance.
  HRESULT GetResult(QORPolyBody*& result, Status& status, QORPolyBodyNaryObserver* observer, int side,
                    unsigned);
  HRESULT GetResult(QORPolyBody*& result, QORPolyBodyNaryObserver* observer, int side, unsigned);
  zul::SharedPtr<QORPolyBody> GetResult(Status& status, QORPolyBodyNaryObserver* observer, int side,
                                        unsigned);
  zul::SharedPtr<QORPolyBody> GetResult(QORPolyBodyNaryObserver* observer, int side, unsigned);

 private:
  std::unique_ptr<QORPolyBodySplitterImpl> _implementation;
  QORPolyBodySplitterObserver* _captureObserver = nullptr;
};
