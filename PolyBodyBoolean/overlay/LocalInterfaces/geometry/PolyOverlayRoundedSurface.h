#pragma once

#include <array>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayForward.h"
#include "PolyOverlayKeys.h"
#include "PolyThreadMode.h"
#include "QORMathBox.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// The surface of a result that was cut on exact points and is then rounded. Takes out what the cutting has
/// left and the shape does not need, and tells whether the rest crosses itself.
///
/// The overlay stays as it is. Whoever makes the faces of the result reads here which triangles have other
/// corners by now, and whoever makes its edges, which vertices have gone onto others. All faces, edges and
/// vertices of the result stay.
class RoundedSurface {
 public:
  /// What is no longer as the overlay's face has it.
  struct Changes {
    /// The new corners of a triangle, all of them vertices of the face. Two are equal if it is gone.
    Poly::Map<int, std::array<int, 3>> triangles;
    /// Where the vertices have gone that may lie on an edge.
    Poly::Map<int, int> vertices;
  };
  struct Place {
    const QORPolyOverlayFace* face;
    int vertex;
  };

  /// Triangles of one face have to come one after the other. One that the face does not have adds nothing.
  /// `isTurned`: the result has it turned over.
  void Add(const QORPolyOverlayFace& face, int triangle, bool isTurned = false);
  /// May be called once, after the last triangle. Returns false, and changes nothing, where faces lie on each
  /// other but for rounding: if they have cut each other, many slivers of both would stay, and between solids
  /// that touch, a film.
  bool Simplify(Poly::ThreadMode mode);
  /// Returns true if a triangle that has a rounded corner, or was changed, meets another one elsewhere than
  /// in corners and edges that they share, or has lost its area. All other pairs are as they were before the
  /// rounding, or when this was last asked, so nobody searches them.
  bool DoesCrossItself(Poly::ThreadMode mode);

  /// Returns null for a face that has not changed.
  const Changes* FindChanges(const QORPolyOverlayFace& face) const;
  /// Returns where a vertex has gone, with all that the overlay has tied to it, or null if it is still there.
  const Place* FindTarget(const QORPolyOverlayCell& cell, int vertex) const;

 private:
  struct Part {
    const QORPolyOverlayFace* face;
    int triangle;
    bool isTurned, isCut;
    bool isUnproven;  ///< it has a rounded corner, or was changed, and was not searched since
  };
  using Corners = std::array<int, 3>;

  class Simplification;

  void Weld(Poly::ThreadMode mode);

  std::vector<Part> _parts;               ///< once they are welded, only those near a cut or rounded one
  std::vector<QORMathPoint> _points;      ///< three for each part; once they are welded, no two equal
  std::vector<Corners> _corners;          ///< by part: numbers of points; -1 for a triangle that is gone
  QORMathBox _box;                        ///< of the cut and rounded triangles
  Poly::Map<unsigned, Changes> _changes;  ///< by the id of a face
  Poly::Map<Tip, Place> _targets;         ///< by the least tip of a cluster
};

}  // namespace PolyOverlay
