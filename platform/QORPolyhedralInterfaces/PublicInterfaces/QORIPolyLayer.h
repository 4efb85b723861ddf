#pragma once

#include <span>

#include "QORPolyClassId.h"
#include "QORPolyRefCounted.h"
#include "QORRawColl.h"
#include "QORSharedPtr.h"

/// Data that hang on a mesh, a curve or a body and are found again by their class. Derive from it to attach
/// data of your own.
class QOR_EXPORT QORIPolyLayer : public QORPolyRefCounted {
 public:
  virtual QORPolyClassId GetClassId() const = 0;
  /// Tells layers of one class apart; most classes have one layer only, without a name.
  virtual const char* GetIdentifier() const { return ""; }

  /// A copy for an object with the same numbers, or null when the data do not go with copies.
  virtual zul::SharedPtr<QORIPolyLayer> Clone() const { return nullptr; }
  /// A copy for an object that has only some of the elements, under new numbers: entry i of a list is the
  /// number here of element i + 1 there, or 0. Null when the data do not go with copies.
  virtual zul::SharedPtr<QORIPolyLayer> Extract(std::span<const int> vertices,
                                                std::span<const int> triangles) const;
  /// The mesh or curve got a vertex in the middle of the bar between a and b.
  virtual void SplitBar(int /*a*/, int /*b*/, int /*vertex*/) {}
  /// A triangle of the mesh was cut in two.
  virtual void SplitTriangle(int /*triangle*/, int /*first*/, int /*second*/) {}
  /// The mesh was renumbered: entry i of a map is the new number of i, 0 when it is gone.
  virtual void Compact(const QORRawCollint& /*vertices*/, const QORRawCollint& /*triangles*/) {}
};
