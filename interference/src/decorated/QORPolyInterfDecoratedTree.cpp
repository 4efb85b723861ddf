/*
 * Keeps the decorated bodies of one bounding volume tree and creates each of them when its node is
 * first asked for. A new position is passed on to the bodies that exist by then, as the movement
 * from the old placement to the new one. Flushing and visiting reach only those bodies too. The
 * contact tolerance is worked out from the tree's nodes alone and creates no bodies.
 */
#include "QORPolyInterfDecoratedTree.h"

#include "BodyNodes.h"
#include "QORPolyBVProperties.h"
#include "QORPolyBodyQueries.h"
#include "QORPolyInterfDecoratedObjectsVisitor.h"

using namespace Poly::Interferences;

QORPolyInterfDecoratedTree::QORPolyInterfDecoratedTree(QORBVHTree& tree, int inputId,
                                                       AccuracyChooser* chooser,
                                                       const QORTolerance& tolerance,
                                                       const QORMathTransformation* position)
    : _tree(&tree),
      _inputId(inputId),
      _chooser(chooser),
      _tolerance(tolerance),
      _position(position ? *position : QORMathTransformation()) {}

void QORPolyInterfDecoratedTree::SetNewPosition(const QORMathTransformation& position) {
  if (AreEquals(position, _position)) return;
  QORMathTransformation back;
  // The old placement has to be inverted before _position is overwritten.
  if (!_bodies.IsEmpty()) _position.ComputeInverse(back);
  _position = position;
  // Bodies get the step between the placements: going from a shift of 2 to a shift of 5 moves them
  // by 3.
  for (unsigned i = 0; i < _bodies.Size(); ++i) _bodies.GetValue(i)->Move(position * back);
}

QORPolyInterfDecoratedPolyBody* QORPolyInterfDecoratedTree::GetCorrespondingPolyBody(
    const QORBVHNodeConst& node) {
  // The key is the node's address, so a copy of a node would get a body of its own.
  if (const auto* const known = _bodies.Find(&node)) return known->get();
  auto body = std::make_unique<QORPolyInterfDecoratedPolyBody>(node, *this, _chooser, _tolerance);
  _bodies.Insert(&node, std::move(body));
  // Relies on Insert putting the new entry last.
  return _bodies.GetValue(_bodies.Size() - 1).get();
}

double QORPolyInterfDecoratedTree::GetRadius() const {
  const QORBVHNodeConst* const root = GetTreeRoot();
  return root ? QORPolyBVProperties::GetRadius(*root->GetBoundingVolume()) * _position.GetLargestStretch()
              : 0.0;
}

double QORPolyInterfDecoratedTree::GetAdditionalContactTolerance(const QORBVHTree& tree,
                                                                 AccuracyChooser* chooser,
                                                                 const QORMathTransformation& position) {
  return chooser && tree.GetRoot() ? GetAdditionalContactTolerance(*tree.GetRoot(), *chooser, position) : 0.0;
}

double QORPolyInterfDecoratedTree::GetAdditionalContactTolerance(const QORBVHNodeConst& node,
                                                                 AccuracyChooser& chooser,
                                                                 const QORMathTransformation& position) {
  if (IsPolyBodyNode(node)) {
    const double stretch = (position * GetOwnPosition(node)).GetLargestStretch();
    // The sag grows with the stretch: a sag of 0.1 stretched by 2 is 0.2, and a chosen accuracy of
    // 0.5 then adds 0.3.
    const double sag = QORPolyGetSag(*QORPolyBVHAttribute::Get(node)->GetPolyBody()) * stretch;
    return chooser.ChooseAccuracy(sag) - sag;
  }
  // Starting at zero keeps a negative difference of a child from lowering the result.
  double largest = 0.0;
  for (const QORBVHNodeConst& child : node.GetChildren())
    largest = std::max(largest, GetAdditionalContactTolerance(child, chooser, position));
  return largest;
}

void QORPolyInterfDecoratedTree::FlushInterferenceMeshCache() {
  for (unsigned i = 0; i < _bodies.Size(); ++i) _bodies.GetValue(i)->FlushSurfaces();
}

void QORPolyInterfDecoratedTree::Accept(QORPolyInterfDecoratedObjectsVisitor& visitor) {
  visitor.Visit(*this);
  for (unsigned i = 0; i < _bodies.Size(); ++i) _bodies.GetValue(i)->Accept(visitor);
}
