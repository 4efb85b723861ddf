#pragma once

#include "FPOffsetWindingProbe.h"
#include "PolyOverlayNonTolerantContactInfo.h"

namespace Poly::FPOffset {

class OpenSpace;

/// Finds the places where triangles cross each other inside the solid or a block. The border of the offset
/// does not get there, so these triangles need not be cut along each other.
///
/// Where the distance exceeds the width of a hollow, nearly all blocks reach across it, and each of them
/// crosses most others. To cut n such triangles costs the cube of n, but nearly all crossings are covered.
class CoveredContacts {
 public:
  using Contacts = std::vector<Overlay::NonTolerantContactInfo>;

  /// The contacts have to be those of the mesh, and the probe has to know the whole mesh. `space` is null
  /// unless the triangles outside it have been left out since.
  CoveredContacts(const BlockMesh& mesh, const WindingProbe& probe, const OpenSpace* space,
                  const Contacts& contacts, ThreadMode mode);

  /// How many contacts there are on a triangle, as seen from a contact.
  static double GetDensity(const Contacts& contacts);
  /// Returns false if the triangles only touch, or lie in one plane.
  static bool IsCrossing(const Overlay::NonTolerantContactInfo& contact);
  /// For each contact, whether it is covered all along and on all sides. Where rounding might decide it is
  /// not, and neither is a contact that is no crossing.
  std::vector<char> Find() const;

 private:
  class Plane;
  /// A place on a triangle, and the winding pair in front of it.
  struct Start {
    QORMathPoint place;
    WindingPair pair;
    bool isKnown = false;
  };

  /// Calls `body` for every triangle with contacts, on several threads.
  template <class Body>
  void ForEachTriangle(const Body& body) const;
  int CountContacts(int triangle) const { return _first[triangle + 1] - _first[triangle]; }
  Start FindStart(int triangle) const;
  /// The triangle in whose plane the contact is looked at: the one with fewer contacts, if it can be.
  int GetHome(int contact) const;

  const BlockMesh& _mesh;
  const WindingProbe& _probe;
  const OpenSpace* const _space;
  const Contacts& _contacts;
  const ThreadMode _mode;
  std::vector<int> _first, _contactsOf;  ///< those of triangle t are `_contactsOf[_first[t]]` and on
  std::vector<Start> _starts;            ///< by triangle
  const double _noise;                   ///< what lies nearer than this may have been met in any order
};

}  // namespace Poly::FPOffset
