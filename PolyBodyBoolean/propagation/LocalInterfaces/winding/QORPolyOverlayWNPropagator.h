#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "PolyOverlaySheets.h"
#include "PolyOverlaySpaceGraph.h"
#include "PolyOverlayVerticalOrder.h"
#include "QORMathPoint.h"
#include "QORResult.h"

class QORPolyOverlayDebug;
namespace PolyOverlay {
class PropagationDebugObserver;
}

/// Gives every triangle of a conformal overlay the winding number of each solid operand on both of its sides,
/// and on request numbers the volumes into which the triangles divide space.
///
/// It gathers which sheets see each other around the bars where they end, and along some vertical lines. From
/// that a `SpaceGraph` knows the volumes and the numbers. An untouched face takes part as a whole.
///
/// An object serves one run. The jumps must be in place.
class QORPolyOverlayWNPropagator {
 public:
  /// Chooses triangles by face and number; 0 stands for a whole untouched face.
  using FaceFilter = std::function<bool(QORPolyOverlayFace*, int triangle)>;
  /// The wanted side of an operand that makes the run bear inconsistent numbers for it. Others are 0, 1 and
  /// -1.
  static constexpr int BothSides = 2;

  /// `debug` may be null.
  QORPolyOverlayWNPropagator(QORPolyBodyOverlay& overlay, QORPolyOverlayDebug* debug);
  /// With the wanted sides of operands 0 and 1, for RunWithSides.
  QORPolyOverlayWNPropagator(QORPolyBodyOverlay& overlay, const int sides[2], QORPolyOverlayDebug* debug);
  ~QORPolyOverlayWNPropagator();

  /// Triangles that the filter refuses take no part, and neither do those that are out of play.
  void SetFaceFilter(const FaceFilter& filter) { _filter = filter; }
  /// Only the winding numbers of this operand are computed.
  void SetOperandFilter(int operand) { _operandFilter = operand; }
  /// Gives the number that stands for a volume which has been merged, for the sides of a surface.
  void SetVolumeIdMap(std::function<unsigned(unsigned)>&& map) { _volumeIdMap = std::move(map); }

  /// Computes the winding numbers of the solid operands that do not have them yet. Returns S_FALSE, with
  /// nothing written, when the overlay is not conformal or all operands are done. Fails when the numbers
  /// contradict each other, as they do for a solid that is not closed. Then they are written only if a hook
  /// wants to see them.
  HRESULT Run();
  /// The same for exactly two operands, and then for each surface with a side other than 0. A surface
  /// encloses nothing, so its numbers are a convention: 0 where its normals point, and carried from there
  /// over all that hangs together with it. Other triangles get none. E_ABORT when the surface does not part
  /// the other operand into two sides.
  HRESULT RunWithSides();
  /// Numbers the volumes and writes no winding number. Does nothing in an overlay that is not conformal.
  HRESULT ComputeAllOperands();

  /// Whether a run also numbers the volumes, unless that has been done. They are numbered without
  /// gaps, from 1 for the unbounded one.
  bool FlagVolumes = false;
  /// Whether a run fails where the surface of a solid ends. Otherwise the numbers on its two sides are taken
  /// as they come, as if the hole were not there.
  bool RefuseBorders = false;
  /// A run fails when it finds a winding number other than 0 and 1 for an operand whose bit is set. Such a
  /// number says that shells of the operand lie in each other, and where these have not been cut along each
  /// other it may hold for a part only.
  unsigned RefuseOverlaps = 0;

  /// Whether a run fails when an operand is inside out, or when the numbers of a triangle contradict the
  /// place where it lies. Some thousand triangles are tested. Exact points are not. In runs without a
  /// tolerance that refuse overlaps, unless their points lie on a grid, the test is only whether each operand
  /// begins where nothing encloses it.
  bool RefuseMisplaced = false;

  /// Hands over what a run has found out about the meshes of the touched faces, by their ids; it may be
  /// nothing.
  std::vector<PolyOverlay::PlainBars> TakePlainBars() { return std::move(_sheets.plainBars); }

 private:
  using Face = QORPolyOverlayFace;
  using SpaceGraph = PolyOverlay::SpaceGraph;

  /// A triangle through whose middle a vertical line runs.
  struct LineTarget {
    Face* face = nullptr;
    int triangle = 0;
    double area = -1;
  };

  HRESULT PrepareOperands();
  int GetDimension(int operand) const;
  HRESULT PropagateSelected();
  HRESULT PropagateWindingNumbers();
  HRESULT FindSurfaceSides(int surface);
  bool Accepts(Face* face, int triangle) const;

  void ChooseStoredOperands();
  template <class Visitor>
  void ForEachOperandAt(const Face* face, int triangle, const Visitor& visit) const;
  SpaceGraph FindRegions(bool doubtsOrder);
  void AddTurns(SpaceGraph& graph, bool doubtsOrder);
  void AddLines(SpaceGraph& graph) const;
  SpaceGraph::Way OrderLine(const LineTarget& target, std::vector<PolyOverlay::ProjectedTriangle>& met) const;
  HRESULT Store(const SpaceGraph& graph, bool storesVolumes);
  static QORMathPoint GetMiddle(const LineTarget& target);

  // For assertions, on what comes in and on what goes out.
  /// Returns true if two triangles of one operand have the same corners and jumps that add up. They should be
  /// one triangle. The two sides of a fold, whose jumps cancel each other, may stay.
  bool HasDoubledTriangle() const;
  /// Returns true if the triangles at each bar that has only two agree on the numbers between them.
  bool DoNeighboursAgree() const;

  // The test at the end: QORPolyOverlayWNPropagatorCheck.cpp
  bool HasWrongWindingNumber(const SpaceGraph& graph) const;
  std::vector<LineTarget> ChooseCheckedTriangles() const;

  QORPolyBodyOverlay& _overlay;
  int _sides[2] = {0, 0};
  FaceFilter _filter;             ///< empty: all
  int _operandFilter = -1;        ///< negative: all
  std::vector<int> _selected;     ///< the operands whose numbers this run writes
  std::vector<bool> _isSelected;  ///< by operand, the same; filled only when they are many
  std::function<unsigned(unsigned)> _volumeIdMap = [](unsigned volume) { return volume; };

  PolyOverlay::OverlaySheets _sheets;
  /// What lies nearer to each other than this may have changed places; 0 on exact points, and where a run
  /// without a tolerance refuses overlaps.
  double _doubt = 0;
  bool _isOrderDoubtful = false;  ///< somewhere around a bar

  QORPolyOverlayDebug* _debug;
  std::unique_ptr<PolyOverlay::PropagationDebugObserver> _debugObserver;
};
