#pragma once

#include <future>

#include "QORMutex.h"
#include "QORPolyBodySimpleClashOper.h"

/// Tests pairs of nodes for a clash while the caller still looks for more of them:
///
///     QORPolyBVHNodePairStack pairs;
///     QORPolyBVHMultiThreadClashOper oper;
///     oper.Run(QORPolyBodySimpleClashOper::AllCurves, pairs, 8);
///     // Push each pair as soon as it is found.
///     pairs.SetFinish();
///     oper.Join();
///     QORPolyBodySimpleClashOper::ClashStatus status;
///     const auto curves = oper.GetResult(status);
class QOR_EXPORT QORPolyBVHMultiThreadClashOper {
 public:
  using ClashMode = QORPolyBodySimpleClashOper::ClashMode;
  using ClashStatus = QORPolyBodySimpleClashOper::ClashStatus;

  QORPolyBVHMultiThreadClashOper();
  /// Waits for the end.
  ~QORPolyBVHMultiThreadClashOper();
  /// A copy has the status and the counts of the last run that was joined. The curves stay where they are,
  /// and so does a run that is still under way.
  QORPolyBVHMultiThreadClashOper(const QORPolyBVHMultiThreadClashOper& other);
  QORPolyBVHMultiThreadClashOper& operator=(const QORPolyBVHMultiThreadClashOper& other);

  /// Starts and returns at once; the work is done on so many threads at most. E_FAIL when
  /// there is no thread or a run has not been joined. The pairs and their meshes have to stay until then.
  HRESULT Run(ClashMode mode, QORPolyBVHNodePairStack& pairs, int nbThreads);
  /// Waits until all pairs are tested, or a clash is found when no more is asked; so somebody has to finish
  /// the stack. Gives the codes of QORPolyBVHClashOper.
  HRESULT Join();

  /// Of the last run that was joined. The caller gets the curves; a second call gives null.
  std::unique_ptr<QORIPolyCurveIterator> GetResult(ClashStatus& status);
  void GetDebugInfos(std::int64_t& clashingPairs) const { clashingPairs = _findings.nbClashingPairs; }
  void ResetDebugInfos() { _findings.nbClashingPairs = 0; }
  /// Nothing is kept from run to run, so nothing is dropped.
  void FlushCachedData() {}
  /// One lock for the whole process, for callers whose own meshes may not be read from several threads.
  /// The operators only read, and do not take it.
  static QORMutex& GetMutexForMeshesAccess();

 private:
  struct Findings {
    HRESULT result = S_OK;  ///< a failure leaves the others as they are here
    ClashStatus status = QORPolyBodySimpleClashOper::Unknown;
    std::unique_ptr<QORIPolyCurveIterator> curves;
    std::int64_t nbClashingPairs = 0;
  };
  static Findings Test(ClashMode mode, QORPolyBVHNodePairStack& pairs, int nbThreads);

  std::future<Findings> _running;
  Findings _findings;  ///< of the last run that was joined
};
