/*
 * Owns the root node and the item count that limits growth; `Build` replaces both, and expands the
 * nodes at once if the pattern is `Complete`.
 */
#include "QORBIHTree.h"

HRESULT QORBIHTree::Build(QORBIHContent* content, BIHBuildPattern pattern) {
  if (!content) return E_INVALIDARG;
  const QORBIHContent::Ptr held = content;  // the old root may be its only holder
  Vanish();
  // Kept as a copy, since reducing the root shrinks the box of the content itself.
  _globalBox = QORBIHContent::ToBox(content->GetContentBox());
  _root = CreateRoot(held);
  if (pattern == Complete) ExpandAll(_root.get());
  if (IsExhausted()) return Vanish(), E_OUTOFMEMORY;
  return _root ? S_OK : E_FAIL;
}

std::unique_ptr<QORBIHNode> QORBIHTree::CreateRoot(QORBIHContent::Ptr content) {
  return std::make_unique<QORBIHNode>(*this, std::move(content), nullptr);
}

void QORBIHTree::ExpandAll(QORBIHNode* node) {
  // An explicit stack, because deep trees would exhaust the call stack.
  std::vector<QORBIHNode*> open{node};
  while (!open.empty()) {
    node = open.back();
    open.pop_back();
    if (node) open.insert(open.end(), {node->GetRightNode(), node->GetLeftNode()});
  }
}

void QORBIHTree::Vanish() {
  _root.reset();
  _nbItems = 0;
}
