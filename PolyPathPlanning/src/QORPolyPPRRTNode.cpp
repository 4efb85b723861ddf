/*
 * Ties a configuration to its place in a tree. The constructor enters the node with its
 * configuration and its parent, and the destructor takes back the first only.
 */
#include "QORPolyPPRRTNode.h"

#include "QORPolyPPRRT.h"

QORPolyPPRRTNode::QORPolyPPRRTNode(QORPolyPPRRT& tree, QORPolyPPRRTNode* parent,
                                   QORPolyPPPositionPtr configuration)
    : _tree(tree), _configuration(std::move(configuration)), _parent(parent) {
  _configuration->SetNode(this);
  if (parent) parent->_children.push_back(this);
}

QORPolyPPRRTNode::~QORPolyPPRRTNode() { _configuration->ClearNode(this); }

// Counts only the coordinates that the tree indexes: with _indexed holding 0 and 2, index 1 reads
// coordinate 2.
const double& QORPolyPPRRTNode::operator[](int index) const {
  return std::as_const(*_configuration)[_tree._indexed[index]];
}

unsigned QORPolyPPRRTNode::Dimension() const { return static_cast<unsigned>(_tree._indexed.size()); }

void QORPolyPPRRTNode::SetOnContactSpace(double radius) {
  // The exchange succeeds only while the radius is still -1, so the first value stays, also when
  // threads compete.
  double none = -1;
  _radius.compare_exchange_strong(none, radius);
}

std::string QORPolyPPRRTNode::Describe(const std::string& indentation) const {
  return indentation + "\"Config\":" + _configuration->toJson() + ",\n" +         //
         indentation + "\"NbFailed\":" + std::to_string(GetNbFailed()) + ",\n" +  //
         indentation + "\"OnContactSpace\":" + (OnContactSpace() ? "true" : "false") + ",\n" + indentation +
         "\"Radius\":" + std::to_string(GetRadius()) + ",\n";
}
