/*
 * Keeps a tree node linked both ways, up to its parent and down to its children, and registered
 * with its configuration. Construction makes these links; ChangeParent moves the node with all
 * that hangs below it. It leaves the costs alone, so UpdateSubtreeCosts has to follow once the new
 * cost to the parent is set.
 */
#include "QORPolyPPRRTNode.h"

#include <algorithm>
#include <utility>

#include "QORPolyPPRRT.h"
#include "QORPolyPPReport.h"

QORPolyPPRRTNode::QORPolyPPRRTNode(QORPolyPPRRT& tree, QORPolyPPRRTNode* parent,
                                   QORPolyPPPositionPtr configuration, QORPolyPPRRTNode* previous)
    : _tree(tree),
      _configuration(std::move(configuration)),
      _previous(previous),
      _number(previous ? previous->_number + 1 : 1),
      _parent(parent) {
  _configuration->SetNode(this);
  if (parent) parent->AddChild(this);
}

QORPolyPPRRTNode::~QORPolyPPRRTNode() { _configuration->ClearNode(this); }

const double& QORPolyPPRRTNode::operator[](int index) const { return std::as_const(*_configuration)[index]; }

unsigned QORPolyPPRRTNode::Dimension() const { return _configuration->Dimension(); }

void QORPolyPPRRTNode::AddChild(QORPolyPPRRTNode* child) {
  // A removed leaf left its parent; now that a way leads over it, walks from the root have to find it again.
  for (QORPolyPPRRTNode* node = this; node; child = std::exchange(node, node->GetParent())) {
    node->_children.push_back(child);
    // The climb ends at the first node that is still linked; a removed one that its parent no
    // longer lists is added there in the next turn.
    if (!node->_removed || std::ranges::count(node->GetParent()->_children, node) > 0) break;
  }
}

bool QORPolyPPRRTNode::ChangeParent(QORPolyPPRRTNode* parent) {
  if (!parent || &parent->_tree != &_tree) return false;
  // A parent at or below this node would close a ring, and walks up to the root would never end.
  for (const QORPolyPPRRTNode* above = parent; above; above = above->_parent)
    if (above == this) return false;
  GetParent()->RemoveChild(this);
  _parent = parent;
  parent->AddChild(this);
  return true;
}

void QORPolyPPRRTNode::UpdateSubtreeCosts() {
  struct Summing : QORPolyPPRRT::Visitor {
    bool DoVisit(QORPolyPPRRTNode& node) override {
      // Builds on the parent's sum, so that must be up to date first: with 4 at the parent, edges
      // of 2 and then 3 give 6 and 9.
      node.SetCostToRoot(node.GetParent()->GetCostToRoot() + node.GetCostToParent());
      return true;
    }
  };
  Summing().Start(*this);
}

void QORPolyPPRRTNode::IsOnCSpace(double radius) {
  double none = -1;
  // Takes effect only while the radius is still -1, so 0.5 followed by 0.2 stays 0.5. Clamping
  // keeps a negative radius from looking unset.
  _radius.compare_exchange_strong(none, std::max(0.0, radius));
}

std::string QORPolyPPRRTNode::toJSON(bool withChildren) const {
  struct Level {
    const QORPolyPPRRTNode* node;
    size_t nextChild;
  };
  std::string text;
  std::vector<Level> levels;
  const auto open = [&](const QORPolyPPRRTNode& node) {
    const std::string outer(2 * levels.size(), ' '), inner = outer + "  ";
    const bool isLeaf = !withChildren || node._children.empty();
    text += outer + "{\n";
    text += inner + "\"Config\":" + node._configuration->toJson() + ",\n";
    text += inner + "\"NbFailed\":" + std::to_string(node.GetNbFailed()) + ",\n";
    text += inner + "\"OnContactSpace\":" + (node.OnContactSpace() ? "true" : "false") + ",\n";
    text += inner + "\"Radius\":" + QORPolyPPReport::Fixed(node.GetRadius()) + ",\n";
    text += inner + (isLeaf ? "\"Children\":[]\n" : "\"Children\":[\n");
    levels.push_back({&node, 0});
  };
  open(*this);
  while (!levels.empty()) {
    auto& [node, nextChild] = levels.back();
    if (withChildren && nextChild < node->_children.size()) {
      if (nextChild > 0) text += ",\n";
      // The index moves on before open pushes a level, since the push can relocate the vector and
      // invalidate both references.
      open(*node->_children[nextChild++]);
      continue;
    }
    levels.pop_back();
    const std::string indentation(2 * levels.size(), ' ');
    if (nextChild > 0) text += "\n" + indentation + "  ]\n";
    text += indentation + "}";
  }
  return text;
}
