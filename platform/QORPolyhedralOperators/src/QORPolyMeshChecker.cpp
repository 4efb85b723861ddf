/*
 * Lists the triangles whose corners, once normalized by _arithmetic, lie on one line; slots are
 * counted from 1, and those that hold 0 are passed over.
 */
#include "QORPolyMeshChecker.h"

#include <atomic>

#include "PolyIndexLoops.h"

HRESULT QORPolyMeshChecker::Run(const QORIPolyMesh& mesh, Poly::ThreadMode mode) {
  // The test may run on several threads, which share this code; a later failure replaces an
  // earlier one.
  std::atomic<HRESULT> code = S_OK;
  const auto test = [&](int i, std::vector<int>& degenerate) {
    const int triangle = mesh.GetTriangleInSlot(i + 1);
    if (triangle == 0) return;
    QORMathPoint corners[3];
    const HRESULT result = mesh.GetTrianglePoints(triangle, corners[0], corners[1], corners[2]);
    if (FAILED(result)) code = result;
    for (QORMathPoint& corner : corners) _arithmetic.Normalize(corner);
    if (_arithmetic.AreColinear(corners[0], corners[1], corners[2])) degenerate.push_back(triangle);
  };
  _degenerate.RemoveAll();
  for (const int triangle : Poly::Gather<int>(mesh.GetNbTriangleSlots(), mode, test))
    _degenerate.Append(triangle);
  return code;
}
