#pragma once

#include <memory>

#include "PolyMap.h"
#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORPolyInterfClashContactOper.h"
#include "QORPolyInterfDecoratedPolyBody.h"
#include "QORTolerance.h"

class QORPolyInterfDecoratedObjectsVisitor;

/// An object of a scene as one thread sees it: its tree, its number and its position, and copies of those of
/// its triangles that were needed in the world. The copies follow when the position changes.
class QOR_EXPORT QORPolyInterfDecoratedTree {
 public:
  using AccuracyChooser = QORPolyInterfClashContactOper::AccuracyChooser;

  /// The tree is counted. The chooser, which may be null, has to outlive this object.
  QORPolyInterfDecoratedTree(QORBVHTree& tree, int inputId, AccuracyChooser* chooser,
                             const QORTolerance& tolerance, const QORMathTransformation* position = nullptr);
  QORPolyInterfDecoratedTree(const QORPolyInterfDecoratedTree&) = delete;
  QORPolyInterfDecoratedTree& operator=(const QORPolyInterfDecoratedTree&) = delete;

  QORBVHTree& GetActualTree() const { return *_tree; }
  /// Null for an empty tree.
  const QORBVHNodeConst* GetTreeRoot() const { return _tree->GetRoot(); }
  int GetInputId() const { return _inputId; }
  void SetInputId(int id) { _inputId = id; }
  AccuracyChooser* GetAccuracyChooser() const { return _chooser; }
  const QORTolerance& GetTolerance() const { return _tolerance; }

  const QORMathTransformation& GetCurrentPosition() const { return _position; }
  /// Of its bounding volume in the world; 0 for an empty tree.
  double GetRadius() const;
  void SetNewPosition(const QORMathTransformation& position);
  /// Coefficient by coefficient.
  static bool AreEquals(const QORMathTransformation& a, const QORMathTransformation& b) { return a == b; }

  /// The body that a node stands for, made on the first request.
  QORPolyInterfDecoratedPolyBody* GetCorrespondingPolyBody(const QORBVHNodeConst& node);

  /// The most that the chooser adds to the sag of a body in the world; the boxes of the tree contain only the
  /// sag.
  double GetAdditionalContactTolerance() const {
    return GetAdditionalContactTolerance(*_tree, _chooser, _position);
  }
  static double GetAdditionalContactTolerance(const QORBVHTree& tree, AccuracyChooser* chooser,
                                              const QORMathTransformation& position = {});

  /// Drops the decorated bodies.
  void FlushInterferenceCache() { _bodies.RemoveAll(); }
  /// Keeps them, and drops their surfaces.
  void FlushInterferenceMeshCache();
  void FlushAll() { FlushInterferenceCache(); }
  // A tree is built whole and never changes, so that it has nothing to give back.
  void CollapseTree() {}
  void FlushAttributesMemory() {}
  void SmartFlush() {}
  void FlushAndCollapseNoThreadSafe() {}

  void Accept(QORPolyInterfDecoratedObjectsVisitor& visitor);

 private:
  static double GetAdditionalContactTolerance(const QORBVHNodeConst& node, AccuracyChooser& chooser,
                                              const QORMathTransformation& position);

  zul::SharedPtr<QORBVHTree> _tree;
  int _inputId;
  AccuracyChooser* _chooser;
  const QORTolerance _tolerance;
  QORMathTransformation _position;
  Poly::Map<const QORBVHNodeConst*, std::unique_ptr<QORPolyInterfDecoratedPolyBody>> _bodies;
};
