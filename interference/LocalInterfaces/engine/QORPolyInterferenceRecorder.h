#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "QORIPolyInterfBuilderFactory.h"
#include "QORIPolyInterfInputNodeProcessor.h"
#include "QORPolyInterfDescentThread.h"
#include "QORTolerance.h"

/// Gets the pairs of objects whose boxes meet, has them examined, and gathers the records in the order of the
/// pairs. With several threads it first collects all pairs and then hands them out in batches; neighbours in
/// the list share their first object, so a thread can use its copies again. Otherwise each pair is examined
/// as it comes, and one that asks for it ends the search.
class QORPolyInterferenceRecorder final : public QORIPolyInterfInputNodeProcessor {
 public:
  using AccuracyChooser = QORPolyInterfDecoratedTree::AccuracyChooser;

  QORPolyInterferenceRecorder(const QORTolerance& tolerance, QORSoftwareConfiguration* configuration)
      : _tolerance(tolerance), _configuration(configuration) {}

  // These hold from the next run on; nothing but the progress callback is counted.
  void AllowMultithreading(bool allows) { _allowsThreads = allows; }
  void SetBuilderFactory(const QORIPolyInterfBuilderFactory* factory) { _factory = factory; }
  void SetInterferenceCallbacks(QORPolyInterferenceObservable* callbacks) { _callbacks = callbacks; }
  void SetContactAccuracyChooser(AccuracyChooser* chooser) { _chooser = chooser; }
  void SetCacheVisitor(QORPolyInterfDecoratedObjectsVisitor* visitor) { _visitor = visitor; }
  void SetMemoryHint(QORPolyInterferenceOper::MemoryConsumption hint) { _hint = hint; }
  void SetNbThreads(int count) { _nbThreads = count; }
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }

  void StartProcessing() override;
  HRESULT ProcessInputNodes(QORBVHTree& first, const QORMathTransformation& positionOfFirst, int firstId,
                            QORBVHTree& second, const QORMathTransformation& positionOfSecond, int secondId,
                            double tolerance) override;
  void EndProcessing() override;

  /// The first failure of the last run, in whichever thread; E_ABORT when the progress callback refused.
  HRESULT GetCode() const { return _code; }
  /// Both are handed over, and are never null after a run.
  zul::SharedPtr<QORPolyInterferenceList> GetOutput() { return std::move(_output); }
  zul::SharedPtr<QORPolyInterfWarningList> GetWarnings() { return std::move(_warnings); }
  std::int64_t GetNbTests() const { return _nbTests; }

 private:
  /// The thread with that number, ready for this run; null when the factory has no builder.
  QORPolyInterfDescentThread* BuildThread(unsigned id);
  void Examine(std::size_t couple, unsigned thread);
  void ComputeAllInterferences();
  void ReportProgress(double percent);
  void ProcessThreadsResults();

  const QORTolerance _tolerance;
  zul::SharedPtr<QORSoftwareConfiguration> _configuration;
  bool _allowsThreads = true;
  const QORIPolyInterfBuilderFactory* _factory = nullptr;
  QORPolyInterferenceObservable* _callbacks = nullptr;
  AccuracyChooser* _chooser = nullptr;
  QORPolyInterfDecoratedObjectsVisitor* _visitor = nullptr;
  QORPolyInterferenceOper::MemoryConsumption _hint = QORPolyInterferenceOper::MINIMUM;
  int _nbThreads = 1;
  zul::SharedPtr<QORProgressCallback> _progress;

  PositionnedTreeCoupleList _couples;
  std::vector<std::unique_ptr<QORPolyInterfDescentThread>> _threads;  ///< by id, made when first needed
  std::atomic<bool> _hasEnded = false;                                ///< no further couple is to be begun
  std::mutex _progressMutex;
  std::size_t _nbDone = 0;  ///< couples; only counted for a progress callback

  HRESULT _code = S_OK;
  zul::SharedPtr<QORPolyInterferenceList> _output;
  zul::SharedPtr<QORPolyInterfWarningList> _warnings;
  std::int64_t _nbTests = 0;
};
