#pragma once

#include "QORBIHContent.h"

class QORBIHTree;

/// A box of space in a `QORBIHTree`. When it is first asked, it either finds itself occupied (a leaf), or
/// divides along one axis into what lies below its left plane and what lies above its right one. Between the
/// planes space is free, and a side where nothing lies has no node.
class QOR_EXPORT QORBIHNode {
 public:
  enum PlaneDirection : unsigned char { X = 0, Y = 1, Z = 2, None = 3 };

  /// The content must not be null; the father is null for a root.
  QORBIHNode(const QORBIHTree& tree, QORBIHContent::Ptr content, QORBIHNode* father);
  QORBIHNode(const QORBIHNode&) = delete;
  QORBIHNode& operator=(const QORBIHNode&) = delete;
  virtual ~QORBIHNode();

  /// Returns a node of the same kind. Nodes make their children with it.
  virtual std::unique_ptr<QORBIHNode> New(const QORBIHTree& tree, QORBIHContent::Ptr content,
                                          QORBIHNode* father);
  virtual void Expand();
  bool IsExpanded() const { return !_content || _isLeaf; }
  QORBIHNode* GetFather() const { return _father; }
  /// Returns the box of a leaf or of a node that is not expanded, else null.
  const double* GetLimits() const { return _content ? _content->GetContentBox() : nullptr; }

  // These operations expand the node first.
  bool IsLeaf() { return Expanded()._isLeaf; }
  PlaneDirection GetDirection() { return Expanded()._direction; }  ///< `None` for a leaf
  double GetLeftPlane() { return Expanded()._planes[0]; }
  double GetRightPlane() { return Expanded()._planes[1]; }
  QORBIHNode* GetLeftNode() { return Expanded()._children[0].get(); }
  QORBIHNode* GetRightNode() { return Expanded()._children[1].get(); }

 protected:
  /// Returns the content, or null once the node is divided.
  QORBIHContent* GetContent() const { return _content.get(); }

 private:
  const QORBIHNode& Expanded() {
    if (!IsExpanded()) Expand();
    return *this;
  }
  void Split();
  void Reduce();
  void Divide(int axis, double leftPlane, double rightPlane, QORBIHContent::Ptr left,
              QORBIHContent::Ptr right);

  const QORBIHTree& _tree;
  QORBIHNode* _father;
  QORBIHContent::Ptr _content;  ///< null once it is divided
  std::array<std::unique_ptr<QORBIHNode>, 2> _children;
  std::array<double, 2> _planes{};
  PlaneDirection _direction = None;
  bool _isLeaf = false;
  /// The content cannot be split: empty space comes off, then it is replaced by finer boxes.
  bool _isReducing;
};
