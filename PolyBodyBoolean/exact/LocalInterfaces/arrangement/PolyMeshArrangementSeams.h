#pragma once

#include <span>
#include <utility>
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

  /// Returns true if the overlap of two triangles belongs to the first one. Of two flat faces it is the one
  /// that has fewer triangles on the other, and for equal counts the one with the smallest number. Where more
  /// than two faces lie on each other, such choices could go in a circle, and no face would be left. There
  /// the triangles of a face count that overlap any other.
  bool Owns(int triangle, int other) const {
    if (_faces.empty() || _faces[triangle] == _faces[other]) return triangle < other;
    const bool isFirst = IsBefore(_faces[triangle], _faces[other]);
    return isFirst != (!_exceptions.empty() && IsException(_faces[triangle], _faces[other]));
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
  void FindExceptions(const ContactGraph& contacts, const std::vector<int>& triangles, ThreadMode mode);
  /// The order of all faces.
  bool IsBefore(int face, int other) const {
    return std::pair(_faceSizes[face], face) < std::pair(_faceSizes[other], other);
  }
  bool IsException(int face, int other) const;
  /// Returns true if the overlaps of a triangle do not tell it from its neighbour across edge k.
  bool HidesEdge(const ContactGraph& contacts, int triangle, int k, int neighbour) const;
  void FindKnots(const MeshAccess& mesh, const ContactGraph& contacts, int triangle, int k,
                 std::vector<Knot>& knots) const;

  std::vector<int> _faces;      ///< by triangle, only for those in overlaps; empty when nothing overlaps
  std::vector<int> _faceSizes;  ///< by face: its triangles in overlaps
  std::vector<std::pair<int, int>> _exceptions;  ///< ascending pairs of faces that do not follow their order
  std::vector<char> _isSeam;                     ///< by edge; empty when nothing overlaps
  std::vector<Knot> _knots;                      ///< by ascending edge
};

}  // namespace Poly::MeshArrangement
