#pragma once

#include <cstdint>

#include "PolyMap.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayKeys.h"
#include "PolyThreadMode.h"

class QORPolyBody;
class QORPolyBodyOverlay;
class QORPolyOverlayOperand;

namespace PolyOverlay {

/// Returns a number that stands for the positions of all triangles of the faces. Two bodies that differ in a
/// single coordinate never have the same one, and others only by a chance of one in 2^64.
std::uint64_t GetShapeNumber(const QORPolyBody& body);

/// Returns the triangles that cross, cover or touch another one of their own operand elsewhere than in
/// corners and edges that they share.
///
/// The operand has to be cut there, too, as it is along the other operands. Otherwise what lies in two of its
/// solids, or twice in one that overlaps itself, would count twice. The body remembers when there are no such
/// triangles, so that the next search costs nothing.
KeySet<Triangle> FindSelfContacts(const QORPolyBodyOverlay& overlay);

/// Tells which triangles of an operand belong to one solid, also where solids have corners or edges in
/// common. Knows the triangles that are there when it is made, and any number of threads may ask.
class Shells {
 public:
  explicit Shells(const QORPolyBodyOverlay& overlay);

  bool AreInOne(const Triangle& a, const Triangle& b) const { return AreInOne(_ofTriangles, a, b); }
  /// Returns false if one of the tips belongs to several shells.
  bool AreInOne(const Tip& a, const Tip& b) const { return AreInOne(_ofTips, a, b); }

 private:
  static constexpr int Several = -1;

  template <class Key>
  static bool AreInOne(const Poly::Map<Key, int>& shells, const Key& a, const Key& b) {
    const int *first = shells.Find(a), *second = shells.Find(b);
    return first && second && *first == *second && *first != Several;
  }

  Poly::Map<Triangle, int> _ofTriangles;
  Poly::Map<Tip, int> _ofTips;
};

/// Returns true if every shell of the operand is turned outwards, none can lie in another one, and no two
/// triangles meet but in corners and edges. Only then does a triangle alone tell on which side of it the
/// operand lies. The operand is a solid with triangles.
bool AreShellsPlainSolids(const QORPolyOverlayOperand& operand, Poly::ThreadMode mode);

}  // namespace PolyOverlay
