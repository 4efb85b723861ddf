#pragma once

#include <span>
#include <vector>

#include "PolyMeshArrangementVertexKey.h"
#include "PolyThreadMode.h"
#include "QORMathBox.h"

namespace Poly::MeshArrangement {

struct Contact;
class ContactGraph;
struct MeshAccess;

/// The edges inside flat faces that overlap others in their plane, and whose triangles stay there.
///
/// Nothing changes across such a seam, so it need not cut the triangles that it runs over, and two seams
/// cross without a vertex: two faces in one plane cost the sum of their triangles, not the product. Only
/// where something else meets a seam there is a vertex, a knot, which all triangles at that place have to
/// have.
class Seams {
 public:
  struct Knot {
    int edge;  ///< 3 * triangle + k
    VertexKey key;
    QORMathBox box;  ///< around the point
  };

  /// None at all.
  Seams() = default;
  Seams(const MeshAccess& mesh, const ContactGraph& contacts, ThreadMode mode);

  /// Returns true if the overlap of two triangles belongs to the first one. It belongs to the one whose flat
  /// face has fewer triangles in overlaps, and for equal counts to the one with the smaller number.
  bool Owns(int triangle, int other) const {
    const int difference = _faceSizes.empty() ? 0 : _faceSizes[triangle] - _faceSizes[other];
    return difference == 0 ? triangle < other : difference < 0;
  }

  /// Edge k of a triangle runs from its corner k to the next.
  bool IsSeam(int triangle, int k) const { return !_isSeam.empty() && _isSeam[3 * triangle + k]; }
  /// Whether a point of a contact is no more than the crossing of two seams.
  bool IsIdle(const Contact& contact, int i) const;
  /// But for input points, which every triangle learns of by its own contacts.
  std::span<const Knot> GetKnots(int triangle, int k) const;

 private:
  void FindSeams(const MeshAccess& mesh, const ContactGraph& contacts, const std::vector<int>& triangles,
                 ThreadMode mode);
  /// Returns true if the overlaps of a triangle do not tell it from its neighbour across edge k.
  bool HidesEdge(const ContactGraph& contacts, int triangle, int k, int neighbour) const;
  void FindKnots(const MeshAccess& mesh, const ContactGraph& contacts, int triangle, int k,
                 std::vector<Knot>& knots) const;

  std::vector<int> _faceSizes;  ///< by triangle; empty when nothing overlaps
  std::vector<char> _isSeam;    ///< by edge; empty when nothing overlaps
  std::vector<Knot> _knots;     ///< by ascending edge
};

}  // namespace Poly::MeshArrangement
