/*
 * Builds one node of the tree when it is needed, from a content that it gives up once it is
 * divided. `Expand` alternates between two ways: `Split` parts the content near its middle, and
 * when that fails, `Reduce` trims free space or fetches finer contents. Both end in `Divide`,
 * which stores two planes with free space between them and hands the parts to the children.
 */
#include "QORBIHNode.h"

#include <algorithm>
#include <utility>

#include "QORBIHTree.h"

QORBIHNode::QORBIHNode(const QORBIHTree& tree, QORBIHContent::Ptr content, QORBIHNode* father)
    : _tree(tree),
      _father(father),
      _content(std::move(content)),
      _isReducing(_content->Size() < 2 || (father && father->_isReducing)) {
  ++_tree._nbItems;
}

/// Trees can be deep, so the descendants go one by one, each after its children.
QORBIHNode::~QORBIHNode() {
  for (QORBIHNode* node = this;;) {
    // Picks the first child, or the second if there is no first. The same choice below finds the
    // child just emptied, whose own destructor then returns at once.
    if (QORBIHNode* child = node->_children[!node->_children[0]].get()) {
      child->_father = std::exchange(node, child);
    } else {
      if (node == this) return;
      node = node->_father;
      node->_children[!node->_children[0]].reset();
    }
  }
}

std::unique_ptr<QORBIHNode> QORBIHNode::New(const QORBIHTree& tree, QORBIHContent::Ptr content,
                                            QORBIHNode* father) {
  return std::make_unique<QORBIHNode>(tree, std::move(content), father);
}

void QORBIHNode::Expand() {
  while (!IsExpanded()) {
    if (_tree.IsExhausted())
      _isLeaf = true;
    else if (_isReducing)
      Reduce();
    else
      Split();
  }
}

/// Along the longest axis that lets itself be split.
void QORBIHNode::Split() {
  const double* const box = _content->GetContentBox();
  const auto size = [&](int axis) { return std::pair(box[2 * axis + 1] - box[2 * axis], axis); };
  std::array axes{0, 1, 2};
  // Equal lengths are ordered by axis number: sizes 4, 9, 4 are tried as 1, 2, 0.
  std::sort(axes.begin(), axes.end(), [&](int a, int b) { return size(a) > size(b); });
  for (const int axis : axes) {
    QORBIHContent::Ptr left, right;
    double leftPlane, rightPlane;
    if (SUCCEEDED(_content->SplitAlong(axis, left, leftPlane, right, rightPlane)))
      return Divide(axis, leftPlane, rightPlane, std::move(left), std::move(right));
  }
  _isReducing = true;
}

void QORBIHNode::Reduce() {
  // A copy, because `ReduceEmptySpace` moves the side whose old position is needed below.
  const QORBIHContent::Box box = QORBIHContent::ToBox(_content->GetContentBox());
  int axis;
  QORBIHContent::Ptr rest;
  double plane;
  switch (_content->ReduceEmptySpace(axis, rest, plane)) {
    case QORBIHContent::CutAbove:
      return Divide(axis, plane, box[2 * axis + 1], std::move(rest), nullptr);
    case QORBIHContent::CutBelow:
      return Divide(axis, box[2 * axis], plane, nullptr, std::move(rest));
    case QORBIHContent::Replaced:
      _content = std::move(rest);
      _isReducing = false;
      // Finer contents count towards the limit of the tree even before they become nodes.
      _tree._nbItems += _content->Size();
      return;
    case QORBIHContent::Irreducible:
      _isLeaf = true;
  }
}

void QORBIHNode::Divide(int axis, double leftPlane, double rightPlane, QORBIHContent::Ptr left,
                        QORBIHContent::Ptr right) {
  _direction = static_cast<PlaneDirection>(axis);
  _planes = {leftPlane, rightPlane};
  if (left) _children[0] = New(_tree, std::move(left), this);
  if (right) _children[1] = New(_tree, std::move(right), this);
  _content.Reset();
}
