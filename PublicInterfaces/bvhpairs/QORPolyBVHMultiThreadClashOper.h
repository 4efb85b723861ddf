#pragma once

#include <future>

#include "QORMutex.h"
#include "QORPolyBodySimpleClashOper.h"

/// Tests pairs of nodes for a clash while the caller still looks for more of them:
///
///     oper.Run(QORPolyBodySimpleClashOper::AllCurves, pairs, 8);
///     // pairs.Push(...) for each pair, then
///     pairs.SetFinish();
///     oper.Join();
///     curves = oper.GetResult(status);
class QOR_EXPORT QORPolyBVHMultiThreadClashOper {
 public:
  using ClashMode = QORPolyBodySimpleClashOper::ClashMode;
  using ClashStatus = QORPolyBodySimpleClashOper::ClashStatus;

  QORPolyBVHMultiThreadClashOper();
  /// Waits for the end.
  ~QORPolyBVHMultiThreadClashOper();
  QORPolyBVHMultiThreadClashOper(const QORPolyBVHMultiThreadClashOper&) = delete;
  QORPolyBVHMultiThreadClashOper& operator=(const QORPolyBVHMultiThreadClashOper&) = delete;

  /// Starts and returns at once; the work is done on so many threads at most. E_FAIL when
  /// there is no thread or a run has not been joined. The pairs and their meshes have to stay until then.
  HRESULT Run(ClashMode mode, QORPolyBVHNodePairStack& pairs, int nbThreads);
  /// Waits until all pairs are tested, or a clash is found when no more is asked; so somebody has to finish
  /// the stack. Gives the codes of QORPolyBVHClashOper.
  HRESULT Join();

  /// Of the last run that was joined. The caller gets the curves; a second call gives null.
  std::unique_ptr<QORIPolyCurveIterator> GetResult(ClashStatus& status);
  void GetDebugInfos(std::int64_t& clashingPairs) const { clashingPairs = _nbClashingPairs; }
  void ResetDebugInfos() { _nbClashingPairs = 0; }
  /// Nothing is kept from run to run, so nothing is dropped.
  void FlushCachedData() {}
  /// One lock for the whole process, for callers whose own meshes may not be read from several threads.
  /// The operators only read, and do not take it.
  static QORMutex& GetMutexForMeshesAccess();

 private:
  HRESULT Test(ClashMode mode, QORPolyBVHNodePairStack& pairs, int nbThreads);

  std::future<HRESULT> _running;
  ClashStatus _status = QORPolyBodySimpleClashOper::Unknown;
  std::unique_ptr<QORIPolyCurveIterator> _curves;
  std::int64_t _nbClashingPairs = 0;
};
