#pragma once

#include <utility>

#include "QORBVHTree.h"
#include "QORSharedPtr.h"

/// The triangles of a body, sorted once for any number of QORPolyBodyDistanceMin. The body must not be edited
/// as long as the set is used.
class QOR_EXPORT GenericDistanceMinOper_DataSet final : public QORPolyRefCounted {
 private:
  friend class QORPolyBodyDistanceMin;
  explicit GenericDistanceMinOper_DataSet(zul::SharedPtr<QORBVHTree> tree) : _tree(std::move(tree)) {}

  zul::SharedPtr<QORBVHTree> _tree;
};
