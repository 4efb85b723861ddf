#pragma once

#include <optional>

#include "FPOffsetPatchQuery.h"
#include "FPOffsetWindingProbe.h"
#include "PolyOverlayOrientedTriangle.h"

class QORBVHTree;

namespace Poly::FPOffset {

/// Finds the winding pairs on both sides of all triangles of a conformal face, and removes those that do not
/// separate *free* space, which neither the solid nor a block holds, from the rest. The *front* of a triangle
/// is the side of its normal. Afterwards the blocks' label of a triangle is +1 if its front is free, else -1.
///
/// Pairs that contradict each other throw `ExceptionHR`.
class Extractor {
 public:
  /// `outside` is the pair far away from everything. The probe is null unless the blocks have been
  /// clipped.
  Extractor(const QORPolyBodyOverlay& overlay, QORPolyOverlayFace& face, FPOffsetTriangleLabels& labels,
            WindingPair outside, const WindingProbe* probe);

  /// Returns false when clipped blocks leave a surface that is not closed, or without its outer shell.
  bool Run();

 private:
  using Point = QORPolyOverlayExactPoint;

  class LabelPatchQuery final : public PatchQuery {
   public:
    LabelPatchQuery(const QORPolyMeshImpl& mesh, const FPOffsetTriangleLabels& labels)
        : PatchQuery(mesh), _labels(labels) {}

   private:
    bool AreCompatible(int first, int second, int sign) const override {
      return _labels.Get(first) * sign == _labels.Get(second);
    }

    const FPOffsetTriangleLabels& _labels;
  };
  /// One side of a triangle. In a fan around a bar, it is the side towards the triangle before.
  struct Side {
    int triangle;
    bool isFront;
    Side GetOther() const { return {triangle, !isFront}; }
  };

  // ---- patches and their pairs: FPOffsetExtractor.cpp ----
  /// Sorts the triangles around singular bars; of bars between the same patches one is enough.
  void AnalyseBars();
  /// Removes patches without free space on either side, where that is clear, and finds the patches anew.
  void RemoveInnerPatches();
  /// Where a patch or a region is asked for its winding pairs.
  struct Place {
    int triangle = 0;
    double size = 0;  ///< of the triangle: twice its area
  };
  /// The best place of each patch.
  std::vector<Place> FindPlaces() const;
  WindingProbe::Answer Ask(const Place& place) const;
  void FindFreeRegions();
  bool IsClosedAt(int fan) const;
  /// Rounding may decide how a line sees the tiniest patches. Where one of them leaves the surface open, it
  /// gets the sides with which that is closed all around it.
  void CloseGaps();
  void KeepOffsetTriangles();
  bool IsClosed() const;
  /// Whether the lowest triangle of the blocks is still there. It borders on the space outside.
  bool ReachesDownTo(double z) const;
  /// Each begins with a and b.
  std::vector<PolyOverlay::OrientedTriangle> GetTrianglesOnBar(int a, int b) const;
  bool IsKnown(int triangle) const { return _states[_patches.PatchOfTriangle(triangle)].has_value(); }
  /// +1 when the triangle turns like the reference triangle of its patch, else -1.
  int RelativeOrientation(int triangle) const;
  /// The pair at that side minus the one in front of the reference triangle.
  WindingPair GetDifference(Side side) const;
  WindingPair GetPair(Side side) const;
  /// A number for each side of each patch.
  int GetSideOfPatch(Side side) const {
    return 2 * _patches.PatchOfTriangle(side.triangle) +
           (side.isFront == (RelativeOrientation(side.triangle) > 0));
  }
  bool IsFree(Side side) const;
  /// Returns true if the patch has been unknown.
  bool SetPair(Side side, WindingPair pair);

  // ---- spreading the pairs: FPOffsetPropagation.cpp ----
  void ProcessAllPatches();
  void ProcessPatches(const QORBVHTree& tree, int first);
  /// `below` is the triangle straight below the vertex, or 0.
  void StartFromBelow(int triangle, int vertex, int below);
  void PropagateAroundVertex(int vertex);
  void PropagateFromPatch(int first);
  void Trace(int triangle) const;
  /// Sets the pair and spreads it, if it is new.
  void Propagate(Side side, WindingPair pair);
  /// The triangles around a vertex, each beginning with it.
  std::vector<PolyOverlay::OrientedTriangle> GetTrianglesAround(int vertex) const;
  /// The side that the sector at a bar has, in which the point lies.
  Side GetSectorSide(int vertex, int other, const Point& point) const;
  Point GetPoint(int vertex) const;

  const QORPolyBodyOverlay& _overlay;
  QORPolyOverlayFace& _face;
  QORPolyMeshImpl& _mesh;
  FPOffsetTriangleLabels& _labels;
  const WindingPair _outside;
  const WindingProbe* const _probe;

  LabelPatchQuery _patches;
  std::vector<std::optional<WindingPair>> _states;  ///< by patch: the pair in front of its reference triangle
  std::vector<std::vector<Side>> _fans;
  std::vector<std::vector<int>> _fansOfPatch;
  std::vector<char> _isFree;  ///< by side of patch; empty unless the blocks have been clipped
};

}  // namespace Poly::FPOffset
