/*
 * Walks one tree depth first, lets the processor decide where to go deeper, and stops at the first
 * answer other than S_OK.
 */
#include "QORBVHNodeDescent.h"

HRESULT QORBVHNodeDescent::Descend(const QORBVHNodeConst& node, BVHNodeProcessor& processor) const {
  if (!processor.MustDescend(node)) return processor.ProcessNode(node) == S_OK ? S_OK : S_FALSE;
  for (const QORBVHNodeConst& child : node.GetChildren())
    if (processor.AcceptChild(child) && Descend(child, processor) != S_OK) return S_FALSE;
  return S_OK;
}
