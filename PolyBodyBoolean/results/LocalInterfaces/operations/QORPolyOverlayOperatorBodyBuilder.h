#pragma once

#include <memory>
#include <span>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayPlainBars.h"
#include "PolyOverlayRoundedSurface.h"
#include "PolyOverlayVolumeFiliation.h"

class QORPolyBodyNaryObserver;
class QORPolyOverlayBodyBuilder;
class QORPolyOverlayDebug;

/// The last step of most operators: from an overlay whose winding numbers are known to a body. A derived
/// class says of each triangle whether it belongs to the result. This one gathers those triangles into faces,
/// finds out which volumes of the overlay become one, and drives a `QORPolyOverlayBodyBuilder`. One object
/// serves one run.
class QORPolyOverlayOperatorBodyBuilder {
 public:
  /// The debug context may be null.
  QORPolyOverlayOperatorBodyBuilder(QORPolyOverlayDebug* debug, bool removeSmallCells)
      : _debug(debug), _removeSmallCells(removeSmallCells) {}
  virtual ~QORPolyOverlayOperatorBodyBuilder() = default;

  /// Spares the run the search for neighbouring triangles in the faces whose ids have an entry that is built.
  /// Their meshes must not have been edited since.
  void SetPlainBars(std::vector<PolyOverlay::PlainBars> bars) { _plainBars = std::move(bars); }

  /// A result of exact points that crosses itself once these are rounded is refused before a body is begun.
  void SetRefuseRoundedCrossings(bool on) { _refusesRoundedCrossings = on; }

  /// The caller releases the result, which is null when it is empty. S_FALSE, and nothing is built, when the
  /// overlay is not conformal. Transformation and observer may be null.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyBodyNaryObserver* observer, QORPolyBody*& result);

 protected:
  using OrientedTriangles = std::span<const PolyOverlay::OrientedTriangle>;

  /// These two add the free vertices and the wires of the operands that the options want kept.
  virtual HRESULT AddIndependantVertices(QORPolyOverlayBodyBuilder& builder);
  virtual HRESULT AddIndependantEdges(QORPolyOverlayBodyBuilder& builder);

  /// Returns true if a point with these winding numbers, one for each operand, lies inside the result.
  virtual bool IsInsideResult(const std::vector<int>& windingNumbers) const = 0;
  /// Gives the side +1 for a triangle that enters the result as it is, -1 for one that is turned over and 0
  /// for one that stays out, and its `PolyOverlay::TrianglePosition`. Triangle 0 stands for a uniform face.
  /// S_FALSE, and nothing is written, for a triangle that is out of play. The answer may not change during a
  /// run.
  virtual HRESULT ClassifyTriangle(QORPolyOverlayFace* face, int triangle, int& side,
                                   int& position) const = 0;
  /// Returns true if the result is to have volumes.
  virtual bool IsSolidResult(const QORPolyBodyOverlay& overlay) const = 0;
  /// Gives the indices of the operands that take part, and whether the result is made of points, wires, skins
  /// and solids. By default these are all operands and the highest dimension among them.
  virtual HRESULT GetResultDimension(const QORPolyBodyOverlay& overlay, QORSetOfInt& operands,
                                     bool dimensions[4]);
  /// Is called once, after `GetResultDimension` and before a body is begun. E_FAIL if the result crosses
  /// itself where that is refused.
  virtual HRESULT Prepare(const QORPolyBodyOverlay& overlay);
  /// Returns true if the face-wide values stand for all triangles; by default, if the face was untouched
  /// when the run began. Building edges may touch it later.
  virtual bool IsUniformFace(const QORPolyOverlayFace* face) const;
  /// Is asked before a face of the result grows from `current` across its first bar. The lists hold the
  /// further triangles there: the one in the result, and the others.
  virtual bool CanMergeAcrossBar(bool /*barHasSegment*/, const PolyOverlay::OrientedTriangle& /*current*/,
                                 OrientedTriangles /*kept*/, OrientedTriangles /*others*/) const {
    return true;
  }

  /// What a triangle knows of one operand. The back is the side to which its normal points.
  struct Windings {
    int back = 0, jump = 0;
    bool isKnown = false;                                  ///< else only the jump counts
    bool isBackIncluded = false, isFrontIncluded = false;  ///< known, and not excluded
    int GetFront() const { return back + jump; }
  };
  // These three answer from the face-wide values of a uniform face.
  Windings GetWindings(const QORPolyOverlayFace* face, int triangle, int operand) const;
  int GetOrientation(const QORPolyOverlayFace* face, int triangle) const;
  bool IsEnabled(const QORPolyOverlayFace* face, int triangle) const;
  /// Gives the overlay volumes at the back and in front of a triangle. One on the side that the triangle's
  /// result side names is noted as having no origin.
  HRESULT GetTriangleVolumeIds(const QORPolyOverlayFace* face, int triangle, int& first, int& second);
  /// The same with the volumes that stand for them by now.
  HRESULT GetTriangleRepresentativeVolumeIds(const QORPolyOverlayFace* face, int triangle, int& first,
                                             int& second);
  /// The volumes at the back and in front, and nothing is noted.
  std::pair<int, int> GetSideVolumes(const QORPolyOverlayFace* face, int triangle) const;
  bool IsTriangleInResult(QORPolyOverlayFace* face, int triangle) const;
  /// Tells whether different overlay volumes lie on the two sides.
  HRESULT IsDividingTriangle(const QORPolyOverlayFace* face, int triangle, bool& dividing) const;

  /// Whether the options keep faces inside the result: those between two volumes, and those within one.
  bool KeepsDividingFaces() const { return _keepDividing; }
  bool KeepsFullFaces() const { return _keepFull; }

 private:
  class FaceFlood;

  /// Rounds the surface of the result, and takes out what the shape does not need. Returns true if it crosses
  /// itself before or after that.
  bool DoesCrossItselfRounded(const QORPolyBodyOverlay& overlay);

  HRESULT Build(QORPolyOverlayBodyBuilder& builder);
  HRESULT AddUniformFace(QORPolyOverlayBodyBuilder& builder, QORPolyOverlayFace* face);
  /// Returns true if the options keep a free cell of that dimension at a place with these winding numbers.
  bool KeepsFreeCell(int dimension, const std::vector<int>& windingNumbers) const;
  HRESULT PrepareToLocateFreeCells();

  HRESULT RecordKeptVolumes(const QORPolyOverlayFace* face, int triangle, int side, int position);
  HRESULT UniteRejectedVolumes(const QORPolyOverlayFace* face, int triangle);
  HRESULT MergeVolumes(QORPolyOverlayBodyBuilder& builder) const;

  QORPolyOverlayDebug* _debug;
  bool _removeSmallCells;
  QORPolyBodyOverlay* _overlay = nullptr;  ///< that of the run
  std::vector<PolyOverlay::PlainBars> _plainBars;
  std::vector<bool> _wasUntouched;  ///< by the id of a face
  bool _keepDividing = false, _keepFull = false;
  bool _followsVolumes = false;  ///< the result gets volumes
  bool _refusesRoundedCrossings = false;
  std::unique_ptr<PolyOverlay::RoundedSurface> _surface;  ///< what has changed of it since the cut, or null

  QORMapOfIntToInt _representatives;  ///< of the overlay volumes that no triangle of the result parts
  std::pair<int, int> _lastUnited;    ///< spares most triangles the search there
  QORSetOfInt _keptVolumes;           ///< those inside the result
  QORSetOfInt _volumesWithoutFiliation;
};
