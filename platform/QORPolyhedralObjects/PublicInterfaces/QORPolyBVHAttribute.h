#pragma once

#include <atomic>

#include "QORBVHAttribute.h"
#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORPolyBody.h"

/// What a node of a body's tree stands for. From the root down:
///
/// - the root names the body and its position;
/// - below it one node for each face, edge or vertex names that cell;
/// - the leaves hold some triangles of their face as a surface of their own, the surface of a face without a
///   mesh, or the curve of their edge.
///
/// Other nodes have no attribute. Boxes of nodes contain the position; bodies, surfaces and curves do not.
class QOR_EXPORT QORPolyBVHAttribute : public QORBVHAttribute {
 public:
  QORPolyBVHAttribute* CastAsPolyAttribute() override { return this; }
  /// That of a node; null where it has none, and in trees over other things than bodies.
  static QORPolyBVHAttribute* Get(const QORBVHNodeConst& node) {
    return node.GetAttribute() ? node.GetAttribute()->CastAsPolyAttribute() : nullptr;
  }

  /// On the root, else null.
  virtual QORPolyBody* GetPolyBody() const { return nullptr; }
  /// On the root, else null; null for the identity, too.
  virtual const QORMathTransformation* GetPosition() const { return nullptr; }
  /// The root's attribute, from below the root.
  virtual QORPolyBVHAttribute* GetParentPolyBodyAttribute() const { return nullptr; }

  /// On the node of the cell, else null.
  virtual QORPolyCell* GetCell() const { return nullptr; }
  /// On the node of the cell and on the leaves below it.
  virtual QORPolyCell* GetOwnerCell() const { return GetCell(); }
  QORPolyFace* GetFace() const { return AsFace(GetCell()); }
  QORPolyFace* GetOwnerFace() const { return AsFace(GetOwnerCell()); }
  bool IsFace() const { return GetFace() != nullptr; }

  /// The triangles of a face node or leaf, under the numbers that they have in the face's mesh. With `whole`,
  /// a leaf gives its face's surface as well. Null on other nodes; no reference is added.
  virtual QORIPolySurface* GetSurface(bool whole = false) const;
  /// On a leaf: its triangles' numbers and boxes, which cost nothing to ask for. Else empty.
  virtual std::span<const QORBVHItem> GetItems() const { return {}; }
  /// On an edge's node and its leaf, else null.
  virtual QORIPolyCurve* GetPolyCurve() const;

  /// What is known of a root's body: the first two are found out by an operator, for all others that use the
  /// tree; the third says that there are leaves without triangles.
  enum Flag : unsigned { ClosureTested = 1, BodyClosed = 2, HasAnalyticFaces = 4 };
  void EnableFlag(Flag flag) { _flags |= flag; }
  void DisableFlag(Flag flag) { _flags &= ~flag; }
  bool TestFlag(Flag flag) const { return _flags & flag; }

 private:
  std::atomic<unsigned> _flags = 0;

  static QORPolyFace* AsFace(QORPolyCell* cell) { return cell ? cell->CastToFace() : nullptr; }
};
