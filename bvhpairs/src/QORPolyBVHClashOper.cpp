/*
 * Clashes a stored list of node pairs in one go on the calling thread. SetOperands must come
 * before Run, which reads the pairs and leaves them stored.
 */
#include "QORPolyBVHClashOper.h"

#include "QORIPolyCurveIterator.h"
#include "QORPolyMultiThreadedClashStructure.h"

void QORPolyBVHClashOper::SetOperands(const QORPolyBVHNodePairStack& pairs) {
  _pairs.clear();
  // Pop takes pairs out, so a copy is drained instead of the caller's stack.
  QORPolyBVHNodePairStack unread(pairs);
  for (QORPolyBVHNodePair pair; unread.Pop(pair) == S_OK;) _pairs.push_back(pair);
}

HRESULT QORPolyBVHClashOper::Run(ClashMode mode, std::unique_ptr<QORIPolyCurveIterator>& curves,
                                 ClashStatus& status, bool /*releaseSurfaces*/) {
  curves.reset();
  status = QORPolyBodySimpleClashOper::Unknown;
  QORPolyMultiThreadedClashStructure clashes(mode, Poly::CallingThread);
  clashes.ComputeClash(_pairs);
  _nbClashingPairs = clashes.GetNbClashingPairs();
  _nbTrianglePairs = clashes.GetNbTrianglePairs();
  // The counters are already set here, while the status stays Unknown and the curves stay null.
  if (FAILED(clashes.GetResult())) return clashes.GetResult();
  curves = clashes.MakeCurves();
  status = clashes.GetStatus();
  return S_OK;
}
