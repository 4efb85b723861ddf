#pragma once

#include <optional>
#include <vector>

#include "PolyDisjointSets.h"
#include "PolyOverlayForward.h"
#include "QORMathPoint.h"

namespace PolyOverlay {

/// In tolerances. Films are hardly ever thicker. What two thin walls have in common often is, and has to
/// stay.
inline constexpr double MostFilmThickness = 0.25;

/// Finds the *films* of an overlay of two operands: regions of space between a face of one and a face of the
/// other that lie within the tolerance, and should have become one. They are left where the corners of both
/// faces are the same, but long triangles between them have other diagonals. Regions between which no
/// boundary of the result lies are one.
///
/// Give it all triangles in play with `Measure`, end that, give it the same with `Collect`, and ask for the
/// films.
class FilmFinder {
 public:
  struct Sides {
    int back = 0, front = 0;        ///< the regions; the normal points into the first
    bool isBoundary = false;        ///< only one of the two belongs to the result
    bool isFar = false;             ///< nothing is near, so that no film ends here
    bool isOf[2] = {false, false};  ///< whether it lies on the surface of each operand
  };

  /// No film is thicker than that anywhere.
  explicit FilmFinder(double thickness) : _thickness(thickness) {}

  void Measure(const Sides& sides, const QORMathPoint corners[3]);
  /// Returns false if no region can be a film, so that `Collect` is not needed.
  bool EndMeasuring();
  void Collect(const Sides& sides, const QORMathPoint corners[3]);

  /// Returns their numbers in ascending order. All that surrounds a film is on the other side of the boundary
  /// of the result, and no two of them touch. So the result stays closed when each goes over to that side.
  std::vector<int> GetFilms() const;

 private:
  struct Facet {
    QORMathPoint corners[3];
    bool isOf[2] = {false, false};
    int neighbour = 0;
  };
  struct Region {
    double area = 0, volume = 0;
    bool isEnclosed = true;  ///< by triangles that can be those of a film
    std::vector<Facet> facets;
  };

  /// Of regions that are one, only the least number can be a candidate.
  bool IsCandidate(int number) const;
  bool IsThin(const Region& region) const;

  double _thickness;
  /// The first corner, so that far from the origin of space no digits are lost.
  std::optional<QORMathPoint> _origin;
  std::vector<Region> _regions;  ///< the entry with the least number stands for those that are one
  Poly::DisjointSets _united;
};

}  // namespace PolyOverlay
