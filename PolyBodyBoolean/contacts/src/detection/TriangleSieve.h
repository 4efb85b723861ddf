#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyOverlayGeometryRecords.h"
#include "PolyOverlayPieceTree.h"
#include "PolyUnsetArray.h"

class QORPolyOverlayTriangleKDTree;

namespace PolyOverlay {

/// A triangle with what it takes to tell it apart from many others by a few products.
class SievedTriangle : public TriangleGeometryRecord {
 public:
  /// Replaces the triangle.
  void Load(const QORPolyBodyOverlay& overlay, const Triangle& triangle);

  /// Returns true if it is proven that the two have nothing in common but corners and edges that they share,
  /// or, with `dropsKnownContacts`, that the overlay has joined. The answer may always be false. Expects that
  /// the boxes of the two meet.
  bool IsApartFrom(const SievedTriangle& other, bool dropsKnownContacts) const;

  Triangle GetKey() const;

 private:
  /// What is known of one pair.
  struct Pair;
  /// How far the corners of another triangle lie above the plane, in a unit of its own, and the error.
  struct Heights;

  Heights GetHeights(const SievedTriangle& other) const;
  bool IsBesidePlane(const SievedTriangle& other, const Heights& heights, Pair& pair) const;
  bool IsBesideEdge(const SievedTriangle& other, Pair& pair) const;
  bool HasOnlyKnownContact(const SievedTriangle& other, const Heights& heights, int ownCorners,
                           Pair& pair) const;
  bool AreSharedCorners(const SievedTriangle& other, const int own[], const int others[], int count) const;
  bool AreJoinedCorners(const SievedTriangle& other, const int own[], const int others[], int count) const;
  bool HasTwoBodyVertices() const;
  void GetSection(const Heights& heights, int axis, double& low, double& high) const;
  bool AreSectionsApart(const SievedTriangle& other, const Heights& own, const Heights& others) const;

  double _normal[3];
  double _size;  ///< the longest side of the box
  /// They bound the error of a height above the plane, and of one beside an edge, for each unit of distance.
  double _planeError, _edgeError;
  int _u, _v;  ///< seen along the third axis, with these two, the triangle turns counter-clockwise
};

/// Finds the pairs of triangles that may have an exact contact, for many triangles at once. Nearly all pairs
/// whose boxes meet are told apart here, at a small part of what the detector costs.
class TriangleSieve {
 public:
  /// The elements, the tree and the overlay must stay as they are. See `SievedTriangle::IsApartFrom`.
  TriangleSieve(const QORPolyBodyOverlay& overlay, const QORPolyOverlayTriangleKDTree& tree,
                std::span<const Triangle> elements, bool dropsKnownContacts);

  /// Returns null for an element that is not in the tree, which only the tree itself can search.
  const SievedTriangle* Get(std::size_t element) const {
    return _triangles[element].cell ? &_triangles[element] : nullptr;
  }

  struct Near {
    const SievedTriangle* triangle;
    bool isElement;
  };
  /// One for each thread.
  struct Found {
    std::vector<Near> triangles;
    PieceTree::Neighbours::Found items;  ///< scratch
  };
  /// Finds the triangles that may touch an element. A pair of two elements is only named for the first one.
  void FindNear(std::size_t element, bool skipsOwnOperand, Found& found) const;

 private:
  const bool _dropsKnownContacts;
  const bool _hasOneGroupForEachOperand;
  const int _nbElements;
  std::unique_ptr<PieceTree::Neighbours> _neighbours;
  Poly::UnsetArray<SievedTriangle> _triangles;  ///< by the numbers of the neighbours: first the elements
};

}  // namespace PolyOverlay
