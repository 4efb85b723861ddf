#pragma once

#include <cstdint>

class QORPolyPolygon2D;

/// What the vertices, bars, loops and faces of a planar graph have in common: their polygon, their number in
/// it and one word that belongs to the caller. Callers use the functions of namespace Poly below.
class QORPolyElement2D {
 public:
  QORPolyPolygon2D* owner = nullptr;
  std::uint64_t word = 0;  ///< the caller's: a number or a pointer; 0 in every new element
  int index = 0;           ///< counts from 1 within one kind of element; 0 once removed
};

namespace Poly {

inline std::uint64_t GetAttribute(const QORPolyElement2D* element) { return element->word; }
/// The word as the pointer that was stored in it.
template <class T>
T* GetAttribute(const QORPolyElement2D* element) {
  return reinterpret_cast<T*>(static_cast<std::uintptr_t>(element->word));
}

inline void SetAttribute(QORPolyElement2D* element, std::uint64_t word) { element->word = word; }
template <class T>
void SetAttribute(QORPolyElement2D* element, T* pointer) {
  element->word = reinterpret_cast<std::uintptr_t>(pointer);
}

}  // namespace Poly
