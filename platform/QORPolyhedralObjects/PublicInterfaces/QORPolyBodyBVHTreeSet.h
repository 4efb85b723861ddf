#pragma once

#include "QORBVHTreeSet.h"
#include "QORPolyBodyBVHTreeBuilder.h"

/// A scene that is given bodies, and builds their trees by itself.
class QOR_EXPORT QORPolyBodyBVHTreeSet : public QORBVHTreeSet {
 public:
  /// How an object is meant. Each gets a tree of its faces; whether it is closed is read off the body.
  enum EntityType { Unspecified = 0, Faces = 1, OpenFaces = 3 };

  /// There is one type of set, 1: boxes along the axes.
  explicit QORPolyBodyBVHTreeSet(int /*type*/ = 1) {}

  /// Adds the body as the object `id`, at that position if there is one. The set holds the body, which must
  /// not be edited from now on. Fails on a number that is taken and on coordinates that are not finite.
  HRESULT AddPolyBody(int id, QORPolyBody& body, const QORMathTransformation* position = nullptr,
                      EntityType = Faces) {
    return AddTree(id, QORPolyBodyBVHTreeBuilder().Run(&body).get(), position);
  }
};
