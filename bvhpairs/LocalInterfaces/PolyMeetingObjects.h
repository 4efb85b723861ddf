#pragma once

#include <array>
#include <functional>
#include <optional>

#include "PolyFittedPair.h"
#include "QORBVHTreeSet.h"

/// Boxes around the objects of two scenes, and around groups of them, that are turned to fit them. Boxes
/// along the axes do not tell long slanted objects side by side apart; these do. The sets must not change
/// meanwhile.
class PolyFittedScenes {
 public:
  /// Without a second scene, that is the first.
  PolyFittedScenes(const QORBVHTreeSet& first, const QORBVHTreeSet* second);
  PolyFittedScenes(const PolyFittedScenes&) = delete;

  /// For leaves and nodes of the trees over the objects.
  bool MayComeWithin(const QORBVHNodeConst& first, const QORBVHNodeConst& second, double distance) const {
    return _pair.AreBoxesWithin(first, second, distance);
  }

 private:
  struct Scene {
    explicit Scene(const QORBVHTreeSet& set);
    std::vector<std::array<QORMathPoint, 8>> corners;  ///< of the box around each object, in the world
    Poly::Clashes::PolyFittedTree boxes;
    double rounding;  ///< more than that of the corners
  };
  Scene _first;
  std::optional<Scene> _second;
  Poly::Clashes::PolyFittedPair _pair;
};

/// Visits the pairs of objects of two scenes, or of one, there each pair once, by their leaves in the trees
/// over the objects. They come in the order in which the objects were added, and one after the other is
/// looked for, so that a visitor who answers anything but S_OK ends the search as well; that answer is
/// returned.
///
/// `areClose(a, b)` is asked about leaves and about the nodes above those of the second scene.
HRESULT PolyVisitMeetingObjects(
    const QORBVHTreeSet& first, const QORBVHTreeSet* second,
    const std::function<bool(const QORBVHNodeConst&, const QORBVHNodeConst&)>& areClose,
    const std::function<HRESULT(const QORBVHNodeConst&, const QORBVHNodeConst&)>& visit);
