#pragma once

#include <functional>
#include <map>
#include <memory>
#include <vector>

#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayPlainSheets.h"
#include "PolySmallVector.h"
#include "QORSharedPtr.h"

class QORPolyOverlayDebug;
namespace PolyOverlay {
class PropagationDebugObserver;
struct SeedEdgeRecord;
struct SideInfo;
}  // namespace PolyOverlay

/// Gives every triangle of a conformal overlay the winding number of each solid operand on both of its sides,
/// and on request numbers the volumes into which the triangles divide space.
///
/// What is known on one side of a triangle is carried around its bars to all triangles there, and so over a
/// whole shell. A shell gets its first value from the triangle straight below one of its vertices. An
/// untouched face takes part as a whole.
///
/// An object serves one run. It uses the flood marks, so no `FloodScope` may be open. The jumps must be in
/// place.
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
  /// contradict each other, as they do for a solid that is not closed; what was stored until then stays.
  HRESULT Run();
  /// The same for exactly two operands, and then for each surface with a side other than 0. A surface
  /// encloses nothing, so its numbers are a convention: 0 where its normals point, and carried from there
  /// over all that hangs together with it. Other triangles get none. E_ABORT when the surface does not part
  /// the other operand into two sides.
  HRESULT RunWithSides();
  /// Numbers the volumes and writes no winding number. Does nothing in an overlay that is not conformal.
  HRESULT ComputeAllOperands();

  /// Whether a run also numbers the volumes, unless that has been done. The unbounded one gets the number 1;
  /// the others are not consecutive.
  bool FlagVolumes = false;
  /// Whether a run fails where the surface of a solid ends. Otherwise the numbers on its two sides are taken
  /// as they come, as if the hole were not there.
  bool RefuseBorders = false;
  /// Whether a run fails when it finds a winding number other than 0 and 1. Such a number says that shells of
  /// an operand lie in each other, and where these have not been cut along each other it may hold for a part
  /// only.
  bool RefuseOverlaps = false;

  /// Whether a run fails when the numbers of a triangle contradict the place where it lies. Some thousand
  /// triangles are tested. Exact points are not, nor are runs without a tolerance that refuse overlaps,
  /// unless their points lie on a grid.
  bool RefuseMisplaced = false;

  /// Hands over what a run has found out about the meshes of the touched faces, by their ids; it may be
  /// nothing.
  std::vector<PolyOverlay::PlainBars> TakePlainBars() { return std::move(_plainBars); }

 private:
  using Face = QORPolyOverlayFace;
  using Point = QORPolyOverlayExactPoint;
  using OrientedTriangle = PolyOverlay::OrientedTriangle;
  using SeedEdgeRecord = PolyOverlay::SeedEdgeRecord;

  using Turn = Poly::SmallVector<OrientedTriangle, 8>;  ///< the triangles around a bar, as they are met

  /// The back of a triangle is the side to which its normal points.
  enum Side { Back, Front };
  static Side Opposite(Side side) { return side == Back ? Front : Back; }

  /// What holds in the space on one side of a triangle.
  struct Region {
    struct Winding {
      int operand, value;
    };
    Poly::SmallVector<Winding, 4> windings;  ///< those of the selected operands that are not 0, in any order
    unsigned volume = 0;                     ///< 0 unless volumes are being numbered

    int Get(int operand) const;
    void Set(int operand, int value);
  };

  // The run, and the stores: QORPolyOverlayWNPropagator.cpp
  HRESULT PrepareOperands();
  HRESULT PrepareSearch();
  HRESULT PrepareRay();
  bool SelectOperands();
  int GetDimension(int operand) const;
  HRESULT PropagateSelected();
  HRESULT PropagateBetweenShells();
  HRESULT PropagateWindingNumbers();
  void FindSheets();
  HRESULT SweepFaces(bool& complete);
  bool Accepts(Face* face, int triangle) const;
  bool IsResolved(const Face* face, int triangle) const;
  bool IsTolerated(int operand) const { return operand < 2 && _sides[operand] == BothSides; }
  bool Contradict(const Region& a, const Region& b) const;
  Poly::SmallVector<int, 8> GetOperandsAt(Face* face, int triangle, const Region& region) const;
  HRESULT StoreRegion(Face* face, int triangle, Side side, Region& region);
  Region GetUnboundedRegion() const;
  void ReadWindings(Face* face, int triangle, Side side, Region& region) const;
  void ReadRegion(Face* face, int triangle, Side side, Region& region);
  HRESULT SetTriangleWindingNumbers(Face* face, int triangle, Side side, Region& region);
  HRESULT ProcessPendingElements();

  // First values: QORPolyOverlayWNPropagatorSeeds.cpp
  HRESULT ProcessStack(std::vector<PolyOverlay::Triangle>& stack);
  HRESULT PropagateFromTriangleBelow(Face* face, int triangle, int seedVertex, Face* faceBelow,
                                     int triangleBelow, int orientationBelow);
  HRESULT PropagateAroundSeedVertex(Face* face, int seedVertex);
  HRESULT CarryAcrossFan(const Point& seed, const SeedEdgeRecord& known, const SeedEdgeRecord& unknown);
  HRESULT GetWindingNumbersAroundBar(const SeedEdgeRecord& bar, const Point& seed, const Point& reference,
                                     Region& region);
  bool EntersOverlap(const SeedEdgeRecord& bar, const Point& seed, const Point& reference,
                     const Region& region);
  bool EntersOverlap(Face* face, int triangle, Side side, const Region& region) const;
  HRESULT PropagateAlongRay(Face* face, int triangle);
  std::vector<OrientedTriangle> CollectFan(Face* face, int seedVertex) const;

  // The test at the end: QORPolyOverlayWNPropagatorCheck.cpp
  struct CheckedTriangle;
  bool HasWrongWindingNumber();
  std::vector<CheckedTriangle> ChooseCheckedTriangles() const;
  void CountBelow(std::vector<CheckedTriangle>& checked) const;
  bool ContradictsCount(const CheckedTriangle& sample);
  bool IsClearOfOthers(Face* face, int triangle) const;

  // Around bars: QORPolyOverlayWNPropagatorBars.cpp
  void CollectBarList(Face* face, int a, int b, int skippedTriangle);
  HRESULT ProcessBar(const OrientedTriangle& reference, const Region& back, const Region& front);
  HRESULT ProcessBar(const SeedEdgeRecord& bar, const Point& seed, const Point& reference,
                     const Region& region);
  HRESULT WalkAroundBar(const Point& a, const Point& b, const Point& reference, const Region& start,
                        const Region& end, bool startsAtTriangle);
  bool FitsInTurn(const OrientedTriangle& met, Region& region) const;
  void PartTouchingShells(const Point& a, const Point& b, const Point* reference, const Region& start,
                          const Region& end, Turn& turn) const;
  HRESULT CrossSingleTriangle(Face* face, int triangle, int edge, Side side, const Region& start,
                              const Region& end);
  HRESULT CrossTriangle(Face* face, int triangle, int edge, Side side, Region& region);
  HRESULT CloseWalk(Face* lastFace, int lastTriangle, Side farSide, const Region& reached, const Region& end);
  HRESULT ProcessFaceEdge(Face* face, const QORPolyEdge* edge, const Region& back, const Region& front);
  HRESULT ProcessPendingFaces();
  HRESULT ProcessPendingTriangles();
  HRESULT FillSheet(Face* face, int sheet, const Region& back, const Region& front);

  // The sides of a surface: QORPolyOverlayWNPropagatorSurfaces.cpp
  HRESULT SeedSurfaceWindingNumbers(int surface);
  HRESULT ApplyWN(const std::map<int, PolyOverlay::SideInfo>& sides, Face* face, int triangle);
  HRESULT Seed(Face* face, int triangle, Side side, int value);
  HRESULT SeedAtLowerSide(Face* face, int triangle);
  HRESULT SeedSurfaceWindingNumbersFromTriangles();
  HRESULT SeedSurfaceWindingNumbersFromShells();
  HRESULT SeedFromShellMap(const std::map<unsigned, int>& shells, Face* face, int triangle);
  HRESULT ProcessDeferredTriangles();
  HRESULT ProcessBarOfSurface(const OrientedTriangle& reference, const Region& back, const Region& front,
                              bool& isHandled);
  HRESULT SeedAroundSurfaceBar(const OrientedTriangle& reference, int start, int end);
  void FlipOtherOperand(Face* face, int triangle);
  void Defer(const OrientedTriangle& triangle, std::vector<PolyOverlay::Triangle>& list);

  // Volumes: QORPolyOverlayWNPropagatorVolumes.cpp
  unsigned GetOrCreateVolumeIndex(Face* face, int triangle, Side side);
  void SetVolumeIndex(Face* face, int triangle, Side side, unsigned volume);
  unsigned FindVolumeGroup(unsigned volume);
  void UniteVolumeIndices(unsigned a, unsigned b);
  HRESULT FlagVolumeIndices();

  QORPolyBodyOverlay& _overlay;
  int _sides[2] = {0, 0};
  FaceFilter _filter;          ///< empty: all
  int _operandFilter = -1;     ///< negative: all
  std::vector<int> _selected;  ///< the operands whose numbers this run writes
  /// By operand, the same. It is filled only when they are many: then each triangle stores just the few that
  /// matter to it.
  std::vector<bool> _isSelected;

  // One of the two trees serves the rays. Without either, all triangles are looked at.
  const QORPolyOverlayTriangleKDTree* _triangleTree = nullptr;
  zul::SharedPtr<QORBVHTree> _faceTree;
  int _nbRaysWithoutTree = 0;
  PolyOverlay::FindTriangleBelow _finder;

  // What has its numbers, but has not yet handed them on.
  std::vector<Face*> _pendingFaces;
  std::vector<std::pair<Face*, int>> _pendingTriangles;
  std::size_t _nbResolved = 0;
  // By the id of the face, for those that are not taken as a whole.
  std::vector<PolyOverlay::PlainBars> _plainBars;
  std::vector<PolyOverlay::PlainSheets> _sheets;
  std::vector<std::vector<bool>> _isSheetFilled;
  std::vector<OrientedTriangle> _barList;  ///< the triangles around the bar in hand

  /// As long as there is another way, no seed is taken at a sliver, nor where its shell would lie in another
  /// one of its operand.
  bool _avoidsDoubts = false;
  /// The same for lines on which shells of one operand overlap.
  bool _avoidsOverlaps = false;
  /// Shells of one operand may overlap by so much without lying in each other; 0 on exact points, and where a
  /// run without a tolerance refuses overlaps.
  double _shellTolerance = 0;
  /// At which common bars shells that touch side by side are kept apart, instead of being met as they lie.
  enum { Nowhere, WhereShellsOverlap, Everywhere } _parting = Nowhere;
  int _surface = -1;    ///< the operand whose sides are being found; negative at other times
  bool _flips = false;  ///< the other operand is turned over on the triangles that are reached
  /// The triangles at the border of the surface that get no number from there.
  std::vector<PolyOverlay::Triangle> _deferred, _flipped;
  std::function<unsigned(unsigned)> _volumeIdMap = [](unsigned volume) { return volume; };

  bool _numbersVolumes = false;
  /// By volume index: a smaller index of the same volume, or the index itself.
  std::vector<unsigned> _volumeGroups;

  QORPolyOverlayDebug* _debug;
  std::unique_ptr<PolyOverlay::PropagationDebugObserver> _debugObserver;
};
