#pragma once

#include <memory>
#include <span>

#include "QORExport.h"

struct QORBVHItem;
class QORPolyBVHAttribute;

/// Says what a tree node stands for. The tree owns its attributes; they are read by many threads at once.
class QOR_EXPORT QORBVHAttribute {
 public:
  QORBVHAttribute() = default;
  QORBVHAttribute(const QORBVHAttribute&) = delete;
  QORBVHAttribute& operator=(const QORBVHAttribute&) = delete;
  virtual ~QORBVHAttribute() = default;

  /// The attribute of a node of a body's tree, else null.
  virtual QORPolyBVHAttribute* CastAsPolyAttribute() { return nullptr; }

  /// Makes the attribute of a leaf below the node of this one, from several threads at once. The items live
  /// as long as the tree.
  virtual std::unique_ptr<QORBVHAttribute> NewLeaf(std::span<const QORBVHItem>) const { return nullptr; }
};
