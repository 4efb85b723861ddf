#pragma once

#include "PolyThreadMode.h"
#include "QORBVHTree.h"
#include "QORSharedPtr.h"

class QORMathTransformation;
class QORPolyBody;

/// Builds the tree over a body's triangles, edges or vertices; QORPolyBVHAttribute tells what its nodes stand
/// for.
class QOR_EXPORT QORPolyBodyBVHTreeBuilder {
 public:
  enum EntityType { Faces = 1, Edges = 2, Vertices = 3 };

  /// Boxes are wider than their content by the tolerance and by the body's sag: the true shape lies in them.
  explicit QORPolyBodyBVHTreeBuilder(double tolerance = 0.0, Poly::ThreadMode mode = Poly::AllThreads)
      : _tolerance(tolerance), _mode(mode) {}

  /// A tree without root for a body that has no such cells; null when a coordinate is not finite or the
  /// tolerance negative. The tree holds the body, which must not be edited as long as the tree is used.
  ///
  /// Faces without a mesh are left out. With the last argument, each of them that lies on an analytic surface
  /// gets a leaf too, whose one item has the number 0. Only the interference operators know such leaves.
  zul::SharedPtr<QORBVHTree> Run(QORPolyBody* body, const QORMathTransformation* position = nullptr,
                                 EntityType type = Faces, bool withAnalyticFaces = false) const;

 private:
  double _tolerance;
  Poly::ThreadMode _mode;
};
