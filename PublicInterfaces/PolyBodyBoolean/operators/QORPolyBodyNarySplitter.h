#pragma once

#include <memory>
#include <vector>

#include "QORPolyBody.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

class QORMathTransformation;
class QORPolyBodyNaryObserver;
class QORPolyBodyOverlayDebug;
class QORProgressCallback;

/// Divides a solid by any number of surfaces or solids at once. The result is one body with a volume for each
/// piece; neighbouring pieces share the faces between them.
///
///     QORPolyBodyNarySplitter splitter;
///     splitter.SetOptions(QORPolyBodyNarySplitter::Options(QORGetDefaultTolerance()));
///     splitter.SetOperandToSplit(solid, nullptr, 0);
///     splitter.AddSplitterOperand(sheet, &placement, 1);
///     if (SUCCEEDED(splitter.Run())) result = splitter.GetResult();
///
/// What does not divide is dropped: the splitters outside the solid, and sheets that end inside it. A piece
/// that is thinner than twice the tolerance goes to a neighbour. The operands are never changed, and the
/// result stands in the frame of the solid. Copies of an operator share its inputs and its result. Where
/// `PolyJSON::Replay` says so when the operator is made, a `QORIPolyNarySplitterJsonReplay` hears of its
/// runs.
class QOR_EXPORT QORPolyBodyNarySplitter {
 public:
  class QOR_EXPORT Options {
   public:
    /// Elements that are closer than the resolution count as touching.
    explicit Options(const QORTolerance& tolerance) : _tolerance(tolerance) {}
    Options(const Options&) = default;
    /// The debug callbacks stay as they are.
    Options& operator=(const Options& other) {
      _tolerance = other._tolerance;
      _configuration = other._configuration;
      return *this;
    }

    void Set(const zul::SharedPtr<QORSoftwareConfiguration>& configuration) {
      _configuration = configuration;
    }
    void Set(std::shared_ptr<QORPolyBodyOverlayDebug> debug) { _debug = std::move(debug); }
    const QORTolerance& GetTolerance() const { return _tolerance; }
    zul::SharedPtr<QORSoftwareConfiguration> GetSoftwareConfiguration() const { return _configuration; }
    std::shared_ptr<QORPolyBodyOverlayDebug> GetDebugOverlay() const { return _debug; }

   private:
    QORTolerance _tolerance;
    zul::SharedPtr<QORSoftwareConfiguration> _configuration;
    std::shared_ptr<QORPolyBodyOverlayDebug> _debug;
  };

  QORPolyBodyNarySplitter();

  // ---- operands: the body is counted and the transformation copied; all tags must differ ----

  void SetOperandToSplit(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);
  void AddSplitterOperand(const QORPolyBody& body, const QORMathTransformation* transformation, int tag);

  /// A splitter that these two name divides only the cells of the solid that it is named for, and what lies
  /// on their borders. Any other splitter divides all cells. Unknown tags are ignored.
  void AddSplitterInfo(int splitterTag, const std::vector<QORPolyCell*>& cells);
  void AddSplitterInfo(QORPolyCell* cell, const std::vector<int>& splitterTags);

  /// The options are copied.
  void SetOptions(const Options& options);
  /// Not owned; may be null.
  void SetObserver(QORPolyBodyNaryObserver* observer);
  /// The callback is counted and may be null. When it refuses, the run ends with E_ABORT.
  void SetProgressCallback(QORProgressCallback* progress);

  /// E_FAIL without options, without a solid to split, when a cell that was named is not one of it, or when
  /// the pieces would clearly miss the volume of the solid, because its walls are as thin as the tolerance. A
  /// failure leaves the result of an earlier run in place.
  HRESULT Run();
  /// The caller releases the result. E_FAIL, with a null pointer, when there is none.
  HRESULT GetResult(QORPolyBody*& result) const;
  zul::SharedPtr<QORPolyBody> GetResult() const;

 private:
  class Impl;
  std::shared_ptr<Impl> _implementation;
};
