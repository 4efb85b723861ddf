#pragma once

#include <cstdint>

#include "QORExport.h"

/// A simple volume that encloses something. What can be asked about volumes of any kind stands in
/// QORPolyBVProperties and QORPolyBVBVOperations.
class QOR_EXPORT QORPolyBoundingVolume {
 public:
  enum TypeID : std::uint8_t { AABB = 0, Sphere = 1, OBB = 2, Cylinder = 4 };

  TypeID GetTypeID() const { return _type; }

 protected:
  explicit constexpr QORPolyBoundingVolume(TypeID type) : _type(type) {}
  ~QORPolyBoundingVolume() = default;  // never deleted through this class

 private:
  TypeID _type;
};
